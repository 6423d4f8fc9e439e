import type { PushTarget } from '../pushTarget.ts';

/**
 * Tells the user about trouble with stored sign-ins, settings and the list of projects. Notices are kept until the
 * application quits, because the first ones come up before there is a page to show them.
 */
export class AuthNotices {
  readonly #notices: string[] = [];
  readonly #getWindow: () => { destroyed: boolean; page: PushTarget } | null;

  constructor(getWindow: () => { destroyed: boolean; page: PushTarget } | null) {
    this.#getWindow = getWindow;
  }

  readonly report = (message: string): void => {
    console.warn(`[Auth] ${message}`);
    this.show(message);
  };

  readonly show = (message: string): void => {
    if (!this.#notices.includes(message)) this.#notices.push(message);
    this.contents()?.send('desktop:auth-notice', message);
  };

  /** Sends every notice again, once the window's own page has begun to listen. */
  readonly replay = (from: { page: PushTarget }): void => {
    const page = this.contents();
    if (!page || from.page !== page) return;
    for (const notice of this.#notices) page.send('desktop:auth-notice', notice);
  };

  contents(): PushTarget | null {
    const window = this.#getWindow();
    return window && !window.destroyed && !window.page.destroyed ? window.page : null;
  }
}
