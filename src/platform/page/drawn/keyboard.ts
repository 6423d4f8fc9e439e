import type { DrawnMenu } from '../../drawn.ts';
import { isBrowserKey, isModifier, isPressed } from '../../keys.ts';
import type { Stage } from './stage.ts';

interface KeyboardActions {
  menu(): DrawnMenu | null;
  choose(key: string): void;
  openMenu(unfold: boolean): void;
  zoom(direction: 1 | -1): void;
}

const defaultPrevented = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!.get!;
const { preventDefault } = Event.prototype;
const guestNames = new Set(['orvanteel-guest', 'controlledframe']);

/** Gives each key to one taker: what is drawn over the page, else the page, else the menu. The browser's own
 *  actions, such as reload, close or print, never happen. Must be installed before the page's own listeners. */
export function watchKeyboard(stage: Stage, { menu, choose, openMenu, zoom }: KeyboardActions) {
  const mac = navigator.platform.startsWith('Mac');
  /** Alt pressed and nothing since: letting go opens the menu. */
  let altAlone = false;

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    // Editing commands sent by the menu arrive with an empty key beside what they do.
    if (!event.key && !event.code) return event.stopImmediatePropagation();
    const ownAction = isBrowserKey(event, mac);
    altAlone = false;
    if (stage.takeKey(event)) {
      if (ownAction) event.preventDefault();
      return event.stopImmediatePropagation();
    }
    // The guest has had this key already, and told what is to be done about it.
    if (guestNames.has(document.activeElement?.localName ?? '')) {
      if (ownAction) event.preventDefault();
      return event.stopImmediatePropagation();
    }
    if (event.isComposing) return;
    if (event.key === 'Control') watchWheel(true);

    const shown = menu();
    const choice = shown?.tops
      .flatMap(top => top.items)
      .find(item => 'key' in item && item.accelerators.some(accelerator => isPressed(accelerator, event)));
    const item =
      choice && 'key' in choice && choice.enabled && (!event.repeat || choice.repeats) ? choice : undefined;
    const opensMenu = event.key === 'F10' && !event.shiftKey && !event.ctrlKey && !event.altKey && shown?.bar;
    altAlone = event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey;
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
    if (event.key === 'Control') watchWheel(false);
    const opensMenu = event.key === 'Alt' && altAlone && !mac && !stage.busy && menu()?.bar;
    if (!isModifier(event.key)) altAlone = false;
    if (opensMenu) {
      altAlone = false;
      event.preventDefault();
      openMenu(false);
    }
    if (stage.takeKey(event)) event.stopImmediatePropagation();
  };

  const forget = () => {
    altAlone = false;
    watchWheel(false);
  };

  // Control and the wheel zoom as the menu does. A listener that may cancel the wheel makes scrolling wait for the
  // page, so it is there only while Control is held.
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    if (event.isTrusted && event.deltaY && !stage.busy) zoom(event.deltaY < 0 ? 1 : -1);
  };
  const watchWheel = (on: boolean) => {
    removeEventListener('wheel', onWheel);
    if (on && !mac) addEventListener('wheel', onWheel, { passive: false });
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
  addEventListener('pointerdown', () => (altAlone = false), true);
  addEventListener('blur', event => event.target === window && forget(), true);
}

/** Keeps the browser from acting at once, since a page that stops the event would otherwise leave it to the
 *  browser. The page still sees whether anyone has cancelled the key; only if it has not does `act` run. */
function afterPage(event: KeyboardEvent, cancelNow: boolean, act: () => void, onCancelled: () => void) {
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
