import { setTimeout } from 'node:timers/promises';
import {
  formatBackendError,
  getBackendAuthFailure,
  getBackendErrorStatusCode,
  isRetryableBackendConnectionError,
  type BackendAuthFailure,
} from './backendErrors.ts';

export const DEFAULT_TOOL_RESULT_RETRY_DELAYS_MS: readonly number[] = [1000, 2000, 5000];
/** For the head of the answer to each try. */
export const TOOL_RESULT_REQUEST_TIMEOUT_MS = 10_000;

export interface ToolResultOptions {
  signal?: AbortSignal;
  /** Gets a line such as "Retrying 1/3" before each wait. */
  onStatus?: (message: string) => void;
  /** Asked for a new access token when the service rejects the one held. */
  refreshAuthToken?: () => Promise<string | undefined | null>;
}

export type ToolResultDispatch = { ok: true } | ToolResultDispatchFailure;

interface ToolResultDispatchFailure {
  ok: false;
  reason: string;
  statusCode?: number;
  authFailure?: BackendAuthFailure;
}

/** Calls `post` until it succeeds, fails for good, or has used up the retries. Never throws. */
export async function dispatchToolResult(
  post: () => Promise<void>,
  retryDelaysMs: readonly number[],
  { signal, onStatus }: ToolResultOptions,
): Promise<ToolResultDispatch> {
  for (let retries = 0; !signal?.aborted; retries += 1) {
    try {
      await post();
      return { ok: true };
    } catch (error) {
      if (signal?.aborted) break;
      if (retries >= retryDelaysMs.length || !isRetryableBackendConnectionError(error)) {
        return describeFailure(error);
      }
    }
    onStatus?.(`Retrying ${retries + 1}/${retryDelaysMs.length}`);
    if (!(await waitForBackendRetry(retryDelaysMs[retries], signal))) break;
  }
  return { ok: false, reason: 'Session canceled' };
}

/** True once the delay has passed, false as soon as the signal has fired. */
async function waitForBackendRetry(delayMs: number, signal?: AbortSignal): Promise<boolean> {
  try {
    await setTimeout(delayMs, undefined, { signal });
    return true;
  } catch {
    return false;
  }
}

function describeFailure(error: unknown): ToolResultDispatchFailure {
  const statusCode = getBackendErrorStatusCode(error);
  const authFailure = getBackendAuthFailure(error);
  return {
    ok: false,
    reason: formatBackendError(error),
    ...(statusCode !== undefined && { statusCode }),
    ...(authFailure && { authFailure }),
  };
}
