// Runs in a thread of its own: it answers what is typed into a search for files, while the main thread stays free.
import { parentPort } from 'node:worker_threads';
import { FileCatalog, type CatalogRequest } from './fileCatalog.ts';

export type WorkerMessage =
  | { type: 'catalog'; workspaceRoot: string; listing: Uint8Array }
  | { type: 'drop'; workspaceRoot: string }
  | { type: 'request'; id: number; workspaceRoot: string; request: CatalogRequest };

export interface WorkerAnswer {
  id: number;
  /** With a zero character between them, since one long text reaches the main thread much faster than a list. */
  paths: string;
}

const catalogs = new Map<string, FileCatalog>();

parentPort!.on('message', (message: WorkerMessage) => {
  const { workspaceRoot } = message;
  if (message.type === 'catalog') catalogs.set(workspaceRoot, new FileCatalog(message.listing));
  else if (message.type === 'drop') catalogs.delete(workspaceRoot);
  else {
    const catalog = catalogs.get(workspaceRoot)!;
    const answer: WorkerAnswer = { id: message.id, paths: catalog.answer(message.request).join('\0') };
    parentPort!.postMessage(answer);
    // Usually nothing is typed yet when the first answer is asked for.
    if (message.request.type !== 'list') setImmediate(() => catalog.prepare());
  }
});
