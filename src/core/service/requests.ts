import { fetch, type RequestInit, type Response } from 'undici';

/** Limits the wait for the answer's head; its body may take as long as it needs. */
export async function fetchWithTimeout(
  url: string,
  init: RequestInit,
  limitMs: number,
  signal?: AbortSignal,
): Promise<Response> {
  const controller = new AbortController();
  const onAbort = () => controller.abort(signal?.reason);
  if (signal?.aborted) onAbort();
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => {
    const limit = limitMs < 1000 ? `${limitMs}ms` : `${Math.round(limitMs / 1000)}s`;
    controller.abort(new Error(`Request timed out after ${limit}`));
  }, limitMs);
  try {
    return await fetch(url, { ...init, signal: controller.signal });
  } catch (error) {
    throw controller.signal.reason instanceof Error ? controller.signal.reason : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
}

/** Settles as the promise does, unless the signal fires first; the work behind the promise goes on. */
export function untilAborted<T>(promise: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return promise;
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(new DOMException('Request aborted', 'AbortError'));
    if (signal.aborted) onAbort();
    signal.addEventListener('abort', onAbort, { once: true });
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort));
  });
}

/** More than any single answer of a service needs. */
const LONGEST_ANSWER = 4_000_000;
export const ANSWER_TOO_LONG = 'The answer of the service is too long to be read. Please try again later.';

/** Of the platform's own `fetch`, or undici's. */
export type Answer = { body: AsyncIterable<Uint8Array> | null };

/** The whole body; fails once it gets too long, whatever the answer's head says. */
export async function readText(response: Answer): Promise<string> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of response.body ?? []) {
    pieces.push(piece);
    // Leaving the loop ends the answer.
    if ((length += piece.length) > LONGEST_ANSWER) throw new Error(ANSWER_TOO_LONG);
  }
  return new TextDecoder().decode(Buffer.concat(pieces));
}

export async function readJson(response: Answer): Promise<unknown> {
  return JSON.parse(await readText(response));
}

/** What the service says about a failure; nothing if that would be without end. */
export const readFailure = (response: Answer): Promise<string> =>
  readText(response).catch(error => {
    if (error.message === ANSWER_TOO_LONG) return '';
    throw error;
  });

/** Lets go of an answer whose body nobody needs, so that its connection is free again. */
export function discardBody(response: { body: { cancel(): Promise<void> } | null }) {
  response.body?.cancel().catch(() => {});
}
