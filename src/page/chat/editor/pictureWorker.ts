export interface PictureTask {
  source: Blob | ImageBitmap;
  /** In pixels, as it is to be sent; missing when the file is sent as it is, should it be whole. */
  size?: { width: number; height: number };
  isOpaque: boolean;
  maxBytes: number;
}

export type PictureAnswer = { picture: Blob | null } | { error: string };

// `postMessage` of a worker has no origin, which the page's types ask for.
const answer = (message: PictureAnswer) => (postMessage as (message: PictureAnswer) => void)(message);

const JPEG_QUALITIES = [0.92, 0.86, 0.8, 0.72, 0.64, 0.56, 0.48, 0.4];

onmessage = async ({ data: task }: MessageEvent<PictureTask>) => {
  try {
    answer({ picture: await prepare(task) });
  } catch (error) {
    answer({ error: (error as Error).message });
  }
};

/** Null when every form of it is larger than may be sent. */
async function prepare({ source, size, isOpaque, maxBytes }: PictureTask): Promise<Blob | null> {
  const picture = source instanceof ImageBitmap ? source : await decode(source, size);
  // It only had to prove that it is whole.
  if (!size) return source as Blob;
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Image compression is not supported in this browser.');
  context.drawImage(picture, 0, 0);
  const encode = async (type: string, quality?: number) => {
    const blob = await canvas.convertToBlob({ type, quality }).catch(() => null);
    if (!blob) throw new Error('Failed to encode image.');
    return blob.size <= maxBytes ? blob : null;
  };
  // A JPEG would lose the transparency.
  if (!isOpaque && hasTransparency(context)) return encode('image/png');
  for (const quality of JPEG_QUALITIES) {
    const blob = await encode('image/jpeg', quality);
    if (blob) return blob;
  }
  return null;
}

/** Straight to the size that is wanted. Fails also for a picture that is cut off. */
async function decode(file: Blob, size: PictureTask['size']): Promise<ImageBitmap> {
  const options: ImageBitmapOptions = size
    ? { resizeWidth: size.width, resizeHeight: size.height, resizeQuality: 'high' }
    : {};
  return createImageBitmap(file, options).catch(() => {
    throw new Error('Failed to decode image.');
  });
}

function hasTransparency(context: OffscreenCanvasRenderingContext2D) {
  const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height);
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha]! < 255) return true;
  return false;
}
