import { remember } from '../storage/remember.ts';

const READ_ALOUD_KEY = 'orvanteel.terminalReadAloud';

/** Whether the user has said that a screen reader is at work. */
export const saysReadAloud = () => localStorage.getItem(READ_ALOUD_KEY) === 'true';

export function rememberReadAloud(): void {
  remember(localStorage, READ_ALOUD_KEY, 'true');
  noteReadAloud(true);
}

/** Whether one is at work, as far as its user or the browser says so. The browser may be closing, or not know. */
export const isReadAloud = async () =>
  saysReadAloud() || (await orvanteelWindow.isReadAloud().catch(() => false));

/** Screen readers don't hear of what is laid out only near the view, so with one at work all of it is. */
export function followReadAloud(): void {
  const ask = () => void isReadAloud().then(noteReadAloud);
  // One may be started later.
  addEventListener('focus', ask);
  ask();
}

const noteReadAloud = (isRead: boolean) =>
  document.documentElement.toggleAttribute('data-read-aloud', isRead);
