/** An isolated app is known by a key that nobody else has to sign for: 32 fixed bytes and the mark of an app
 *  served from this machine, in base32. */
export const MANIFEST_ID = 'isolated-app://onyrrfc5uloilcjiogtnye3pdokn6ngrklf3qxx4y3wmm6efldhaaaac/';
export const PAGE_ORIGIN = MANIFEST_ID.slice(0, -1);

/** The address that the installed page remembers; the browser maps it to the server's real port. */
export const PAGE_HOST = 'app.localhost:47123';
