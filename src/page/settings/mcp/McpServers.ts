import type {
  McpServerConfig,
  McpServerStatus,
  ProjectMcpServer,
  SettingsRequests,
} from '../../../protocol/settings/settingsRequests.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { withNewStatus } from '../settingsLists.ts';
import type { McpActivity, SettingsOwner, SettingsScreenState } from '../settingsState.ts';

/**
 * Changes the user's MCP servers and learns how they are doing. An answer may take from a moment to minutes, as long as the
 * servers that it is about, so a later question may be answered first.
 */
export class McpServers {
  readonly #screen: SettingsOwner;
  #asked = 0;
  /** The latest question whose list of servers is shown. */
  #shown = 0;
  /** What was asked up to this one is about another project. */
  #askedElsewhere = 0;
  /** By server, the latest question when the user switched it on or off. */
  readonly #askedBeforeSwitch = new Map<string, number>();
  /** Why the latest refresh that has failed did so. */
  #refreshError: SettingsScreenState['error'] = null;

  constructor(screen: SettingsOwner) {
    this.#screen = screen;
    screen.react(
      ({ workspaceRoot }) => [workspaceRoot],
      () => (this.#askedElsewhere = this.#asked),
    );
  }

  readonly save = (name: string, server: McpServerConfig) =>
    this.#run({ name, action: 'save' }, () =>
      this.#ask('settings:mcpSave', { action: 'upsert', name, server }),
    );

  readonly delete = (name: string) =>
    this.#run({ name, action: 'remove' }, async () => {
      await this.#ask('settings:mcpSave', { action: 'delete', name });
      // The button that ends its sign-in has gone with it, and no other server could be connected meanwhile.
      const isConnecting = ({ name: other, action }: McpActivity) => other === name && action === 'connect';
      if (this.#screen.get().mcpActivities.some(isConnecting)) await this.cancelSignIn();
      // Whoever adds one by that name later wants it to work.
      if (this.#screen.get().draft.mcp.serverEnabled[name] === false) this.setEnabled(name, true);
    });

  readonly setEnabled = (name: string, enabled: boolean) => {
    this.#askedBeforeSwitch.set(name, this.#asked);
    this.#screen.edit(
      draft => ({ ...draft, mcp: { serverEnabled: { ...draft.mcp.serverEnabled, [name]: enabled } } }),
      { atOnce: true },
    );
  };

  /** Lets a server of the project's own start, or ends it; then the next conversation asks again. */
  readonly approve = async ({ id, name }: ProjectMcpServer, approved: boolean) => {
    const show = (isApproved: boolean) =>
      this.#screen.set({
        projectMcpServers: this.#screen
          .get()
          .projectMcpServers.map(each => (each.id === id ? { ...each, approved: isApproved } : each)),
      });
    if (approved && this.#screen.get().draft.mcp.serverEnabled[name] === false) this.setEnabled(name, true);
    show(approved);
    this.tellFailure('');
    try {
      await this.#ask('settings:mcpApprove', { id, approved });
    } catch (error) {
      show(!approved);
      this.tellFailure(invokeErrorMessage(error));
    }
  };

  readonly signOut = (name: string, url: string) =>
    this.#run({ name, action: 'disconnect' }, () =>
      this.#ask('settings:mcpSave', { action: 'signOut', name, url }),
    );

  readonly refresh = async () => {
    try {
      await this.#ask('settings:mcpStatus', {});
      // What else has failed stays to be read.
      if (this.#screen.get().error === this.#refreshError) this.#screen.set({ error: null });
    } catch (error) {
      this.#refreshError = { text: invokeErrorMessage(error), canRetry: false };
      this.#screen.set({ error: this.#refreshError });
    }
  };

  readonly signIn = (name: string, url: string) =>
    this.#run({ name, action: 'connect' }, async () => {
      const question = ++this.#asked;
      const answer = await this.#screen.request('settings:mcpSignIn', { name, url });
      const isSignedIn = 'status' in answer;
      const isElsewhere = question <= this.#askedElsewhere;
      // Asked long ago, it tells how things are now; only the servers were read before the user went to the browser.
      if (isSignedIn && !isElsewhere)
        this.#screen.set({ mcpStatus: this.#upToDate(question, answer.status) });
      // What is shown of a server that was switched meanwhile, or for another project, doesn't know of the sign-in.
      if ((isSignedIn && isElsewhere) || this.#isSwitchedSince(question, name)) void this.refresh();
    });

  readonly cancelSignIn = async () => {
    try {
      await this.#screen.request('settings:mcpSignInCancel', {});
    } catch (error) {
      this.tellFailure(invokeErrorMessage(error));
    }
  };

  readonly tellFailure = (mcpFailure: string) => this.#screen.set({ mcpFailure });

  readonly openFile = async () => {
    try {
      await this.#screen.request('settings:mcpOpenFile', {});
    } catch (error) {
      console.warn('[Settings] Could not open the MCP file:', error);
    }
  };

  /** Shows it until it ends, whatever else is looked at meanwhile. Answers whether it has worked. */
  async #run(activity: McpActivity, act: () => Promise<void>): Promise<boolean> {
    const others = () => this.#screen.get().mcpActivities.filter(each => each !== activity);
    this.#screen.set({ mcpActivities: [...others(), activity], mcpFailure: '' });
    try {
      await act();
      return true;
    } catch (error) {
      this.tellFailure(invokeErrorMessage(error));
      return false;
    } finally {
      this.#screen.set({ mcpActivities: others() });
    }
  }

  async #ask<Type extends 'settings:mcpApprove' | 'settings:mcpSave' | 'settings:mcpStatus'>(
    type: Type,
    payload: SettingsRequests[Type]['input'],
  ) {
    const question = ++this.#asked;
    const { status, ...servers } = await this.#screen.request(type, payload);
    if (question <= this.#askedElsewhere) return;
    // Asked long ago, it tells how things are now, and maybe nobody else does; only the servers were read before.
    const isOvertaken = question < this.#shown;
    if (!isOvertaken) this.#shown = question;
    this.#screen.set({
      ...(!isOvertaken && { ...servers, mcpProblem: '' }),
      mcpStatus: this.#upToDate(question, status),
    });
  }

  /** A server that was switched since the question keeps what is shown of it; saving the switch brings its news. */
  #upToDate(question: number, status: McpServerStatus[]) {
    const isOutdated = ({ name }: McpServerStatus) => this.#isSwitchedSince(question, name);
    const { mcpStatus } = this.#screen.get();
    const current = withNewStatus(mcpStatus, status).filter(each => !isOutdated(each));
    return [...current, ...mcpStatus.filter(isOutdated)];
  }

  #isSwitchedSince(question: number, name: string) {
    return question <= (this.#askedBeforeSwitch.get(name) ?? 0);
  }
}
