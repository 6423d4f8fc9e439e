import type { Session } from '../browser/connection.ts';
import type { FetchPicture } from '../platform.ts';

/** The page's policy keeps every foreign picture out, unless the main process fetches it and vouches for it. */
export function showRemotePictures(session: Session, fetchPicture: FetchPicture) {
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    fetchPicture(request.url)
      .then(({ type, bytes }) =>
        session.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders: [
            { name: 'content-type', value: type },
            { name: 'cross-origin-resource-policy', value: 'cross-origin' },
            { name: 'access-control-allow-origin', value: '*' },
            { name: 'cache-control', value: 'max-age=3600' },
          ],
          body: bytes.toString('base64'),
        }),
      )
      // The page shows its broken picture, and its console the address.
      .catch(() => session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }))
      // The page has gone, or no longer wants the picture.
      .catch(() => {});
  });
  session
    .send('Fetch.enable', { patterns: [{ urlPattern: 'https://*', resourceType: 'Image' }] })
    .catch(() => {});
}
