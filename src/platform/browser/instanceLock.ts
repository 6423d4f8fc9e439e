import { createHash } from 'node:crypto';
import { mkdir, rm, rmdir, stat } from 'node:fs/promises';
import { createConnection, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { makePrivateFolder } from './privateFolder.ts';

/** Systems refuse longer names of sockets. */
const LONGEST_SOCKET_PATH = 100;

/** "leaving": its process is about to end. */
export type Holder = 'here' | 'leaving';

/** One holder per folder. The lock is a local socket that only a living holder answers, so one that crashed
 *  never stands in the way, whoever has its process id by now. */
export class InstanceLock {
  readonly #server: Server;

  /** Null when another process holds the folder; that one is told. One that is leaving is waited for. */
  static async take(folder: string, onAsked: () => Holder | void): Promise<InstanceLock | null> {
    await makePrivateFolder(folder);
    const path = socketPath(folder);
    const patience = Date.now() + 3000;
    for (let isTold = false; ;) {
      const server = await listen(path, onAsked);
      if (server) return new InstanceLock(server);
      const holder = await askHolder(path);
      if (holder === 'here') return null;
      if (holder !== 'leaving') {
        await removeStale(path);
        continue;
      }
      if (!isTold && Date.now() > patience) {
        isTold = true;
        console.log('Orvanteel is still closing; the new window opens after that.');
      }
      await sleep(50);
    }
  }

  private constructor(server: Server) {
    this.#server = server;
  }

  /** Also removes the socket. */
  release() {
    this.#server.close();
  }
}

function socketPath(folder: string) {
  const digest = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\orvanteel-${digest}`;
  const path = join(folder, 'running.sock');
  if (Buffer.byteLength(path) <= LONGEST_SOCKET_PATH) return path;
  return join(tmpdir(), `orvanteel-${process.getuid!()}-${digest}.sock`);
}

async function listen(path: string, onAsked: () => Holder | void): Promise<Server | null> {
  const server = createServer(socket => {
    socket.on('error', () => {});
    socket.end(onAsked() ?? 'here');
  });
  try {
    await new Promise<void>((resolve, reject) => server.once('error', reject).listen(path, resolve));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return null;
    throw error;
  }
  server.unref();
  return server;
}

/** Undefined when there is none. One that is too busy to answer still accepts, and still holds; one whose
 *  process ends hangs up instead. */
function askHolder(path: string): Promise<Holder | undefined> {
  return new Promise(resolve => {
    let isAccepted = false;
    const socket = createConnection(path);
    const finish = (holder: Holder | undefined) => {
      clearTimeout(patience);
      socket.destroy();
      resolve(holder);
    };
    const hungUp = () => finish(isAccepted ? 'leaving' : undefined);
    const patience = setTimeout(() => finish(isAccepted ? 'here' : undefined), 2000);
    socket.on('connect', () => (isAccepted = true));
    socket.on('data', answer => finish(answer.toString() === 'leaving' ? 'leaving' : 'here'));
    socket.on('error', hungUp);
    socket.on('close', hungUp);
  });
}

/** Of two processes that find the same stale socket, the slower one must not remove the quicker one's. */
async function removeStale(path: string) {
  const removing = `${path}.removing`;
  try {
    await mkdir(removing);
  } catch {
    const since = await stat(removing).catch(() => null);
    if (since && Date.now() - since.mtimeMs > 5000) await rmdir(removing).catch(() => {});
    await sleep(20);
    return;
  }
  try {
    if (!(await askHolder(path))) await rm(path, { force: true });
  } finally {
    await rmdir(removing);
  }
}
