import { execFile, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { objectsIn } from '../../protocol/values.ts';
import { isProcessAlive, isProcessTreeAlive, killProcessTree, readLinuxStart } from '../processTree.ts';
import { createFolder, writeRenewableJson } from '../storage/atomicWrites.ts';
import { getOrvanteelHomeDir } from '../storage/identity.ts';
import { readJsonFile } from '../storage/jsonFile.ts';

interface NotedProcess {
  pid: number;
  /** Tells it from a later process that was given the same number. */
  started: string;
}

/**
 * The programs that run as MCP servers. Not all of them end when their input does, and those that were started by
 * another program, such as npx, live on when the application is killed. So each is also noted on disk, and the next
 * start ends what is left.
 */
class ServerProcesses {
  readonly #running = new Map<number, { noted: NotedProcess; end: () => Promise<void> }>();
  #writes: Promise<void> = Promise.resolve();
  #isNoteDue = false;

  get isAnyRunning(): boolean {
    return this.#running.size > 0;
  }

  /** `end` ends it in the usual, patient way. */
  add(child: ChildProcess, end: () => Promise<void>): void {
    const { pid } = child;
    if (pid === undefined) return;
    this.#running.set(pid, { noted: { pid, started: startOf(pid) }, end });
    this.#note();
  }

  remove({ pid }: ChildProcess): void {
    if (pid !== undefined && this.#running.delete(pid)) this.#note();
  }

  async endAll(): Promise<void> {
    await Promise.allSettled([...this.#running.values()].map(({ end }) => end()));
  }

  /** At once, for a process that has no time left. */
  killAll(): void {
    for (const pid of this.#running.keys()) killProcessTree(pid);
  }

  /** Ends what an earlier run of the application has left behind. Call it before anything is started. */
  endLeftovers(): Promise<void> {
    return this.#afterWrites(async () => {
      const noted = await readJsonFile(notesPath(), 'load', '[MCP] Cannot read the noted processes:');
      const processes = objectsIn(noted);
      for (const { pid, started } of processes) {
        const isNumber = Number.isInteger(pid) && pid > 1 && !this.#running.has(pid);
        if (isNumber && (await isLeftover(pid, started))) killProcessTree(pid);
      }
      if (processes.length > 0) this.#note();
    });
  }

  #note() {
    if (this.#isNoteDue) return;
    this.#isNoteDue = true;
    void this.#afterWrites(async () => {
      this.#isNoteDue = false;
      await createFolder(join(getOrvanteelHomeDir(), 'desktop'));
      await writeRenewableJson(
        notesPath(),
        [...this.#running.values()].map(({ noted }) => noted),
      );
    });
  }

  #afterWrites(step: () => Promise<void>): Promise<void> {
    this.#writes = this.#writes.then(step).catch(error => {
      console.warn('[MCP] Cannot note the running processes:', error);
    });
    return this.#writes;
  }
}

export const serverProcesses = new ServerProcesses();

const notesPath = () => join(getOrvanteelHomeDir(), 'desktop', 'mcp-processes.json');

function startOf(pid: number): string {
  return (process.platform === 'linux' && readLinuxStart(pid)) || String(Date.now());
}

async function isLeftover(pid: number, started: unknown): Promise<boolean> {
  if (process.platform === 'linux') {
    const start = readLinuxStart(pid);
    if (start) return start === started;
    // The number isn't given away while a process of its group lives.
    const boot = readLinuxStart(process.pid)?.split(' ')[0];
    return boot !== undefined && boot === String(started).split(' ')[0] && isProcessTreeAlive(pid);
  }
  if (!isProcessAlive(pid)) return false;
  const [program, ...args] =
    process.platform === 'win32'
      ? [
          join(
            process.env.SystemRoot ?? 'C:\\Windows',
            'System32',
            'WindowsPowerShell',
            'v1.0',
            'powershell.exe',
          ),
          '-NoProfile',
          '-Command',
          `(Get-Process -Id ${pid}).StartTime.ToUniversalTime().ToString('o')`,
        ]
      : ['/bin/ps', '-o', 'lstart=', '-p', String(pid)];
  const env = { ...process.env, LC_ALL: 'C' };
  const { stdout } = await promisify(execFile)(program!, args, { env, windowsHide: true }).catch(() => ({
    stdout: '',
  }));
  return Math.abs(Date.parse(stdout.trim()) - Number(started)) < 3000;
}
