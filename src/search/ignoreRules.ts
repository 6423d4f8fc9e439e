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
 * The state of all rules of ripgrep that changes within the folder don't tell of: those of the folders above, of
 * git's own folders and of the user's settings. They are few, so that every search can look.
 */
export function stateOfOutsideRules(root: string, foldersWithin: Iterable<string>): string {
  const files: string[] = [];
  for (let folder = root; folder !== dirname(folder);) {
    folder = dirname(folder);
    files.push(...RULE_FILES.map(name => join(folder, name)), ...repositoryFiles(folder));
  }
  for (const folder of foldersWithin) {
    // Links within the tree may lead to a rule file outside.
    files.push(...RULE_FILES.map(name => join(root, folder, name)), ...repositoryFiles(join(root, folder)));
  }
  return [...files, ...userFiles(root)].map(stateOf).join('\n');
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

function stateOf(path: string): string {
  try {
    const status = statSync(path, { throwIfNoEntry: false });
    // What git does in its own folder is none of our business.
    if (status?.isDirectory()) return 'folder';
    return status ? `${status.ino} ${status.size} ${status.ctimeMs}` : '';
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
