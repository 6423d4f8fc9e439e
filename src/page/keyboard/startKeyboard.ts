import { watchHiddenField } from './hiddenPanes.ts';
import { holdBackKeys } from './holdBackKeys.ts';
import { noteLastInput } from './lastInput.ts';
import { noteLastPlaces } from './lastPlaces.ts';
import { passOnLostFocus } from './lostFocus.ts';
import { pressInPassing } from './pressInPassing.ts';
import { pressOnce } from './pressOnce.ts';
import { scrollFromMessage } from './scrollFromMessage.ts';
import { stayAtPrompt } from './stayAtPrompt.ts';
import { watchForStrayEnter } from './strayEnter.ts';

/** To be called before anything else listens to mouse or keys. Each hears of a press before those below it. */
export function startKeyboard() {
  // Of the second press of a double click nobody else may hear.
  pressOnce();
  // What a press does to the keyboard depends on where that was before.
  noteLastPlaces();
  // It forgets the press before; the next one may tell it anew.
  watchForStrayEnter();
  pressInPassing();
  scrollFromMessage();
  stayAtPrompt();
  noteLastInput();
  watchHiddenField();
  passOnLostFocus();
  // All that follows hears nothing of a key that is held down; those above have to know of it.
  holdBackKeys();
}
