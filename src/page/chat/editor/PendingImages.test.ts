/*
 * Tests how `PendingImages` orders, defers and drops pictures, and how the helpers for attachments
 * choose and name files. A fake preparation leaves each picture unsettled until the test finishes
 * or fails it by name, so the tests decide which one is ready first. What gets committed is
 * collected in `attached`, whose names show the resulting order.
 */
import { expect, test } from 'vitest';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { chooseImages, downloadName, withImageExtension } from './imageAttachment.ts';
import { PendingImages } from './PendingImages.ts';

/** Pictures are ready when the test says so. */
function pendingImages() {
  const attached: InlineImage[] = [];
  // Keyed by file name, so names must differ within a test. `add` calls the preparation at once,
  // so the entries exist as soon as it returns.
  const settle = new Map<string, { ready(): void; fail(message: string): void }>();
  const pending = new PendingImages<string>(
    ({ name }) =>
      new Promise((resolve, reject) => {
        settle.set(name, {
          ready: () => resolve({ name, data: `data:${name}`, mimeType: 'image/png' }),
          fail: message => reject(new Error(message)),
        });
      }),
  );
  pending.commit = image => void attached.push(image);
  const add = (...names: string[]) =>
    pending.add(
      names.map(name => new File([], name)),
      'c1',
    );
  const finish = async (name: string) => {
    settle.get(name)!.ready();
    // A timer fires after the promise callbacks that are already queued, so the picture has been
    // processed before the test looks.
    await new Promise(resolve => setTimeout(resolve));
  };
  return { pending, attached, settle, add, finish, names: () => attached.map(({ name }) => name).join() };
}

test('pictures are attached in the order in which they were added; a failed one costs only itself', async () => {
  const { settle, add, finish, names } = pendingImages();
  const adding = add('a', 'b', 'c');
  await finish('c');
  await finish('b');
  expect(names()).toBe('');
  // "a" heads the list and holds back the other two. Its failure removes it, which lets "b" and
  // "c" through together.
  settle.get('a')!.fail('Broken.');
  expect(await adding).toEqual({ errors: ['Broken.'] });
  expect(names()).toBe('b,c');
});

test('a message waits for its pictures, and is sent only with those that it was sent with', async () => {
  const { pending, attached, add, finish } = pendingImages();
  void add('a', 'b');
  expect(pending.defer('text', [])).toBe(true);
  expect(pending.defer('again', [])).toBe(false);
  await finish('a');
  // "b" is still pending, so the answer is null and the message goes on waiting.
  expect(pending.takeDeferred(attached)).toBeNull();
  await finish('b');
  expect(pending.takeDeferred(attached)).toBe('text');

  void add('c');
  pending.defer('other', [...attached]);
  await finish('c');
  // The message was deferred with "a" and "b", and "c" came in since, so three pictures are
  // expected. The slice holds just "b" and "c", hence null; the waiting ends all the same.
  expect(pending.takeDeferred(attached.slice(1))).toBeNull();
  expect(pending.get().isSubmitDeferred).toBe(false);
});

test('removing a picture that the message waits for, or adding one, holds the message back', async () => {
  const { pending, add } = pendingImages();
  void add('a');
  pending.defer('text', []);
  pending.remove(pending.get().images[0]!.id);
  expect(pending.get()).toEqual({ images: [], isSubmitDeferred: false });
  void add('b');
  pending.defer('text', []);
  // Adding cancels the deferral before it returns, so nothing needs to be awaited here.
  void add('c');
  expect(pending.get().isSubmitDeferred).toBe(false);
});

test('what was added before a reset never arrives', async () => {
  const { pending, add, finish, names } = pendingImages();
  const adding = add('a');
  // The reset raises the generation, so the result for "a" is ignored when it arrives, and no
  // error is reported.
  pending.reset();
  await finish('a');
  expect(await adding).toEqual({ errors: [] });
  expect(names()).toBe('');
});

test.each([
  [3, true, 4, 'a', ''],
  [1, true, -1, 'a,b', ''],
  [0, true, 1, 'a', ''],
  [4, true, 4, '', 'Selected model allows up to 4 images.'],
  [0, false, 4, '', 'Selected model does not support images.'],
  [0, true, 0, '', 'Selected model does not support images.'],
])(
  'with %i pictures, support %s and a maximum of %i, %j can be added',
  (count, imageSupport, maxImages, names, error) => {
    // Just the first letter is kept as the name, so the type alone tells a picture from the text
    // file. With 3 of 4 places taken, "a" still fits and "b" is dropped without an error; a
    // maximum of -1 sets no limit.
    const files = ['a.png', 'notes.txt', 'b.png'].map(
      name => new File([], name[0]!, { type: name.endsWith('png') ? 'image/png' : 'text/plain' }),
    );
    const chosen = chooseImages(files, { count, imageSupport, maxImages });
    expect([chosen.files.map(({ name }) => name).join(), chosen.error]).toEqual([names, error]);
  },
);

test('names of pictures', () => {
  // The last extension is replaced, but a leading dot belongs to the name: ".png" becomes
  // ".png.jpg".
  expect(['a.b.png', 'a', '.png'].map(name => withImageExtension(name, '.jpg'))).toEqual([
    'a.b.jpg',
    'a.jpg',
    '.png.jpg',
  ]);
  expect(downloadName('data:image/svg+xml;base64,')).toBe('attachment.svg');
  expect(downloadName('data:image/jpeg;base64,')).toBe('attachment.jpg');
  expect(downloadName('data:image/png;base64,', 'C:\\x/y.png')).toBe('y.png');
});
