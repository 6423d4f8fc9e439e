import { createHash } from 'node:crypto';
import { mkdir, rm, rmdir, stat } from 'node:fs/promises';
import { createConnection, createServer, type Server } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

/** Systems refuse longer names of sockets. */
const LONGEST_SOCKET_PATH = 100;

/** One holder per folder. The lock is a local socket that only a living holder answers, so one that crashed
 *  never stands in the way, whoever has its process id by now. */
export class InstanceLock {
  readonly #server: Server;

  /** Null when another process holds the folder; that one is told. */
  static async take(folder: string, onAsked: () => void): Promise<InstanceLock | null> {
    await mkdir(folder, { recursive: true });
    const path = socketPath(folder);
    for (;;) {
      const server = await listen(path, onAsked);
      if (server) return new InstanceLock(server);
      if (await holderAnswers(path)) return null;
      await removeStale(path);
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
  return join(tmpdir(), `orvanteel-${userInfo().uid}-${digest}.sock`);
}

async function listen(path: string, onAsked: () => void): Promise<Server | null> {
  const server = createServer(socket => {
    socket.on('error', () => {});
    socket.end('here');
    onAsked();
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

/** A holder that is too busy to answer still accepts, and still holds. */
function holderAnswers(path: string): Promise<boolean> {
  return new Promise(resolve => {
    let connected = false;
    const socket = createConnection(path);
    const finish = () => {
      clearTimeout(patience);
      socket.destroy();
      resolve(connected);
    };
    const patience = setTimeout(finish, 2000);
    socket.on('connect', () => (connected = true));
    socket.on('data', finish);
    socket.on('error', finish);
    socket.on('close', finish);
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
    await new Promise(resolve => setTimeout(resolve, 20));
    return;
  }
  try {
    if (!(await holderAnswers(path))) await rm(path, { force: true });
  } finally {
    await rmdir(removing);
  }
}
