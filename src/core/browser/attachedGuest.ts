import type { GuestPage } from '../../protocol/browser/guestPage.ts';
import { cutText } from '../../protocol/values/values.ts';

const MOST_ENTRIES = 50;
const LONGEST_MESSAGE = 1000;

interface ConsoleEntry {
  level: string;
  message: string;
  /** In milliseconds. */
  timestamp: number;
}

/** What a later snapshot of the same document is compared with. */
interface SnapshotBaseline {
  sessionId: string;
  /** Only one that was taken with the same options tells what has changed. */
  options: string;
  snapshot: string;
  snapshotId: string;
}

/** A page of the window, with what is kept of it for the agent. */
export class AttachedGuest {
  readonly page: GuestPage;
  /** The conversation in whose tabs it is. Never changes once it is known. */
  owner: string | undefined;
  baseline: SnapshotBaseline | undefined;
  /** The conversation whose agent gave it another size. */
  resizedBy: string | undefined;
  /** The address whose load didn't end well. The page calls itself by it all the same. */
  failedUrl: string | undefined;
  /** Of a file that the page could not save, until the agent has been told. */
  refusedDownload: string | undefined;
  /** When the main frame last went for another document, by the process's clock. */
  leftAt = -Infinity;
  #entries: ConsoleEntry[] = [];
  #dropped = 0;

  constructor(page: GuestPage) {
    this.page = page;
  }

  get console() {
    return { entries: this.#entries, dropped: this.#dropped };
  }

  record(level: string, message: string) {
    this.#entries.push({ level, message: cutText(message, LONGEST_MESSAGE), timestamp: Date.now() });
    if (this.#entries.length <= MOST_ENTRIES) return;
    this.#entries.shift();
    this.#dropped++;
  }

  clearConsole() {
    this.#entries = [];
    this.#dropped = 0;
  }

  /** What was seen of its document is out of date. */
  forgetDocument() {
    this.clearConsole();
    this.baseline = undefined;
  }
}
