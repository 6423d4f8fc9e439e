import type { GatewaySignInNotice } from '../../protocol/settings/settingsRequests.ts';
import type { CodexSignInStatus } from '../accounts/codexSignIn.ts';
import type { DesktopCodexAccounts } from '../accounts/desktopCodexAccounts.ts';
import type { PushTarget } from '../pushTarget.ts';

interface GatewaySignIn {
  readonly controller: AbortController;
  readonly listeners: Set<PushTarget>;
  /** Missing until the sign-in page has been offered. */
  status?: CodexSignInStatus;
  result: Promise<unknown>;
}

/** The browser sign-in to OpenAI Codex. One runs at a time; every window that asks for it meanwhile joins it. */
export class CodexSignIns {
  readonly #accounts: Pick<DesktopCodexAccounts, 'loginWithChatGpt'>;
  readonly #openExternal: (url: string) => Promise<void>;
  #running: GatewaySignIn | null = null;

  constructor(
    accounts: Pick<DesktopCodexAccounts, 'loginWithChatGpt'>,
    openExternal: (url: string) => Promise<void>,
  ) {
    this.#accounts = accounts;
    this.#openExternal = openExternal;
  }

  /** Resolves when the user has signed in; fails with `CodexSignInCancelledError` after a cancellation. */
  async signIn(window: PushTarget): Promise<void> {
    // One that was cancelled still has to let go of the browser's way back to us.
    while (this.#running?.controller.signal.aborted) await this.#running.result.catch(() => {});
    const signIn = (this.#running ??= this.#start());
    signIn.listeners.add(window);
    sendStatus(signIn, [window]);
    try {
      await signIn.result;
    } finally {
      signIn.listeners.delete(window);
    }
  }

  /** Answers whether there was one to cancel. */
  cancel(gatewayId: string): boolean {
    const isRunning = gatewayId === 'codex' && this.#running !== null;
    if (isRunning) this.#running!.controller.abort();
    return isRunning;
  }

  /** Opens the sign-in page again, and answers whether the browser did. */
  async reopenPage(gatewayId: string): Promise<boolean> {
    const signIn = this.#running;
    if (gatewayId !== 'codex' || !signIn?.status) throw new Error('No sign-in is in progress.');
    const { authUrl } = signIn.status;
    try {
      await this.#openExternal(authUrl);
      signIn.status = { authUrl, browserOpened: true };
    } catch (error) {
      const message = error instanceof Error ? error.message : '';
      const browserError = message || 'The browser could not be opened.';
      signIn.status = { authUrl, browserOpened: false, browserError };
    }
    sendStatus(signIn, signIn.listeners);
    return signIn.status.browserOpened;
  }

  #start(): GatewaySignIn {
    const controller = new AbortController();
    const signIn: GatewaySignIn = { controller, listeners: new Set(), result: Promise.resolve() };
    signIn.result = this.#accounts
      .loginWithChatGpt({
        signal: controller.signal,
        openBrowser: this.#openExternal,
        onStatus(status) {
          signIn.status = status;
          sendStatus(signIn, signIn.listeners);
        },
      })
      .finally(() => {
        if (this.#running === signIn) this.#running = null;
      });
    return signIn;
  }
}

/** The page gets no address: with it, it could complete the sign-in itself. */
function sendStatus({ status, listeners }: GatewaySignIn, windows: Iterable<PushTarget>) {
  if (!status) return;
  const { browserOpened, browserError } = status;
  const notice: GatewaySignInNotice = {
    type: 'settings:gatewaySignInStatus',
    gatewayId: 'codex',
    browserOpened,
    ...(browserError && { browserError }),
    cancellable: true,
  };
  for (const window of windows) {
    try {
      if (window.destroyed) listeners.delete(window);
      else window.send('desktop:host-message', notice);
    } catch {
      listeners.delete(window);
    }
  }
}
