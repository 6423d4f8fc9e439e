import { isBrowserKey } from '../line/keys.ts';
import { listenFirst } from './lastingListeners.ts';
import {
  CLOSE_ASKED,
  CREDENTIAL_ASKED,
  CREDENTIAL_DECLINED,
  KEY_CANCELLED,
  WINDOW_ASKED,
} from '../line/worlds.ts';

const { apply } = Reflect;
const dispatch = EventTarget.prototype.dispatchEvent;

/** Proxies look like the built-in functions that they stand for. */
export function changePageWorld() {
  window.open = new Proxy(window.open, {
    apply(open, self, [url, name, ...more]: [url?: string | URL, name?: string, more?: string]) {
      // An address for a frame that is there opens no window.
      if (name !== undefined && isFrame(String(name))) return apply(open, self, [url, name, ...more]);
      // Without an address it is a blank one, not the page's own.
      const address = new URL(String(url ?? '') || 'about:blank', document.baseURI).href;
      // The page writes into it at once.
      if (address === 'about:blank') return apply(open, self, [url, name, ...more]);
      apply(dispatch, window, [new CustomEvent(WINDOW_ASKED, { detail: address })]);
      return null;
    },
  });
  // The browser would refuse it to most pages that we have opened for others, and end the scripts of some that stay.
  window.close = new Proxy(window.close, {
    apply(close, self, more) {
      if (self !== undefined && self !== window) return apply(close, self, more);
      apply(dispatch, window, [new Event(CLOSE_ASKED)]);
    },
  });
  // The browser refuses them in here. Pages that don't find them open and save files in the way that works everywhere.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(window, name);
  }

  const mac = navigator.platform.startsWith('Mac');
  const onInput = ({ isTrusted }: Event) => {
    if (isTrusted) hasInput = true;
  };
  listenFirst({
    keydown: (event: KeyboardEvent) => {
      onInput(event);
      if (event.isTrusted && isBrowserKey(event, mac)) hideCancelling(event);
    },
    pointerdown: onInput,
  });
  // Insecure pages have none.
  if (typeof CredentialsContainer === 'function') guardCredentials(CredentialsContainer.prototype);
}

/** The user has pressed something here since the page last asked for a key or an account. */
let hasInput = false;

/** The browser asks for security keys and accounts in a dialog that covers the whole application. Only a page in which
 *  the user has just pressed something opens it, and once for each press. */
function guardCredentials(container: CredentialsContainer) {
  const { userActivation } = navigator;
  for (const name of ['get', 'create'] as const) {
    container[name] = new Proxy(container[name], {
      apply(ask, self, [options, ...more]: [CredentialRequestOptions?, ...unknown[]]) {
        // With a field of its own, also an empty one, the browser doesn't ask the page for this word again, and get another.
        const asked = { ...options, mediation: options?.mediation };
        if (asked.mediation === 'conditional' || asked.mediation === 'silent')
          return apply(ask, self, [asked, ...more]);
        const mayAsk = hasInput && userActivation.isActive && document.visibilityState === 'visible';
        hasInput = false;
        // In a page within another one, the browser ends with it.
        if (!mayAsk || 'digital' in asked) return Promise.reject(declined());
        return untilDeclined(asked.signal, signal => apply(ask, self, [{ ...asked, signal }, ...more]));
      },
    });
  }
}

/** The dialog has no other way to be closed from outside. */
async function untilDeclined(own: AbortSignal | undefined, ask: (signal: AbortSignal) => Promise<unknown>) {
  const tell = (asks: boolean) =>
    apply(dispatch, window, [new CustomEvent(CREDENTIAL_ASKED, { detail: asks })]);
  const ending = new AbortController();
  const decline = () => ending.abort(declined());
  addEventListener(CREDENTIAL_DECLINED, decline);
  tell(true);
  try {
    return await ask(own ? AbortSignal.any([own, ending.signal]) : ending.signal);
  } finally {
    removeEventListener(CREDENTIAL_DECLINED, decline);
    tell(false);
  }
}

/** What the page gets when its user closes the dialog. */
const declined = () =>
  new DOMException(
    'The operation either timed out or was not allowed. See: https://www.w3.org/TR/webauthn-2/#sctn-privacy-considerations-client.',
    'NotAllowedError',
  );

function isFrame(name: string) {
  if (/^_(self|parent|top)$/i.test(name)) return true;
  if (!name || name.startsWith('_')) return false;
  for (let frames: Window = window; ; frames = frames.parent) {
    try {
      if (frames.name === name) return true;
    } catch {
      // Of another site, whose own name is a secret.
    }
    try {
      // Anything else of this name is no window.
      const frame = (frames as unknown as Record<string, unknown>)[name] as { window?: unknown } | undefined;
      if (frame && frame.window === frame) return true;
    } catch {
      // Across sites, only the names of frames can be asked for.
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
