import { isSoonDrawn } from '../../protocol/values/svgDrawing.ts';

export const maxIconBytes = 1024 * 1024;

/** A data URL of a PNG, JPEG, WebP or SVG image; what it is shows in its first bytes, not in a name. */
export function imageUrl(bytes: Buffer | undefined): string | undefined {
  if (!bytes || bytes.length > maxIconBytes) return undefined;
  const type = imageType(bytes);
  return type && `data:image/${type};base64,${bytes.toString('base64')}`;
}

function imageType(bytes: Buffer) {
  const start = bytes.toString('latin1', 0, 12);
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'png';
  if (start.startsWith('\xff\xd8\xff')) return 'jpeg';
  if (start.startsWith('RIFF') && start.endsWith('WEBP')) return 'webp';
  const beginsAsSvg = /^\uFEFF?\s*<(svg|\?xml|!--|!doctype svg)/i.test(bytes.toString('utf8', 0, 200));
  const isSvg = beginsAsSvg && /<svg[\s>]/i.test(bytes.toString('utf8', 0, 8192));
  return isSvg && isSoonDrawn(bytes.toString()) ? 'svg+xml' : undefined;
}
