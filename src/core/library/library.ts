import type { ThirdPartyDiscovery } from '../../protocol/settings.ts';
import type {
  ExternalSkill,
  LibraryKind,
  LibraryScope,
  ScopedItem,
} from '../../protocol/settingsRequests.ts';
import type { CliConfig } from '../storage/config.ts';

/** A skill that the agent reads when it needs it. */
export interface AgentSkill {
  name: string;
  description?: string;
  fullPath: string;
}

export interface ScopedCommand {
  slug: string;
  name: string;
  scope: LibraryScope;
  description?: string;
  path: string;
  content: string;
}

interface NewScopedItem {
  workspaceRoot?: string;
  kind: LibraryKind;
  scope: LibraryScope;
  name: string;
  content: string;
  enabled: boolean;
}

/** The rules, skills and commands of the user and of the project. */
export interface Library {
  listScopedItems(
    workspaceRoot: string | undefined,
    scope: LibraryScope | 'all',
    kind?: LibraryKind,
  ): Promise<ScopedItem[]>;
  createScopedItem(input: NewScopedItem): Promise<ScopedItem>;
  updateScopedItem(input: NewScopedItem & { path: string }): Promise<ScopedItem>;
  deleteScopedItem(
    input: Pick<NewScopedItem, 'workspaceRoot' | 'kind' | 'scope'> & { path: string },
  ): Promise<void>;
  /** The enabled ones, one for each slug. */
  listScopedCommands(workspaceRoot: string): Promise<ScopedCommand[]>;
  findScopedCommandBySlug(
    workspaceRoot: string,
    slug: string,
  ): Promise<Pick<ScopedCommand, 'name' | 'content'> | null>;
  /** What the agent is told in every turn. */
  loadPromptLibraries(input: {
    config: CliConfig;
    workspaceRoot: string;
    workspaceTrusted: true;
  }): Promise<{ rules: { name: string; content: string }[]; skills: AgentSkill[] }>;
  discoverExternalSkills(
    workspaceRoot: string | undefined,
    discovery: ThirdPartyDiscovery,
  ): Promise<ExternalSkill[]>;
  importExternalSkill(input: {
    workspaceRoot?: string;
    sourcePath: string;
    targetScope: LibraryScope;
    name?: string;
  }): Promise<{ path: string; name: string }>;
}

// Truthful answers of an application that keeps none of them.

export const noLibrary: Library = {
  listScopedItems: async () => [],
  createScopedItem: refuseItem,
  updateScopedItem: refuseItem,
  deleteScopedItem: refuseItem,
  listScopedCommands: async () => [],
  findScopedCommandBySlug: async () => null,
  loadPromptLibraries: async () => ({ rules: [], skills: [] }),
  discoverExternalSkills: async () => [],
  importExternalSkill: refuseItem,
};

async function refuseItem(): Promise<never> {
  throw new Error('This version of Orvanteel keeps no rules, skills or commands.');
}
