import type { PictureAnswer, PictureTask } from './pictureWorker.ts';
import workerUrl from './pictureWorker.ts?worker&url';

let policy: TrustedTypePolicy | undefined;
let last: Promise<unknown> = Promise.resolve();

/**
 * Decodes, scales and encodes a picture beside the page, which would stand still meanwhile. One after another, as a large
 * one takes several hundred megabytes. Null when no form of it is small enough.
 */
export function pictureInWorker(task: PictureTask): Promise<Blob | null> {
  const picture = last.then(() => run(task));
  last = picture.catch(() => {});
  return picture;
}

async function run(task: PictureTask): Promise<Blob | null> {
  const url = new URL(workerUrl, import.meta.url).href;
  // The window starts workers only at addresses that a policy vouches for.
  policy ??= trustedTypes.createPolicy('picture-worker', { createScriptURL: own => own });
  const worker = new Worker(policy.createScriptURL(url), { type: 'module', name: 'picture' });
  try {
    const answer = await new Promise<PictureAnswer>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<PictureAnswer>) => resolve(data);
      worker.onerror = event => {
        event.preventDefault();
        reject(new Error(event.message || 'Failed to decode image.'));
      };
      worker.postMessage(task, task.source instanceof ImageBitmap ? [task.source] : []);
    });
    if ('error' in answer) throw new Error(answer.error);
    return answer.picture;
  } finally {
    // It gives back the memory.
    worker.terminate();
  }
}
