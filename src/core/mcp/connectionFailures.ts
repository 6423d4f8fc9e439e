/*
 * Classifies errors from MCP connections and requests by their codes, names, messages and classes.
 * The sign-in and session checks share one helper that extracts an HTTP status. The remaining code
 * builds errors or gives a canceled wait one uniform outcome.
 */
import { untilAborted } from '../service/requests.ts';
import { RefreshRefused, ScopeRefused } from './signIn/grantRenewal.ts';

// Why servers don't connect or refuse a request.

export function withOutput(error: Error, output: string) {
  // Keeping the original as the cause lets hasTimedOut still recognize a timeout after wrapping.
  if (!output) return error;
  return new Error(`${error.message || 'Failed to connect to MCP server'}\n${output}`, { cause: error });
}

/** The status with which a server refused a request; errors of the protocol itself have codes, too. */
function httpStatusOf(error: unknown): number | undefined {
  const { code, name } = error as { code?: unknown; name?: string };
  // An McpError with code -32601 yields undefined, as does a string code such as
  // 'UND_ERR_CONNECT_TIMEOUT'.
  return typeof code === 'number' && name !== 'McpError' ? code : undefined;
}

export function hasTimedOut(error: unknown): boolean {
  const { name, message, cause } = error as Error;
  const { code } = error as { code?: unknown };
  const isOver =
    (code === -32001 && message.includes('timed out')) ||
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    name === 'TimeoutError';
  // Fetch failures often carry the real reason in a nested cause, so the whole chain is searched.
  return isOver || (cause instanceof Error && hasTimedOut(cause));
}

export function isSignInRefusal(error: unknown) {
  return httpStatusOf(error) === 401 || error instanceof RefreshRefused || error instanceof ScopeRefused;
}

export function isSessionRefusal(error: unknown) {
  // A missing status becomes 0, which matches neither entry.
  return [400, 404].includes(httpStatusOf(error) ?? 0);
}

export function isMethodNotFoundError(error: unknown) {
  const { code, message } = error as { code?: unknown; message?: string };
  return code === -32601 || /method not found/i.test(message ?? '');
}

/** Why a call has failed that was under way. */
export class SwitchedOffError extends Error {
  constructor(serverName: string) {
    super(`The user has switched off the MCP server "${serverName}". The call may have taken effect.`);
  }
}

export function connectionCanceled() {
  return new DOMException('The connection was canceled.', 'AbortError');
}

export async function untilCanceled(connected: Promise<void>, signal: AbortSignal) {
  await untilAborted(connected, signal).catch(error => {
    throw signal.aborted ? connectionCanceled() : error;
  });
  // The connection may succeed although the signal has aborted meanwhile; that still counts as
  // canceled.
  if (signal.aborted) throw connectionCanceled();
}
