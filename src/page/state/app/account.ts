/*
 * Signs the user in and out through the desktop bridge and opens web pages in the system's
 * browser. What login and logout answer goes to takeBootstrap, and failures are put before the
 * user through the shared page state. Page addresses are worked out at each call from the
 * dashboard URL in that state, so they follow the current bootstrap.
 */
import { CHANGELOG_URL, DOCS_URL } from '../../../protocol/settings/publisherAddresses.ts';
import { holdQueues } from '../messages/messageQueue.ts';
import type { PageState } from '../store/pageState.ts';

const SERVICE_PAGES = { '/docs': DOCS_URL, '/changelog': CHANGELOG_URL };

export const SIGNED_IN_BY_TOKEN =
  'You are still signed in, by the token in ORVANTEEL_AUTH_TOKEN. Start Orvanteel without it to log out.';

/** Signing in and out, and the service's own pages, which open in the system's browser. */
export class Account {
  readonly #app: PageState;

  constructor(app: PageState) {
    this.#app = app;
  }

  /** Takes as long as the user needs in the browser. */
  readonly signInFromPage = async () => {
    if (this.#app.get().signingIn) {
      // Whoever has closed the sign-in page gets it again; how it ends, the first call tells.
      await this.#app.desktop.login().catch(() => {});
      return;
    }
    // Set before the first await, so a second click during the login takes the branch above.
    this.#app.set({ signingIn: true, errorText: '' });
    try {
      this.#app.takeBootstrap(await this.#app.desktop.login());
    } catch (error) {
      this.#app.showError(error, 'Sign in was not completed.');
    } finally {
      // Runs after a failure too; otherwise the flag would stay set and no later sign-in could
      // take over its answer.
      this.#app.set({ signingIn: false });
    }
  };

  readonly signOutFromPage = async () => {
    this.#app.set({ errorText: '' });
    holdQueues(this.#app.window);
    try {
      const appState = await this.#app.desktop.logout();
      this.#app.takeBootstrap(appState);
      // Only the saved sign-in can be taken away.
      if (appState.auth.signedIn) this.#app.set({ errorText: SIGNED_IN_BY_TOKEN });
    } catch (error) {
      this.#app.showError(error, 'Could not log out.');
    }
  };

  readonly openDashboardPage = async (path: '/billing' | '/pricing') => {
    const dashboardUrl = this.#dashboardUrl();
    if (!dashboardUrl) {
      this.#app.set({ errorText: 'Dashboard URL is not configured.' });
      return;
    }
    const address = addressOf(path, dashboardUrl);
    if (address) await this.#open(address, `Failed to open ${path.slice(1)}.`);
    else this.#app.set({ errorText: 'Dashboard URL is invalid.' });
  };

  readonly hasDocumentation = () => this.#servicePage('/docs') !== '';
  readonly hasWhatsNew = () => this.#servicePage('/changelog') !== '';
  readonly openDocumentation = () => this.#openServicePage('/docs', 'Could not open the documentation.');
  readonly openWhatsNew = () => this.#openServicePage('/changelog', 'Could not open the changelog.');

  async #openServicePage(path: keyof typeof SERVICE_PAGES, failure: string) {
    const address = this.#servicePage(path);
    if (address) await this.#open(address, failure);
    else this.#app.set({ errorText: failure });
  }

  #servicePage(path: keyof typeof SERVICE_PAGES) {
    // `||` and not `??`, because addressOf answers with an empty string when there is no usable
    // dashboard URL.
    return addressOf(path, this.#dashboardUrl()) || SERVICE_PAGES[path];
  }

  async #open(address: string, failure: string) {
    try {
      // Opening can fail in two ways: an answer whose `ok` is false, or a rejected call. Both end
      // in a message.
      const opened = await this.#app.desktop.openExternal(address);
      if (!opened.ok) this.#app.set({ errorText: opened.error || failure });
    } catch (error) {
      this.#app.showError(error, failure);
    }
  }

  #dashboardUrl() {
    return this.#app.get().appState?.backend.bootstrap?.auth?.dashboardUrl;
  }
}

/**
 * The paths start with a slash, so they replace the dashboard URL's own path: '/docs' against a
 * base ending in '/app/home' gives '/docs' on the same host.
 */
const addressOf = (path: string, dashboardUrl: string | undefined) =>
  dashboardUrl && URL.canParse(path, dashboardUrl) ? new URL(path, dashboardUrl).href : '';
