import type { Session } from '../browser/connection.ts';
import { LONGEST_ICON_ADDRESS } from '../line/guestMessage.ts';

const MOST_BYTES = 200_000;

/** Fetches a page's icon as the page itself would, and gives it as a data address: the application's own page may
 *  not load pictures by http, as which every local development server offers them. Null when there is none. */
export async function readPageIcon(session: Session, frameId: string, url: string): Promise<string | null> {
  if (url.startsWith('data:'))
    return /^data:image\//i.test(url) && url.length <= LONGEST_ICON_ADDRESS ? url : null;
  if (!/^https?:/i.test(url)) return null;
  try {
    const { resource } = await session.send('Network.loadNetworkResource', {
      frameId,
      url,
      options: { disableCache: false, includeCredentials: true },
    });
    if (!resource.success) return null;
    const bytes = await readStream(session, resource.stream);
    const type = Object.entries<string>(resource.headers ?? {}).find(([name]) =>
      /^content-type$/i.test(name),
    )?.[1];
    const image = type?.split(';')[0]!.trim() || 'image/x-icon';
    if (resource.httpStatusCode >= 400 || !bytes?.length || !/^image\//i.test(image)) return null;
    return `data:${image};base64,${bytes.toString('base64')}`;
  } catch {
    // A page's own policy may forbid the request; by https the application can still show the icon.
    return url.startsWith('https:') ? url : null;
  }
}

async function readStream(session: Session, handle: string): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let length = 0;
  try {
    for (let ended = false; !ended;) {
      const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: 65_536 });
      const piece = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
      pieces.push(piece);
      length += piece.length;
      if (length > MOST_BYTES) return null;
      ended = eof;
    }
    return Buffer.concat(pieces);
  } finally {
    session.send('IO.close', { handle }).catch(() => {});
  }
}
