// Runs beside the page, in a world of its own, so that nothing that a script of the page has replaced can say which link
// the user has clicked.
import type { ClickedLink } from '../protocol/conversation/clickedLink.ts';
import { parseResponseFileLink } from '../protocol/conversation/responseFileLink.ts';

/** Given by the window layer. */
declare const tell: (text: string) => void;

// A click with the middle button has an event of its own.
for (const type of ['click', 'auxclick'] as const)
  addEventListener(type, event => tell(JSON.stringify(clickedLink(event))), { capture: true });

/** Null for a click on anything else. */
function clickedLink({ isTrusted, button, target }: MouseEvent): ClickedLink | null {
  // Scripts can click as well; only the user may open a file.
  if (!isTrusted || button !== 0 || !(target instanceof Element)) return null;
  const anchor = target.closest('.center-pane :is(.prose a, a.chat-card-head)[href]');
  const sessionId = anchor?.closest('[data-preview-session]')?.getAttribute('data-preview-session');
  const link = parseResponseFileLink(anchor?.getAttribute('href') ?? '');
  return sessionId && link ? { path: link.path, sessionId } : null;
}
