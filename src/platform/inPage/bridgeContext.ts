import type { BridgeContext } from '../../protocol/bridge/bridgeContext.ts';
import type { Line } from '../line/line.ts';

type Callback = (...payload: unknown[]) => void;
const { apply } = Reflect;
const { create, defineProperty, freeze, keys } = Object;
const copy = structuredClone;
const RealPromise = Promise;

/** What the bridge gets; the page only ever sees what the bridge exposes. */
export function bridgeContext(line: Line, platform: string): BridgeContext {
  const callbacksByChannel: Record<string, Callback[] | undefined> = create(null);

  line.handle('push', (channel: string, payload: unknown[]) => {
    const callbacks = callbacksByChannel[channel];
    if (!callbacks) return;
    for (let n = 0; n < callbacks.length; n++) {
      try {
        // Each gets a copy of its own, for one may change what it got.
        apply(callbacks[n]!, undefined, n < callbacks.length - 1 ? copy(payload) : payload);
      } catch (error) {
        reportError(error);
      }
    }
  });

  return freeze({
    platform,
    invoke: (channel, ...args) => line.call('invoke', channel, args),
    post: (channel, ...args) => line.post('post', channel, args),
    subscribe(channel, fn) {
      const callback: Callback = (...payload) => apply(fn, undefined, payload);
      // A new list each time: a callback may end subscriptions while a push goes round.
      callbacksByChannel[channel] = without(callbacksByChannel[channel], callback, true);
      return () => {
        callbacksByChannel[channel] = without(callbacksByChannel[channel], callback, false);
      };
    },
    expose(name, api) {
      const exposed: Record<string, unknown> = {};
      const names = keys(api);
      for (let n = 0; n < names.length; n++) exposed[names[n]!] = guarded(api[names[n]!]);
      defineProperty(globalThis, name, { value: freeze(exposed), enumerable: true });
    },
  } satisfies BridgeContext);
}

function without(callbacks: Callback[] | undefined, callback: Callback, added: boolean) {
  const list: Callback[] = [];
  for (let n = 0; callbacks && n < callbacks.length; n++) {
    if (callbacks[n] !== callback) list[list.length] = callbacks[n]!;
  }
  if (added) list[list.length] = callback;
  return list;
}

/** Data is copied on its way in and out; functions can be called, and nothing else. */
function guarded(member: unknown): unknown {
  if (typeof member !== 'function') return copied(member);
  return freeze((...args: unknown[]) => {
    const own: unknown[] = [];
    for (let n = 0; n < args.length; n++) own[n] = copied(args[n]);
    return copied(apply(member, undefined, own));
  });
}

function copied(value: unknown): unknown {
  return typeof value !== 'object' || value === null || value instanceof RealPromise ? value : copy(value);
}
