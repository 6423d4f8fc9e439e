import type { OrvanteelTexts, OrvanteelWindow } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { awaitPlace, loseAwaited } from '../../keyboard/awaitedPlace.ts';
import { isWritingIn, isWritingOutsidePanel, isWritingWithin } from '../../keyboard/lastPlaces.ts';
import { hasGoneOn, untilQuestionFits, untilWordEnds, untilWritingPauses } from '../../keyboard/lastInput.ts';
import { isJustUncovered } from '../../keyboard/pressOnce.ts';
import { onPageEnd } from '../../kit/storage/onPageEnd.ts';
import type { ChatTheme, TextSize } from '../data/appState.ts';
import type { Drawer } from './store.ts';

/** What the application's state needs of the browser window, so that tests can do without one. */
export interface PageWindow
  extends Drawer, Pick<OrvanteelWindow, 'noteUnsavedFiles' | 'onLeaving' | 'leave'> {
  /** For choices: a crash may take the last ones. */
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  /** For what the user has written. */
  texts: OrvanteelTexts;
  prefersDark(): boolean;
  onPrefersDark(fn: (dark: boolean) => void): Off;
  /** Messages that the window has sent to itself; nobody else's are heard. */
  onMessage(fn: (data: unknown) => void): Off;
  /** The user turns to another window. */
  onBlur(fn: () => void): Off;
  /** The user comes back. */
  onFocus(fn: () => void): Off;
  /** Whether the user has pressed anything since then, by `performance.now()`. */
  hasGoneOn(askedAt: number): boolean;
  /** From now on the keys wait for what the user has asked for at this time. */
  awaitPlace(askedAt: number): void;
  /** That hasn't come, and what was written for it goes nowhere. */
  loseAwaited(askedAt: number): void;
  /** Whether the user writes in what this tab shows. */
  isWritingIn(tabId: string): boolean;
  /** Whether the user writes in the panel beside the chat, or did until the agent covered their text. */
  isWritingInPanel(): boolean;
  /** Whether the user has begun something outside of that panel, and goes on there whatever they open in it. */
  isWritingOutsidePanel(): boolean;
  /** Resolves once the user isn't writing in the panel beside the chat, or has paused. */
  untilWritingPauses(): Promise<void>;
  /** Resolves once no input method is in the middle of a word, which would be torn from it with its field. */
  untilWordEnds(): Promise<void>;
  /** Resolves once a question that nobody expects takes no key from its user. Answers whether it had to wait. */
  untilQuestionFits(): Promise<boolean>;
  /** The page ends, or will unless somebody objects. Only what is sent before `fn` returns still arrives. */
  onPageHide(fn: () => void): Off;
  /** The page is about to end; `mayLeave` decides whether it does. */
  onBeforeLeave(mayLeave: () => boolean): Off;
  showTheme(theme: ChatTheme): void;
  showTextSize(size: TextSize): void;
  copyText(text: string): Promise<void>;
}

export const browserWindow: PageWindow = {
  get storage() {
    return localStorage;
  },
  get texts() {
    return orvanteelTexts;
  },
  prefersDark: () => darkScheme().matches,
  onPrefersDark: fn => listen(darkScheme(), 'change', event => fn((event as MediaQueryListEvent).matches)),
  onMessage: fn =>
    listen(window, 'message', event => {
      // A page shown in a frame can post messages here too, and some messages approve tool calls.
      if ((event as MessageEvent).source === window) fn((event as MessageEvent).data);
    }),
  onBlur: fn => listen(window, 'blur', fn),
  onFocus: fn => listen(window, 'focus', fn),
  hasGoneOn,
  awaitPlace,
  loseAwaited,
  isWritingIn,
  isWritingInPanel: () => isWritingWithin('.workbench'),
  isWritingOutsidePanel,
  untilWritingPauses: () => untilWritingPauses('.workbench'),
  untilWordEnds,
  untilQuestionFits,
  onPageHide: onPageEnd,
  onBeforeLeave: mayLeave =>
    listen(window, 'beforeunload', event => {
      if (isJustUncovered() || !mayLeave()) event.preventDefault();
    }),
  noteUnsavedFiles: hasAny => orvanteelWindow.noteUnsavedFiles(hasAny),
  onLeaving: fn =>
    orvanteelWindow.onLeaving(endsAlone => {
      // Nobody has meant to close it then.
      if (endsAlone || !isJustUncovered()) fn(endsAlone);
    }),
  leave: () => orvanteelWindow.leave(),
  nextFrame: draw => requestAnimationFrame(draw),
  showTheme(theme) {
    if (theme === 'slate') delete document.body.dataset.chatTheme;
    else document.body.dataset.chatTheme = theme;
    document.documentElement.style.colorScheme = theme === 'light' ? 'light' : 'dark';
    // The window's frame takes this colour.
    document.querySelector<HTMLMetaElement>('meta[name=theme-color]')!.content = getComputedStyle(
      document.body,
    ).backgroundColor;
  },
  showTextSize(size) {
    if (size === 'medium') delete document.documentElement.dataset.textSize;
    else document.documentElement.dataset.textSize = size;
  },
  copyText: text => navigator.clipboard.writeText(text),
};

const darkScheme = () => matchMedia('(prefers-color-scheme: dark)');

function listen(target: EventTarget, type: string, listener: (event: Event) => void): Off {
  target.addEventListener(type, listener);
  return () => target.removeEventListener(type, listener);
}
