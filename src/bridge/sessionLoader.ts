import type { DesktopSession } from '../protocol/conversation.ts';
import type { LoadedSession, SessionLoadPurpose } from '../protocol/desktopApi.ts';

const KEPT = 10;

type Request = (
  sessionId: string,
  heldVersion: string,
  purpose: SessionLoadPurpose,
) => Promise<LoadedSession | null>;

/**
 * A long conversation takes the browser longer to bring over than everything else about opening it. So the texts of those
 * opened last, or likely to be opened next, stay here, and the main process sends a conversation only when it has changed
 * since then.
 */
export class SessionLoader {
  readonly #request: Request;
  /** The one used last is the last. */
  readonly #heldById = new Map<string, Required<LoadedSession>>();
  readonly #preparingById = new Map<string, Promise<void>>();

  constructor(request: Request) {
    this.#request = request;
  }

  readonly load = async (sessionId: string): Promise<DesktopSession | null> => {
    // What is on its way needn't come twice.
    await this.#preparingById.get(sessionId);
    const text = await this.#bring(sessionId, 'open');
    return text === null ? null : JSON.parse(text);
  };

  /** Brings a conversation over before the user opens it. Never fails: if something is wrong, opening it will tell. */
  prepare(sessionId: string): Promise<void> {
    let preparing = this.#preparingById.get(sessionId);
    if (!preparing) {
      preparing = this.#bring(sessionId, 'prepare')
        .then(
          () => {},
          () => {},
        )
        .finally(() => this.#preparingById.delete(sessionId));
      this.#preparingById.set(sessionId, preparing);
    }
    return preparing;
  }

  async #bring(sessionId: string, purpose: SessionLoadPurpose): Promise<string | null> {
    const held = this.#heldById.get(sessionId);
    const loaded = await this.#request(sessionId, held?.version ?? '', purpose);
    this.#heldById.delete(sessionId);
    if (!loaded) return null;
    const text = loaded.text ?? held!.text;
    if (loaded.version) this.#heldById.set(sessionId, { version: loaded.version, text });
    if (this.#heldById.size > KEPT) this.#heldById.delete(this.#heldById.keys().next().value!);
    return text;
  }
}
