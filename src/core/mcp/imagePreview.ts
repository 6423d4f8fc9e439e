import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { contains } from '../storage/files/realPath.ts';

const LARGEST_FILE = 10 * 1024 * 1024;
const LONGEST_SIDE = 640;
/** Opening a pipe would else wait for whoever writes to it. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

export interface DecodedImage {
  /** The bytes were no image. */
  readonly empty: boolean;
  size(): { width: number; height: number };
  /** The other side follows. */
  resize(side: { width: number } | { height: number }): DecodedImage;
  png(): Promise<Uint8Array>;
}

/** A small copy, as a data URL, of an image that an MCP tool has answered; no other file can be read this way. */
export async function readMcpImagePreview(
  workspaceRoot: string,
  relativePath: string,
  decode: (bytes: Uint8Array) => Promise<DecodedImage>,
): Promise<string> {
  const root = await realpath(workspaceRoot);
  const path = await realpath(resolve(root, relativePath));
  if (!contains(join(root, '.orvanteel', 'mcp-outputs'), path) || !/\.(png|jpe?g|gif|webp)$/i.test(path)) {
    throw new Error('Not an MCP image artifact.');
  }
  const file = await open(path, WITHOUT_WAITING);
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size > LARGEST_FILE) throw new Error('Image preview is too large.');
    const image = await decode(await file.readFile());
    if (image.empty) throw new Error('Image preview is unavailable.');
    const png = await fitted(image).png();
    return `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
  } finally {
    await file.close();
  }
}

function fitted(image: DecodedImage) {
  const { width, height } = image.size();
  if (Math.max(width, height) <= LONGEST_SIDE) return image;
  return image.resize(width >= height ? { width: LONGEST_SIDE } : { height: LONGEST_SIDE });
}
