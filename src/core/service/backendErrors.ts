import { isObject, textOf } from '../../protocol/values/values.ts';

/** Why the service refused a request, as far as signing in matters. */
export type BackendAuthFailure =
  'sign_in_required' | 'fixed_token_rejected' | 'refresh_unreachable' | 'access_denied';

/** An answer outside 200-299. */
class BackendHttpError extends Error {
  readonly statusCode: number;
  declare readonly authFailure?: BackendAuthFailure;

  constructor(status: number, body: string, authFailure?: BackendAuthFailure) {
    super(`HTTP ${status}: ${body}`);
    this.name = 'BackendHttpError';
    this.statusCode = status;
    if (authFailure) this.authFailure = authFailure;
  }
}

export const httpError = (status: number, body: string, authFailure?: BackendAuthFailure) =>
  new BackendHttpError(status, body, authFailure);

export const CONNECTION_INTERRUPTED_MESSAGE = 'Connection interrupted. Please try again in a moment.';

export const SIGN_IN_NOT_RENEWED_MESSAGE =
  'Your sign-in could not be renewed because the Orvanteel service did not answer. Try again in a moment.';

/** A failure without an HTTP status may be tried again when one of these occurs in it. */
const RETRYABLE_BACKEND_ERROR_SIGNALS: readonly string[] = [
  'fetch failed',
  'connection failed',
  // As the user is told of it.
  'connection interrupted',
  'timed out',
  'failed to fetch',
  'network error',
  'stream closed before a terminal event',
  'connection reset',
  'connection refused',
  'socket hang up',
  'econnreset',
  'econnrefused',
  'etimedout',
  'enotfound',
  'eai_again',
  'enetunreach',
  'ehostunreach',
  'und_err_connect_timeout',
  'und_err_socket',
];

/** Shown as an interrupted connection. Not the same as what may be tried again: these are about wording only. */
const CONNECTION_SIGNALS = [
  'fetch failed',
  'failed to fetch',
  'networkerror',
  'network error',
  'econnrefused',
  'econnreset',
  'etimedout',
  'timed out',
  'not reachable',
  'load failed',
  'und_err_socket',
  'other side closed',
  'stream closed before a terminal event',
  'enotfound',
  'eai_again',
  'enetunreach',
  'ehostunreach',
  'und_err_connect_timeout',
];
const CONNECTION_CAUSE_CODES = ['econnrefused', 'econnreset', 'etimedout', 'und_err_socket'];

const AUTH_FAILURES: readonly unknown[] = [
  'sign_in_required',
  'fixed_token_rejected',
  'refresh_unreachable',
  'access_denied',
] satisfies BackendAuthFailure[];

export function getBackendErrorStatusCode(error: unknown): number | undefined {
  if (!isObject(error)) return undefined;
  const status = Number(error.statusCode);
  if (Number.isInteger(status) && status > 0) return status;
  const inMessage = /^HTTP\s+(\d+)/i.exec(textOf(error.message))?.[1];
  return inMessage ? Number(inMessage) : getBackendErrorStatusCode(error.cause);
}

export function getBackendAuthFailure(error: unknown): BackendAuthFailure | undefined {
  if (!isObject(error)) return undefined;
  if (AUTH_FAILURES.includes(error.authFailure)) return error.authFailure as BackendAuthFailure;
  const status = getBackendErrorStatusCode(error);
  if (status === 401) return 'sign_in_required';
  return status === 403 ? 'access_denied' : undefined;
}

/** Whether the user may ask for the same again. The service may only want them to wait, which no program does for them. */
export function mayTryAgain(error: unknown): boolean {
  return getBackendErrorStatusCode(error) === 429 || isRetryableBackendConnectionError(error);
}

/** Whether a failed request to the service may be tried again at once. */
export function isRetryableBackendConnectionError(error: unknown): boolean {
  const status = getBackendErrorStatusCode(error);
  if (status !== undefined) return status >= 500 && status <= 599;
  if (hasExactBackendErrorSignal(error, 'terminated')) return true;
  const signals = collectBackendErrorSignals(error);
  return RETRYABLE_BACKEND_ERROR_SIGNALS.some(signal => signals.includes(signal));
}

/** Messages and codes of an error and its causes, in lower case. */
function collectBackendErrorSignals(error: unknown): string {
  if (error == null) return '';
  if (!isObject(error)) return String(error).toLowerCase();
  return [textOf(error.message), String(error.code ?? ''), collectBackendErrorSignals(error.cause)]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
}

