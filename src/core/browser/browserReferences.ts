import type { ElementTarget } from './elementTarget.ts';

interface Snapshot {
  sessionId: string;
  viewId: string;
  targetByReference: ReadonlyMap<string, ElementTarget>;
}

/** What the agent may name of each page: the elements of its latest snapshot, for as long as the page stays as it was.
 *  Errors carry the text for the agent. */
export class BrowserReferences {
  readonly #snapshotByGuest = new Map<number, Snapshot>();
  readonly #generationByGuest = new Map<number, number>();

  /** Another number after every change of the page. */
  generation(guestId: number): number {
    return this.#generationByGuest.get(guestId) ?? 0;
  }

  invalidate(guestId: number) {
    this.#snapshotByGuest.delete(guestId);
    this.#generationByGuest.set(guestId, this.generation(guestId) + 1);
  }

  /** `generation` is that of before the page was read. */
  store(
    sessionId: string,
    viewId: string,
    guestId: number,
    generation: number,
    references: ReadonlyMap<string, ElementTarget>,
  ) {
    if (generation !== this.generation(guestId)) {
      throw new Error('The page changed during the snapshot. Take a fresh snapshot.');
    }
    this.#snapshotByGuest.set(guestId, { sessionId, viewId, targetByReference: new Map(references) });
  }

  resolveTarget(sessionId: string, viewId: string, guestId: number, reference: unknown): ElementTarget {
    const snapshot = this.#snapshotByGuest.get(guestId);
    const target = snapshot?.targetByReference.get(reference as string);
    if (!target || snapshot!.sessionId !== sessionId || snapshot!.viewId !== viewId) {
      throw new Error('Unknown or stale browser reference. Take a fresh snapshot of this tab.');
    }
    return target;
  }

  clearSession(sessionId: string) {
    for (const [guestId, snapshot] of this.#snapshotByGuest) {
      if (snapshot.sessionId === sessionId) this.invalidate(guestId);
    }
  }

  clear() {
    this.#snapshotByGuest.clear();
    this.#generationByGuest.clear();
  }
}
