import { READ_IMAGE_TYPES, type InlineImage } from '../../../protocol/conversation/messages.ts';
import { isSoonDrawn } from '../../../protocol/values/svgDrawing.ts';
import { isSoonDrawnAt } from '../../kit/controls/isSoonDrawnAt.ts';
import { imageLimitMessage } from '../../state/data/modelValues.ts';
import { pictureInWorker } from './pictureInWorker.ts';

const MAX_SIDE = 2000;
/** In base64 no more than the 5 MiB that services take. */
const MAX_FILE_BYTES = 3_932_160;
/** Decoding takes four bytes for each. Phones make pictures of 200 million. */
const MAX_PIXELS = 250_000_000;
const TOO_LARGE = 'Image was too large. Try a smaller image.';
const ENCODING_FAILED = 'Failed to encode image.';

/** The picture as it can be sent: unchanged when it is small and of a usual kind, else scaled down and encoded anew. */
export async function prepareImageAttachment(file: File): Promise<InlineImage> {
  if (!(file instanceof Blob) || !file.type.startsWith('image/')) throw new Error('Unsupported image file.');
  const name = file.name || undefined;
  if (/svg/i.test(file.type) && !isSoonDrawn(await file.text())) {
    throw new Error(`${file.name || 'This drawing'} would take too long to draw.`);
  }
  const address = URL.createObjectURL(file);
  try {
    // Only its beginning is read for that.
    const image = await decodeImage(address, 'Failed to decode image.');
    const { width, height } = sizeOf(image);
    if (!width || !height) throw new Error(`Couldn't read ${name ?? 'image'} dimensions.`);
    if (width * height > MAX_PIXELS && !/svg/i.test(file.type)) throw new Error(TOO_LARGE);
    const type = await readTypeOf(file);
    const isReady = type && width <= MAX_SIDE && height <= MAX_SIDE && file.size <= MAX_FILE_BYTES;
    if (isReady) {
      await pictureInWorker({ source: file, isOpaque: true, maxBytes: MAX_FILE_BYTES });
      const data = await readDataUrl(file.slice(0, file.size, type), `Failed to read ${name ?? 'image'}.`);
      return { data, mimeType: type, ...(name ? { name } : {}) };
    }

    const scale = Math.min(1, MAX_SIDE / width, MAX_SIDE / height);
    const size = {
      width: Math.max(1, Math.round(width * scale)),
      height: Math.max(1, Math.round(height * scale)),
    };
    const picture = await pictureInWorker({
      // Only the page can draw those.
      source: /svg/i.test(file.type) ? drawn(image, size) : file,
      size,
      isOpaque: type === 'image/jpeg',
      maxBytes: MAX_FILE_BYTES,
    });
    if (!picture) throw new Error(TOO_LARGE);
    const data = await readDataUrl(picture, ENCODING_FAILED);
    const extension = picture.type === 'image/png' ? 'png' : 'jpg';
    return { data, mimeType: picture.type, ...(name ? { name: withImageExtension(name, extension) } : {}) };
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** By a canvas, as `createImageBitmap` leaves one empty that has no size of its own. */
function drawn(image: HTMLImageElement, { width, height }: { width: number; height: number }) {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Image compression is not supported in this browser.');
  context.drawImage(image, 0, 0, width, height);
  return canvas.transferToImageBitmap();
}

/** Which of the files can still be added to a message, or why none can. */
export function chooseImages(
  files: File[],
  { count, imageSupport, maxImages }: { count: number; imageSupport: boolean; maxImages: number },
): { files: File[]; error: string } {
  if (files.length === 0) return { files, error: '' };
  const limit = imageLimitMessage(count + 1, imageSupport, maxImages);
  if (limit) return { files: [], error: limit };
  const room = maxImages > 0 ? maxImages - count : files.length;
  const images = files.filter(file => file.type.startsWith('image/')).slice(0, room);
  return { files: images, error: images.length > 0 ? '' : 'No valid images were added.' };
}

export function withImageExtension(name: string, extension: string): string {
  const dot = name.lastIndexOf('.');
  return `${dot > 0 ? name.slice(0, dot) : name}.${extension.replace(/^\.+/, '')}`;
}

/** Undefined unless the address holds a picture in base64. */
export function imageOfDataUrl(dataUrl: string): Blob | undefined {
  const [, type, base64] = /^data:(image\/[a-z0-9.+-]+);base64,(.*)$/is.exec(dataUrl) ?? [];
  if (!type || !base64) return undefined;
  return new Blob([Uint8Array.from(atob(base64), character => character.charCodeAt(0))], { type });
}

export async function dataUrlToPngBlob(dataUrl: string): Promise<Blob> {
  const own = imageOfDataUrl(dataUrl);
  if (own?.type === 'image/png') return own;
  const image = await decodeImage(dataUrl, 'Failed to decode image.');
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  const blob = await toBlob(canvas, 'image/png');
  if (!blob) throw new Error('Could not encode image.');
  return blob;
}

/** What a downloaded picture is called. */
export function downloadName(dataUrl: string, name = ''): string {
  const base = name.split(/[/\\]/).at(-1);
  if (base) return base;
  const [, type = 'png'] = /^data:image\/([a-z0-9.-]+)/i.exec(dataUrl) ?? [];
  return `attachment.${type.toLowerCase() === 'jpeg' ? 'jpg' : type}`;
}

async function decodeImage(address: string, failure: string) {
  if (!isSoonDrawnAt(address)) throw new Error(failure);
  const image = new Image();
  image.src = address;
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error(failure));
  });
  return image;
}

/** By its first bytes: names lie, and a service refuses a picture that isn't what it is said to be. Empty for any kind
 *  that models don't read. */
async function readTypeOf(file: Blob): Promise<string> {
  const start = String.fromCharCode(...new Uint8Array(await file.slice(0, 12).arrayBuffer()));
  return Object.keys(READ_IMAGE_TYPES).find(type => READ_IMAGE_TYPES[type]!.test(start)) ?? '';
}

function sizeOf(image: HTMLImageElement) {
  return { width: image.naturalWidth || image.width, height: image.naturalHeight || image.height };
}

function toBlob(canvas: HTMLCanvasElement, type: string, quality?: number) {
  return new Promise<Blob | null>(resolve => canvas.toBlob(resolve, type, quality));
}

function readDataUrl(blob: Blob, failure: string) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error(failure));
    reader.readAsDataURL(blob);
  });
}
