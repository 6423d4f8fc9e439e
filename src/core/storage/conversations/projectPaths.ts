import { access } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { writeJsonAtomically } from '../files/atomicWrites.ts';
import { createFolder } from '../files/folders.ts';
import { contains, findRealPath } from '../files/realPath.ts';
import { sameWorkspacePath, storageRootOf } from '../identity.ts';
import { readJsonFile } from '../files/jsonFile.ts';

const FILE_NAME = 'project-paths.json';

/** The folders that a conversation names. */
interface Places {
  projectRoot: string;
  workspaceRoot: string;
}

/**
 * All paths by which a project is or was known: where it lies, the path by which it is opened, and what these led to
 * before. Each has a storage folder of its own, where conversations may lie. A folder that was moved with a link left in
 * its place may be moved back again, and then nothing but this note tells where it has been.
 */
export async function findProjectPaths(openedPath: string, realPath: string): Promise<string[]> {
  const present = [...new Set([realPath, resolve(openedPath)])];
  const noted = await Promise.all(present.map(path => readNote(storageRootOf(path))));
  const known = [...new Set([...present, ...noted.flat()])];
  // A path that leads elsewhere while all is still there belongs to another project by now. What is gone may have been
  // moved here, but also lie on a drive that is away, while the link leads to another project.
  const wasHere = (path: string) => noted[0]!.includes(path) || basename(path) === basename(realPath);
  const areItsOwn = await Promise.all(
    known.map(async path =>
      (await isGone(path)) ? wasHere(path) : sameWorkspacePath(await findRealPath(path), realPath),
    ),
  );
  const paths = known.filter((_, index) => areItsOwn[index]);
  if (present.length > 1 && noted.some(known => !paths.every(path => known.includes(path)))) {
    await Promise.all(paths.map(path => writeNote(storageRootOf(path), paths))).catch(error => {
      console.warn(`[SessionStorage] Could not note the paths of ${openedPath}:`, error);
    });
  }
  return paths;
}

/** All storage folders of the project that this one belongs to. */
export async function findStorageRoots(storageRoot: string): Promise<string[]> {
  return [...new Set([storageRoot, ...(await readNote(storageRoot)).map(storageRootOf)])];
}

/** Gives the folders of conversations in this storage folder as they are now, after their project was moved. */
export function findMovedPlaces(storageRoot: string): <Named extends Places>(named: Named) => Promise<Named> {
  const newRootByRoot = new Map<string, Promise<string | undefined>>();
  const findNewRoot = async (root: string) => {
    if (!root || !(await isGone(root))) return undefined;
    for (const path of await readNote(storageRoot)) {
      // Both have to know of each other: a link may lead to another project since.
      const isSameProject = !(await isGone(path)) && (await readNote(storageRootOf(path))).includes(root);
      if (isSameProject) return findRealPath(path);
    }
    return undefined;
  };
  return async named => {
    const { projectRoot, workspaceRoot } = named;
    let finding = newRootByRoot.get(projectRoot);
    if (!finding) newRootByRoot.set(projectRoot, (finding = findNewRoot(projectRoot)));
    const newRoot = await finding;
    if (newRoot === undefined) return named;
    const isMoved = workspaceRoot === projectRoot || (await isGone(workspaceRoot));
    return {
      ...named,
      projectRoot: newRoot,
      workspaceRoot: isMoved ? afterMove(workspaceRoot, projectRoot, newRoot) : workspaceRoot,
    };
  };
}

/** With a whole home, a project's worktrees have moved too. */
function afterMove(path: string, from: string, to: string): string {
  while (basename(from) === basename(to) && dirname(dirname(from)) !== dirname(from)) {
    [from, to] = [dirname(from), dirname(to)];
  }
  return contains(from, path) ? join(to, relative(from, path)) : path;
}

/** What can't be looked at may still be there. */
function isGone(path: string): Promise<boolean> {
  return access(path).then(
    () => false,
    error => error.code === 'ENOENT' || error.code === 'ENOTDIR',
  );
}

async function readNote(storageRoot: string): Promise<string[]> {
  const path = join(storageRoot, FILE_NAME);
  const paths = await readJsonFile(path, 'load', "[SessionStorage] Cannot read a project's paths:");
  return Array.isArray(paths) ? paths.filter(each => typeof each === 'string') : [];
}

async function writeNote(storageRoot: string, paths: string[]) {
  await createFolder(storageRoot);
  await writeJsonAtomically(join(storageRoot, FILE_NAME), paths);
}
