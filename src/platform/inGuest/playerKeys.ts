import type { GuestMessage } from '../line/guestMessage.ts';
import { listenFirst } from './lastingListeners.ts';

export type KeyListeners = Record<'keydown' | 'keyup', (event: KeyboardEvent) => void>;

/** Of the keys pressed in a player's controls, the browser tells these alone, and hides them from all scripts. The main process hands
 *  over the tree in which they are. Answers whether that has happened. */
export function listenInPlayers(tell: (message: GuestMessage) => void, listeners: KeyListeners) {
  const known = new WeakMap<Element, ShadowRoot>();
  /** One at a time: a page may bring them without end. */
  let asked: HTMLMediaElement | null = null;
  const listen = (control: Element | null) => {
    for (const [type, listener] of Object.entries(listeners))
      control?.addEventListener(type, listener as EventListener);
  };
  const onControl = ({ target }: Event) => listen(target as Element);
  const listenIn = (controls: ShadowRoot) => {
    controls.addEventListener('focusin', onControl);
    listen(controls.activeElement);
  };
  const onPlayer = (event: Event) => {
    const player = event.composedPath()[0] as HTMLMediaElement;
    // One from another frame is none of this frame's classes.
    if (!['audio', 'video'].includes(player.localName)) return;
    const controls = known.get(player);
    // A page may have kept the event from its controls, or taken our listeners by writing its document anew.
    if (controls) return listenIn(controls);
    if (asked) return;
    asked = player;
    tell({ kind: 'player' });
  };
  const playerKeys = {
    player: () => asked,
    /** A player without controls has no tree. */
    hear(controls?: ShadowRoot) {
      asked = null;
      if (!controls) return;
      known.set(controls.host, controls);
      listenIn(controls);
    },
  };
  Object.assign(globalThis, { playerKeys });
  // The pointer comes before the press.
  listenFirst({ focus: onPlayer, pointerover: onPlayer });
  return (player: Element) => known.has(player);
}
