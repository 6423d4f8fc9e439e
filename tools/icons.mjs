// Draws the application's icons anew from build/icon.svg, which shows the same as the page's logo.
//   node tools/icons.mjs
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';

const folder = join(import.meta.dirname, '..', 'build');
const svg = await readFile(join(folder, 'icon.svg'));
const png = size =>
  sharp(svg, { density: (72 * size) / 512 })
    .resize(size)
    .png({ compressionLevel: 9 })
    .toBuffer();

await writeFile(join(folder, 'icon.png'), await png(512));
await writeFile(join(folder, 'icon-win.ico'), await windowsIcon([16, 24, 32, 48, 64, 128, 256]));

/** One file with a picture for each size. */
async function windowsIcon(sizes) {
  const pictures = await Promise.all(sizes.map(png));
  const header = Buffer.alloc(6 + 16 * sizes.length);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(sizes.length, 4);
  let start = header.length;
  pictures.forEach((picture, n) => {
    const entry = 6 + 16 * n;
    // 256 is written as 0.
    header[entry] = header[entry + 1] = sizes[n] % 256;
    header.writeUInt16LE(1, entry + 4);
    header.writeUInt16LE(32, entry + 6);
    header.writeUInt32LE(picture.length, entry + 8);
    header.writeUInt32LE(start, entry + 12);
    start += picture.length;
  });
  return Buffer.concat([header, ...pictures]);
}
