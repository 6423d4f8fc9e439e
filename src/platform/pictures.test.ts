/*
 * Checks decodePicture on pictures built in memory, by sharp or, for icons, byte by byte. Several
 * PNG results are read back through sharp, so that the encoded pixels count and not only what
 * size() says.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { decodePicture } from './pictures.ts';

const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: '#ff8000' } });

async function colourAt(png: Uint8Array, x: number, y: number) {
  // With alpha ensured a pixel takes four bytes: (0, 1) in a picture 2 wide starts at (1 * 2 + 0)
  // * 4 = 8.
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return [...data.subarray((y * info.width + x) * 4).subarray(0, 4)];
}

// One side alone keeps the ratio of 2 to 1; both together override it.
test.each([
  [{ width: 50 }, { width: 50, height: 25 }],
  [{ height: 20 }, { width: 40, height: 20 }],
  [
    { width: 10, height: 10 },
    { width: 10, height: 10 },
  ],
])('a picture of 200 x 100 resized to %o is %o', async (wanted, expected) => {
  const picture = (await decodePicture(await plain(200, 100).jpeg().toBuffer())).resize(wanted);
  expect(picture.size()).toEqual(expected);
  expect(await sharp(await picture.png()).metadata()).toMatchObject({ format: 'png', ...expected });
});

test('a photo that was taken on its side stands upright', async () => {
  // Orientation 6 asks for a quarter turn on display, so the stored 200 x 100 becomes 100 x 200.
  const photo = await plain(200, 100).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const picture = await decodePicture(photo);
  expect(picture.size()).toEqual({ width: 100, height: 200 });
  const small = await picture.resize({ height: 40 }).png();
  expect(await sharp(small).metadata()).toMatchObject({ width: 20, height: 40 });
});

test('unreadable and damaged bytes give an empty picture', async () => {
  const whole = await sharp(Buffer.from(Array.from({ length: 30_000 }, (_, n) => (n * 7919) % 251)), {
    raw: { width: 100, height: 100, channels: 3 },
  })
    .png()
    .toBuffer();
  expect((await decodePicture(whole)).empty).toBe(false);
  // Half a PNG still has its header with the size. The last bytes announce an icon of 9 images and
  // end before the first entry is complete.
  for (const bytes of [
    Buffer.alloc(0),
    Buffer.from('no picture'),
    whole.subarray(0, whole.length / 2),
    Buffer.from([0, 0, 1, 0, 9, 0, 0]),
  ]) {
    const picture = await decodePicture(bytes);
    expect([picture.empty, picture.size(), (await picture.resize({ width: 9 }).png()).length]).toEqual([
      true,
      { width: 0, height: 0 },
      0,
    ]);
  }
});

test('the largest image of a Windows icon is taken, as PNG file or as bitmap', async () => {
  const png = await plain(64, 64).png().toBuffer();
  const bitmap = Buffer.alloc(40 + 2 * 2 * 4);
  bitmap.writeUInt32LE(40, 0);
  bitmap.writeInt32LE(2, 4);
  // An icon's bitmap counts colour and mask rows together, so 4 stands for two rows of pixels.
  bitmap.writeInt32LE(4, 8);
  bitmap.writeUInt16LE(32, 14);
  // Rows run from the bottom up, and each pixel is blue, green, red, alpha.
  bitmap.set([255, 0, 0, 255], 40); // bottom left: blue
  bitmap.set([0, 0, 255, 255], 40 + 8); // top left: red
  const withBoth = await decodePicture(icon([2, bitmap], [64, png]));
  expect(withBoth.size()).toEqual({ width: 64, height: 64 });

  const small = await (await decodePicture(icon([2, bitmap]))).png();
  expect([await colourAt(small, 0, 0), await colourAt(small, 0, 1)]).toEqual([
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ]);
});

/**
 * The side must fit into one byte of its 16-byte entry.
 */
function icon(...images: [side: number, data: Buffer][]) {
  const header = Buffer.alloc(6 + 16 * images.length);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(images.length, 4);
  let start = header.length;
  images.forEach(([side, data], n) => {
    header.set([side, side], 6 + 16 * n);
    header.writeUInt16LE(32, 6 + 16 * n + 6);
    header.writeUInt32LE(data.length, 6 + 16 * n + 8);
    // Offsets count from the start of the file: with two images the first lies at 6 + 32 = 38, the
    // next at 38 + 56 = 94.
    header.writeUInt32LE(start, 6 + 16 * n + 12);
    start += data.length;
  });
  return Buffer.concat([header, ...images.map(([, data]) => data)]);
}
