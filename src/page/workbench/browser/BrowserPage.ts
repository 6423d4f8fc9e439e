import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import type { GuestElement, GuestElementEvents } from '../../../protocol/browser/guestElement.ts';
import type { PageDialog, PageDownload } from '../../../protocol/browser/guestPage.ts';
import type { Off } from '../../../protocol/values/off.ts';
import type { Rect } from '../../../protocol/values/rect.ts';
import { focusedText } from '../../keyboard/textFields.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { copyText } from '../../kit/text/useCopy.ts';
import { BLANK_PAGE } from '../../state/workbench/browserTabs.ts';
import { browserWindow } from '../../state/store/pageWindow.ts';
import { Store } from '../../state/store/store.ts';
import { normalizeAddressInput, originOf, type LoadError } from './address.ts';
import {
  CLEAR_HIGHLIGHT_SCRIPT,
  ELEMENT_PICKER_SCRIPT,
  PICK_ON_SCRIPT,
  PICKED_RECT_SCRIPT,
  STOP_PICKING_SCRIPT,
  type PickedElement,
  type PickerResult,
} from './elementPicker.ts';
import { elementCaptureRect, screenshotFileName, screenshotToAttachment } from './pageScreenshot.ts';

export type Guest = GuestElement & HTMLElement;

export interface BrowserPageState {
  /** It has been given an address. */
  hasPage: boolean;
  url: string;
  /** What stands in the address bar. */
  address: string;
  title: string;
  favicon: string;
  /** By which the main process knows it, once it is ready. */
  guestId?: number;
  isLoading: boolean;
  /** It shows a document that can be worked with. */
  isReady: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  loadError: LoadError | null;
  /** What the page asks its user. */
  dialog: PageDialog | null;
  /** The last one since something was loaded. */
  download: PageDownload | null;
  /** It was opened for something that no page shows. */
  isNeedless: boolean;
  /** What went wrong last. */
  message: string;
  isPicking: boolean;
  picked: Pick | null;
  /** A picture of it is on its way to the chat. */
  isCapturing: boolean;
  /** Null while the find bar is closed. */
  search: { text: string; active: number; matches: number } | null;
}

export interface Pick {
  /** Another one for each. */
  id: number;
  element: PickedElement;
  /** Where it was picked. */
  pageUrl: string;
}

export interface SentElement extends Omit<Pick, 'id'> {
  comment: string;
  screenshot?: InlineImage;
}

const NO_MATCHES = { active: 0, matches: 0 };
const ABORTED = -3;
/** By ourselves: not every address may be opened. */
const REFUSED = -20;
/** What was just changed in the page is drawn by then. A page that isn't drawn gets no frames. */
const TWO_FRAMES_SCRIPT = `new Promise(resolve => {
  requestAnimationFrame(() => requestAnimationFrame(() => resolve()));
  setTimeout(resolve, 500);
})`;

/** The web page of one tab, with all that its user can do with it. */
export class BrowserPage extends Store<BrowserPageState> {
  /** The user is in the address bar. */
  isAddressFocused = false;
  #hasMovedWhileTyping = false;
  #guest: Guest | null = null;
  #source: string;
  /** Of the page that the favicon belongs to. */
  #faviconOrigin = '';
  /** The guest has shown a document, and goes on showing it until another one comes. */
  #hasDocument = false;
  /** The last one. */
  #failure: LoadError | null = null;
  #pickCount = 0;
  /** In which its user was when they began to look for an element. */
  #textBefore: HTMLElement | null = null;
  readonly #selecting = new LatestRequest();

  constructor({ url = '', title = '' }) {
    const address = normalizeAddressInput(url);
    super(
      {
        hasPage: address !== '',
        url: address,
        address,
        title: title || 'Browser',
        favicon: '',
        isLoading: false,
        isReady: false,
        canGoBack: false,
        canGoForward: false,
        loadError: null,
        dialog: null,
        download: null,
        isNeedless: false,
        message: '',
        isPicking: false,
        picked: null,
        isCapturing: false,
        search: null,
      },
      browserWindow,
    );
    this.#source = address;
  }

