import type { DrawnMenu } from '../../line/drawn.ts';
import { isBrowserKey, isModifier, isPressed } from '../../line/keys.ts';
import type { Stage } from './stage.ts';
import { tabRound } from './tabRound.ts';

interface KeyboardActions {
  /** One of the built-in browser's pages has the keyboard. */
  isInGuest(): boolean;
  menu(): DrawnMenu | null;
  choose(key: string): void;
  openMenu(unfold: boolean): void;
}

const defaultPrevented = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!.get!;
const { preventDefault } = Event.prototype;

/** Gives each key to one taker: what is drawn over the page, else the page, else the menu. The browser's own
 *  actions, such as reload, close or print, never happen. Must be installed before the page's own listeners. */
export function watchKeyboard(stage: Stage, { isInGuest, menu, choose, openMenu }: KeyboardActions) {
  const mac = navigator.platform.startsWith('Mac');
  /** Alt pressed and nothing since: letting go opens the menu. */
  let altAlone = false;
  /** Where the window was then. Its manager moves and resizes it with Alt and the mouse, and takes all events of that. */
  let placeAtAlt = '';

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    // Sent by the menu: the browser itself acts on it, as on an editing command.
    if (!event.key && !event.code) return event.stopImmediatePropagation();
    const ownAction = isBrowserKey(event, mac);
    altAlone = false;
    if (stage.takeKey(event)) {
      if (ownAction) event.preventDefault();
      return event.stopImmediatePropagation();
    }
    // The guest has had this key already, and told what is to be done about it.
    if (isInGuest()) {
      if (ownAction) event.preventDefault();
      return event.stopImmediatePropagation();
    }
    if (event.isComposing) {
      // Not every input method takes the browser's keys.
      if (ownAction) afterPage(event, true);
      return;
    }
    const dialog = event.key === 'Tab' && topDialog();
    if (dialog) tabRound(event, dialog);

    const shown = menu();
    const choice = shown?.tops
      .flatMap(top => top.items)
      .find(item => 'key' in item && item.accelerators.some(accelerator => isPressed(accelerator, event)));
    const item = choice && 'key' in choice && choice.enabled && !event.repeat ? choice : undefined;
    const opensMenu = event.key === 'F10' && !event.shiftKey && !event.ctrlKey && !event.altKey && shown?.bar;
    altAlone = event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey;
    if (altAlone) placeAtAlt = windowPlace();
    if (!choice && !ownAction && !altAlone) return;
    afterPage(
      event,
      !altAlone,
      () => {
        if (item) choose(item.key);
        else if (opensMenu) openMenu(true);
      },
      () => {
        altAlone = false;
      },
    );
  };

  const onKeyUp = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    const isAlone = altAlone && placeAtAlt === windowPlace();
    const opensMenu = event.key === 'Alt' && isAlone && !mac && !stage.busy && menu()?.bar;
    if (!isModifier(event.key)) altAlone = false;
    if (opensMenu) {
      altAlone = false;
      event.preventDefault();
      openMenu(false);
    }
    if (stage.takeKey(event)) event.stopImmediatePropagation();
  };

  addEventListener('keydown', onKeyDown, true);
  addEventListener('keyup', onKeyUp, true);
  addEventListener(
    'keypress',
    event => {
      if (event.isTrusted && stage.busy) event.stopImmediatePropagation();
    },
    true,
  );
  // A press that the window's manager takes for itself only shows by the pointer, which comes back.
  for (const type of ['pointerdown', 'pointermove']) addEventListener(type, () => (altAlone = false), true);
  addEventListener('blur', event => event.target === window && (altAlone = false), true);
}

/** The page's own one that holds the window. */
const topDialog = () => [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);

const windowPlace = () => [screenX, screenY, outerWidth, outerHeight].join();

/** Keeps the browser from acting at once, since a page that stops the event would otherwise leave it to the
 *  browser. The page still sees whether anyone has cancelled the key; only if it has not does `act` run. */
function afterPage(event: KeyboardEvent, cancelNow: boolean, act = () => {}, onCancelled = () => {}) {
  let cancelledByPage = false;
  if (cancelNow) preventDefault.call(event);
  Object.defineProperties(event, {
    defaultPrevented: {
      configurable: true,
      get: () => cancelledByPage || (!cancelNow && (defaultPrevented.call(event) as boolean)),
    },
    preventDefault: {
      configurable: true,
      value: () => {
        cancelledByPage = true;
        preventDefault.call(event);
      },
    },
  });
  // Once every listener has had the event.
  setTimeout(() => (cancelledByPage ? onCancelled() : act()));
}
