import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { isFilledText } from '../../../protocol/values/values.ts';
import { usersEnvironment, usersPath } from '../../environment.ts';
import { findProgram, isExecutableFile, programFolders } from '../../programs.ts';
import { findBundledRipgrep } from '../../ripgrep.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import { getMcpConfigPath, pathsOfUsersServers } from '../../mcp/mcpConfigFile.ts';
import { isFolder } from '../../storage/files/folders.ts';
import { contains, findRealPath } from '../../storage/files/realPath.ts';
import { CODEX_DIR_NAME, getOrvanteelHomeDir } from '../../storage/identity.ts';
import {
  includedSettings,
  liesInPlainRepository,
  placesOfUserHooks,
  REPOSITORY_FOLDERS,
} from './lookingGit.ts';
import { unaskedPrograms } from './safeCommands.ts';

/** What the model may change there without a question: all else is the application's own. */
const OPEN_FOLDERS = [
  'rules',
  'skills',
  'commands',
  'plans',
  'mcp-outputs',
  join('desktop', 'worktrees'),
  join('desktop', 'plugin-data'),
];
const SETTINGS_FILES = ['settings.json', 'mcp.json'];

/** In the home folder: where these systems and their shells keep what they start, without a dot before the name. */
const FOLDERS_OF_SYSTEM: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['Library'],
  win32: ['AppData/Roaming', 'Documents/PowerShell', 'Documents/WindowsPowerShell'],
};

let windowDataFolders: string[] = [];

/** Where the window's browser keeps its profile, which decides what else runs in the window. */
export function protectWindowData(...folders: string[]) {
  windowDataFolders = folders;
}

/**
 * Files can be written without a question, so those are refused that decide what else is asked, hold what the user keeps
 * with us, or have programs run by commands that need no question either. Links don't help, whichever way they lead.
 * Answers the real path that was checked, which is the one to write to: a link may change at any time.
 */
export async function refuseProtectedFile(path: string, workspaceRoot: string): Promise<string> {
  const target = await findRealPath(path);
  await refuseOwnFile(path, target, workspaceRoot);
  if (
    isPartOfRepository(target) ||
    (await isHiddenInHome(path, target, workspaceRoot)) ||
    (await isOneOf([...startFiles(), ...(await placesOfUserHooks(workspaceRoot))], target)) ||
    (await isOneOf(await includedSettings(workspaceRoot, dirname(target)), target)) ||
    (await isProgram(target, workspaceRoot))
  ) {
    throw new Error(
      `Refusing to change ${path}: programs may start from it. Change it with run_terminal_cmd, which asks the user.`,
    );
  }
  return target;
}

/** A link goes itself, and what it leads to stays. Answers where the one that goes lies. */
export async function refuseProtectedDeletion(path: string, workspaceRoot: string): Promise<string> {
  const place = join(await findRealPath(dirname(path)), basename(path));
  await refuseOwnFile(path, place, workspaceRoot);
  return place;
}

async function refuseOwnFile(path: string, target: string, workspaceRoot: string) {
  const ownFiles = [getOrvanteelHomeDir(), join(workspaceRoot, CODEX_DIR_NAME)]
    .flatMap(folder => SETTINGS_FILES.map(name => join(folder, name)))
    .concat(join(getOrvanteelHomeDir(), 'config.json'), getMcpConfigPath(await loadConfig()));
  if ((await isOwnData(target)) || isProjectSettings(target) || (await isOneOf(ownFiles, target))) {
    throw new Error(
      `Refusing to change ${path}: it holds settings or data of Orvanteel, which only the user changes.`,
    );
  }
}

/** For a real path: whether it lies in the application's folder, outside what is open to the model. */
async function isOwnData(target: string): Promise<boolean> {
  for (const folder of windowDataFolders) if (isWithin(await findRealPath(folder), target)) return true;
  const home = await findRealPath(getOrvanteelHomeDir());
  return isWithin(home, target) && !OPEN_FOLDERS.some(folder => isWithin(join(home, folder), target));
}

function isProjectSettings(path: string) {
  const [folder, name = ''] = comparable(path).split(/[\\/]/).slice(-2);
  return folder === CODEX_DIR_NAME && SETTINGS_FILES.includes(name);
}

/** Settings and hooks there name programs, which the next command of Git or its like starts, as many a shell's prompt does. */
function isPartOfRepository(path: string) {
  const isNamedSo = comparable(path)
    .split(/[\\/]/)
    .some(name => REPOSITORY_FOLDERS.includes(name));
  return isNamedSo || liesInPlainRepository(dirname(path), basename(path));
}

/** Whoever opens a folder has it worked on, but not whoever opens the whole home folder. */
async function isWorkedOn(target: string, workspaceRoot: string) {
  const [home, project] = await Promise.all([homedir(), workspaceRoot].map(findRealPath));
  return isWithin(project!, target) && !isWithin(project!, home!);
}

