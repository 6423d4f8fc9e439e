import type { Session } from '../browser/connection.ts';
import type { Rect } from '../platform.ts';

/** A page that is not drawn never answers a request for its picture. */
const CAPTURE_LIMIT = 3000;

/** Empty when the page is not drawn. */
export async function capturePng(session: Session, rect?: Rect): Promise<Buffer> {
  let clip: object | undefined;
  if (rect) {
    // The protocol counts from the document's corner and before zooming, callers in the page's own pixels from the
    // corner of the visible area.
    const { cssVisualViewport } = await session.send('Page.getLayoutMetrics');
    const { pageX, pageY, zoom = 1 } = cssVisualViewport;
    clip = {
      x: (rect.x + pageX) * zoom,
      y: (rect.y + pageY) * zoom,
      width: rect.width * zoom,
      height: rect.height * zoom,
      scale: 1,
    };
  }
  let late: NodeJS.Timeout | undefined;
  const picture = await Promise.race([
    session.send('Page.captureScreenshot', { format: 'png', clip }),
    new Promise<null>(resolve => (late = setTimeout(resolve, CAPTURE_LIMIT, null))),
  ]).finally(() => clearTimeout(late));
  return Buffer.from(picture?.data ?? '', 'base64');
}
