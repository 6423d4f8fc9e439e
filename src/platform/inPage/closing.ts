// Somebody closes the window, or the browser does on a Ctrl+W that no script has heard. The first line that fits decides; the
// page's part is asked first, then the main process. Files with an ending stand elsewhere in src.
//   the application itself closes it                   it closes: it has asked before             leaving.ts, windowHost.ts
//   the page is loaded anew by a key, and objects      it stays                                   windowHost.ts
//   Ctrl+W, pressed where the browser hides keys       the tab in view closes                     here, guests.ts
//   the browser's dialog for security keys covers it   that closes                                here, guests.ts
//   a page has filled the screen until just now        nothing: its × was meant for that page     pageWindow.ts
//   files aren't saved                                 the user is asked                          pageWindow.ts, leaving.ts
//   anything else                                      it closes
import type { Line } from '../line/line.ts';

export function watchClosing(line: Line, isGuest: (element: Element | null) => boolean) {
  let isCovered = false;
  line.handle('guest:covers', (covers: boolean) => void (isCovered = covers));
  /** Whichever guest gets the keyboard tells anew. */
  let hidesKeys = false;
  line.handle('guest:hidesKeys', (hides: boolean) => void (hidesKeys = hides));
  addEventListener('beforeunload', event => {
    const { activeElement, body, documentElement, fullscreenElement } = document;
    // Of the keyboard in a frame of another site the browser may not know which element has it.
    const isInGuest = !document.hasFocus() && (activeElement === body || isGuest(activeElement));
    // On its way to the window's own button, which no page that fills the screen leaves in view, the pointer leaves the page.
    // Alt+F4 looks like Ctrl+W.
    const isPointerHere = fullscreenElement !== null || documentElement.matches(':hover');
    const isKey = hidesKeys && isInGuest && isPointerHere;
    line.post('guest:closing', isKey);
    if (isCovered || isKey) event.preventDefault();
  });
}
