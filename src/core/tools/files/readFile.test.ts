/*
 * Runs readFileHandler on real files and compares the answer an agent would get. Small texts check
 * line numbers, offsets and limits, longer ones the character limit and the reading in blocks,
 * while folders, pipes and pictures take the other branches. Trouble with a file comes back as
 * content, so the tests compare messages and expect no rejected promise.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { addLineNumbers, readFileHandler } from './readFile.ts';

const tenLines = '1\n2\r\n3\n4\n5\n6\n7\n8\n9\nten';

test.each<[string, string | Buffer, object, string]>([
  ['all of it', 'a\r\nb\r\n', {}, '1 | a\n2 | b\n3 | '],
  ['from a line on', tenLines, { offset: 9 }, ' 9 | 9\n10 | ten'],
  ['some lines', tenLines, { offset: 2, limit: 2 }, '2 | 2\n3 | 3'],
  ['more lines than there are', 'a\nb', { limit: 5 }, '1 | a\n2 | b'],
  ['from before the start', 'a', { offset: -3, limit: -1 }, '1 | a'],
  ['from behind the end', 'a\n', { offset: 3 }, 'The file ends at line 2.'],
  ['a line given as text', tenLines, { offset: '9', limit: '1' }, '9 | 9'],
  ['an empty file from behind the end', '', { offset: 3 }, 'File is empty.'],
  ['nothing', '', {}, 'File is empty.'],
  ['a zero byte', 'a\0b', { limit: 1 }, '[binary file omitted]'],
])('a file is read with line numbers: %s', async (_name, text, args, content) => {
  const root = await scratchHome();
  await writeFile(join(root, 'f.txt'), text);
  expect(await readFileHandler({ target_file: 'f.txt', ...args }, root)).toEqual({ content });
});

test('a text that is too long is not cut but refused, and can be read in parts', async () => {
  const root = await scratchHome();
  const read = (args: object) => readFileHandler({ target_file: 'f.txt', ...args }, root);
  // With its number and line break, each line takes 11 characters.
  const text = Array(5454).fill('abc').join('\r\n');
  // 5454 lines of 11 characters are 59994, or 59993 without a line break after the last. Seven
  // more make exactly 60000, which is still allowed; counting the carriage returns would exceed
  // it.
  await writeFile(join(root, 'f.txt'), `${text}1234567`);
  expect((await read({})).content).toHaveLength(60_000);
  await writeFile(join(root, 'f.txt'), `${text}12345678`);
  expect((await read({})).content).toBe(
    `File content (60001 characters) exceeds maximum allowed characters (60000 characters).
Please use offset and limit parameters to read specific portions of the file, or use the 'grep' tool to search for specific content.`,
  );
  expect((await read({ offset: 5454 })).content).toBe('5454 | abc12345678');
  // With '2 | ' before it the second line has 60004 characters. Offset and limit can't make one
  // line shorter, so the answer has to name another way.
  await writeFile(join(root, 'f.txt'), `a\n${'x'.repeat(60_000)}`);
  expect((await read({ offset: 2 })).content).toContain('This is a single line.');
});

test('a few lines of a large file are read without the rest of it', async () => {
  const root = await scratchHome();
  const read = async (args: object) =>
    (await readFileHandler({ target_file: 'f.txt', ...args }, root)).content;
  // Line breaks and characters lie across the places where blocks of any even size end.
  const line = (number: number) => `${number} ééé`;
  const lines = Array.from({ length: 300_000 }, (_, index) => line(index + 1));
  const text = `x${lines.join('\r\n')}`;
  // The zero byte comes last, about 4.4 million bytes in. Two lines from the middle are answered
  // only if reading stops before it; reading everything meets it.
  await writeFile(join(root, 'f.txt'), `${text}\0`);
  expect(await read({ offset: 150_000, limit: 2 })).toBe(
    `150000 | ${line(150_000)}\n150001 | ${line(150_001)}`,
  );
  expect(await read({})).toBe('[binary file omitted]');
  await writeFile(join(root, 'f.txt'), text);
  const characterCount = addLineNumbers(text).length;
  expect(await read({})).toContain(`File content (${characterCount} characters) exceeds`);
  expect(await read({ offset: 299_999 })).toBe(`299999 | ${line(299_999)}\n300000 | ${line(300_000)}`);
  // Starts at index 1, as the first line has the extra x. With a six-digit number a line takes 6 +
  // 3 + 10 characters and a line break, so 3000 lines come to 59999, just within the limit. The
  // last round has 2999 lines and ends with the file.
  for (let offset = 1; offset < 300_000; offset += 3000) {
    const part = lines.slice(offset, offset + 3000).join('\n');
    expect(await read({ offset: offset + 1, limit: 3000 })).toBe(addLineNumbers(part, offset + 1));
  }
});

test('what is no readable file is told as content', async () => {
  const root = await scratchHome();
  await mkdir(join(root, 'folder'));
  const read = async (target_file: string) => (await readFileHandler({ target_file }, root)).content;
  for (const path of ['missing', 'missing/../folder']) expect(await read(path)).toBe('File not found.');
  expect(await read('folder')).toContain('Error reading file: EISDIR');
  if (process.platform === 'win32') return;
  // Nobody writes to these pipes, so waiting for data would hang the test. The second name has an
  // image extension and is refused by readImageFile, hence the other message.
  execFileSync('mkfifo', [join(root, 'pipe'), join(root, 'pipe.png')]);
  expect(await read('pipe')).toBe('Error reading file: Not a regular file.');
  expect(await read('pipe.png')).toBe('Error reading file: Image path is not a file.');
  // Waits for what the system has to tell next; only its administrator may read it.
  if (process.platform === 'linux')
    expect(await read('/proc/kmsg')).toMatch(/^Error reading file: E(AGAIN|PERM|ACCES)|^1 /);
});

/**
 * Has an alpha channel even when opaque, so the choice between JPEG and PNG must depend on the
 * pixels.
 */
