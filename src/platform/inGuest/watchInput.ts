import type { TakenKey } from '../../protocol/browser/guestPage.ts';
import { combinationName } from '../line/guestKeys.ts';
import { LONGEST_ADDRESS, type GuestMessage, type UserInput } from '../line/guestMessage.ts';
import { isBrowserKey, isModifier } from '../line/keys.ts';
import { timeOf } from '../line/timeOf.ts';
import { keyInput } from './keyInput.ts';
import { listenFirst } from './lastingListeners.ts';
import type { KeyListeners } from './playerKeys.ts';
import { installWithholding } from './withholdKeys.ts';
import { CLOSE_ASKED, CREDENTIAL_ASKED, KEY_CANCELLED, WINDOW_ASKED } from '../line/worlds.ts';

/** A page may ask for windows without end; the application opens far fewer than this. */
const MOST_WINDOWS_PER_SECOND = 20;

/** Takes the application's keys away, keeps the browser from acting on its own ones, and tells of the user's input.
 *  What scripts dispatch is not trusted and counts for nothing. */
export function watchInput(tell: (message: GuestMessage) => void, takenKeys: ReadonlyMap<string, TakenKey>) {
  const mac = navigator.platform.startsWith('Mac');
  const withholding = installWithholding(tell);
  let cancelledByPage = false;
  let lastWheel = -Infinity;
  let windowsSince = -Infinity;
  let windowsAsked = 0;
  /** Since the browser last asked for a security key or an account. */
  let hasInput = false;
  let asksForCredential = false;
  const tellInput = (input: UserInput, event: Event) => {
    if (input !== 'mouseWheel') hasInput = true;
    tell({ kind: 'input', input, at: timeOf(event) });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    // Editing commands sent by the menu arrive with an empty key beside what they do.
    if (!event.key && !event.code) return event.stopImmediatePropagation();
    const key = keyInput(event);
    const taken = takenKeys.get(combinationName(key));
    // One that is held down is no other one.
    const isOver = taken && key.repeat;
    if (!isOver && withholding.takes(event)) return cancel(event);
    if (taken) {
      cancel(event);
      const leadsOut = taken === 'leadsOut' && !key.repeat;
      if (leadsOut) withholding.withholdAll();
      return tell({ kind: 'taken', key, leadsOut });
    }
    if (key.code === 'Escape' && document.fullscreenElement) {
      // The browser sees to it only when the page fills the whole screen.
      cancel(event);
      void document.exitFullscreen();
      return tellInput('keyboard', event);
    }
    // Control alone may be the beginning of one of the application's keys.
    if (!isModifier(event.key)) tellInput('keyboard', event);
    else if (isControl(event) && !event.repeat) tell({ kind: 'control', isDown: true });
    if (!isBrowserKey(event, mac)) return;
    event.preventDefault();
    cancelledByPage = false;
    // Once every listener has had the event.
    setTimeout(() => {
      if (!cancelledByPage) tell({ kind: 'left', key: { ...key, key: event.key } });
    });
  };

  const onWindowAsked = ({ detail, timeStamp }: CustomEvent) => {
    if (timeStamp - windowsSince >= 1000) {
      windowsSince = timeStamp;
      windowsAsked = 0;
    }
    const url = String(detail);
    if (++windowsAsked <= MOST_WINDOWS_PER_SECOND && url.length <= LONGEST_ADDRESS)
      tell({ kind: 'window', url });
  };

  /** Frames within the page can't close it. */
  let asksToClose = window !== top;
  const onCloseAsked = () => {
    if (asksToClose) return;
    asksToClose = true;
    tell({ kind: 'close' });
  };

  /** Only once for each press: a page may say so without end. */
  const onCredentialAsked = ({ detail }: CustomEvent) => {
    const asks = detail === true;
    if (asks === asksForCredential || (asks && !hasInput)) return;
    asksForCredential = asks;
    if (asks) hasInput = false;
    tell({ kind: 'credential', asks });
  };

  // The wheel with Control would zoom the whole application. A listener that may cancel the wheel makes scrolling wait
  // for the page, so it is there only while Control is held.
  const cancelWheel = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  const onControl = (event: MouseEvent | KeyboardEvent) => {
    const change = event.ctrlKey ? addEventListener : removeEventListener;
    change('wheel', cancelWheel as EventListener, { capture: true, passive: false });
  };

  const keyListeners: KeyListeners = {
    keydown: event => {
      onControl(event);
      onKeyDown(event);
    },
    keyup: event => {
      onControl(event);
      if (event.isTrusted && withholding.takes(event)) cancel(event);
      else if (event.isTrusted && isControl(event)) tell({ kind: 'control', isDown: false });
    },
  };
  listenFirst({
    ...keyListeners,
    // Some editors write by themselves what they keep the browser from writing.
    beforeinput: ({ isTrusted }: Event) => isTrusted && tell({ kind: 'written' }),
    pointermove: onControl,
    [KEY_CANCELLED]: () => (cancelledByPage = true),
    [WINDOW_ASKED]: onWindowAsked,
    [CLOSE_ASKED]: onCloseAsked,
    [CREDENTIAL_ASKED]: onCredentialAsked,
    pointerdown: (event: PointerEvent) => {
      if (event.isTrusted) tellInput(event.pointerType === 'touch' ? 'other' : 'mouseDown', event);
    },
    contextmenu: (event: MouseEvent) => event.isTrusted && tellInput('contextMenu', event),
    wheel: (event: WheelEvent) => {
      onControl(event);
      // Comes with every frame drawn.
      if (!event.isTrusted || event.timeStamp - lastWheel < 100) return;
      lastWheel = event.timeStamp;
      tellInput('mouseWheel', event);
    },
  });
  return keyListeners;
}

const isControl = ({ key }: KeyboardEvent) => key === 'Control' || key === 'Meta';

function cancel(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
