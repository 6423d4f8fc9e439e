import type { DesktopSession } from '../protocol/conversation/conversation.ts';
import type { LoadedSession, SessionLoadPurpose } from '../protocol/bridge/desktopApi.ts';

const KEPT = 10;
/** In characters. Pictures make some conversations many times as long as others. */
const ROOM = 50_000_000;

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
  readonly #room: number;
  /** The one used last is the last. Without a text, it is known to be too long for preparing. */
  readonly #heldById = new Map<string, LoadedSession>();
  /** Never fail. */
  readonly #underWayById = new Map<string, Promise<void>>();

  constructor(request: Request, room = ROOM) {
    this.#request = request;
    this.#room = room;
  }

  readonly load = async (sessionId: string): Promise<DesktopSession | null> => {
    // What is on its way needn't come twice.
    const underWay = this.#underWayById.get(sessionId);
    if (underWay) await underWay;
    const text = await this.#bring(sessionId, 'open');
    return text === undefined ? null : JSON.parse(text);
  };

  /** Brings a conversation over before the user opens it. Never fails: if something is wrong, opening it will tell. */
  async prepare(sessionId: string): Promise<void> {
    if (!this.#underWayById.has(sessionId)) void this.#bring(sessionId, 'prepare').catch(() => {});
    await this.#underWayById.get(sessionId);
  }

  #bring(sessionId: string, purpose: SessionLoadPurpose): Promise<string | undefined> {
    const bringing = this.#exchange(sessionId, purpose);
    const settled = bringing.then(
      () => {},
      () => {},
    );
    this.#underWayById.set(sessionId, settled);
    void settled.then(() => {
      if (this.#underWayById.get(sessionId) === settled) this.#underWayById.delete(sessionId);
    });
    return bringing;
  }

  async #exchange(sessionId: string, purpose: SessionLoadPurpose): Promise<string | undefined> {
    const held = this.#heldById.get(sessionId);
    const heldVersion = held && (held.text !== undefined || purpose === 'prepare') ? held.version : '';
    const loaded = await this.#request(sessionId, heldVersion, purpose);
    this.#heldById.delete(sessionId);
    if (!loaded) return undefined;
    const text = loaded.text ?? (loaded.version === heldVersion ? held?.text : undefined);
    if (loaded.version) this.#heldById.set(sessionId, { version: loaded.version, text });
    this.#forgetOldest();
    return text;
  }

  #forgetOldest() {
    let chars = 0;
    for (const { text = '' } of this.#heldById.values()) chars += text.length;
    for (const [id, { text = '' }] of this.#heldById) {
      // The one used last stays, however long.
      if (this.#heldById.size === 1 || (this.#heldById.size <= KEPT && chars <= this.#room)) return;
      this.#heldById.delete(id);
      chars -= text.length;
    }
  }
}
