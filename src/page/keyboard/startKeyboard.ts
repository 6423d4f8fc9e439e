// Who gets the next key: the first line that fits decides. Files with an ending stand elsewhere in src.
// “Their text” is where the user writes: a file, a terminal, a web page, or a field that isn’t empty (in the pressed panel, any).
// FIRST OF ALL
//   a key is held down, or composes a word              their text, if it began there            holdBackKeys
//   a key was pressed that leads out of a web page      what that opens, or the page again       keysLeadingOut.ts
//   a menu or dialog of the window layer is open        it                                       stage.ts
//   a space or Enter in a dialog, behind a lost letter  nobody, until a pause or Tab             writeInDialog
//   another menu or dialog is open                      it                                       PopupMenu.tsx, showModal.ts
//   Enter, right after a message got the keyboard back  nobody, unless Escape led there          strayEnter
//   Enter, right after a conversation has appeared      nobody, unless something was written     strayEnter
//   PageUp or PageDown in a message that can’t scroll   the conversation above it                scrollFromMessage
//   a press from a password’s prompt, sidebar excepted  the terminal, unless a text has it now   stayAtPrompt
//   the terminal’s key, and a password is asked for     the terminal                             stayAtPrompt
//   after a look from it: Escape, or that tab closes    the terminal, unless a text keeps it     stayAtPrompt
//   back in its conversation, which has come into view  the terminal, unless a text keeps it     stayAtPrompt
// THE USER OPENS OR CHOOSES
//   something slow, and has gone on elsewhere           where they have gone, if still in view   lastInput
//   a file to write in, a terminal                      it; until it is there, the keys wait     awaitedPlace, KeysAhead
//   a web page, a search, a side chat                   the page, the address, the field         focusAfterPress, FileSearch.tsx
//   a size for a web page, with Enter                   its field, for another one               ResponsiveControls.tsx
//   the changes or the files, and leaves no text        the commit’s message, the search         useAwaitedMessage.ts, FileSearch.tsx
//   a quote, a picture or a model for a message         the message                              ChipEditor.ts, ChatComposer.tsx
//   another conversation                                its message, or a text begun above it    typeToComposer, useReturnToText
//   a new conversation, also before it is there         its message                              conversationActions.ts
//   a pane that was hidden while they wrote in it       their text there                         hiddenPanes
//   a pane that covers the message                      the pane                                 useOverlayPane.ts
//   a pane, with its button, and has no text            the pane                                 goInto
// SOMETHING COMES UNASKED
//   over their text beside the conversation             nobody, until Escape or a mouse press    swallowWords
//   over a message that nobody is writing               what has come                            useOverlayPane.ts
//   a question about a file                             the question, once they pause            lastInput
//   a question of the web page that has the keyboard    the question                             BrowserDialog.tsx
//   a web page’s late word that it has the keyboard     whoever has got it since                 keepFromPage, guestElement.ts
//   anything else                                       whoever has it                           lastInput
// WHAT HAS THE KEYBOARD GOES
//   it was still awaited, and can’t come                nobody, until Escape or a mouse press    awaitedPlace, KeysAhead
//   a menu                                              a text that had it, or else its button   PopupMenu.tsx
//   a pane, by key, with its own button                 the button that shows it again           hiddenPanes
//   a dialog, a pane                                    where they were before                   showModal.ts, hiddenPanes
//   a tab with their text                               what comes in its place                  workbench.ts
//   the address, by Escape                              the web page; nobody, if from a text     BrowserToolbar.tsx
//   a card, an error, the editor of a sent message      the message of that conversation         returnToComposer
//   anything else, by key                               what stands beside it, or opened it      lostFocus, useFocusAfter…
// THE MOUSE IS PRESSED ON
//   a text beside an open dialog                        the text; a password’s prompt keeps it   goToPressedText
//   the same once more, as a double click               whoever has it after the first press     pressOnce
//   what a page has just brought below the mouse        whoever has it                           pressOnce
//   an answer to a question                             it, or the button that goes on           QuestionsCard.tsx
//   the tab in view, and they are elsewhere             the terminal, file or side chat below    PanelTab.tsx
//   a tab beside theirs, a file’s search from its text  what was pressed                         pressInPassing
//   a button of a conversation, from a text elsewhere   what was pressed                         pressInPassing
//   a changed file, from a commit’s untouched message   what was pressed                         useAwaitedMessage.ts
//   a row in the tree of changes, from a begun one      that message                             pressInPassing
//   a button beside the address, from there             the web page                             pressInPassing
//   “Fill the window”, from the message that it hides   nobody, until something is pressed       TabStrip.tsx
//   any other button, from their text                   their text                               pressInPassing
//   a button of a bar                                   whoever has it                           pressInPassing
//   anything else                                       what was pressed, or nothing             (the browser)
// THAT TAKES NO TEXT, AND THE KEY IS
//   a space, right after the mouse has left a text      the message there, or else the main one  typeToComposer
//   a letter                                            the main conversation’s message          typeToComposer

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
import { ignoreWritingInDialog } from './writeInDialog.ts';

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
  ignoreWritingInDialog();
  // All that follows hears nothing of a key that is held down; those above have to know of it.
  holdBackKeys();
}
