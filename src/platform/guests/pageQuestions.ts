import type { PageDialog } from '../../protocol/browser/guestPage.ts';
import { cutText } from '../../protocol/values/values.ts';
import type { Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import { LONGEST_ADDRESS, type GuestCommand } from '../line/guestMessage.ts';

const LONGEST_QUESTION = 5000;

interface PageQuestionsNeeds {
  session: Session;
  /** What only the element can do. */
  command(name: GuestCommand, ...args: unknown[]): void;
  /** To the element; null when nothing is asked any more. */
  tell(dialog: PageDialog | null): void;
  /** Control has gone down, and the next key may lead out of the page. */
  mayLeadOut(): boolean;
  reload(ignoreCache: boolean): void;
}

/** What a page asks its user, and what they are asked before a form is sent again. */
export class PageQuestions {
  readonly #needs: PageQuestionsNeeds;
  readonly #asked = new Emitter<[dialog: PageDialog]>();
  #dialog: PageDialog | null = null;
  /** The user is being asked whether a form shall be sent again. */
  #resend: { ignoreCache: boolean } | null = null;
  /** The document is being left, however often it still asks. */
  #refuses = false;

  constructor(needs: PageQuestionsNeeds) {
    this.#needs = needs;
    needs.session.on('Page.javascriptDialogOpening', ({ type, url, message, defaultPrompt }) => {
      if (type === 'beforeunload') return;
      this.#dialog = {
        kind: type,
        url: cutText(url, LONGEST_ADDRESS),
        message: cutText(message, LONGEST_QUESTION),
        value: defaultPrompt ?? '',
        leavesKeyboard: needs.mayLeadOut(),
      };
      if (this.#refuses) return;
      this.#resend = null;
      needs.tell(this.#dialog);
      this.#asked.emit(this.#dialog);
    });
    needs.session.on('Page.javascriptDialogClosed', () => {
      this.#dialog = null;
      needs.tell(null);
    });
  }

  readonly onAsked = this.#asked.on;

  /** The page's own, while it waits for an answer. */
  get dialog() {
    return this.#dialog;
  }

  answer(accepts: boolean, text?: string) {
    const resend = this.#resend;
    this.#dropResend();
    if (resend && accepts) this.#needs.reload(resend.ignoreCache);
    else if (!resend && this.#dialog) this.#needs.command('answer', accepts, text);
  }

  askToResend(url: string, ignoreCache: boolean) {
    this.#resend = { ignoreCache };
    this.#needs.tell({ kind: 'resend', url, message: '', value: '' });
  }

  #dropResend() {
    if (!this.#resend) return;
    this.#resend = null;
    this.#needs.tell(this.#dialog);
  }

  /** The element does it, since a page may ask thousands of times a second. */
  refuse() {
    this.#refuses = true;
    this.#needs.command('refuse', true);
  }

  take() {
    if (!this.#refuses) return;
    this.#refuses = false;
    this.#needs.command('refuse', false);
  }

  /** The document that asked has gone, without a word of its question where it was of another site. */
  forget() {
    this.take();
    if (this.#dialog) {
      this.#dialog = null;
      this.#needs.command('refuse', false);
      this.#needs.tell(null);
    }
    this.#dropResend();
  }
}
