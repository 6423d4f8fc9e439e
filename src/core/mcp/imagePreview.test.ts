/*
 * Runs readMcpImagePreview on real files in a scratch workspace, with a decoder built on sharp. A
 * path first has to pass the checks of place, ending and size; only then are the bytes decoded,
 * scaled and answered as a PNG data URL. The first test measures the pictures that come out, the
 * second the errors that stop the others on the way.
 */
import { mkdir, symlink, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { readMcpImagePreview, type DecodedImage } from './imagePreview.ts';

const folder = '.orvanteel/mcp-outputs/server';

// The longer side is brought down to 640 and the other follows: 300 by 900 becomes 640 high and
// 300 * 640 / 900 = 213.3, so 213, wide. Smaller pictures aren't enlarged.
test.each([
  [[1280, 640], 'a.png', [640, 320]],
  [[300, 900], 'a.jpg', [213, 640]],
  [[900, 900], 'a.WEBP', [640, 640]],
  [[640, 640], 'a.gif', [640, 640]],
  [[20, 10], 'a.JPEG', [20, 10]],
] as const)('a picture of %o in %s is shown as %o', async ([width, height], name, shown) => {
  const { add, read } = await workspace();
  const format = name.split('.')[1]!.toLowerCase() as 'png';
  const picture = sharp({ create: { width, height, channels: 3, background: 'red' } });
  await add(`${folder}/${name}`, await picture.toFormat(format).toBuffer());
  const [, png = ''] = /^data:image\/png;base64,(.+)$/.exec(await read(`${folder}/${name}`))!;
  const preview = await sharp(Buffer.from(png, 'base64')).metadata();
  expect([preview.width, preview.height]).toEqual(shown);
});

test('nothing but pictures that MCP tools have answered can be read', async () => {
  const { root, add, read } = await workspace();
  await add('secret.png');
  // Begins like the permitted folder's name, so a plain comparison of prefixes would let it
  // through.
  await add('.orvanteel/mcp-outputs-other/a.png');
  await add(`${folder}/notes.txt`);
  await add(`${folder}/text.png`);
  await add(`${folder}/large.png`);
  // One byte over the limit; exactly 10 MiB would still pass the size check.
  await truncate(join(root, folder, 'large.png'), 10 * 1024 * 1024 + 1);
  await mkdir(join(root, folder, 'folder.png'));
  // The link has the right folder and ending, but realpath leads to its target outside.
  await symlink(join(root, 'secret.png'), join(root, folder, 'link.png'));
  const refusals = {
    'secret.png': 'Not an MCP image artifact.',
    [`${folder}/../../../secret.png`]: 'Not an MCP image artifact.',
    '.orvanteel/mcp-outputs-other/a.png': 'Not an MCP image artifact.',
    [join(root, 'secret.png')]: 'Not an MCP image artifact.',
    [`${folder}/link.png`]: 'Not an MCP image artifact.',
    [`${folder}/notes.txt`]: 'Not an MCP image artifact.',
    [`${folder}/text.png`]: 'Image preview is unavailable.',
    [`${folder}/large.png`]: 'Image preview is too large.',
    [`${folder}/folder.png`]: 'Image preview is too large.',
    [`${folder}/none.png`]: 'ENOENT',
  };
  for (const [path, refusal] of Object.entries(refusals))
    await expect(read(path), path).rejects.toThrow(refusal);
});

async function workspace() {
  const root = await scratchHome();
  return {
    root,
    async add(path: string, bytes: string | Buffer = 'no picture') {
      await mkdir(dirname(join(root, path)), { recursive: true });
      await writeFile(join(root, path), bytes);
    },
    read: (path: string) => readMcpImagePreview(root, path, decode),
  };
}

async function decode(bytes: Uint8Array) {
  const found = await sharp(bytes)
    .metadata()
    .catch(() => null);
  const image = (side: { width?: number; height?: number }): DecodedImage => ({
    empty: !found,
    // Holds only once `empty` is false, which readMcpImagePreview checks before it asks for the
    // size.
    size: () => ({ width: found!.width, height: found!.height }),
    resize: image,
    png: () => sharp(bytes).resize(side).png().toBuffer(),
  });
  return image({});
}
