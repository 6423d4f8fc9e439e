import type { GuestElement, GuestElementEvents } from '../../protocol/browser/guestElement.ts';
import type { Rect } from '../../protocol/values/rect.ts';
import type { GuestCommand, GuestState } from '../line/guestMessage.ts';
import { isModifier, isPressedAgain } from '../line/keys.ts';
import type { Line } from '../line/line.ts';
import { timeOf } from '../line/timeOf.ts';
import { watchClosing } from './closing.ts';
import { OpenedWindows } from './openedWindows.ts';
import type {
  ControlledFrame,
  DialogEvent,
  LoadAbortEvent,
  LoadRedirectEvent,
  NewWindowEvent,
  PermissionRequestEvent,
} from './controlledFrame.ts';

const styles = `
  :host { display: block; position: relative }
  controlledframe { display: block; width: 100%; height: 100%; border: 0 }
  /* The browser itself lets the mouse through to the page of an inert element. */
  :host-context([inert]) controlledframe { pointer-events: none }
  .place { position: absolute; outline: none }
  .inert { display: none; position: absolute; width: 1px; height: 1px }
  :host-context([inert]) .inert { display: block }`;
const blank: GuestState = {
  url: '',
  title: '',
  showsFailure: false,
  posted: false,
  canGoBack: false,
  canGoForward: false,
};

/** Defines `<orvanteel-guest>`. The main process makes, guards and moves its page; the element shows it. Answers whether
 *  one of these pages has the keyboard. */
