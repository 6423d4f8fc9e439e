import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

/** Files by these names tell ripgrep what to skip, below the folder that they lie in. */
const RULE_FILES = ['.gitignore', '.ignore', '.rgignore'];

/** Whether a change to something of this name can change which other files are searched. */
export function decidesAboutOthers(name: string): boolean {
  return name === '.git' || RULE_FILES.includes(name);
}

/**
 * All that tells ripgrep what to skip: the rules within the folder, those of the folders above, of git's own folders
 * and of the user's settings. They are few, so that every search can read them.
 */
export function stateOfRules(root: string, foldersWithRules: Iterable<string>): string {
  const folders = [...foldersWithRules].map(folder => join(root, folder));
  for (let folder = root; folder !== dirname(folder);) folders.push((folder = dirname(folder)));
  const files = folders.flatMap(folder => [
    ...RULE_FILES.map(name => join(folder, name)),
    ...repositoryFiles(folder),
  ]);
  return [...files, ...userFiles(root)].map(stateOf).join('\0');
}

function repositoryFiles(folder: string): string[] {
  const git = join(folder, '.git');
  const files = [git, join(git, 'info', 'exclude')];
  // Another working tree of a repository has a file there that leads to the rules.
  const gitFolder = /^gitdir: (.*)/.exec(textOf(git))?.[1];
  if (gitFolder) {
    const shared = resolve(folder, gitFolder, 'commondir');
    files.push(shared, resolve(dirname(shared), textOf(shared).trim(), 'info', 'exclude'));
  }
  return files;
}

function userFiles(root: string): string[] {
  const settingsFolder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'git');
  const settings = [join(homedir(), '.gitconfig'), join(settingsFolder, 'config')];
  const named = settings
    .flatMap(file => [...textOf(file).matchAll(/^\s*excludesfile\s*=\s*"?\s*(\S+?)\s*"?\s*$/gim)])
    .map(([, path]) => resolve(root, path.replace(/^~(?=\/|$)/, homedir())));
  return [...settings, join(settingsFolder, 'ignore'), ...named];
}

/** With the time, since a list of files may have been made between two changes that cancel each other. */
function stateOf(path: string): string {
  try {
    const status = statSync(path);
    // What git does in its own folder is none of our business.
    return status.isFile() ? `${status.ctimeMs} ${readFileSync(path, 'utf8')}` : 'other';
  } catch (error) {
    return String((error as NodeJS.ErrnoException).code);
  }
}

function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