  /** Takes the element that shows the page, until the returned function is called. */
  readonly attach = (guest: Guest): Off => {
    const listening = new AbortController();
    const on = <Type extends keyof GuestElementEvents>(
      type: Type,
      listener: (detail: GuestElementEvents[Type]) => void,
    ) =>
      guest.addEventListener(type, event => listener((event as CustomEvent).detail), {
        signal: listening.signal,
      });
    on('loadstart', () => this.set({ isLoading: true, message: '', download: null, loadError: null }));
    on('domready', () => this.#onDocument(guest));
    on('loadstop', () => {
      // Without a new document, as when a file was offered instead, the old one is still there.
      this.set({ isLoading: false, isReady: this.#hasDocument });
      // Whoever stops the next attempt still sees nothing but that.
      if (guest.showsFailure()) this.set({ loadError: this.get().loadError ?? this.#failure });
      this.#refresh(guest);
    });
    on('navigate', ({ url }) => {
      // Stopped half-way, it never gets ready by itself.
      this.#hasDocument = true;
      this.#forgetFavicon(url);
      this.#refresh(guest);
    });
    on('titlechange', ({ title }) => title && this.set({ title }));
    on('favicons', ({ urls }) => {
      const favicon = urls.find(url => /^(https?:|data:image\/)/i.test(url));
      if (!favicon) return;
      this.#faviconOrigin = originOf(guest.getUrl());
      this.set({ favicon });
    });
    on('dialog', dialog => {
      const isGone = !dialog && document.activeElement?.closest('[role="alertdialog"]');
      this.set({ dialog });
      // The next Enter would press what lies beside it.
      if (isGone) this.#guest?.focus();
    });
    on('download', download => this.set({ download, message: '' }));
    on('needless', () => this.set({ isNeedless: true }));
    on('found', ({ activeMatchOrdinal: active = 0, matches = 0 }) => {
      const { search } = this.get();
      if (search?.text) this.set({ search: { ...search, active, matches } });
    });
    on('loadfail', ({ code, description, url, mainFrame }) => {
      if (code === ABORTED || !mainFrame) return;
      const reason =
        code === REFUSED
          ? { code: 0, description: 'Check the address.' }
          : { code, description: description || 'Page failed to load.' };
      const loadError = { ...reason, url: url || this.#source };
      if (code !== REFUSED) this.#failure = loadError;
      this.set({ loadError, isLoading: false, isReady: this.#hasDocument });
    });
    on('explained', reason => {
      const { loadError } = this.get();
      if (!loadError) return;
      this.#failure = { ...loadError, ...reason };
      this.set({ loadError: this.#failure });
    });
    this.#guest = guest;
    guest.src = this.#source;
    // Its address has just been typed.
    if (this.isAddressFocused) guest.focus();
    return () => {
      listening.abort();
      this.#guest = null;
      this.set({ dialog: null });
      this.#selecting.cancel();
    };
  };

  /** The main process speaks of pages by these numbers. */
  hasGuest(id: number): boolean {
    try {
      return this.#guest?.guestId() === id;
    } catch {
      // There is no page yet, or no longer.
      return false;
    }
  }

  /** False while there is nothing to read, but an address to enter. */
  focus(): boolean {
    const { hasPage, loadError } = this.get();
    const isThere = hasPage && !loadError;
    if (isThere) this.#guest?.focus();
    return isThere;
  }

  // ------------------------------------------------------------ going somewhere

  /** A page that went on meanwhile shows where it is; the click that made it go may be what left the address bar. */
  readonly leaveAddress = () => {
    this.isAddressFocused = false;
    if (this.#hasMovedWhileTyping) this.restoreAddress();
    this.#hasMovedWhileTyping = false;
  };

  readonly editAddress = (address: string) => this.set({ address });

  readonly restoreAddress = () => this.set({ address: this.get().url });

  readonly submitAddress = () => {
    const address = normalizeAddressInput(this.get().address);
    if (!address) return;
    this.set({ message: '', loadError: null, address });
    const shown = this.#guest?.getUrl();
    // Whoever enters the address of what a form was answered wants the page that is there without one.
    if (shown && isSameAddress(shown, address) && !this.#guest!.posted()) this.#guest!.reload();
    else this.load(address);
    this.#guest?.focus();
  };

  load(url: string) {
    this.#source = url;
    this.set({ hasPage: true, isReady: false, url, address: url });
    // The first time it comes into being with this address.
    if (this.#guest) this.#guest.src = url;
  }

  readonly goBack = () => this.#guest?.goBack();

  readonly goForward = () => this.#guest?.goForward();

  readonly reloadOrStop = () => {
    if (this.get().isLoading) this.#guest?.stop();
    else this.reload();
  };

  reload({ ignoresCache = false } = {}) {
    // One that failed before it had a document is tried again.
    const guest = this.get().loadError ? this.#guest : this.#readyGuest();
    if (ignoresCache) guest?.reloadIgnoringCache();
    else guest?.reload();
  }

  readonly passWarning = () => {
    this.#guest?.passWarning();
    this.#guest?.focus();
  };

  #readyGuest() {
    return this.get().isReady ? this.#guest : null;
  }

  #onDocument(guest: Guest) {
    this.#hasDocument = true;
    this.set({ isReady: true, guestId: guest.guestId() });
    this.#refresh(guest);
    const { search } = this.get();
    if (search?.text) guest.find(search.text, { forward: true, findNext: false });
  }

  #refresh(guest: Guest) {
    const url = guest.getUrl() || this.#source;
    const { address, url: urlBefore } = this.get();
    if (url && url !== BLANK_PAGE) {
      // What somebody is typing stays, wherever the page goes meanwhile.
      const isTyping = this.isAddressFocused && address !== urlBefore;
      if (isTyping && url !== urlBefore) this.#hasMovedWhileTyping = true;
      this.set({ url, address: isTyping ? address : url });
    }
    this.set({
      title: guest.getTitle() || 'Browser',
      canGoBack: guest.canGoBack(),
      canGoForward: guest.canGoForward(),
    });
  }

  #forgetFavicon(url: string) {
    if (!url || url === BLANK_PAGE || originOf(url) === this.#faviconOrigin) return;
    this.#faviconOrigin = '';
    this.set({ favicon: '' });
  }

  readonly answerDialog = (accepts: boolean, text?: string) => {
    const field = focusedText();
    this.set({ dialog: null });
    this.#guest?.answerDialog(accepts, text);
    // Whoever was writing elsewhere when it came goes on there: that may be a password.
    if (!field || field.closest('[role="alertdialog"]')) this.#guest?.focus();
  };

  // ------------------------------------------------------------ finding text

  readonly openSearch = () => {
    if (this.get().hasPage && !this.get().search) this.set({ search: { text: '', ...NO_MATCHES } });
  };

  readonly search = (text: string) => {
    this.set({ search: { text, ...NO_MATCHES } });
    if (text) this.#guest?.find(text, { forward: true, findNext: false });
    else this.#guest?.stopFind();
  };

  readonly findNext = (forward: boolean) => {
    const text = this.get().search?.text;
    if (text) this.#guest?.find(text, { forward, findNext: true });
  };

  readonly closeSearch = () => {
    this.set({ search: null });
    this.#guest?.stopFind();
    this.#guest?.focus();
  };

  // ------------------------------------------------------------ for the chat

  readonly inspect = async () => {
    const guest = this.#readyGuest();
    if (!guest || this.get().isPicking) return;
    // An earlier element that is on its way to the chat is no longer meant.
    this.#selecting.cancel();
    this.set({ isPicking: true, message: '' });
    this.#textBefore = focusedText();
    // Escape is meant for the page now.
    guest.focus();
    try {
      const result = await this.#pick(guest);
      if (result && 'cancelled' in result) {
        // Whoever has gone on elsewhere meanwhile stays there.
        if (!focusedText()) this.#goBackToText();
      } else if (result) {
        this.set({ picked: { id: ++this.#pickCount, element: result, pageUrl: this.get().url } });
      }
    } catch (error) {
      this.#fail(error, 'Failed to inspect element.');
    } finally {
      this.set({ isPicking: false });
    }
  };

  /** Null when another page has come. One that loads itself anew, as a development server has it do whenever a file is saved,
   *  is still the one to pick from. */
  async #pick(guest: Guest): Promise<PickerResult | null> {
    for (let script = ELEMENT_PICKER_SCRIPT; ; script = PICK_ON_SCRIPT) {
      try {
        return (await guest.run(script, true)) as PickerResult | null;
      } catch (error) {
        if (guest !== this.#guest) return null;
        // Otherwise the document has gone, and the picker with it.
        if (!this.get().isLoading) throw error;
      }
    }
  }

  #goBackToText() {
    this.#textBefore?.focus({ preventScroll: true });
    if (!this.#textBefore || document.activeElement !== this.#textBefore) this.#guest?.focus();
  }

  readonly stopPicking = () => void this.#guest?.run(STOP_PICKING_SCRIPT, false).catch(() => {});

  readonly giveUpSelection = () => {
    this.#goBackToText();
    this.clearSelection();
  };

  readonly clearSelection = () => {
    this.#selecting.cancel();
    this.set({ picked: null });
    // The page may have gone.
    this.#guest?.run(CLEAR_HIGHLIGHT_SCRIPT, false).catch(() => {});
  };

  async sendElement(comment: string, send: (sent: SentElement) => void) {
    const { picked, isCapturing } = this.get();
    if (!picked || isCapturing) return;
    const isLatest = this.#selecting.begin();
    let screenshot: InlineImage | undefined;
    await this.#capture(async guest => {
      const rect = (await guest.run(PICKED_RECT_SCRIPT, false).catch(() => null)) as Rect | null;
      // Another page would only mislead.
      if (!rect) throw new Error('No picture: the page has changed.');
      const dataUrl = await captureRegion(guest, rect);
      const name = `${picked.element.tag || 'browser'}-selection.png`;
      if (dataUrl) screenshot = await screenshotToAttachment(dataUrl, name);
    });
    if (!isLatest()) return;
    const { element, pageUrl } = picked;
    try {
      send({ element, pageUrl, comment, screenshot });
    } catch (error) {
      this.#fail(error, 'Failed to send the element.');
    }
    // Another one may have been picked meanwhile.
    if (this.get().picked === picked) this.clearSelection();
  }

  /** Answers what was sent. */
  async sendScreenshot(send: (image: InlineImage) => void): Promise<InlineImage | null> {
    const { isReady, isCapturing, url } = this.get();
    if (!isReady || isCapturing) return null;
    let sent: InlineImage | null = null;
    await this.#capture(async guest => {
      const picture = await guest.capture();
      const image = await screenshotToAttachment(picture.toDataURL(), screenshotFileName(url));
      if (this.#guest) send(image);
      sent = image;
    });
    return sent;
  }

  async #capture(capture: (guest: Guest) => Promise<void>) {
    const guest = this.#guest;
    if (!guest) return;
    this.set({ isCapturing: true, message: '' });
    try {
      await guest.run(TWO_FRAMES_SCRIPT, false).catch(() => {});
      await capture(guest);
    } catch (error) {
      this.#fail(error, 'Failed to capture browser screenshot.');
    } finally {
      this.set({ isCapturing: false });
    }
  }

  // ------------------------------------------------------------ outside of the window

  readonly openDevTools = async () => {
    this.set({ message: '' });
    try {
      await this.#readyGuest()?.openDevTools();
    } catch (error) {
      console.warn('The developer tools did not open:', error);
      this.set({ message: 'Failed to open DevTools.' });
    }
  };

  readonly copyUrl = async () => {
    if (!(await copyText(this.get().url))) this.set({ message: 'Failed to copy URL.' });
  };

  readonly openExternally = async () => {
    try {
      const opened = await orvanteelDesktop.openExternal(this.get().url);
      if (!opened.ok) throw new Error(opened.error);
    } catch (error) {
      this.#fail(error, 'Failed to open in your browser.');
    }
  };

  #fail(error: unknown, fallback: string) {
    this.set({ message: invokeErrorMessage(error, fallback) });
  }
}

/** Undefined when the browser gives no picture. */
async function captureRegion(guest: Guest, element: Rect): Promise<string | undefined> {
  const rect = elementCaptureRect(element, { width: guest.offsetWidth, height: guest.offsetHeight });
  const picture = await guest.capture(rect).catch(error => {
    if (!rect) throw error;
    return guest.capture();
  });
  const dataUrl = picture.toDataURL();
  return dataUrl.startsWith('data:image/') ? dataUrl : undefined;
}

function isSameAddress(one: string, other: string) {
  const normal = (url: string) => (URL.canParse(url) ? new URL(url).href : url);
  return normal(one) === normal(other);
}
