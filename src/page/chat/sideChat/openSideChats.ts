import type { Off } from '../../../protocol/values/off.ts';
import { sideKeyOf } from '../../kit/storage/sideKeyOf.ts';
import type { AppStore } from '../../state/app/appStore.ts';
import { obstacleToPlan } from '../../state/data/selectors.ts';
import { KEPT_TEXTS, SideChat } from './SideChat.ts';

/** Those that have been shown since the page began, by their keys. */
const sideChats = new Map<string, SideChat>();
let stopListening: Off | undefined;

/** Also forgets what was written in deleted ones, whether or not they were shown: another may get the same name. */
export function followSideChats() {
  stopListening ??= orvanteelDesktop.onSideUpdate(update => {
    const key = sideKeyOf(update.id, update.child);
    // Its view has asked for that itself, or loads it.
    if (update.begun) return;
    if (!update.deleted) return sideChats.get(key)?.onUpdate(update);
    sessionStorage.removeItem(`${key}:model`);
    for (const name of KEPT_TEXTS) orvanteelTexts.removeItem(`${key}:${name}`);
    sideChats.delete(key);
  });
}

/** The same object each time, so that what the user has begun to write there outlives the view. */
export function openSideChat({ edits, get }: AppStore, parentId: string, child: string): SideChat {
  followSideChats();
  const key = sideKeyOf(parentId, child);
  let sideChat = sideChats.get(key);
  if (!sideChat) {
    const services = {
      desktop: orvanteelDesktop,
      localStorage,
      texts: orvanteelTexts,
      sessionStorage,
      edits,
      obstacleToPlan: (path?: string) => obstacleToPlan(get(), path),
    };
    sideChats.set(key, (sideChat = new SideChat(parentId, child, services)));
  }
  return sideChat;
}
