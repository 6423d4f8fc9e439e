import { setTimeout as sleep } from 'node:timers/promises';
import type { MainWindow } from './mainWindow.ts';

/** A page that hangs can't ask anybody, and its user wants to be rid of it. */
const LONGEST_SILENCE_MS = 10_000;

/** Before the window goes with text in it that isn't saved, it asks its user. */
export class Leaving {
  readonly #mainWindow: MainWindow;
  #hasUnsavedFiles = false;
  /** What waits for the user's word. */
  #leave: (() => void) | null = null;

  constructor(mainWindow: MainWindow) {
    this.#mainWindow = mainWindow;
    mainWindow.onCloseRefused(window => this.#ask(() => window.close()));
  }

  get hasUnsavedFiles(): boolean {
    return this.#hasUnsavedFiles && this.#mainWindow.page !== null;
  }

  noteUnsavedFiles(hasAny: boolean) {
    this.#hasUnsavedFiles = hasAny;
  }

  /**
   * False when there is nothing to ask. Otherwise `leave` is called as soon as the user agrees, if ever; or, with
   * `endsAlone`, once nobody has answered for a while. Then the text is there again at the next start.
   */
  asksFirst(leave: () => void, { endsAlone }: { endsAlone: boolean }): boolean {
    if (!this.hasUnsavedFiles) return false;
    this.#ask(leave, endsAlone);
    return true;
  }

  /** The user agrees. */
  leave() {
    const leave = this.#leave;
    this.#leave = null;
    this.#hasUnsavedFiles = false;
    leave?.();
  }

  #ask(leave: () => void, endsAlone = false) {
    this.#leave = leave;
    this.#mainWindow.show();
    const heard = this.#mainWindow.page?.deliver('desktop:leaving', endsAlone).then(() => true);
    void Promise.race([heard, sleep(LONGEST_SILENCE_MS, false, { ref: false })]).then(isHeard => {
      if (!isHeard) this.leave();
    });
  }
}
