// Which keys belong to the application while a guest page has the focus. Used by the main process and by the script
// in the guest.

import type { KeyInput, TakenKey } from '../../protocol/browser/guestPage.ts';

type Combination = Omit<KeyInput, 'repeat'>;

const codes = [
  ...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('').map(letter => `Key${letter}`),
  ...Array.from({ length: 10 }, (_, n) => [`Digit${n}`, `Numpad${n}`]).flat(),
  ...Array.from({ length: 24 }, (_, n) => `F${n + 1}`),
  ...'Backquote Minus Equal BracketLeft BracketRight Backslash IntlBackslash IntlRo IntlYen Semicolon Quote'.split(
    ' ',
  ),
  ...'Comma Period Slash Space Enter Tab Escape Backspace Delete Insert Home End PageUp PageDown'.split(' '),
  ...'ArrowUp ArrowDown ArrowLeft ArrowRight ContextMenu PrintScreen Pause'.split(' '),
  ...'NumpadAdd NumpadSubtract NumpadMultiply NumpadDivide NumpadDecimal NumpadEnter'.split(' '),
];

export function combinationName(key: Combination): string {
  const { code, metaKey, ctrlKey, altKey, shiftKey, isComposing } = key;
  return `${code}/${[metaKey, ctrlKey, altKey, shiftKey, isComposing].map(Number).join('')}`;
}

/** Asks `takes` about every combination there is. A page's own event cannot wait for the answer of another process,
 *  so the page gets all answers beforehand. */
export function takenCombinations(takes: (key: KeyInput) => TakenKey | false) {
  const taken: [name: string, use: TakenKey][] = [];
  for (const code of codes) {
    for (let bits = 0; bits < 32; bits++) {
      const key: KeyInput = {
        code,
        repeat: false,
        metaKey: (bits & 1) !== 0,
        ctrlKey: (bits & 2) !== 0,
        altKey: (bits & 4) !== 0,
        shiftKey: (bits & 8) !== 0,
        isComposing: (bits & 16) !== 0,
      };
      const use = takes(key);
      if (use) taken.push([combinationName(key), use]);
    }
  }
  return taken;
}
