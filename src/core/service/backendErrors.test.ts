import { expect, test } from 'vitest';
import { formatBackendError, httpError, isRetryableBackendConnectionError } from './backendErrors.ts';

const interrupted = 'Connection interrupted. Please try again in a moment.';
const accessDenied = 'Access denied. You are signed in, but this account is not allowed to do that.';
const signInAgain = 'Authentication failed. Try `orvanteel login` again.';
const page = '<!DOCTYPE  html><title>nginx</title>';

const failure = (message: string, fields: { code?: string; cause?: unknown } = {}) =>
  Object.assign(new Error(message), fields);

test.each([
  ['a gateway in the way', httpError(502, page), interrupted, true],
  ['a broken page', httpError(500, page), 'Request failed (HTTP 500).', true],
  ['a page instead of a refusal', httpError(403, page, 'access_denied'), 'Request failed (HTTP 403).', false],
  ['the word forbidden', httpError(403, '{"error":"Forbidden."}'), accessDenied, false],
  [
    'a reason',
    httpError(403, `{"error":"${'x'.repeat(250)}"}`),
    `Access denied: ${'x'.repeat(197)}...`,
    false,
  ],
  ['no valid sign-in', httpError(401, ''), signInAgain, false],
  ['a padded error', httpError(400, '{"error":"  bad  "}'), 'bad', false],
  ['an empty error', httpError(400, '{"error":" "}'), '{"error":" "}', false],
  ['too many requests', httpError(429, 'Slow down'), 'Slow down', false],
  ['an answer about a time-out', httpError(500, 'The model timed out'), 'The model timed out', true],
  ['an answer without a word', httpError(503, '{}'), 'Request failed (HTTP 503).', true],
  ['an empty answer', httpError(503, ' '), 'Request failed (HTTP 503).', true],
  [
    'no connection',
    failure('fetch failed', { cause: failure('', { code: 'ECONNREFUSED' }) }),
    interrupted,
    true,
  ],
  ['a reset below', failure('write', { cause: failure('', { code: 'ECONNRESET' }) }), interrupted, true],
  [
    'an untrusted certificate',
    failure('fetch failed', {
      cause: failure('self-signed certificate', { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' }),
    }),
    "The connection to the Orvanteel service isn't secure: self-signed certificate. Check the service's certificate and the date of this computer.",
    true,
  ],
  [
    'a proxy with a password',
    failure('fetch failed', { cause: failure('Proxy response (407) !== 200 when HTTP Tunneling') }),
    'The proxy asks for a name and password. Set them in HTTPS_PROXY, as in http://name:password@host:port.',
    true,
  ],
  ['a body cut off', failure(' Terminated '), interrupted, true],
  ['a terminated something', failure('The plan was terminated'), 'The plan was terminated', false],
  ['a hang-up', failure('socket hang up'), 'socket hang up', true],
  ['a failed load', failure('load failed'), interrupted, false],
  ['a bare "unauthorized"', failure('Unauthorized'), signInAgain, false],
  ['no message', failure(''), 'Unknown error', false],
])('%s has its own words, and may be tried again or not', (_case, error, text, retryable) => {
  expect(formatBackendError(error)).toBe(text);
  expect(isRetryableBackendConnectionError(error)).toBe(retryable);
});
