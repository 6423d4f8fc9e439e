import { spawn } from 'node:child_process';
import { dirname, join, resolve } from 'node:path';
import { lookingEnvironment, usersEnvironment } from '../../environment.ts';
import { endWithApplication, isExecutableFile } from '../../programs.ts';

const PROGRAM_NAME = process.platform === 'win32' ? 'ovsearch.exe' : 'ovsearch';
/** A search ends with it when ripgrep should answer although the index is up to date. */
const FALLBACK_WITH_INDEX_READY = 10;
/** And with this one when there is no use for an index. */
const FALLBACK_WITHOUT_INDEX = 11;
const PATH_COMMAND_LIMIT_MS = 10_000;
const MAX_CHANGED_PATHS_BYTES = 20 * 1024 * 1024;
const MAX_ERROR_CHARS = 4096;
/** Folders above each of those in which a developer's own build may lie. */
const MAX_PARENTS = 7;

const isDebugging = process.env.ORVANTEEL_OVSEARCH_DEBUG === '1';
const extraSearchRoots = new Set<string>();
let installation: { resourcesDir?: string; packaged: boolean } = { packaged: true };

/** Until this is called only OVSEARCH_PATH and the added folders count. */
export function setOvsearchInstallation(app: { resourcesDir: string; packaged: boolean }): void {
  installation = app;
}

export function addOvsearchSearchRoot(folder: string): void {
  extraSearchRoots.add(resolve(folder));
}

export function debugOvsearch(message: string): void {
  if (isDebugging) console.info(`[ovsearch] ${message}`);
}

export type OvsearchAnswer = { rows: string[] } | { fallback: string; index: 'ready' | 'not ready' | 'none' };

/** The search program at work for one workspace. */
export class Ovsearch {
  readonly #binary: string;
  readonly #workspaceRoot: string;

  constructor(binary: string, workspaceRoot: string) {
    this.#binary = binary;
    this.#workspaceRoot = resolve(workspaceRoot);
  }

  static async find(workspaceRoot: string): Promise<Ovsearch | null> {
    for (const candidate of candidates()) {
      if (await isExecutableFile(candidate)) return new Ovsearch(candidate, workspaceRoot);
    }
    return null;
  }

  /** Never fails: ripgrep can answer instead. */
  async search(options: string[], stopSignal?: AbortSignal): Promise<OvsearchAnswer> {
    try {
      const { code, output, errors } = await this.#run('search', options, { stopSignal });
      // With code 1 and an error Node.js ends too when it can't start, and that says nothing about the files.
      if (code === 0 || (code === 1 && (output || !errors.trim()))) {
        return { rows: output.split(/\r?\n/).filter(Boolean) };
      }
      return {
        fallback: errors.trim() || `exit code ${code ?? 'none'}`,
        index:
          code === FALLBACK_WITH_INDEX_READY
            ? 'ready'
            : code === FALLBACK_WITHOUT_INDEX
              ? 'none'
              : 'not ready',
      };
    } catch (error) {
      return { fallback: messageOf(error), index: 'not ready' };
    }
  }

  /** Which of the paths it would search. */
  searchablePaths(paths: string[]): Promise<string[]> {
    return this.#selectPaths('filter-paths', paths);
  }

  /** Which of the paths differ from what the index knows. */
  changedPaths(paths: string[]): Promise<string[]> {
    return this.#selectPaths('snapshot-changed-paths', paths);
  }

  /** Every path that differs from what the index knows. */
  allChangedPaths(): Promise<string[]> {
    return this.#runPathCommand('snapshot-dirty-paths', '', MAX_CHANGED_PATHS_BYTES);
  }

  async #selectPaths(command: string, paths: string[]): Promise<string[]> {
    if (paths.length === 0) return [];
    const input = paths.map(path => `${path}\0`).join('');
    return this.#runPathCommand(command, input, Buffer.byteLength(input));
  }

  async #runPathCommand(command: string, input: string, maxOutputBytes: number): Promise<string[]> {
    const limits = {
      timeMs: PATH_COMMAND_LIMIT_MS,
      outputBytes: maxOutputBytes,
      errorChars: MAX_ERROR_CHARS,
    };
    const { code, output, errors } = await this.#run(command, [], { input, limits });
    if (code !== 0) throw new Error(errors.trim() || `${command} exited with code ${code}`);
    return [...new Set(output.split('\0').filter(Boolean))];
  }

  async #run(
    command: string,
    options: string[],
    {
      input,
      limits = { timeMs: 0, outputBytes: Infinity, errorChars: Infinity },
      stopSignal,
    }: {
      input?: string;
      limits?: { timeMs: number; outputBytes: number; errorChars: number };
      stopSignal?: AbortSignal;
    },
  ): Promise<{ code: number | null; output: string; errors: string }> {
    // What ours is told to load is not meant for the program: it could fail, or print between the rows.
    const { NODE_OPTIONS: _options, NODE_EXTRA_CA_CERTS: _certificates, ...env } = lookingEnvironment();
    return new Promise((resolve, reject) => {
      const child = spawn(this.#binary, [command, '--root', this.#workspaceRoot, ...options], {
        cwd: this.#workspaceRoot,
        env,
        stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
        windowsHide: true,
        signal: stopSignal,
      });
      endWithApplication(child);
      const fail = (error: Error) => {
        clearTimeout(timer);
        child.kill();
        reject(error);
      };
      const timer = limits.timeMs
        ? setTimeout(() => fail(new Error(`${command} timed out`)), limits.timeMs)
        : undefined;
      const output: Buffer[] = [];
      let outputBytes = 0;
      let errors = '';
      child.stdout!.on('data', (data: Buffer) => {
        outputBytes += data.length;
        if (outputBytes > limits.outputBytes) fail(new Error(`${command} returned too much output`));
        else output.push(data);
      });
      child.stderr!.setEncoding('utf8').on('data', (text: string) => {
        if (errors.length < limits.errorChars) errors += text;
      });
      child.on('error', fail);
      child.stdin?.once('error', fail).end(input);
      child.once('close', code => {
        clearTimeout(timer);
        try {
          resolve({ code, output: Buffer.concat(output).toString(), errors });
        } catch (error) {
          // More than fits into a text.
          reject(error);
        }
      });
    });
  }
}

export function messageOf(error: unknown): string {
  return (error as Error | null)?.message || String(error);
}

/** An opened project must not be able to slip in a program of its own, so only a developer's build looks around. */
function candidates(): Set<string> {
  const { resourcesDir, packaged } = installation;
  const { OVSEARCH_PATH } = usersEnvironment();
  const paths = new Set<string>();
  if (OVSEARCH_PATH) paths.add(resolve(OVSEARCH_PATH));
  if (resourcesDir) paths.add(join(resourcesDir, PROGRAM_NAME));
  for (const root of extraSearchRoots) paths.add(join(root, 'resources', PROGRAM_NAME));
  if (packaged) return paths;
  for (const start of [...(resourcesDir ? [resourcesDir] : []), process.cwd(), ...extraSearchRoots]) {
    let folder = start;
    for (let parents = 0; parents <= MAX_PARENTS; parents++, folder = dirname(folder)) {
      paths.add(join(folder, PROGRAM_NAME));
      paths.add(join(folder, 'ovsearch', 'target', 'release', PROGRAM_NAME));
      paths.add(join(folder, 'target', 'release', PROGRAM_NAME));
    }
  }
  return paths;
}
