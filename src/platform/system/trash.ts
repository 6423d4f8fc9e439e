import { cp, lstat, mkdir, open, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';

interface TrashFolder {
  path: string;
  /** Recorded paths are relative to it; null in the user's own trash, which records whole paths. */
  topFolder: string | null;
}

/** Moves an entry to the trash as desktops on Linux share it. A link itself is moved, never what it leads to. */
export async function moveToFreedesktopTrash(path: string) {
  const whole = resolve(path);
  const entry = join(await realpath(dirname(whole)), basename(whole));
  const { dev } = await lstat(entry);
  const homeTrash: TrashFolder = {
    path: join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash'),
    topFolder: null,
  };
  await mkdir(homeTrash.path, { recursive: true, mode: 0o700 });
  if ((await stat(homeTrash.path)).dev === dev) return moveInto(homeTrash, entry);
  const trash = await trashOfDisk(entry, dev);
  if (trash) return moveInto(trash, entry);
  // A disk on which this user cannot have a trash: the user's own takes a copy first.
  await moveInto(homeTrash, entry);
}

async function move(from: string, to: string) {
  try {
    return await rename(from, to);
  } catch (error) {
    // Another disk, or the same one mounted twice. In a container, even a folder's own disk may refuse to move it.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
  }
  await cp(from, to, {
    recursive: true,
    verbatimSymlinks: true,
    preserveTimestamps: true,
    errorOnExist: true,
  });
  await rm(from, { recursive: true });
}

async function moveInto(trash: TrashFolder, entry: string) {
  const files = join(trash.path, 'files');
  const infos = join(trash.path, 'info');
  await mkdir(files, { recursive: true, mode: 0o700 });
  await mkdir(infos, { recursive: true, mode: 0o700 });
  const recorded = trash.topFolder === null ? entry : relative(trash.topFolder, entry);
  const text = `[Trash Info]\nPath=${recorded.split('/').map(encodeURIComponent).join('/')}\nDeletionDate=${localTime(new Date())}\n`;

  for (let n = 1; ; n++) {
    const name = numberedName(basename(entry), n);
    const target = join(files, name);
    const info = join(infos, `${name}.trashinfo`);
    // Made first and only once, the record reserves the name.
    const record = await open(info, 'wx', 0o600).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return null;
      throw error;
    });
    if (!record) continue;
    try {
      try {
        await record.writeFile(text);
      } finally {
        await record.close();
      }
      if (await exists(target)) {
        await rm(info);
        continue;
      }
      await move(entry, target);
      return;
    } catch (error) {
      // What has arrived in the trash keeps its record, or nobody could bring it back.
      if (!(await exists(target))) await rm(info, { force: true });
      else if (await exists(entry))
        throw new Error(`Not all of ${entry} could be moved to the trash.`, { cause: error });
      throw error;
    }
  }
}

/** The trash at the top of the disk that holds the entry, or null when this user can have none there. */
async function trashOfDisk(entry: string, dev: number): Promise<TrashFolder | null> {
  let topFolder = dirname(entry);
  while (topFolder !== '/' && (await stat(dirname(topFolder))).dev === dev) topFolder = dirname(topFolder);
  if ((await stat(topFolder)).dev !== dev)
    throw new Error(`${entry} is a disk of its own and cannot be moved to the trash.`);
  const user = process.getuid!();

  // One that the administrator has made for all, which must not let others interfere.
  const shared = join(topFolder, '.Trash');
  const common = await lstat(shared).catch(() => null);
  if (common?.isDirectory() && common.mode & 0o1000) {
    const own = join(shared, String(user));
    if (await ownFolder(own, user)) return { path: own, topFolder };
  }
  const own = join(topFolder, `.Trash-${user}`);
  if (!(await ownFolder(own, user))) return null;
  // The disk's top can be a project, whose next commit must not take up what was deleted.
  await writeFile(join(own, '.gitignore'), '*\n', { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  return { path: own, topFolder };
}

/** Makes the folder when it is missing. A link, or somebody else's folder, could lead the files anywhere. */
async function ownFolder(path: string, user: number) {
  await mkdir(path, { mode: 0o700 }).catch(() => {});
  const found = await lstat(path).catch(() => null);
  return found !== null && found.isDirectory() && found.uid === user;
}

function numberedName(name: string, n: number) {
  const number = n === 1 ? '' : `.${n}`;
  // The record's longer name has to fit too.
  while (Buffer.byteLength(name + number) > 240) name = Array.from(name).slice(0, -1).join('');
  return name + number;
}

async function exists(path: string) {
  return (await lstat(path).catch(() => null)) !== null;
}

function localTime(date: Date) {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
}
