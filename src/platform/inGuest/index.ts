// Runs in every frame of guest pages before their own scripts, twice: in a world of its own, which the page can't
// reach and which alone can speak to the main process, and in the page's world, for what the page itself must see.
import type { GuestMessage } from '../line/guestMessage.ts';
import { installFinder } from './findText.ts';
import { guardWarning } from './guardWarning.ts';
import { watchHiddenKeys } from './hiddenKeys.ts';
import { listenInPlayers } from './playerKeys.ts';
import { reportHead } from './reportHead.ts';
import { stayOnWeb } from './stayOnWeb.ts';
import { changePageWorld } from './pageWorld.ts';
import { watchInput } from './watchInput.ts';

if (guestStart.binding === null) {
  changePageWorld();
  if (location.protocol === 'chrome-error:') guardWarning(guestStart.secret);
} else {
  const send = (globalThis as unknown as Record<string, (text: string) => void>)[guestStart.binding]!;
  const tell = (message: GuestMessage) => send(JSON.stringify(message));
  const keyListeners = watchInput(tell, new Map(guestStart.takenKeys));
  watchHiddenKeys(tell, listenInPlayers(tell, keyListeners));
  stayOnWeb(tell);
  installFinder();
  if (window === top) {
    reportHead(tell);
    // The application says in its own words what has failed.
    if (location.protocol === 'chrome-error:') hideDocument();
  }
}

function hideDocument() {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('html { opacity: 0 !important }');
  document.adoptedStyleSheets.push(sheet);
}
