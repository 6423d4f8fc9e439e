import type { GuestMessage } from '../line/guestMessage.ts';
import { listenFirst } from './lastingListeners.ts';

export type KeyListeners = Record<'keydown' | 'keyup', (event: KeyboardEvent) => void>;

/** Of the keys pressed in a player's controls, the browser tells these alone, and hides them from all scripts. The main process hands
 *  over the tree in which they are. Answers whether that has happened. */
export function listenInPlayers(tell: (message: GuestMessage) => void, listeners: KeyListeners) {
  const known = new WeakSet<Element>();
  /** One at a time: a page may bring them without end. */
  let asked: HTMLMediaElement | null = null;
  const listen = (control: Element | null) => {
    for (const [type, listener] of Object.entries(listeners))
      control?.addEventListener(type, listener as EventListener);
  };
  const onPlayer = (event: Event) => {
    const [player] = event.composedPath();
    if (asked || !(player instanceof HTMLMediaElement) || known.has(player)) return;
    asked = player;
    tell({ kind: 'player' });
  };
  const playerKeys = {
    player: () => asked,
    /** A player without controls has no tree. */
    hear(controls?: ShadowRoot) {
      asked = null;
      if (!controls) return;
      known.add(controls.host);
      controls.addEventListener('focusin', ({ target }) => listen(target as Element));
      listen(controls.activeElement);
    },
  };
  Object.assign(globalThis, { playerKeys });
  // The pointer comes before the press.
  listenFirst({ focus: onPlayer, pointerover: onPlayer });
  return (player: Element) => known.has(player);
}