function picture(width: number, height: number, background: object) {
  return sharp({ create: { width, height, channels: 4, background } });
}

test('a picture goes to the model unchanged when it is small enough, else smaller and upright', async () => {
  const root = await scratchHome();
  // The offset is passed along to show that it doesn't matter for a picture.
  const read = async (name: string, bytes: Buffer) => {
    await writeFile(join(root, name), bytes);
    const { content, images } = await readFileHandler({ target_file: name, offset: 2 }, root);
    return { content, mimeType: images?.[0]?.mimeType, data: images?.[0]?.data };
  };
  const opaque = { r: 200, g: 100, b: 0, alpha: 1 };

  const small = await picture(30, 20, opaque).png().toBuffer();
  expect(await read('small.PNG', small)).toEqual({
    content: '[Image: small.PNG (30x20)]',
    mimeType: 'image/png',
    data: `data:image/png;base64,${small.toString('base64')}`,
  });
  // Orientation 6 is a quarter turn: 4000x3000 stands upright as 3000x4000 and is halved.
  const rotated = await picture(4000, 3000, opaque).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  expect(await read('rotated.jpeg', rotated)).toMatchObject({
    content: '[Image: rotated.jpg (1500x2000)]',
    mimeType: 'image/jpeg',
  });
  const large = await picture(2400, 1200, opaque).png().toBuffer();
  expect(await read('opaque.png', large)).toMatchObject({ content: '[Image: opaque.jpg (2000x1000)]' });
  const transparent = await picture(2400, 1200, { ...opaque, alpha: 0.5 })
    .webp()
    .toBuffer();
  expect(await read('glass.webp', transparent)).toMatchObject({
    content: '[Image: glass.png (2000x1000)]',
    mimeType: 'image/png',
  });

  const refusal = { content: 'Error reading file: File contents are not a supported image.' };
  expect(await read('text.png', Buffer.from('text'))).toMatchObject(refusal);
  // sharp can decode TIFF, so this one is refused for its format and not for damage.
  expect(await read('tiff.png', await picture(3, 2, opaque).tiff().toBuffer())).toMatchObject(refusal);
  expect(await read('cut.png', large.subarray(0, large.length / 2))).toMatchObject(refusal);
  expect(await read('big.png', Buffer.alloc(20 * 1024 * 1024 + 1))).toMatchObject({
    content: 'Error reading file: Image is too large. Maximum source size is 20 MB.',
  });
});