export function installGuestElement(line: Line): () => boolean {
  const elementByToken = new Map<string, Guest>();
  const openedWindows = new OpenedWindows();
  /** One at a time: the main process tells by it which of them is whose. */
  let adopting: Promise<unknown> = Promise.resolve();

  let born!: (element: Guest, id: number, isAdopted: boolean) => void;
  let happened!: (element: Guest, type: keyof GuestElementEvents, detail: any, state: GuestState) => void;
  let obey!: (element: Guest, command: GuestCommand, ...args: any[]) => void;
  let ended!: (element: Guest) => void;

  const pressedFocus = keepPressedFocus(element => element instanceof Guest);
  /** Was to get the focus while it was inert, and gets it unless the user has gone on elsewhere. */
  let waitingForFocus: Guest | null = null;
  /** When the user last pressed anything beside the pages. */
  let pressedAt = -Infinity;
  let hasKeyboard!: (element: Guest) => boolean;

  class Guest extends HTMLElement implements GuestElement {
    readonly #root = this.attachShadow({ mode: 'closed' });
    /** Has a size only while the element or one around it is inert. */
    readonly #inertSign = document.createElement('div');
    /** Has the focus while there is no page yet that could take it. */
    readonly #place = document.createElement('div');
    isOpened = false;
    leading?: Promise<unknown>;
    #src = '';
    #partition = '';
    #frame: ControlledFrame | null = null;
    /** A frame would lose the focus when a page is attached to it, whose first document doesn't know our keys, either. */
    #takesFocus = false;
    readonly #dialogs = new OpenDialogs();
    #token = '';
    #id: number | null = null;
    #state = blank;
    /** The present attempt to get a page; a later one makes it void. */
    #opening: object | null = null;

    constructor() {
      super();
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(styles);
      this.#root.adoptedStyleSheets = [sheet];
      this.#inertSign.className = 'inert';
      this.#place.className = 'place';
      this.#place.tabIndex = -1;
      // A menu may have been open when the page came, and gives the focus back to where it was.
      this.#place.addEventListener('focus', () => this.#takesFocus && this.focus());
      this.#root.append(this.#inertSign, this.#place);
      new ResizeObserver(() => {
        if (!this.#isInert()) {
          if (waitingForFocus === this) this.focus();
        } else if (this.#root.activeElement) {
          // The page would go on getting the keys.
          this.#frame?.blur();
        }
      }).observe(this.#inertSign);
    }

    connectedCallback() {
      // Whoever put it in place may set its source right after.
      queueMicrotask(() => void this.#open());
    }

    disconnectedCallback() {
      this.#close();
    }

    get src() {
      return this.#src;
    }
    set src(value: string) {
      const url = String(value ?? '').trim();
      this.#src = url;
      if (!url) this.#close();
      else if (this.#id !== null) this.#send('guest:load', url);
      else void this.#open();
    }

    get partition() {
      return this.#partition;
    }
    set partition(value: string) {
      this.#partition = String(value ?? '');
    }

    guestId() {
      if (this.#id === null) throw new Error('There is no page yet.');
      return this.#id;
    }
    getUrl() {
      return this.#state.url;
    }
    getTitle() {
      return this.#state.title;
    }
    showsFailure() {
      return this.#state.showsFailure;
    }
    posted() {
      return this.#state.posted;
    }
    canGoBack() {
      return this.#state.canGoBack;
    }
    canGoForward() {
      return this.#state.canGoForward;
    }
    goBack() {
      this.#post('guest:go', -1);
    }
    goForward() {
      this.#post('guest:go', 1);
    }
    reload() {
      // After a crash there is nothing left to reload.
      if (this.#id === null) void this.#open();
      else this.#send('guest:reload', false);
    }
    reloadIgnoringCache() {
      if (this.#id === null) void this.#open();
      else this.#send('guest:reload', true);
    }
    stop() {
      this.#post('guest:stop');
    }
    find(text: string, options: { forward: boolean; findNext: boolean }) {
      this.#post('guest:find', text, options);
    }
    stopFind() {
      this.#post('guest:stopFind');
    }
    answerDialog(accepts: boolean, text?: string) {
      this.#post('guest:answerDialog', accepts, text);
    }
    passWarning() {
      this.#post('guest:passWarning');
    }
    openDevTools(): Promise<void> {
      return line.call('guest:openDevTools', this.#token);
    }
    run(script: string, userGesture: boolean): Promise<unknown> {
      return line.call('guest:run', this.#token, script, userGesture);
    }
    async capture(rect?: Rect) {
      const url: string = await line.call('guest:capture', this.#token, rect);
      return { toDataURL: () => url };
    }
    override focus() {
      pressedFocus.letGo();
      waitingForFocus = this.#isInert() ? this : null;
      if (this.#frame && this.#takesFocus) this.#frame.focus();
      else this.#place.focus({ preventScroll: true });
    }

    /** Whoever has gone on elsewhere meanwhile stays there. */
    #passFocus() {
      this.#takesFocus = true;
      if (this.#root.activeElement === this.#place) this.focus();
    }

    /** By the user. The browser tells the window of it late, or never. */
    #onPress(at: number) {
      if (!hasKeyboard(this) && at > pressedAt) this.focus();
    }

    #isInert() {
      return this.#inertSign.offsetWidth > 0;
    }

    async #open() {
      if (!this.isConnected || !this.#src || this.#opening) return;
      const opening = (this.#opening = {});
      const url = this.#src;
      const token: string | null = await line.call('guest:open', url, this.#partition).catch(() => null);
      if (this.#opening !== opening) {
        if (token) line.post('guest:close', token);
        return;
      }
      if (!token) {
        this.#opening = null;
        // Another address may be welcome.
        if (this.#src !== url) void this.#open();
        else
          this.#emit('loadfail', { code: -20, description: 'ERR_BLOCKED_BY_CLIENT', url, mainFrame: true });
        return;
      }
      this.#token = token;
      elementByToken.set(token, this);
      const frame = this.#addFrame();
      const openedWindow = this.isOpened && openedWindows.take(url, this.#partition);
      if (openedWindow) this.#adopt(openedWindow, frame, token, url);
      else this.#begin(frame);
    }

    #begin(frame: ControlledFrame) {
      frame.src = `about:blank#${this.#token}`;
      this.#passFocus();
    }

    #addFrame() {
      const frame = document.createElement('controlledframe') as ControlledFrame;
      frame.partition = this.#partition;
      frame.ariaLabel = 'Web page';
      listen(frame, this.#token, this.#partition);
      frame.addEventListener('dialog', event => this.#dialogs.onDialog(event as DialogEvent));
      // The page that has opened it has closed it, perhaps before it could be shown.
      frame.addEventListener('close', () => this.#emit('needless', undefined));
      this.#root.append(frame);
      this.#frame = frame;
      return frame;
    }

    /** Shows a page that is there already. */
    #adopt(openedWindow: NewWindowEvent['window'], frame: ControlledFrame, token: string, url: string) {
      const adopt = async () => {
        if (this.#token !== token) {
          openedWindow.discard();
          return false;
        }
        openedWindow.attach(frame);
        return line.call('guest:adopt', token, url) as Promise<boolean>;
      };
      adopting = adopting.then(async () => {
        const isAdopted = await adopt().catch(() => false);
        if (this.#token !== token) return;
        if (isAdopted) {
          // Its user may have entered another address meanwhile.
          if (this.#src !== url) this.#send('guest:load', this.#src);
          return;
        }
        // What it shows may never let go.
        this.#removeFrame();
        this.#begin(this.#addFrame());
      });
    }

    #close() {
      if (this.#token) {
        elementByToken.delete(this.#token);
        line.post('guest:close', this.#token);
      }
      this.#opening = null;
      this.#token = '';
      this.#id = null;
      this.#state = blank;
      this.#removeFrame();
    }

    /** Whoever was in its page waits for the next one. */
    #removeFrame() {
      this.#takesFocus = false;
      if (hasKeyboard(this)) this.focus();
      this.#frame?.remove();
      this.#frame = null;
    }

    /** In place of a page that never lets go. */
    #renew(url: string) {
      this.#close();
      this.src = url;
    }

    #post(method: string, ...args: unknown[]) {
      if (this.#id !== null) line.post(method, this.#token, ...args);
    }

    /** The page goes where its user may have sent it. */
    #send(method: string, ...args: unknown[]) {
      this.#post(method, ...args);
      if (navigator.userActivation.isActive) this.#post('guest:touched');
    }

    #emit<Type extends keyof GuestElementEvents>(type: Type, detail: GuestElementEvents[Type]) {
      this.dispatchEvent(new CustomEvent(type, { detail }));
    }

    static {
      hasKeyboard = element => element.#frame !== null && element.#root.activeElement === element.#frame;
      // For the main process alone: through the class the page could reach them.
      born = (element, id, isAdopted) => {
        element.#id = id;
        if (!isAdopted) element.#send('guest:load', element.#src);
      };
      happened = (element, type, detail, state) => {
        // Before its birth there is only the empty document that it begins with. Whoever has opened it may close it by then.
        if (element.#id === null && type !== 'needless') return;
        element.#state = state;
        if (type === 'navigate') element.#passFocus();
        element.#emit(type, detail);
      };
      obey = (element, command, ...args) => {
        const frame = element.#frame;
        if (!frame) return;
        if (command === 'answer') element.#dialogs.answer(args[0], args[1]);
        else if (command === 'refuse') element.#dialogs.refuse(args[0]);
        else if (command === 'renew') element.#renew(args[0]);
        else if (command === 'press') element.#onPress(args[0]);
        else if (command === 'written') element.dispatchEvent(new Event('input', { bubbles: true }));
        else frame[command]();
      };
      ended = element => {
        const { url } = element.#state;
        element.#close();
        element.#state = { ...blank, url };
        // It may have gone on from where it began, and is reloaded where it was.
        element.#src = url || element.#src;
        element.#emit('loadfail', { code: 0, description: 'The page crashed.', url, mainFrame: true });
        element.#emit('loadstop', undefined);
      };
    }
  }

  const listen = (frame: ControlledFrame, token: string, partition: string) => {
    /** Held, since the browser refuses what nobody holds any more. */
    const unanswered: unknown[] = [];
    frame.addEventListener('loadabort', event => {
      const { code, reason, url, isTopLevel } = event as LoadAbortEvent;
      line.post('guest:failed', token, { code, description: reason, url, mainFrame: isTopLevel });
    });
    frame.addEventListener('newwindow', event => {
      const { targetUrl, window } = event as NewWindowEvent;
      event.preventDefault();
      openedWindows.add(targetUrl, partition, window);
      line.post(isOfWeb(targetUrl) ? 'guest:window' : 'guest:leftWeb', token, targetUrl);
    });
    frame.addEventListener('loadredirect', event => {
      const { newUrl, isTopLevel } = event as LoadRedirectEvent;
      if (isTopLevel && !isOfWeb(newUrl)) line.post('guest:leftWeb', token, newUrl);
    });
    // Escape always gives the pointer back. Everything else is refused unless allowed.
    frame.addEventListener('permissionrequest', event => {
      const { permission, request } = event as PermissionRequestEvent;
      if (permission === 'pointerLock') request.allow();
      if (permission === 'fullscreen') {
        event.preventDefault();
        unanswered.push(request);
        // Only its user gives it the whole screen, and not while they write elsewhere. Until then it fills its own place.
        const hasUser = () =>
          frame.checkVisibility({ visibilityProperty: true }) &&
          document.activeElement === elementByToken.get(token);
        line.call('guest:isTouched', token).then(
          isTouched => isTouched && hasUser() && request.allow(),
          () => request.deny(),
        );
      }
      if (permission !== 'download') return;
      event.preventDefault();
      // A window may ask before it is anybody's.
      adopting
        .then(() => line.call('guest:download', token, request.url))
        .then(
          isAllowed => (isAllowed ? request.allow() : request.deny()),
          () => request.deny(),
        );
    });
  };

  const withElement =
    (act: (element: Guest, ...args: any[]) => void) =>
    (token: string, ...args: unknown[]) => {
      const element = elementByToken.get(token);
      if (element) act(element, ...args);
    };
  line.handle('guest:born', withElement(born));
  line.handle('guest:event', withElement(happened));
  line.handle('guest:command', withElement(obey));
  // Elements that closed their page themselves are no longer listed.
  line.handle('guest:ended', withElement(ended));
  watchClosing(line, element => element instanceof Guest);
  /** Since a key was last pressed in a page that leads out of it. Those behind it come late, and never behind others. */
  let hasGoneOn = false;
  const goOnElsewhere = (event: Event) => {
    waitingForFocus = null;
    pressedAt = timeOf(event);
    hasGoneOn ||= !(event instanceof KeyboardEvent && isModifier(event.key));
  };
  addEventListener('pointerdown', goOnElsewhere, true);
  addEventListener(
    'keydown',
    event => {
      if (isPressedAgain(event)) {
        // The page itself dispatches again what has waited there.
        if (!hasGoneOn || !event.isTrusted) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      }
      // A key that is held down longer than meant is no other one.
      else if (!event.repeat) goOnElsewhere(event);
    },
    true,
  );
  const isInPage = () => {
    const { activeElement } = document;
    return activeElement instanceof Guest && hasKeyboard(activeElement);
  };
  line.handle('guest:hasKeyboard', async (isLedOut: boolean) => {
    if (isLedOut) hasGoneOn = false;
    // What has just opened takes it then.
    await new Promise(resolve => setTimeout(resolve));
    if (document.activeElement instanceof Guest) await document.activeElement.leading;
    return isInPage();
  });
  // No event comes to the element itself; the window loses the focus to it.
  addEventListener('blur', event => {
    if (event.target === window) line.post('guest:focused', isInPage());
  });
  addEventListener('focus', event => {
    if (event.target === window) line.post('guest:focused', false);
  });
  customElements.define('orvanteel-guest', Guest);
  return isInPage;
}

const isOfWeb = (url: string) => /^(https?|about):/i.test(url);

/** What was asked by documents that have gone. The browser would end if one were answered, or let go. */
const gone = new Set<DialogEvent['dialog']>();

/** What a page asks by `alert` and the like. The main process hears of it by itself, sometimes earlier. */
class OpenDialogs {
  /** The browser closes what nobody holds any more. */
  #open: DialogEvent['dialog'] | null = null;
  #answer: [accepts: boolean, text?: string] | null = null;
  #refuses = false;

  onDialog(event: DialogEvent) {
    // The browser closes it at once.
    if (this.#refuses) return;
    event.preventDefault();
    this.#open = event.dialog;
    if (this.#answer) this.answer(...this.#answer);
  }

  answer(accepts: boolean, text = '') {
    this.#answer = this.#open ? null : [accepts, text];
    if (accepts) this.#open?.ok(text);
    else this.#open?.cancel();
    this.#open = null;
  }

  refuse(refuses: boolean) {
    this.#refuses = refuses;
    this.#answer = null;
    if (refuses) this.#open?.cancel();
    else if (this.#open) gone.add(this.#open);
    this.#open = null;
  }
}

/** Of the page, or drawn over it. No guest has the keyboard meanwhile. */
const OPEN_DIALOG = ':modal, [data-holds-window]';

/** Whoever presses the mouse beside a guest, or opens a dialog, takes the focus from it. The guest's process may hear of it so
 *  late that its own report gives the focus back to the guest, and then the next keys would go there. One that can't be seen
 *  never keeps it. */
function keepPressedFocus(isGuest: (element: unknown) => boolean) {
  let pressedAt = -Infinity;
  let focused: HTMLElement | null = null;
  const isJustPressed = () => performance.now() - pressedAt < 300;
  addEventListener(
    'pointerdown',
    ({ target }) => {
      pressedAt = isGuest(target) ? -Infinity : performance.now();
      focused = null;
    },
    true,
  );
  addEventListener(
    'focusin',
    ({ target }) => {
      if (!isGuest(target)) focused = target as HTMLElement;
    },
    true,
  );
  addEventListener('blur', ({ target }) => {
    const guest = document.activeElement;
    if (target !== window || !isGuest(guest) || !focused) return;
    const isHidden = !guest!.checkVisibility({ visibilityProperty: true });
    if (!isHidden && !isJustPressed() && !document.querySelector(OPEN_DIALOG)) return;
    focused.focus();
    setTimeout(focusWindow, 0, focused, isHidden);
  });
  /** While the browser tells of a change, what gets the focus gets the keys, but a text there shows no caret. A guest that can't be
   *  seen goes on getting them. */
  const focusWindow = (element: HTMLElement, isOwed: boolean) => {
    if (document.activeElement !== element || !(isOwed || document.hasFocus())) return;
    // It has heard of the focus already. A second time, a message would move its caret back to where that was before the press.
    const asking = new AbortController();
    const keepQuiet = (event: Event) => event.target === element && event.stopImmediatePropagation();
    for (const type of ['focus', 'focusin'])
      addEventListener(type, keepQuiet, { capture: true, signal: asking.signal });
    window.focus();
    asking.abort();
  };
  return {
    /** The application itself gives the focus to a guest. */
    letGo: () => {
      pressedAt = -Infinity;
      focused = null;
    },
  };
}
