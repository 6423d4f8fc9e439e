import { isBrowserKey } from '../keys.ts';
import { listenFirst } from './lastingListeners.ts';
import { KEY_CANCELLED, WINDOW_ASKED } from './worlds.ts';

const { apply } = Reflect;
const dispatch = EventTarget.prototype.dispatchEvent;

/** Proxies look like the built-in functions that they stand for. */
export function changePageWorld() {
  window.open = new Proxy(window.open, {
    apply(open, self, [url, name, ...more]: [url?: string | URL, name?: string, more?: string]) {
      // An address for a frame that is there opens no window.
      if (name !== undefined && isFrame(String(name))) return apply(open, self, [url, name, ...more]);
      const address = new URL(url === undefined ? 'about:blank' : String(url), document.baseURI).href;
      apply(dispatch, window, [new CustomEvent(WINDOW_ASKED, { detail: address })]);
      return null;
    },
  });
  // It would cover the whole application and hold the page's scripts until somebody closes it.
  window.print = new Proxy(window.print, { apply: () => undefined });

  const mac = navigator.platform.startsWith('Mac');
  listenFirst({
    keydown: (event: KeyboardEvent) => {
      if (event.isTrusted && isBrowserKey(event, mac)) hideCancelling(event);
    },
  });
}

function isFrame(name: string) {
  if (/^_(self|parent|top)$/i.test(name)) return true;
  if (!name || name.startsWith('_')) return false;
  for (let frames: Window = window; ; frames = frames.parent) {
    try {
      if (frames.name === name) return true;
    } catch {
      // Of another site, whose own name is a secret.
    }
    // Named frames can be asked for across sites; anything else of this name is no window.
    const frame = (frames as unknown as Record<string, unknown>)[name] as { window?: unknown } | undefined;
    try {
      if (frame && frame.window === frame) return true;
    } catch {
      return false;
    }
    if (frames === frames.parent) return false;
  }
}

/** The key has been cancelled so that the browser does nothing on it. The page shall still find it as it came, or
 *  its own shortcuts would believe that somebody has acted on it. */
function hideCancelling(event: KeyboardEvent) {
  let cancelled = false;
  Object.defineProperties(event, {
    defaultPrevented: { configurable: true, get: () => cancelled },
    preventDefault: {
      configurable: true,
      value: () => {
        if (cancelled) return;
        cancelled = true;
        apply(dispatch, window, [new Event(KEY_CANCELLED)]);
      },
    },
  });
}
