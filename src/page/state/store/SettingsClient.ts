import type { OrvanteelHost } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import type {
  SettingsRequest,
  SettingsRequests,
  SettingsRequestType,
} from '../../../protocol/settings/settingsRequests.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { plainErrorText } from '../../kit/text/plainErrorText.ts';
import type { PageWindow } from './pageWindow.ts';

const TIMEOUT_MS = 20_000;
export const TIMED_OUT = 'Request timed out.';

interface PendingRequest {
  resolve(data: any): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout>;
}

/** Asks the main process about settings. Its answers are window messages, which everybody hears; here each finds the
 *  request that it belongs to, and one that comes too late finds none. */
export class SettingsClient {
  readonly #host: OrvanteelHost;
  readonly #pending = new Map<string, PendingRequest>();
  readonly #stopListening: Off;

  constructor(host: OrvanteelHost, window: Pick<PageWindow, 'onMessage'>) {
    this.#host = host;
    this.#stopListening = window.onMessage(message => this.#onMessage(message));
  }

  /** The id is also that of the refresh that follows a read. Without a `requestId` the request gets one of its own. */
  ask<Type extends SettingsRequestType>(
    message: SettingsRequest<Type>,
    { timeoutMs = TIMEOUT_MS } = {},
  ): { id: string; answer: Promise<SettingsRequests[Type]['answer']> } {
    const id = message.requestId ?? `settings-${Date.now()}-${crypto.randomUUID().replaceAll('-', '')}`;
    const answer = new Promise<SettingsRequests[Type]['answer']>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new Error(TIMED_OUT));
      }, timeoutMs);
      this.#pending.set(id, { resolve, reject, timer });
    });
    this.#host.postMessage({ ...message, requestId: id });
    return { id, answer };
  }

  /** Whoever still waits is never answered. */
  dispose() {
    this.#stopListening();
    for (const { timer } of this.#pending.values()) clearTimeout(timer);
    this.#pending.clear();
  }

  #onMessage(message: unknown) {
    if (!isObject(message) || message.type !== 'settings:response') return;
    const { requestId, ok, data, error } = message;
    const request = this.#pending.get(String(requestId));
    if (!request) return;
    this.#pending.delete(String(requestId));
    clearTimeout(request.timer);
    if (ok === true) request.resolve(data);
    else
      request.reject(
        new Error(typeof error === 'string' && error ? plainErrorText(error) : 'Request failed.'),
      );
  }
}
