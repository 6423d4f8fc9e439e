/*
 * Turns menu entries and composer commands into changes of the page's state or calls to its other
 * parts, for the settings, the plugins page and remote control. A composer command comes with the
 * session it was written in, and runs only while that conversation is the current one. Remote
 * control takes two steps: if it is off, a prompt is stored in the state, and enabling works from
 * that prompt alone. A failure in either step is shown with the conversation's id.
 */
import type { MenuAction } from '../../../protocol/workspace/paneShortcuts.ts';
import { isDialogOpen } from '../../keyboard/isDialogOpen.ts';
import {
  parsePluginCommand,
  startsWithPluginCommand,
  type PluginPageRequest,
} from '../data/pluginCommands.ts';
import { PLUGINS_SLASH_ACTION, REMOTE_SLASH_ACTION, type SlashAction } from '../data/slashActions.ts';
import type { AppShellState, Conversation } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { Account } from './account.ts';
import type { ConversationActions } from './conversationActions.ts';
import type { Selection } from '../runs/selection.ts';
import type { Summaries } from '../runs/summaries.ts';
import { isCurrentRunning, selectedRepository } from '../data/selectors.ts';

const pluginsComposerAction = { ...PLUGINS_SLASH_ACTION, takesLines: startsWithPluginCommand };
/**
 * Both lists are made once, so composerActions gives the same array for the same case and fits
 * useApp, whose selectors must not make a new object each time.
 */
const ACTIONS = [pluginsComposerAction];
const ACTIONS_WHEN_SAVED = [REMOTE_SLASH_ACTION, pluginsComposerAction];

/** What the composer can do beside sending messages; only a saved conversation can be controlled remotely. */
export const composerActions = (state: AppShellState): SlashAction[] =>
  state.currentConversation?.persisted ? ACTIONS_WHEN_SAVED : ACTIONS;

interface Page extends PageState {
  readonly account: Account;
  readonly actions: ConversationActions;
  readonly selection: Selection;
  readonly summaries: Summaries;
}

/** Settings, the plugins page and remote control: what opens beside or in place of the conversation. */
export class Panels {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
  }

  /**
   * The two help entries work even over an open dialog; whatever comes after the isDialogOpen
   * check does nothing then.
   */
  readonly runMenuAction = (action: MenuAction) => {
    if (action === 'documentation') void this.#app.account.openDocumentation();
    else if (action === 'whatsNew') void this.#app.account.openWhatsNew();
    else if (isDialogOpen()) return;
    else if (action === 'settings') this.openSettings();
    else if (action === 'newChat')
      void this.#app.actions.createConversation(selectedRepository(this.#app.get()));
    else if (action === 'openFolder') void this.#app.selection.addRepository();
  };

  /** Without a tab, the settings open as they were. */
  readonly openSettings = (tab?: string) => {
    // The nonce makes a second request for the same tab differ from the first: it goes from 1 to
    // 2. Without a tab nothing is spread in, so the last request stays in the state.
    const { settingsTabRequest } = this.#app.get();
    this.#app.set({
      settingsOpen: true,
      ...(tab && { settingsTabRequest: { tab, nonce: (settingsTabRequest?.nonce ?? 0) + 1 } }),
    });
  };

  readonly openPluginsPage = (request: PluginPageRequest | null = null) => {
    this.#app.selection.keepReadingPosition();
    const pluginsOpenings = this.#app.get().pluginsOpenings + 1;
    this.#app.set({ rightMaximized: false, pluginsRequest: request, pluginsOpenings, pluginsOpen: true });
    this.#app.view.dismissOverlay();
  };

  /** What a command of the composer does. Answers the text that goes back into the composer; false leaves it as it is. */
  readonly runComposerAction = (
    actionId: string,
    text: string,
    sessionId: string | null,
  ): string | false | undefined => {
    const conversation = this.#app.get().currentConversation;
    // Another conversation may be current by now, and the command must not act on that one. A null
    // session matches none, so nothing runs then either.
    if (!conversation || conversation.id !== sessionId) return undefined;
    if (actionId === 'plugins') {
      const request = parsePluginCommand(text);
      this.openPluginsPage(request);
      return 'rest' in request ? request.rest : undefined;
    }
    if (actionId === 'remote') void this.openRemoteControl(conversation);
    if (actionId === 'summarize') {
      // Read before the summary is begun, since that may change the state. During a run, false
      // keeps the command's text in the composer.
      const isRunning = isCurrentRunning(this.#app.get());
      void this.#app.summaries.summarizeConversation();
      if (isRunning) return false;
    }
    return undefined;
  };

  /** Shows the link when remote control is on, and asks whether to turn it on when it isn't. */
  readonly openRemoteControl = async ({ id, title }: Pick<Conversation, 'id' | 'title'>) => {
    this.#app.changeRecord(id, { errorText: undefined });
    try {
      if (await this.#app.desktop.remoteControl(id, 'state')) this.#showOverview();
      else this.#app.set({ remoteControlPrompt: { id, title } });
    } catch (error) {
      this.#app.showError(error, 'Could not open remote control.', id);
    }
  };

  readonly enableRemoteControl = async () => {
    const { remoteControlPrompt: prompt } = this.#app.get();
    // While the first call is pending, a second one ends here instead of asking the desktop again.
    if (!prompt || prompt.pending) return;
    this.#app.set({ remoteControlPrompt: { ...prompt, pending: true } });
    try {
      await this.#app.desktop.remoteControl(prompt.id, 'enable');
      this.#showOverview();
    } catch (error) {
      this.#app.showError(error, 'Could not enable remote control.', prompt.id);
    }
    // Reached after success and failure alike, so the prompt doesn't stay pending.
    this.#app.set({ remoteControlPrompt: null });
  };

  #showOverview() {
    this.#app.set({ overviewWanted: true });
    this.#app.view.showOverview();
  }
}
