import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, win32 } from 'node:path';
import { usersEnvironment, usersPath } from '../../environment.ts';

export type TerminalColorScheme = 'light' | 'dark';

const LOGIN_SHELLS = new Set(['zsh', 'bash', 'fish', 'sh']);
/** What the application's own start sets or needs; it would change programs that the user runs. */
const STRIP_ENV = new Set(['PREFIX', 'GTK_PATH', 'NPM_CONFIG_PREFIX', 'NODE_OPTIONS']);
const PACKAGE_MANAGER_PREFIX = 'npm_config_';

/** The program of the user's shell. */
export function pickShell(): string {
  if (process.platform === 'win32') return pickWindowsShell(process.env, isFile);
  // Not every Linux has the first one.
  const usual = ['/bin/zsh', '/bin/bash', '/bin/sh'];
  return process.env.SHELL || usual.find(isExecutable) || usual[0]!;
}

export function pickWindowsShell(env: NodeJS.ProcessEnv, exists: (path: string) => boolean): string {
  const folders = (env.PATH ?? '')
    .split(';')
    .map(folder => folder.replace(/^"|"$/g, ''))
    .filter(folder => win32.isAbsolute(folder));
  const programFiles = env.ProgramW6432 || env.ProgramFiles || 'C:\\Program Files';
  folders.push(win32.join(programFiles, 'PowerShell', '7'));
  const candidates = folders.map(folder => win32.join(folder, 'pwsh.exe'));
  const systemRoot = env.SystemRoot || 'C:\\Windows';
  candidates.push(win32.join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'));
  return candidates.find(exists) ?? (env.COMSPEC || 'cmd.exe');
}

export function shellArgs(shell: string, { isLogin = true, platform = process.platform } = {}): string[] {
  if (platform === 'win32') {
    return /^(pwsh|powershell)\.exe$/i.test(win32.basename(shell)) ? ['-NoLogo'] : [];
  }
  return isLogin && LOGIN_SHELLS.has(nameOf(shell)) ? ['-l'] : [];
}

export function defaultTitle(shell: string, cwd: string, platform = process.platform): string {
  return platform === 'win32' ? win32.basename(cwd) || cwd : nameOf(shell);
}

/** The environment of the application, without what it has for itself. In a login shell, the user's own files set
 *  anew what they want of that; any other one has it only from here. */
export function buildEnv(
  colorScheme?: TerminalColorScheme,
  { isLogin = true, source = usersEnvironment(), platform = process.platform } = {},
): Record<string, string> {
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(source)) {
    const isOurs = STRIP_ENV.has(name) || name.startsWith(PACKAGE_MANAGER_PREFIX);
    if (value !== undefined && !(isLogin && isOurs)) env[name] = value;
  }
  env.TERM = 'xterm-256color';
  env.COLORTERM = 'truecolor';
  env.LANG ||= 'en_US.UTF-8';
  env.HOME ||= homedir();
  if (platform === 'win32' && colorScheme) {
    for (const name of Object.keys(env)) if (name.toUpperCase() === 'COLORFGBG') delete env[name];
    // Foreground and background, as numbers of the 16 colours.
    env.COLORFGBG = colorScheme === 'light' ? '0;15' : '15;0';
  }
  return env;
}

/** Throws the system's reason when a shell couldn't be started there. */
export function checkShellStarts(shell: string, cwd: string) {
  if (!statSync(cwd).isDirectory()) throw new Error(`Cannot open a terminal in ${cwd}: it is not a folder.`);
  // Windows tells by itself.
  if (process.platform === 'win32') return;
  accessSync(cwd, constants.X_OK);
  const folders = usersPath().split(delimiter);
  if (!shell.includes('/') && folders.some(folder => isExecutable(join(folder, shell)))) return;
  accessSync(shell, constants.X_OK);
  if (!isFile(shell)) throw new Error(`Cannot start ${shell}: it is not a program.`);
}

function nameOf(shell: string): string {
  return shell.slice(shell.lastIndexOf('/') + 1);
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return isFile(path);
  } catch {
    return false;
  }
}
