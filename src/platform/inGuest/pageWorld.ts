import { isBrowserKey } from '../line/keys.ts';
import { listenFirst } from './lastingListeners.ts';
import {
  CLOSE_ASKED,
  CREDENTIAL_ASKED,
  CREDENTIAL_DECLINED,
  KEY_CANCELLED,
  WRITES,
  NODE_GIVEN,
  WINDOW_ASKED,
} from '../line/worlds.ts';

/** From Control to the next key. */
const LONGEST_SHORTCUT_MS = 1000;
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
      // The page writes into it at once. While it is made, the browser loses the key that follows Control, and the page would hear
      // what is typed behind that.
      if (address === 'about:blank') return isControlLast ? null : apply(open, self, [url, name, ...more]);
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
  const listen = listenFirst({
    keydown: (event: KeyboardEvent) => {
      onInput(event);
      if (event.isTrusted && !event.repeat) noteKey(event.key === 'Control' || event.key === 'Meta');
      if (event.isTrusted && isBrowserKey(event, mac)) hideCancelling(event);
    },
    keyup: ({ isTrusted }: KeyboardEvent) => {
      if (isTrusted) isControlLast = false;
    },
    pointerdown: (event: PointerEvent) => {
      onInput(event);
      if (event.isTrusted) isControlLast = false;
    },
  });
  tellOfWriting(listen);
  // Insecure pages have none.
  if (typeof CredentialsContainer === 'function') guardCredentials(CredentialsContainer.prototype);
}

/** A page that writes its document anew, which takes our listeners away, and listens in the same moment would hear each key before
 *  we do, and keep all that is typed behind one that leads out of it. */
function tellOfWriting(listenAgain: () => void) {
  // Outside of the document it keeps its own listeners.
  const node = document.createComment('');
  apply(dispatch, window, [new MouseEvent(NODE_GIVEN, { relatedTarget: node })]);
  // Other frames can write this one's.
  const NewEvent = Event;
  // A page that adds to all objects would be asked in between.
  const init = { __proto__: null, cancelable: true } as EventInit;
  const isHeard = () => {
    const isFree = apply(dispatch, node, [new NewEvent(WRITES, init)]);
    listenAgain();
    return !isFree;
  };
  // A window without our other world has nothing to lose.
  if (isHeard()) Object.defineProperty(window, WRITES, { value: isHeard });
  const { prototype } = Document;
  const { write } = prototype;
  const windowOf = Object.getOwnPropertyDescriptor(prototype, 'defaultView')!.get!;
  const nothing = (window as any).trustedTypes?.emptyHTML ?? '';
  const trial = document.createElement('iframe');
  for (const name of ['open', 'write', 'writeln'] as const) {
    prototype[name] = new Proxy(
      prototype[name] as any,
      {
        __proto__: null,
        apply(change: () => void, self: Document, given: string[]) {
          // The browser refuses some texts, and leaves the document as it is.
          if (name !== 'open') for (const text of [...given, nothing]) trial.srcdoc = text;
          const tell = () => apply(windowOf, self, [])?.[WRITES]?.();
          // Deep within other calls it isn't heard.
          if (tell() === false) return;
          // Opens the document if the text would, before its scripts can listen.
          const opened = name === 'open' ? apply(change, self, given) : apply(write, self, [nothing]);
          tell();
          return name === 'open' ? opened : apply(change, self, given);
        },
      } as ProxyHandler<any>,
    );
  }
}

let isControlLast = false;
let forgetting = 0;
const { setTimeout, clearTimeout } = window;

function noteKey(isControl: boolean) {
  isControlLast = isControl;
  clearTimeout(forgetting);
  // The next key or press may be one elsewhere, of which nobody hears in here. On a busy page, those that wait come first.
  if (isControl) forgetting = setTimeout(() => (isControlLast = false), LONGEST_SHORTCUT_MS);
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
        if (options?.mediation === 'conditional' || options?.mediation === 'silent')
          return apply(ask, self, [options, ...more]);
        const mayAsk = hasInput && userActivation.isActive && document.visibilityState === 'visible';
        hasInput = false;
        // In a page within another one, the browser ends with it.
        if (!mayAsk || (options && 'digital' in options)) return Promise.reject(declined());
        return untilDeclined(options?.signal, signal => apply(ask, self, [{ ...options, signal }, ...more]));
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
