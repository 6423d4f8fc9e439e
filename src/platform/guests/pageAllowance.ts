/** Files that a page may save each time that its user has done something in it. */
const MOST_DOWNLOADS = 10;
/** Between the press on a link and the answer that it leads to a mail program. */
const LONGEST_MAIL_WAIT = 10_000;

/** What a page may do outside of itself since its user has last done something there: save files, and write a mail. */
export class PageAllowance {
  #downloadsLeft = 0;
  /** The last thing that its user did there, or in the page that has opened it. */
  #press: { at: number; hasOpenedMail: boolean } | null = null;

  /** The user has done something in the page, or sent it somewhere. */
  touched() {
    this.#downloadsLeft = MOST_DOWNLOADS;
  }

  pressed() {
    this.touched();
    this.#press = { at: performance.now(), hasOpenedMail: false };
  }

  /** Somebody else acts in it, or it has gone somewhere by itself. */
  leftAlone() {
    this.#downloadsLeft = 0;
    this.#press = null;
  }

  /** Perhaps the page was opened because its user wanted it. */
  takeFrom(opener: PageAllowance) {
    if (opener.isTouched) this.touched();
    this.#press = opener.#press;
  }

  /** Since it last went somewhere by itself. */
  get isTouched() {
    return this.#downloadsLeft > 0;
  }

  /** Answers whether there was one left. */
  useDownload(): boolean {
    if (this.#downloadsLeft === 0) return false;
    this.#downloadsLeft--;
    return true;
  }

  /** Once for each press. */
  useMail(): boolean {
    const press = this.#press;
    if (!press || press.hasOpenedMail || performance.now() - press.at >= LONGEST_MAIL_WAIT) return false;
    press.hasOpenedMail = true;
    return true;
  }
}
