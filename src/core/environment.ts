import { homedir } from 'node:os';
import { delimiter, isAbsolute, resolve } from 'node:path';
import { gitFoldersAround } from './gitFolders.ts';
import { expandHome } from './storage/identity.ts';
import { contains, findRealPath } from './storage/files/realPath.ts';
import { withTimeout } from './withTimeout.ts';

/** The window waits for it, also when the network of a drive has gone. */
const LONGEST_LOOK_MS = 2000;

/** By variable: what the user has set, and what the application has kept of that for itself. */
const lists = new Map<string, { users: string; ours: string | undefined }>();
const openProjects = new Map<string, Promise<Place>>();
let leaving: Promise<void> | undefined;

/**
 * For terminals, MCP servers and all that the user agrees to: what their shell sets up, which the application has taken over
 * as it started, without what signs the application in.
 */
export function usersEnvironment(): NodeJS.ProcessEnv {
  const env = lookingEnvironment();
  for (const [name, { users, ours }] of lists) if (env[name] === ours) env[name] = users;
  return env;
}

/** For every other program that isn't ours: like the application itself, it finds no program and no library of a project. */
export function lookingEnvironment(): NodeJS.ProcessEnv {
  const ownTokens = /^ORVANTEEL_(AUTH_TOKEN|CODEX_TOKEN|CODEX_API_KEY|GATEWAY_.*_API_KEY)$/i;
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !ownTokens.test(name)));
}

/** The user's own PATH, of which the application's is only a part. */
export function usersPath(): string {
  // Windows has "Path".
  return Object.entries(usersEnvironment()).find(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? '';
}

/**
 * Takes the folders of these projects, their repositories and worktrees out of the application's own PATH and its like: an
 * activated environment has programs and libraries there, and nothing of a project may start before somebody agrees.
 */
export function leaveProjects(folders: string[]): Promise<void> {
  const added = folders.filter(folder => !openProjects.has(folder));
  for (const folder of added) openProjects.set(folder, findPlace(folder));
  if (!leaving || added.length > 0) leaving = shortenLists(leaving);
  return leaving;
}

async function shortenLists(before: Promise<void> | undefined) {
  await before;
  const projects = await Promise.all(openProjects.values());
  const env = usersEnvironment();
  // The others name libraries, modules and the like.
  const names = Object.keys(env).filter(name => name === 'NODE_OPTIONS' || /path$|^(ld|dyld)_/i.test(name));
  const shorten = async (name: string) => {
    const users = env[name]!;
    // What Node.js is to load is often named as it is seen from a project, and would end our own threads and helpers.
    const ours = name === 'NODE_OPTIONS' ? undefined : await withoutProjects(name, users, projects);
    lists.set(name, { users, ours });
    if (ours === undefined) delete process.env[name];
    else process.env[name] = ours;
  };
  await Promise.all(names.map(shorten));
}

/** Undefined when nothing is left: an empty list would name the folder that a program starts in. */
async function withoutProjects(name: string, list: string, projects: Place[]): Promise<string | undefined> {
  // The loader of Linux has further signs between them.
  const parts = (name.startsWith('LD_') ? list.replace(/[; ]/g, delimiter) : list).split(delimiter);
  const areKept = await Promise.all(
    parts.map(async part => {
      // Windows users write quotes around folders with blanks.
      const path = expandHome(process.platform === 'win32' ? part.replaceAll('"', '') : part);
      // It would begin where a program starts, unless it is the mere name of a library.
      if (!isAbsolute(path)) return /^[^/]+$/.test(path) && !/path$/i.test(name);
      const place = await findPlace(path);
      return !projects.some(project => isPartOf(project, place));
    }),
  );
  if (!areKept.includes(false)) return list;
  return parts.filter((_, index) => areKept[index]).join(delimiter) || undefined;
}

/** What decides whether a folder is part of a project. */
interface Place {
  /** As it was named, and where that leads. None if the user's home lies in it, as their only programs may do. */
  folders: string[];
  /** Those around it, each by what its worktrees share. */
  repositories: string[];
}

function isPartOf(project: Place, { folders, repositories }: Place) {
  return (
    project.folders.some(outer => folders.some(folder => contains(outer, folder))) ||
    project.repositories.some(repository => repositories.includes(repository))
  );
}

/** Known by its name alone where its drive doesn't answer. */
function findPlace(path: string): Promise<Place> {
  const named = resolve(path);
  const asNamed = { folders: contains(named, homedir()) ? [] : [named], repositories: [] };
  const look = async () => {
    const [folder, home] = await Promise.all([named, homedir()].map(findRealPath));
    return {
      folders: contains(folder!, home!) ? [] : [named, folder!],
      // Many keep the settings in their home folder in a repository.
      repositories: await gitFoldersAround(folder!, home!),
    };
  };
  return withTimeout<Place>(
    look().catch(() => asNamed),
    LONGEST_LOOK_MS,
    () => asNamed,
  );
}
