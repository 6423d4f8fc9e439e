import { execFile, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { readdir, rm } from 'node:fs/promises';
import { promisify } from 'node:util';
import { objectsIn } from '../../protocol/values/values.ts';
import { isProcessAlive, isProcessTreeAlive, killProcessTree, readLinuxStart } from '../processTree.ts';
import { writeRenewableJson } from '../storage/files/atomicWrites.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { createFolder } from '../storage/files/folders.ts';
import { getOrvanteelHomeDir } from '../storage/identity.ts';
import { readJsonFile } from '../storage/files/jsonFile.ts';
import { thisMachine } from '../storage/files/thisMachine.ts';

interface NotedProcess {
  pid: number;
  /** Tells it from a later process that was given the same number. */
  started: string;
}

/**
 * The programs that run as MCP servers. Not all of them end when their input does, and those that were started by
 * another program, such as npx, live on when the application is killed. So each is also noted on disk, and the next
 * start ends what is left. Several applications may run side by side: each has a file of its own, by its
 * machine and process id.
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
    this.#running.set(pid, { noted: { pid, started: startOf(pid, Date.now()) }, end });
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

  /** Ends what applications that are gone have left behind. Call it before anything is started. */
  endLeftovers(): Promise<void> {
    return this.#afterWrites(async () => {
      const names = await readdir(notesFolder()).catch(error => {
        if (!isMissingFileError(error)) throw error;
        return [];
      });
      for (const name of names) {
        const [, machine, pid] = /^(?:([0-9a-f]+)-)?(\d+)\.json$/.exec(name) ?? [];
        // Older versions named no machine.
        if (!pid || (machine && machine !== thisMachine())) continue;
        const path = join(notesFolder(), name);
        const noted = await readJsonFile(path, 'load', '[MCP] Cannot read the noted processes:');
        const { started, servers } = Object(noted);
        const owner = Number(pid);
        if (owner !== process.pid && (await isSameProcess(owner, started))) continue;
        for (const { pid, started } of objectsIn(servers)) {
          if (Number.isInteger(pid) && pid > 1 && (await isLeftover(pid, started))) killProcessTree(pid);
        }
        await rm(path, { force: true });
      }
    });
  }

  #note() {
    if (this.#isNoteDue) return;
    this.#isNoteDue = true;
    void this.#afterWrites(async () => {
      this.#isNoteDue = false;
      const path = join(notesFolder(), `${thisMachine()}-${process.pid}.json`);
      const servers = [...this.#running.values()].map(({ noted }) => noted);
      if (servers.length === 0) return rm(path, { force: true });
      await createFolder(notesFolder());
      const started = startOf(process.pid, Date.now() - process.uptime() * 1000);
      await writeRenewableJson(path, { started, servers });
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

const notesFolder = () => join(getOrvanteelHomeDir(), 'desktop', 'mcp-processes');

function startOf(pid: number, time: number): string {
  return (process.platform === 'linux' && readLinuxStart(pid)) || String(time);
}

async function isLeftover(pid: number, started: unknown): Promise<boolean> {
  if (process.platform !== 'linux' || readLinuxStart(pid)) return isSameProcess(pid, started);
  // The number isn't given away while a process of its group lives.
  const boot = readLinuxStart(process.pid)?.split(' ')[0];
  return boot !== undefined && boot === String(started).split(' ')[0] && isProcessTreeAlive(pid);
}

async function isSameProcess(pid: number, started: unknown): Promise<boolean> {
  if (process.platform === 'linux') return started !== undefined && readLinuxStart(pid) === started;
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
