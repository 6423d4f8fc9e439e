import { discardBody } from './requests.ts';

/**
 * `fetch` that fails for a redirect. With `redirect: 'error'`, Node.js 20 may forget the signal once the answer has
 * begun. It also forgets that of a `Request` which nobody holds, so the signal always belongs in `init`.
 */
export async function fetchDirectly(
  target: string | URL | Request,
  init: RequestInit = {},
): Promise<Response> {
  const response = await fetch(target, { ...init, redirect: 'manual' });
  if (!isRedirect(response)) return response;
  throw new TypeError('fetch failed', { cause: new Error('unexpected redirect') });
}

/** Lets go of the answer if it is one. */
export function isRedirect(response: Response): boolean {
  const sendsElsewhere = response.status >= 300 && response.status < 400;
  if (sendsElsewhere) discardBody(response);
  return sendsElsewhere;
}
