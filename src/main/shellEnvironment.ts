import { spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { basename, delimiter, isAbsolute, resolve } from 'node:path';
import { programEnd } from '../core/programEnd.ts';
import { isObject } from '../protocol/values/values.ts';
import type { App } from '../platform/platform.ts';
import { isTerminalWindow } from '../platform/browser/terminalWindow.ts';

type ScriptMode = App['scriptMode'];

const ANSWER_MS = 5000;
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
/** They belong to the shell that was asked, not to its user. */
const IGNORED_KEYS = ['SHLVL', 'PWD', 'OLDPWD', '_'];
/** Each names one file or folder to the application, its browser or Node.js. Lists such as PATH stay as they are: their
 *  relative parts mean wherever a program is started. */
const PLACES =
  /^(HOME|TMPDIR|TMP|TEMP|XDG_\w+_(HOME|DIR)|XAUTHORITY|SSL_CERT_(FILE|DIR)|NODE_EXTRA_CA_CERTS|OVSEARCH_PATH|ORVANTEEL_(CHROMIUM|PLUGIN_REPO|DESKTOP_USER_DATA_DIR))$/;

/**
 * Goes to the user's home folder, where a start from the menu is, too. Whoever starts the application in a project hasn't
 * opened that yet, and programs such as npx take settings and other programs from the folders around them.
 */
export async function leaveStartFolder(): Promise<void> {
  const { env } = process;
  for (const [name, place] of Object.entries(env)) {
    if (place === undefined || isAbsolute(place) || !PLACES.test(name)) continue;
    // An empty name would lead to the folder that we are in.
    if (place) env[name] = resolve(place);
    else delete env[name];
    // Node.js reads them when they are first needed, by the name that it was started with.
    if (name === 'NODE_EXTRA_CA_CERTS') (await import('node:tls')).createSecureContext();
  }
  delete env.PWD;
  delete env.OLDPWD;
  try {
    process.chdir(homedir());
  } catch {
    process.chdir('/');
  }
}

/** Removes what npm has put into the environment for its scripts, and what our own start script had to set aside. */
export function leaveStartersVariables(): void {
  const { env } = process;
  if (env.ORVANTEEL_NODE_OPTIONS) env.NODE_OPTIONS = env.ORVANTEEL_NODE_OPTIONS;
  delete env.ORVANTEEL_NODE_OPTIONS;
  if (!env.npm_lifecycle_event) return;
  const folders = (env.PATH ?? '').split(delimiter);
  const first = folders.findIndex(folder => !/[\\/](node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder));
  if (first > 0) env.PATH = folders.slice(first).join(delimiter);
  for (const name of Object.keys(env)) {
    if (/^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name)) delete env[name];
  }
}

/** A folder for temporary files that can't be used would keep the browser from starting, and others from their work;
 *  the system's own serves as well. */
export function leaveUnusableTemporaryFolders(): void {
  if (process.platform === 'win32') return;
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) {
    const folder = process.env[name];
    if (!folder) continue;
    try {
      accessSync(folder, constants.W_OK | constants.X_OK);
    } catch (error) {
      console.warn(`${name} names a folder that can't be used: ${(error as Error).message}`);
      delete process.env[name];
    }
  }
}

/** What was set up there, such as a virtual environment, is what its user wants. */
export function isStartedInTerminal(): boolean {
  return [0, 1, 2].some(isTerminalWindow);
}

/**
 * An application that is started from the desktop doesn't get what the user's shell sets up, first of all the PATH to
 * their tools. Every program started after this does. Never fails, but answers what went wrong.
 */
export async function adoptShellEnvironment(scriptMode: ScriptMode): Promise<string | undefined> {
  if (process.platform === 'win32') return undefined;
  try {
    const environment = await readShellEnvironment(scriptMode);
    for (const name of [...IGNORED_KEYS, ...Object.keys(scriptMode.env)]) delete environment[name];
    Object.assign(process.env, environment);
    leaveUnusableTemporaryFolders();
    return undefined;
  } catch (error) {
    const [reason] = (error instanceof Error ? error.message : String(error)).split('\n', 1);
    const problem = `Could not read the login shell environment; tools on the shell PATH may not be found. ${reason}`;
    console.warn(`[Desktop] ${problem}`);
    return problem;
  }
}

/** What the user's shell has in its environment once it has read all its start-up files. */
export async function readShellEnvironment({ executable, env }: ScriptMode): Promise<Record<string, string>> {
  // The start-up files may print something of their own.
  const mark = `__orvanteel_env_${Math.random().toString(36).slice(2, 12)}__`;
  const script = `console.log("${mark}" + JSON.stringify(process.env) + "${mark}")`;
  // For some shells a line that begins with a quotation mark is a text and no command.
  const output = await runInShell(`exec ${quoted(executable)} -e ${quoted(script)}`, env);
  const start = output.indexOf(mark) + mark.length;
  const end = output.lastIndexOf(mark);
  if (end < start) throw new Error('The shell printed no environment.');
  try {
    return parseEnvironment(output.slice(start, end));
  } catch {
    throw new Error('The shell printed an environment that could not be read.');
  }
}

/** Resolves with all that was printed. */
function runInShell(command: string, env: Record<string, string>): Promise<string> {
  const shell = loginShell();
  // The C shells take -l only alone. Their other sign of a login shell is the name that they are started by.
  const takesLogin = !/^t?csh$/.test(basename(shell));
  const child = spawn(shell, takesLogin ? ['-i', '-l', '-c', command] : ['-i', '-c', command], {
    ...(!takesLogin && { argv0: `-${basename(shell)}` }),
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'ignore'],
    // An interactive shell would take over the terminal that we may have been started from.
    detached: true,
  });
  return new Promise<string>((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    const giveUp = (reason: string) => {
      reject(new Error(reason));
      try {
        // Together with what its start-up files are waiting for.
        if (child.pid) process.kill(-child.pid, 'SIGKILL');
      } catch {
        // It has just ended.
      }
    };
    const timer = setTimeout(giveUp, ANSWER_MS, `The login shell did not answer within ${ANSWER_MS} ms.`);
    child.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk);
      size += chunk.length;
      if (size > MAX_OUTPUT_BYTES) giveUp('The login shell printed more than 4 MiB.');
    });
    child.once('exit', () => clearTimeout(timer));
    programEnd(child).then(code => {
      if (code === 0) resolve(Buffer.concat(chunks).toString());
      else reject(new Error(`${shell} ended with ${child.signalCode ?? `exit code ${code}`}.`));
    }, reject);
  });
}

function loginShell() {
  if (process.env.SHELL) return process.env.SHELL;
  try {
    return userInfo().shell || '/bin/zsh';
  } catch {
    // The user database doesn't know this user.
    return '/bin/zsh';
  }
}

function quoted(text: string) {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}

function parseEnvironment(json: string): Record<string, string> {
  const environment: unknown = JSON.parse(json);
  if (!isObject(environment)) throw new TypeError('An environment is an object.');
  return environment;
}
