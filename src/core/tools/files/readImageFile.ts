/*
 * Turns a picture file into a data URL for a model, with at most 5 MB of Base64 and 2000 pixels a
 * side. The name decides whether a file is taken for a picture at all; after that its decoded
 * contents count, and whatever doesn't fit throws. The bytes are read under a size limit, then
 * passed on untouched or shrunk and encoded anew, as PNG if a pixel is transparent, else as JPEG.
 */
import { open, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { Sharp } from 'sharp';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';

const SUPPORTED_IMAGE_EXTENSION = /\.(png|jpe?g|webp|gif)$/i;
const MAX_SOURCE_IMAGE_BYTES = 20 * 1024 * 1024;
const MAX_INPUT_PIXELS = 40_000_000;
const MAX_IMAGE_DIMENSION = 2000;
const MAX_BASE64_SIZE = 5 * 1024 * 1024;
/** What fits into the largest Base64 text. */
const TARGET_RAW_SIZE = (MAX_BASE64_SIZE / 4) * 3;
const JPEG_QUALITY_STEPS = [92, 86, 80, 72, 64, 56, 48, 40];

const TOO_LARGE = 'Image is too large. Maximum source size is 20 MB.';
const TOO_LARGE_AFTER_OPTIMIZATION = 'Image is too large after optimization. Maximum encoded size is 5 MB.';

interface NormalizedImage {
  bytes: Buffer;
  mimeType: string;
  name: string;
  width: number;
  height: number;
}

/** A picture for the model; undefined when the file's name is not that of one. */
export async function readImageFile(
  path: string,
): Promise<{ content: string; images: InlineImage[] } | undefined> {
  if (!SUPPORTED_IMAGE_EXTENSION.test(path)) return undefined;
  const { bytes, mimeType, name, width, height } = await normalizeReadImage(
    await readImageBuffer(path),
    basename(path),
  );
  const data = `data:${mimeType};base64,${bytes.toString('base64')}`;
  return { content: `[Image: ${name} (${width}x${height})]`, images: [{ data, mimeType, name }] };
}

async function readImageBuffer(path: string): Promise<Buffer> {
  // Opening a pipe would wait for whoever writes to it.
  if (!(await stat(path)).isFile()) throw new Error('Image path is not a file.');
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    if (size > MAX_SOURCE_IMAGE_BYTES) throw new Error(TOO_LARGE);
    // One byte more than the file should have: at a size of 100, a read that fills all 101 shows
    // that the file has grown. The memory isn't cleared, so only the filled part may be returned.
    const buffer = Buffer.allocUnsafe(size + 1);
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length > MAX_SOURCE_IMAGE_BYTES) throw new Error(TOO_LARGE);
    if (length > size) throw new Error('Image changed while reading; retry the read.');
    return buffer.subarray(0, length);
  } finally {
    await file.close();
  }
}

/** As it is when a model can take it so; otherwise smaller, upright and encoded anew. */
async function normalizeReadImage(bytes: Buffer, name: string): Promise<NormalizedImage> {
  if (bytes.length === 0) return refuseContents();
  const { default: sharp } = await import('sharp');
  const decode = () => sharp(bytes, { pages: 1, limitInputPixels: MAX_INPUT_PIXELS });
  const { format, width, height, hasAlpha } = await decode().metadata().catch(refuseContents);
  if (!['png', 'jpeg', 'webp', 'gif'].includes(format) || !width || !height) return refuseContents();
  if (Math.max(width, height) <= MAX_IMAGE_DIMENSION && bytes.length <= TARGET_RAW_SIZE) {
    // Decodes all of it, so that no damaged picture is sent.
    await decode().stats().catch(refuseContents);
    // The type comes from the contents: a JPEG named a.png goes out as image/jpeg under its old
    // name.
    return { bytes, mimeType: `image/${format}`, name, width, height };
  }

  // Turned upright here because encoding drops the orientation mark. A picture that is too large
  // only in bytes isn't scaled up.
  const resized = decode().autoOrient().resize({
    width: MAX_IMAGE_DIMENSION,
    height: MAX_IMAGE_DIMENSION,
    fit: 'inside',
    withoutEnlargement: true,
  });
  if (hasAlpha && (await hasTransparentPixel(resized))) {
    const png = await encode(resized.clone().png(), 'png', name);
    if (estimateBase64Length(png.bytes) > MAX_BASE64_SIZE) throw new Error(TOO_LARGE_AFTER_OPTIMIZATION);
    return png;
  }
  for (const quality of JPEG_QUALITY_STEPS) {
    // Each attempt starts from the resized picture, not from the last JPEG, so losses don't add
    // up. Qualities fall, so the first that fits is the best one listed.
    const jpeg = await encode(resized.clone().removeAlpha().jpeg({ quality, mozjpeg: true }), 'jpeg', name);
    if (estimateBase64Length(jpeg.bytes) <= MAX_BASE64_SIZE) return jpeg;
  }
  throw new Error(TOO_LARGE_AFTER_OPTIMIZATION);
}

async function encode(image: Sharp, format: 'png' | 'jpeg', name: string): Promise<NormalizedImage> {
  const { data, info } = await image.toBuffer({ resolveWithObject: true }).catch(refuseContents);
  return {
    bytes: data,
    mimeType: `image/${format}`,
    name: replaceExtension(name, format === 'png' ? 'png' : 'jpg'),
    width: info.width,
    height: info.height,
  };
}

async function hasTransparentPixel(image: Sharp) {
  const pixels = await image.clone().ensureAlpha().raw().toBuffer().catch(refuseContents);
  // In RGBA the alpha bytes lie at 3, 7, 11 and so on; 255 is opaque.
  for (let alpha = 3; alpha < pixels.length; alpha += 4) if (pixels[alpha]! < 255) return true;
  return false;
}

/**
 * Also serves as a catch handler: the error from sharp is dropped, and the agent reads the same
 * message whatever the damage.
 */
function refuseContents(): never {
  throw new Error('File contents are not a supported image.');
}

function estimateBase64Length({ length }: Buffer) {
  // Each started group of three bytes becomes four characters, so 4 bytes give 8.
  return Math.ceil(length / 3) * 4;
}

function replaceExtension(name: string, extension: string) {
  return `${name.slice(0, name.length - extname(name).length)}.${extension}`;
}
