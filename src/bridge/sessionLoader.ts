import type { DesktopSession } from '../protocol/conversation.ts';
import type { LoadedSession } from '../protocol/desktopApi.ts';

const KEPT = 5;

type Load = (sessionId: string, heldVersion: string) => Promise<LoadedSession | null>;

/**
 * A long conversation takes the browser longer to bring over than everything else about opening it. So the texts of those
 * opened last stay here, and the main process sends a conversation only when it has changed since then.
 */
export function createSessionLoader(load: Load): (sessionId: string) => Promise<DesktopSession | null> {
  /** The one opened last is the last. */
  const heldById = new Map<string, Required<LoadedSession>>();

  return async sessionId => {
    const held = heldById.get(sessionId);
    const loaded = await load(sessionId, held?.version ?? '');
    heldById.delete(sessionId);
    if (!loaded) return null;
    const text = loaded.text ?? held!.text;
    if (loaded.version) heldById.set(sessionId, { version: loaded.version, text });
    if (heldById.size > KEPT) heldById.delete(heldById.keys().next().value!);
    return JSON.parse(text);
  };
}
