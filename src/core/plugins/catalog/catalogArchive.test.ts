/*
 * Builds small tar archives by hand, runs them through `unpackCatalog` and looks at what lands in
 * a scratch folder. `entry` makes the header and data blocks, `pax` packs records into an extended
 * header, and `unpack` joins the blocks, gzips them and lists the result. The tests pass `end`
 * themselves, because archives that lack it or go on behind it are among the cases.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { unpackCatalog } from './catalogArchive.ts';

const end = Buffer.alloc(1024);

/** One entry of a tar archive: a folder when its name ends with a slash. */
function entry(
  name: string,
  text = '',
  { type = name.endsWith('/') ? '5' : '0', size = '', prefix = '' } = {},
) {
  const data = Buffer.from(text);
  const header = Buffer.alloc(512);
  header.write(name, 0);
  header.write(size || data.length.toString(8).padStart(11, '0'), 124);
  // The checksum counts its own field as eight blanks, so they have to be there before the sum is
  // taken.
  header.write('        ', 148);
  header.write(type, 156);
  header.write(prefix, 345);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
  // Data is filled up to whole blocks: 7 bytes get 505 more. The outer remainder keeps empty data
  // from getting a block of zeros, which would look like the end.
  return Buffer.concat([header, data, Buffer.alloc((512 - (data.length % 512)) % 512)]);
}
/** A record of a pax header, with its own length in front. */
const record = (text: string) => `${text.length + 4} ${text}\n`;
/**
 * `record` adds 4 for two digits, a blank and a line break, which fits texts of 6 to 95
 * characters: `path=top/a` has 10 and becomes `14 path=top/a`.
 */
const pax = (type: 'g' | 'x', ...texts: string[]) => entry('pax', texts.map(record).join(''), { type });
const root = entry('top/');

async function unpack(...blocks: Buffer[]) {
  const folder = await scratchHome();
  await unpackCatalog(gzipSync(Buffer.concat(blocks)), folder);
  const names = (await readdir(folder, { recursive: true })).sort();
  return { folder, names };
}

test('writes the folders of the catalogue, and leaves out whatever else there is', async () => {
  // The pax path replaces the name `top/short`. `Acme` is left out as a second spelling of `acme`,
  // the next three for their names, and the link for its type.
  const { folder, names } = await unpack(
    pax('g', 'comment=abc'),
    root,
    entry('top/README.md', 'Read me'),
    entry('top/.orvanteel-plugin/marketplace.json', '{}'),
    entry('top/.orvanteel-plugin/other.json', '{}'),
    entry('top/plugins/acme/a.txt', 'A'),
    entry('a.txt', 'B', { prefix: 'top/plugins/bee' }),
    pax('x', 'path=top/assets/long.svg', 'mtime=1'),
    entry('top/short', 'C'),
    entry('top/plugins/Acme/b.txt'),
    entry('top/plugins/acme/.env'),
    entry('top/plugins/acme/dot.'),
    entry('top/plugins/acme/con.txt'),
    entry('top/plugins/acme/link', '', { type: '2' }),
    end,
  );
  expect(names).toEqual([
    '.orvanteel-plugin',
    '.orvanteel-plugin/marketplace.json',
    'assets',
    'assets/long.svg',
    'plugins',
    'plugins/acme',
    'plugins/acme/a.txt',
    'plugins/bee',
    'plugins/bee/a.txt',
  ]);
  expect(await readFile(join(folder, 'assets/long.svg'), 'utf8')).toBe('C');
});

const badSum = Buffer.from(root);
badSum[0]! += 1;

// The size 00000002000 is octal for 1024, just the length of `end`, so that case takes the closing
// blocks for data and then finds no end.
test.each<[string, Buffer[]]>([
  ['only one empty block at its end', [root, end.subarray(512)]],
  ['no end', [root]],
  ['something behind its end', [root, end, Buffer.from('x'.padEnd(512))]],
  ['a wrong checksum', [badSum, end]],
  ['a size in another form', [root, entry('top/a', '', { size: '\x80' }), end]],
  ['more data than there is', [root, entry('top/a', '', { size: '00000002000' }), end]],
  ['a size in a pax header', [root, pax('x', 'size=1'), entry('top/a'), end]],
  ['a path for all', [pax('g', 'path=top/a'), root, end]],
  ['two pax headers in a row', [root, pax('x', 'path=top/a'), pax('x', 'path=top/b'), entry('top/a'), end]],
  ['a pax header for nothing', [root, pax('x', 'path=top/a'), end]],
  ['a broken pax record', [root, entry('pax', '99 path=a\n', { type: 'x' }), entry('top/a'), end]],
  ['a long name of GNU tar', [root, entry('name', 'top/a', { type: 'L' }), end]],
  ['two folders at its top', [root, entry('other/a'), end]],
  ['a file at its top', [entry('top', 'A'), end]],
  ['a way out', [root, entry('top/plugins/../../a'), end]],
  ['a way out for Windows', [root, entry('top/plugins\\..\\a'), end]],
  ['an absolute path', [entry('/top/a'), end]],
  ['a name twice', [root, entry('top/a'), entry('top/a'), end]],
])('refuses an archive with %s', async (_, blocks) => {
  await expect(unpack(...blocks)).rejects.toThrow('Invalid plugin catalog archive');
});

test('refuses an archive of too many entries', async () => {
  // With the root these are 5001 headers, one more than allowed.
  const entries = Array.from({ length: 5000 }, (_, index) => entry(`top/${index}`));
  await expect(unpack(root, ...entries, end)).rejects.toThrow('Too many catalog entries');
});
