import type { SharedSettings } from '../../protocol/settings/settings.ts';
import type { SettingsRequests, SettingsRequestType } from '../../protocol/settings/settingsRequests.ts';
import type { Store } from '../state/store/store.ts';
import type { SettingsLists } from './settingsLists.ts';

export const SETTINGS_TAB_IDS = ['general', 'models', 'integrations', 'mcp', 'library', 'plan'] as const;
export type SettingsTabId = (typeof SETTINGS_TAB_IDS)[number];

export interface GatewayActivity {
  gatewayId: string;
  action: 'connect' | 'disconnect';
  /** Once the browser has been asked to open the sign-in page. */
  signIn: { browserOpened: boolean; browserError: string; cancellable: boolean } | null;
}

/** What is under way for one of the user's MCP servers. */
export interface McpActivity {
  name: string;
  action: 'save' | 'connect' | 'disconnect' | 'remove';
}

export interface SettingsScreenState extends SettingsLists {
  activeTab: SettingsTabId;
  /** The project whose settings apply; empty without one. */
  workspaceRoot: string;
  /** The same, of the settings that are shown. Undefined before there are any. */
  shownRoot?: string;
  /** The folder that these settings were read for, as the main process names it. */
  loadedWorkspaceRoot: string;
  loading: boolean;
  error: { text: string; canRetry: boolean } | null;
  /** As the user has changed it. */
  draft: SharedSettings;
  /** As it is stored, as far as the page knows. */
  stored: SharedSettings;
  /** Where the project's own settings have another one than the user's. */
  projectTextSize?: SharedSettings['general']['textSize'];
  projectChatTheme?: SharedSettings['general']['chatTheme'];
  /** Why the environment of the user's shell is missing. */
  shellProblem?: string;
  /** The user signs in or out here. */
  changingAccount: boolean;
  accountNote: string;
  gatewayActivity: GatewayActivity | null;
  gatewayFeedback: string;
  mcpActivities: readonly McpActivity[];
  /** Why the last thing that was asked of them has failed. */
  mcpFailure: string;
}

export type AskSettings = <Type extends SettingsRequestType>(
  type: Type,
  payload: SettingsRequests[Type]['input'],
) => Promise<SettingsRequests[Type]['answer']>;

/** What the parts of the settings need of the screen that they belong to. */
export interface SettingsOwner extends Store<SettingsScreenState> {
  request: AskSettings;
  edit(change: (draft: SharedSettings) => SharedSettings, options?: { atOnce?: boolean }): void;
}
