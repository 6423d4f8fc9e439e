/*
 * Turns whatever was thrown while a plugin's server was being connected into one sentence for its
 * card. The checks run from the most specific to the vaguest: a message written for the user
 * passes through whole, then a rejected sign-in, an HTTP status, an MCP code and a network failure
 * get fixed wording, and whatever is left gets a general sentence.
 */
import { isObject } from '../../protocol/values/values.ts';
import { CredentialStoreError } from '../storage/credentials/credentials.ts';

/** Sentences of our own begin like this; they are fit for the user as they are. */
const OWN_SENTENCE = new RegExp(
  `^(${[
    'OAuth ',
    'This sign-in ',
    'MCP sign-in ',
    'Enter the ',
    'Connect this plugin',
    'Sign-in is not available',
    'This Orvanteel Desktop build',
    'This plugin destination',
    'The connection left',
    'Reconnect this plugin',
    'The refreshed sign-in',
    'This local server',
    'The local server',
  ].join('|')}).{0,160}$`,
);
const OWN_WHOLE_SENTENCES = ['MCP configuration changed during sign-in.', 'The connection was canceled.'];

/** What the card of a plugin's server says when it could not be connected. */
export function pluginConnectionFailure(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error ?? '');
  if (error instanceof CredentialStoreError) return message;
  if (OWN_SENTENCE.test(message) || OWN_WHOLE_SENTENCES.includes(message)) return message;
  if (message.includes('Sign-in required')) return 'The server did not accept the sign-in.';

  const code: unknown = Object(error).code;
  // A numeric `code` from 400 to 599 wins over the text. Otherwise "HTTP 404" in the message gives
  // 404, and no match gives NaN, which counts as no status below.
  const status = isInRange(code, 400, 599) ? code : Number(/\bHTTP (\d{3})\b/.exec(message)?.[1]);
  if (status) {
    const detail = rejectedRequestCode(message);
    const label = `HTTP ${status}${detail && `, ${detail}`}`;
    if (status === 401) return `The server did not accept the sign-in (${label}).`;
    if (status === 403) return `The server refused access (${label}).`;
    return `The server refused the connection (${label}).`;
  }
  if (Number.isInteger(code) && Number(code) < 0)
    return `The server returned an MCP error (${String(code)}).`;
  if (error instanceof TypeError) return 'The server could not be reached, or it redirected the request.';
  if (message.startsWith('Streamable HTTP error:')) return 'The server refused the connection.';
  return 'Could not connect.';
}

/** What the server's answer names as the reason, as far as that is safe to show; empty otherwise. */
function rejectedRequestCode(message: string): string {
  const [, body] = /Error POSTing to endpoint: ([\s\S]{1,4000})$/.exec(message) ?? [];
  if (!body) return '';
  try {
    // Object() turns a body of `null` into an empty object, so that reading `error` from it does
    // not throw.
    const { error } = Object(JSON.parse(body)) as { error?: unknown };
    if (isObject(error) && Number.isInteger(error.code)) return `MCP error ${error.code}`;
    // A bare code such as "invalid_token" may be shown. Capitals, spaces or more than 40
    // characters mean free text, which is dropped.
    return typeof error === 'string' && /^[a-z_]{1,40}$/.test(error) ? error : '';
  } catch {
    return '';
  }
}

function isInRange(value: unknown, from: number, to: number): value is number {
  return typeof value === 'number' && value >= from && value <= to;
}
