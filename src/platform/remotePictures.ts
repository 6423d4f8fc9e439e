import type { Session } from './connection.ts';

/** The page's policy keeps every foreign picture out, unless the main process fetches it and vouches for it. A
 *  picture in a model's answer may name any address: none on this machine or in its network is asked. */
export function showRemotePictures(session: Session) {
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    // Loaded with the first picture: the window needs nothing of it to start.
    import('./fetchPicture.ts')
      .then(({ fetchPicture }) => fetchPicture(request.url))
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
