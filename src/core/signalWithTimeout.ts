/**
 * The signal, which also fires after that time. `AbortSignal.any` with `AbortSignal.timeout` doesn't do it: on Node.js 20
 * nothing holds the timeout, which is forgotten together with its limit.
 */
export function signalWithTimeout(signal: AbortSignal | undefined, milliseconds: number): AbortSignal {
  const timeout = new AbortController();
  const expire = () => timeout.abort(new DOMException('The operation took too long.', 'TimeoutError'));
  setTimeout(expire, milliseconds).unref();
  return signal ? AbortSignal.any([signal, timeout.signal]) : timeout.signal;
}
