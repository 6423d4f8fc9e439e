import { setTimeout as sleep } from 'node:timers/promises';
import type { AppProcess } from './appProcess.ts';
import { Surface } from './surface.ts';

/** The open pages of the built-in browser, oldest first. */
export class GuestList {
  readonly #process: AppProcess;
  readonly #surfaceByTargetId = new Map<string, Promise<Surface>>();
  readonly #watching: Promise<void>;

  constructor(process: AppProcess) {
    this.#process = process;
    this.#watching = this.#watch();
    this.#watching.catch(() => {});
  }

  async at(index: number, timeout = 60_000): Promise<Surface> {
    await this.#watching;
    for (const end = performance.now() + timeout; ; await sleep(10)) {
      const open = [...this.#surfaceByTargetId.values()];
      if (index < open.length) return open[index]!;
      if (performance.now() > end) {
        throw new Error(
          `There is no guest page ${index}; ${this.#surfaceByTargetId.size} are open, counted from 0.`,
        );
      }
    }
  }

  async #watch() {
    const browser = await this.#process.attach('browser');
    const look = ({ targetInfo: { type, targetId } }: any) => {
      if (type !== 'webview' || this.#surfaceByTargetId.has(targetId)) return;
      const surface = this.#process.attach(targetId).then(session => new Surface(session));
      surface.catch(() => {});
      this.#surfaceByTargetId.set(targetId, surface);
    };
    // Some are only known as guest pages a moment after they appear.
    browser.on('Target.targetCreated', look);
    browser.on('Target.targetInfoChanged', look);
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#surfaceByTargetId.delete(targetId));
    await browser.send('Target.setDiscoverTargets', { discover: true, filter: [{}] });
  }
}