function hasExactBackendErrorSignal(error: unknown, signal: string): boolean {
  if (typeof error === 'string') return error.trim().toLowerCase() === signal;
  if (!isObject(error)) return false;
  return (
    [error.message, error.code].some(
      text => typeof text === 'string' && hasExactBackendErrorSignal(text, signal),
    ) || hasExactBackendErrorSignal(error.cause, signal)
  );
}

/** The text that the user sees for a failed request to the service. */
export function formatBackendError(error: unknown): string {
  const { message: rawMessage, authFailure, cause } = isObject(error) ? error : {};
  const message = textOf(rawMessage).trim();
  if (!message) return 'Unknown error';

  const answer = /^HTTP\s+(\d+):\s*([\s\S]*)$/i.exec(message);
  const status = answer ? Number(answer[1]) : 0;
  const body = answer ? answer[2].trim() : message;
  // Before any sign-in text: a page comes from something between us and the service, such as a proxy.
  if (status && looksLikeHtml(body)) {
    return [502, 503, 504].includes(status)
      ? CONNECTION_INTERRUPTED_MESSAGE
      : `Request failed (HTTP ${status}).`;
  }

  const text = extractBackendErrorMessage(body) ?? body;
  const lowerCased = text.toLowerCase();
  const distrust = !answer && certificateProblem(error);
  if (distrust) {
    return `The connection to the Orvanteel service isn't secure: ${distrust}. Check the service's certificate and the date of this computer.`;
  }
  if (!answer && collectBackendErrorSignals(error).includes('proxy response (407)')) {
    return 'The proxy asks for a name and password. Set them in HTTPS_PROXY, as in http://name:password@host:port.';
  }
  if (!answer && (isConnectionFailure(lowerCased) || hasConnectionCode(cause))) {
    return CONNECTION_INTERRUPTED_MESSAGE;
  }
  if (authFailure === 'refresh_unreachable') {
    return SIGN_IN_NOT_RENEWED_MESSAGE;
  }
  if (authFailure === 'fixed_token_rejected') {
    return 'The token in ORVANTEEL_AUTH_TOKEN was rejected. Set a valid token, or unset it and run `orvanteel login`.';
  }
  if (status === 403 || authFailure === 'access_denied' || (!answer && lowerCased === 'forbidden')) {
    return formatAccessDenied(text);
  }
  if (status === 401 || authFailure === 'sign_in_required' || (!answer && lowerCased === 'unauthorized')) {
    return 'Authentication failed. Try `orvanteel login` again.';
  }
  const saysNothing = /^(?:|\{\s*\}|\[\s*\]|null|"")$/.test(text);
  return answer && saysNothing ? `Request failed (HTTP ${status}).` : text;
}

function formatAccessDenied(detail: string): string {
  const reason = detail.replace(/\s+/g, ' ').trim();
  if (!reason || /^(forbidden|unauthorized|access denied)\.?$/i.test(reason)) {
    return 'Access denied. You are signed in, but this account is not allowed to do that.';
  }
  return `Access denied: ${reason.length > 200 ? `${reason.slice(0, 197)}...` : reason}`;
}

/** The `error` of a JSON answer, else the whole text; null when there is none. */
export function extractBackendErrorMessage(raw: string): string | null {
  const text = raw.trim();
  if (!text) return null;
  try {
    const { error } = Object(JSON.parse(text));
    return textOf(error).trim() || text;
  } catch {
    return text;
  }
}

export const looksLikeHtml = (value: string) => /<!doctype\s+html|<(html|head|body)\b/i.test(value);

const isConnectionFailure = (lowerCased: string) =>
  lowerCased === 'terminated' || CONNECTION_SIGNALS.some(signal => lowerCased.includes(signal));

/** What is wrong with the certificate that the other side has shown; empty when it is something else. */
function certificateProblem(error: unknown): string {
  if (!isObject(error)) return '';
  const isRefused = /CERT|^UNABLE_TO_(?:GET|VERIFY|DECRYPT|DECODE)_/.test(textOf(error.code));
  return isRefused ? textOf(error.message).trim() || error.code : certificateProblem(error.cause);
}

const hasConnectionCode = (cause: unknown) =>
  isObject(cause) && CONNECTION_CAUSE_CODES.includes(textOf(cause.code).toLowerCase());
