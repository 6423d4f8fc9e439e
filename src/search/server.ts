import { rmSync, statSync, watch } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { isProcessAlive } from '../core/processTree.ts';
import { createFolder } from '../core/storage/files/folders.ts';
import { hashText } from '../core/storage/identity.ts';
import { notReady, type Answer, type Request } from './answer.ts';
import { SOCKET } from './client.ts';
import { DoubtError } from './doubtError.ts';
import { FileIndex } from './fileIndex.ts';
import { statusOf } from './fileStatus.ts';
import { findIndexFolder } from './indexFolder.ts';
import { changedPaths, pathsAnswer, searchablePaths, splitPaths } from './pathCommands.ts';
import { readSearchOptions, search } from './search.ts';
import { findRipgrep, stateOfOurProgram } from './selfCommand.ts';
import { rememberReason } from './withoutServer.ts';

const IDLE_LIMIT_MS = 10 * 60_000;
/** How often it finds out whether anybody still needs it. */
const CHECK_MS = 30_000;
/** A search of 250,000 files takes a tenth of it. What takes longer is finished for the searches to come. */
const ANSWER_LIMIT_MS = 2000;
/** Longer than anybody waits for an answer. */
const CONNECTION_LIMIT_MS = 60_000;

/** Keeps the index of a folder at hand for others, the caller first. Fails when another server does so already. */
export async function startServer(root: string, caller: number): Promise<void> {
  const { indexFolder, realRoot } = await findIndexFolder(root);
  await createFolder(indexFolder);
  process.chdir(indexFolder);
  // Several searches may start a server at once. This name is no file: the system frees it when its process ends.
  await listen(
    createServer(socket => socket.destroy()),
    `\0ovsearch-${hashText(process.cwd())}`,
  );
  // Left by one that was killed.
  rmSync(SOCKET, { force: true });
  const server = createServer({ allowHalfOpen: true });
  await listen(server, SOCKET);
  await new SearchServer(realRoot, server, caller).open();
}

function listen(server: Server, path: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(path, resolve);
  });
}

/** Its working folder is that of the index. It ends when nobody needs it any more, and whenever it can't be sure. */
class SearchServer {
  readonly #root: string;
  readonly #server: Server;
  readonly #program = stateOfOurProgram();
  #index: FileIndex | undefined;
  /** The programs that searched. */
  readonly #callers: Set<number>;
  #lastRequestAt = performance.now();
  #openRequests = 0;
  #endReason: string | undefined;
  #isDone = false;

  constructor(root: string, server: Server, caller: number) {
    this.#root = root;
    this.#callers = new Set([caller]);
    this.#server = server.on('connection', socket => void this.#onConnection(socket));
    setInterval(() => this.#endWhenUseless(), CHECK_MS);
  }

  async open() {
    try {
      this.#endWhenReplaced();
      this.#index = await FileIndex.open(this.#root, await findRipgrep(), error => this.#onFailure(error));
    } catch (error) {
      this.#onFailure(error);
    }
  }

  async #onConnection(socket: Socket) {
    this.#openRequests++;
    this.#lastRequestAt = performance.now();
    // One that was stopped must not keep us running.
    const limit = setTimeout(
      () => socket.destroy(new Error('Nobody takes the answer.')),
      CONNECTION_LIMIT_MS,
    );
    try {
      const answer = JSON.stringify(await this.#answer(JSON.parse(await readAll(socket))));
      await new Promise<void>((resolve, reject) => socket.once('error', reject).end(answer, resolve));
    } catch {
      // Whoever asked has gone.
      socket.destroy();
    }
    clearTimeout(limit);
    this.#openRequests--;
    this.#exitWhenDone();
  }

  /** Null when the client can answer as well without an index. */
  async #answer(request: Request): Promise<Answer | null> {
    const index = this.#index;
    const isSearch = request.command === 'search';
    this.#callers.add(request.caller);
    try {
      if (stateOfOurProgram() !== this.#program) throw new DoubtError('The program was replaced.');
      if (index && !this.#endReason) {
        const answering = isSearch ? this.#search(index, request.options) : answerAboutPaths(index, request);
        // Whoever waited may have gone by then.
        answering.catch(error => this.#onFailure(error));
        const tooLate = isSearch ? notReady('The search takes long.') : null;
        return await Promise.race([answering, delay(ANSWER_LIMIT_MS, tooLate, { ref: false })]);
      }
    } catch (error) {
      this.#onFailure(error);
    }
    return isSearch ? notReady(this.#endReason ?? 'The index is being prepared.') : null;
  }

  async #search(index: FileIndex, options: string[]): Promise<Answer> {
    let request;
    try {
      request = readSearchOptions(options);
    } catch (error) {
      return notReady((error as Error).message);
    }
    const answer = await search(index, request);
    index.updateSoon();
    return answer;
  }

  #onFailure(error: unknown) {
    if (this.#endReason) return;
    const { message } = error as Error;
    // After a doubt a new index will do; other troubles would come again.
    const isRemembered = error instanceof DoubtError ? null : rememberReason('.', message).catch(() => {});
    void this.#end(message, isRemembered);
  }

  #endWhenUseless() {
    if (this.#openRequests > 0) return;
    for (const caller of this.#callers) if (!isProcessAlive(caller)) this.#callers.delete(caller);
    const isIdle = performance.now() - this.#lastRequestAt > IDLE_LIMIT_MS && !this.#index?.isUpdating;
    if (isIdle || this.#callers.size === 0 || statusOf(this.#root) === null) {
      void this.#end('Nobody searches any more.');
    }
  }

  /** Another server may take over, or the user's data be removed: nobody could find this one any more. */
  #endWhenReplaced() {
    const { ino } = statSync(SOCKET);
    watch('.').on('change', type => {
      if (type === 'rename' && statSync(SOCKET, { throwIfNoEntry: false })?.ino !== ino) {
        void this.#end('The index has gone.');
      }
    });
  }

  async #end(reason: string, lastStep?: Promise<void> | null) {
    // Closing the server looks as if it had been replaced.
    if (this.#endReason) return;
    this.#endReason = reason;
    this.#index?.dispose();
    this.#server.close();
    await lastStep;
    // With the project goes what was kept for it.
    if (statusOf(this.#root) === null) rmSync(process.cwd(), { recursive: true, force: true });
    this.#isDone = true;
    this.#exitWhenDone();
  }

  #exitWhenDone() {
    if (this.#isDone && this.#openRequests === 0) process.exit();
  }
}

/** Unlike Node's own helpers it leaves the socket open for the answer. */
function readAll(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let all = '';
    socket.setEncoding('utf8').on('data', text => (all += text));
    socket.once('end', () => resolve(all)).once('error', reject);
  });
}

async function answerAboutPaths(index: FileIndex, { command, input }: Request): Promise<Answer | null> {
  if (!index.isReady) return null;
  await index.refresh();
  if (command === 'snapshot-dirty-paths') return pathsAnswer([...index.changedPaths]);
  const paths = splitPaths(input);
  return pathsAnswer(
    command === 'filter-paths'
      ? searchablePaths(index.root, paths, index.isIgnored, path => index.has(path))
      : changedPaths(index, paths),
  );
}
