import { isDialogOpen } from '../../keyboard/isDialogOpen.ts';

/** What comes within this time is one text: screen readers don't keep the order of several at once. */
const COLLECTED_MS = 400;
/** A text that stays would be read again whenever a dialog closes. On a busy computer it takes long to reach the screen
 *  reader, which says nothing of what has gone by then. */
const SPOKEN_MS = 5000;

const unspoken: string[] = [];
let region: HTMLElement | undefined;

/** Tells screen readers what has just happened, where nothing that they would read by themselves says it. */
export function say(...texts: string[]): void {
  const isWaiting = unspoken.length > 0;
  unspoken.push(...texts);
  if (isWaiting || texts.length === 0) return;
  region ??= makeRegion();
  setTimeout(speak, COLLECTED_MS);
}

function speak() {
  // Nothing outside of a dialog is heard.
  if (isDialogOpen()) return void setTimeout(speak, COLLECTED_MS);
  const text = document.createElement('p');
  text.textContent = unspoken.splice(0).join('\n');
  region!.append(text);
  setTimeout(() => text.remove(), SPOKEN_MS);
}

/** Before its first text, which nobody would hear otherwise. */
function makeRegion() {
  const element = document.createElement('div');
  element.className = 'sr-only';
  element.ariaLive = 'polite';
  document.body.append(element);
  return element;
}
