import type { Sharp } from 'sharp';
import type { Picture, Size } from './platform.ts';

const MOST_PIXELS = 100_000_000;

/** Reads PNG, JPEG, GIF, WebP and whatever else the image library knows, and Windows icons. What cannot be read
 *  gives an empty picture. */
export async function decodePicture(bytes: Uint8Array): Promise<Picture> {
  try {
    const open = await openerFor(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
    const { autoOrient: size, format } = await open().metadata();
    // Only a whole pass shows damage further down in the file.
    await open().stats();
    return new DecodedPicture(open, size, format === 'png' ? bytes : null);
  } catch {
    return emptyPicture;
  }
}

class DecodedPicture implements Picture {
  readonly empty = false;
  readonly #open: () => Sharp;
  readonly #size: Size;
  /** Its bytes when they are a PNG already. */
  readonly #png: Uint8Array | null;

  constructor(open: () => Sharp, size: Size, png: Uint8Array | null) {
    this.#open = open;
    this.#size = size;
    this.#png = png;
  }

  size() {
    return { ...this.#size };
  }

  resize({ width, height }: Partial<Size>): Picture {
    const { width: ownWidth, height: ownHeight } = this.#size;
    const size = {
      width: side(width ?? (height === undefined ? ownWidth : (height * ownWidth) / ownHeight)),
      height: side(height ?? (width === undefined ? ownHeight : (width * ownHeight) / ownWidth)),
    };
    // From the original each time, so that several steps lose nothing.
    return new DecodedPicture(this.#open, size, null);
  }

  async png(): Promise<Buffer> {
    if (this.#png) return Buffer.from(this.#png);
    const { width, height } = this.#size;
    return this.#open().resize(width, height, { fit: 'fill' }).png().toBuffer();
  }
}

const emptyPicture: Picture = {
  empty: true,
  size: () => ({ width: 0, height: 0 }),
  resize: () => emptyPicture,
  png: async () => Buffer.alloc(0),
};

const side = (length: number) => Math.max(1, Math.round(length));

async function openerFor(bytes: Buffer): Promise<() => Sharp> {
  const { default: sharp } = await import('sharp');
  const icon = bytes.length > 6 && bytes.readUInt32LE(0) === 0x00010000 ? largestIconImage(bytes) : bytes;
  if (Buffer.isBuffer(icon)) return () => sharp(icon, { limitInputPixels: MOST_PIXELS, autoOrient: true });
  return () => sharp(icon.pixels, { raw: { width: icon.width, height: icon.height, channels: 4 } });
}

type Pixels = Size & { pixels: Buffer };

/** An icon holds several images: whole PNG files, or bitmaps without their file header. */
function largestIconImage(bytes: Buffer): Buffer | Pixels {
  const images = Array.from({ length: bytes.readUInt16LE(4) }, (_, n) => {
    const entry = 6 + 16 * n;
    const start = bytes.readUInt32LE(entry + 12);
    return {
      width: bytes[entry] || 256,
      depth: bytes.readUInt16LE(entry + 6),
      data: bytes.subarray(start, start + bytes.readUInt32LE(entry + 8)),
    };
  });
  images.sort((one, other) => other.width - one.width || other.depth - one.depth);
  const { data } = images[0]!;
  if (data.readUInt32BE(0) === 0x89504e47) return data;

  const headerLength = data.readUInt32LE(0);
  const width = data.readInt32LE(4);
  const height = data.readInt32LE(8) / 2; // The bitmap is followed by a mask of the same height.
  if (data.readUInt16LE(14) !== 32 || width < 1 || height < 1)
    throw new Error('Only icons with 32 bits a pixel.');
  const pixels = Buffer.alloc(width * height * 4);
  for (let row = 0; row < height; row++) {
    // From the bottom up, blue first.
    const source = headerLength + (height - 1 - row) * width * 4;
    data.copy(pixels, row * width * 4, source, source + width * 4);
  }
  for (let at = 0; at < pixels.length; at += 4) {
    const blue = pixels[at]!;
    pixels[at] = pixels[at + 2]!;
    pixels[at + 2] = blue;
  }
  return { width, height, pixels };
}
