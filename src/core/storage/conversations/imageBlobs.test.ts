/*
 * Runs inline pictures through parsing, storing and reading back, with real files in a folder made
 * for the test. Encoding turns a data URL into a reference whose digest names the file, and
 * decoding turns that reference back into the data URL. The later tests damage a stored file and
 * let a write fail, to show what callers then get.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { writeFileAtomically } from '../files/atomicWrites.ts';
import { ImageBlobs, parseInlineImage } from './imageBlobs.ts';

// The spy leaves the real writer working, so files do reach the folder unless a test queues a
// rejection.
vi.mock(import('../files/atomicWrites.ts'), { spy: true });

const PICTURE = 'data:image/png;base64,iVBORw0KGgo=';
/**
 * The digest is taken of the 8 decoded bytes, not of the base64 text.
 */
const HASH = '4c4b6a3be1314ab86138bef4314dde022e600960d8689a2c8f8631802d20dab6';

async function emptyBlobs() {
  return new ImageBlobs(await folderForTest());
}

// A type in the header wins over the fallback, so text/plain is refused even with image/png beside
// it; a blank fallback counts as none.
test.each([
  ['data:image/PNG;name=a;BASE64,iVBO\n Rw0K Ggo', undefined, 'image/PNG'],
  ['data:;base64,iVBORw0KGgo=', ' image/webp ', 'image/webp'],
  ['data:;base64,iVBORw0KGgo=', ' ', 'image/png'],
  ['data:text/plain;base64,iVBORw0KGgo=', 'image/png', undefined],
  ['data:image/png,iVBORw0KGgo=', 'image/png', undefined],
  ['data:image/png;base64, ', 'image/png', undefined],
  ['https://example.com/a.png,', 'image/png', undefined],
])('%j with fallback %j is %s', (data, fallback, mimeType) => {
  const image = parseInlineImage(data, fallback);
  expect(image?.mimeType).toBe(mimeType);
  if (image) expect(image.bytes.toString('hex')).toBe('89504e470d0a1a0a');
});

test('a picture is stored once, and a damaged one is written again', async () => {
  const blobs = await emptyBlobs();
  const text = { data: 'data:text/plain;base64,AA==', mimeType: 'text/plain' };
  const images = [
    { data: PICTURE, mimeType: '', name: 'a.png', extra: 1 },
    { data: PICTURE },
    text,
    'no image',
  ];
  const stored = await blobs.encodeImages(images);
  const reference = { ref: `sha256:${HASH}`, mimeType: 'image/png', bytes: 8 };
  expect(stored).toEqual([{ ...reference, name: 'a.png' }, reference, text, 'no image']);
  expect(await readdir(join(blobs.folder, '4c'))).toEqual([HASH]);
  // The service may recognise what it has been sent before by its text.
  const sent = { data: PICTURE, mimeType: 'image/png', name: 'a.png' };
  // Compared as text because toEqual ignores the order of keys.
  expect(JSON.stringify((await blobs.decodeImages(stored))[0])).toBe(JSON.stringify(sent));

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  // The digest no longer matches these 7 bytes, so reading fails although the file exists.
  await writeFile(blobs.getBlobPath(HASH), 'damaged');
  const missing = { ...reference, data: '', missing: true };
  expect(await blobs.decodeImages([reference])).toEqual([missing]);
  expect(warn.mock.calls[0][0]).toBe(`[SessionStorage] Missing or invalid image blob ${HASH}:`);

  // The page hands a missing picture back as it got it; it comes back once its blob does.
  expect(await blobs.encodeImages([missing])).toEqual([reference]);
  // Each call starts with an empty cache, so the file is checked again and replaced; its length
  // goes from 7 back to 8.
  await blobs.encodeImages([{ data: PICTURE }]);
  expect(await readFile(blobs.getBlobPath(HASH))).toHaveLength(8);
  expect(await blobs.decodeImages([{ ...reference, missing: true }])).toEqual([
    { mimeType: 'image/png', data: PICTURE },
  ]);
});

test('a picture that cannot be written is not replaced by a reference to nothing', async () => {
  const blobs = await emptyBlobs();
  // After the failed write the store looks for the blob, finds none, and passes on this first
  // error.
  vi.mocked(writeFileAtomically).mockRejectedValueOnce(new Error('Disk full'));
  await expect(blobs.encodeImages([{ data: PICTURE }])).rejects.toThrow('Disk full');
});
