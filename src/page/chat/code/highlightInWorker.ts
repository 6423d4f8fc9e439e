/*
 * Sends code to one worker at a time and turns its answers back into promises. Requests made in
 * the same turn gather in the outbox, and a microtask posts them together; the callbacks of each
 * promise wait in a map until the answer with their id settles them. The worker starts with the
 * first batch; when it reports an error, all that wait are rejected, and the next batch starts
 * another.
 */
import type { HighlightAnswer, HighlightOptions, HighlightRequest } from './highlightWorker.ts';
import workerUrl from './highlightWorker.ts?worker&url';

interface Waiting {
  resolve(html: string): void;
  reject(error: Error): void;
}

let policy: TrustedTypePolicy | undefined;
let worker: Worker | undefined;
let lastId = 0;
const waitingById = new Map<number, Waiting>();
/** What one drawing asks for goes as one message. */
let outbox: HighlightRequest[] = [];

export function highlightInWorker(code: string, options: HighlightOptions): Promise<string> {
  return new Promise((resolve, reject) => {
    const id = ++lastId;
    waitingById.set(id, { resolve, reject });
    // Only the push that makes the length 1 plans a sending; later ones join its batch.
    if (outbox.push({ id, code, options }) === 1) queueMicrotask(send);
  });
}

function send() {
  try {
    worker ??= startWorker();
    worker.postMessage(outbox);
  } catch (error) {
    fail(error instanceof Error ? error.message : String(error));
  }
  // Posting has copied the batch by now, and after a failure its promises are rejected already.
  outbox = [];
}

function startWorker() {
  const url = new URL(workerUrl, import.meta.url).href;
  // The window starts workers only at addresses that a policy vouches for.
  policy ??= trustedTypes.createPolicy('highlight-worker', { createScriptURL: own => own });
  const started = new Worker(policy.createScriptURL(url), { type: 'module', name: 'highlight' });
  started.onmessage = ({ data }: MessageEvent<HighlightAnswer[]>) => data.forEach(settle);
  started.onerror = event => {
    event.preventDefault();
    started.terminate();
    worker = undefined;
    fail(event.message || 'The highlighter could not be started.');
  };
  return started;
}

function settle(answer: HighlightAnswer) {
  const waiting = waitingById.get(answer.id);
  waitingById.delete(answer.id);
  if ('html' in answer) waiting?.resolve(answer.html);
  else waiting?.reject(new Error(answer.error));
}

function fail(reason: string) {
  const all = [...waitingById.values()];
  waitingById.clear();
  for (const { reject } of all) reject(new Error(reason));
}