/** Shells, desktops and tools keep what they start there, each in places of its own. */
async function isHiddenInHome(path: string, target: string, workspaceRoot: string) {
  const [home, ownFolder] = await Promise.all([homedir(), getOrvanteelHomeDir()].map(findRealPath));
  if (isWithin(ownFolder!, target) || (await isWorkedOn(target, workspaceRoot))) return false;
  const isHidden = (folder: string, file: string) => /^\.(?!\.)/.test(relative(folder, file));
  if (isHidden(home!, target) || isHidden(homedir(), path)) return true;
  // Many keep such files in a folder of their own, and only links in their places.
  const linksIn = async (folder: string) => {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.filter(entry => entry.isSymbolicLink()).map(({ name }) => join(folder, name));
  };
  const links = await Promise.all([home!, join(home!, '.config')].map(linksIn));
  // Others have named another place for them.
  const { XDG_CONFIG_HOME, XDG_DATA_HOME, XDG_RUNTIME_DIR } = process.env;
  return isOneOf(
    [
      ...links.flat().filter(link => isHidden(home!, link)),
      ...[XDG_CONFIG_HOME, XDG_DATA_HOME, XDG_RUNTIME_DIR].filter(isFilledText),
      ...(FOLDERS_OF_SYSTEM[process.platform] ?? []).map(name => join(home!, name)),
    ],
    target,
  );
}

/** Read by every shell, git or rg that starts, or when the application asks for the user's environment. */
function startFiles(): string[] {
  const home = homedir();
  const { ZDOTDIR, XDG_CONFIG_HOME, ...env } = usersEnvironment();
  const config = XDG_CONFIG_HOME || join(home, '.config');
  return [
    ...['.zshenv', '.zprofile', '.zshrc', '.zlogin'].map(name => join(ZDOTDIR || home, name)),
    ...['.profile', '.bash_profile', '.bash_login', '.bashrc', '.gitconfig'].map(name => join(home, name)),
    ...[join(config, 'fish'), join(config, 'git')],
    ...[env.BASH_ENV, env.GIT_CONFIG_GLOBAL, env.GIT_CONFIG_SYSTEM, env.RIPGREP_CONFIG_PATH].filter(
      isFilledText,
    ),
  ];
}

/** Written over, a program would do anything under a name that the user knows, or that nobody is asked for. */
async function isProgram(target: string, workspaceRoot: string) {
  if (!(await isWorkedOn(target, workspaceRoot))) {
    if (await isInstalled(target, workspaceRoot)) return true;
    // They may be given folders to work in, which the model may write to.
    if (await isOneOf(await pathsOfUsersServers(await loadConfig()), target, isSamePath)) return true;
  }
  if (!(await isExecutableFile(target))) return false;
  const programs = await Promise.all([
    findBundledRipgrep(),
    ...unaskedPrograms.flatMap(name => [findProgram(name), findProgram(name, usersPath())]),
  ]);
  return isOneOf(programs.filter(isFilledText), target);
}

/** Programs in the PATH read and start much of what was installed with them, and shells do as they begin. */
async function isInstalled(target: string, workspaceRoot: string) {
  const named = programFolders(usersPath());
  const folders = await findRealPaths(named);
  if (folders.includes(dirname(target)) && (await isExecutableFile(target))) return true;
  const [home, project, ownFolder] = await Promise.all(
    [homedir(), workspaceRoot, getOrvanteelHomeDir()].map(findRealPath),
  );
  // It may be a link into such a place.
  if (isWithin(ownFolder!, target)) return false;
  // "bin" may be a link, too. Conda often has no more than its "condabin" there.
  const around = [...named, ...folders].filter(folder => /bin$/.test(basename(folder))).map(dirname);
  const holding = (await findRealPaths([...new Set(around)])).filter(
    folder => isWithin(folder, target) && !isWithin(folder, home!) && !isWithin(folder, project!),
  );
  // Without it, the folder is one in which somebody keeps programs beside notes and other work.
  return (await Promise.all(holding.map(folder => isFolder(join(folder, 'lib'))))).includes(true);
}

/** Without those that the system refuses to go to, as nothing starts from there. */
async function findRealPaths(paths: string[]): Promise<string[]> {
  const places = await Promise.all(paths.map(path => findRealPath(path).catch(() => null)));
  return places.filter(place => place !== null);
}

/** Each may be a folder, too, unless only the very same path `matches`. */
async function isOneOf(paths: string[], target: string, matches = isWithin): Promise<boolean> {
  const file = await stat(target).catch(() => null);
  const found = await Promise.all(
    paths.map(async path => {
      const place = await findRealPath(path).catch(() => null);
      // The system refuses to go there, so nothing reads it.
      if (place === null) return false;
      if (matches(place, target)) return true;
      if (!file || file.nlink < 2) return false;
      const other = await stat(path).catch(() => null);
      return other?.ino === file.ino && other.dev === file.dev;
    }),
  );
  return found.includes(true);
}

/** For real paths. */
function isWithin(folder: string, path: string) {
  return contains(comparable(folder), comparable(path));
}

function isSamePath(one: string, other: string) {
  return comparable(one) === comparable(other);
}

/** Some file systems take different spellings for one name; a name that is refused for nothing does little harm. */
function comparable(path: string) {
  const plain = path.normalize('NFC').toLowerCase();
  // Windows drops blanks and dots at the end of a name, and what follows a colon names a part of the same file.
  return process.platform === 'win32' ? plain.replace(/(?<!^[a-z]):[^\\]*|[. ]+(?=\\|$)/g, '') : plain;
}
