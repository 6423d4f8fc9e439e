import { parseResponseFileLink } from '../protocol/responseFileLink.ts';

const CLICK_LASTS_MS = 5000;

interface ClickedLink {
  path: string;
  sessionId: string;
  at: number;
}

let clickedLink: ClickedLink | undefined;

/** Remembers which file the user has opened from a reply, before the page learns of the click. */
export function watchClickedLinks(): void {
  // A click with the middle button has an event of its own.
  for (const type of ['click', 'auxclick'] as const) addEventListener(type, remember, { capture: true });
}

/** The path as the reply has it, if the user has just clicked it in this conversation. Each click counts once. */
export function takeClickedPath(sessionId: unknown): string | undefined {
  const link = clickedLink;
  clickedLink = undefined;
  if (!link || link.sessionId !== sessionId) return undefined;
  return performance.now() - link.at < CLICK_LASTS_MS ? link.path : undefined;
}

function remember({ isTrusted, button, target }: MouseEvent) {
  clickedLink = undefined;
  // Scripts can click as well; only the user may open a file.
  if (!isTrusted || button !== 0 || !(target instanceof Element)) return;
  const anchor = target.closest('.center-pane :is(.prose a, a.chat-card-head)[href]');
  const sessionId = anchor?.closest('[data-preview-session]')?.getAttribute('data-preview-session');
  const link = parseResponseFileLink(anchor?.getAttribute('href') ?? '');
  if (sessionId && link) clickedLink = { path: link.path, sessionId, at: performance.now() };
}
