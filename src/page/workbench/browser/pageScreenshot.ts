import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import type { Rect } from '../../../protocol/values/rect.ts';
import { imageOfDataUrl, prepareImageAttachment } from '../../chat/editor/imageAttachment.ts';
import type { Size } from '../../kit/overlays/placement.ts';

/** Around a picked element, so that one sees where it stands. */
const MARGIN = 32;

/** The element with its surroundings, as far as they lie in the page's visible part; undefined when there is nothing of
 *  it to be seen. */
export function elementCaptureRect(element: Rect, page: Size): Rect | undefined {
  if (!(element.width > 0 && element.height > 0 && page.width > 0 && page.height > 0)) return undefined;
  const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high));
  const left = between(0, element.x - MARGIN, page.width - 1);
  const top = between(0, element.y - MARGIN, page.height - 1);
  const right = between(left + 1, element.x + element.width + MARGIN, page.width);
  const bottom = between(top + 1, element.y + element.height + MARGIN, page.height);
  return {
    x: Math.floor(left),
    y: Math.floor(top),
    width: Math.ceil(right - left),
    height: Math.ceil(bottom - top),
  };
}

export function screenshotFileName(url: string): string {
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  const name = host.replace(/[^a-z0-9.-]+/gi, '-').replace(/^-|-$/g, '');
  return `${name || 'browser'}-screenshot.png`;
}

/** The picture as it can be sent with a message. */
export async function screenshotToAttachment(dataUrl: string, name: string): Promise<InlineImage> {
  const image = imageOfDataUrl(dataUrl);
  if (!image) throw new Error('Failed to encode browser screenshot.');
  return prepareImageAttachment(new File([image], name, { type: image.type }));
}
