import type { DesktopBootstrap } from '../protocol/settings/backend.ts';
import { recencyOf } from '../protocol/conversation/sidebarEntries.ts';
import type { SessionLoader } from './sessionLoader.ts';

/** So many are prepared at the start. */
const PREPARED_FIRST = 4;
/** Shorter conversations open as fast without. */
const LONG_FROM = 100;
/** The window's own start comes first. */
const START_DELAY_MS = 100;
/** For a moment when the window has nothing else to do. */
const LONGEST_WAIT_MS = 300;
/** A mouse that only crosses the list rests on none of its rows for so long. */
const REST_MS = 50;

/** At the start, the long conversations that the user wrote in last are the ones likely to be opened. */
export async function prepareLatestSessions(
  loader: SessionLoader,
  { repositories, activeSessionId }: DesktopBootstrap,
) {
  const latest = repositories
    .flatMap(({ sessions }) => sessions)
    .filter(
      ({ id, archived, messageCount }) => !archived && messageCount >= LONG_FROM && id !== activeSessionId,
    )
    .sort((left, right) => Date.parse(recencyOf(right)) - Date.parse(recencyOf(left)))
    .slice(0, PREPARED_FIRST);
  await new Promise(resolve => setTimeout(resolve, START_DELAY_MS));
  // One after another, so that whatever the user does meanwhile waits for one at most.
  for (const { id } of latest) {
    // A slow computer is still busy with the start.
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: LONGEST_WAIT_MS }));
    await loader.prepare(id);
  }
}

/** Later it is the one that the mouse rests on. */
export function prepareSessionsUnderMouse(loader: SessionLoader) {
  let restTimer: ReturnType<typeof setTimeout> | undefined;
  let idUnderMouse: string | undefined;
  addEventListener(
    'pointerover',
    ({ target }) => {
      const row =
        target instanceof Element && target.closest<HTMLElement>('[data-session-id]:not([data-active])');
      const id = row ? row.dataset.sessionId : undefined;
      if (id === idUnderMouse) return;
      idUnderMouse = id;
      clearTimeout(restTimer);
      if (id) restTimer = setTimeout(() => void loader.prepare(id), REST_MS);
    },
    { capture: true, passive: true },
  );
}
