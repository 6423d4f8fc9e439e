/**
 * Describes a whole settings document and a partial one that may leave out any group or field. The
 * partial type is derived from the whole one, so a field added to a group there becomes optional
 * here without a second edit.
 */
export type PermissionMode = 'ask' | 'always';

export interface ThirdPartyDiscovery {
  enabled: boolean;
  codex: boolean;
  claude: boolean;
  agents: boolean;
  cursor: boolean;
  codexPath: string;
  claudePath: string;
}

/** The user's settings: a whole document for the user, partial ones for projects. */
export interface SharedSettings {
  version: 1;
  general: {
    textSize: 'small' | 'medium' | 'large';
    defaultModel: string | null;
    terminalPermissionMode: PermissionMode;
    mcpPermissionMode: PermissionMode;
    fileDeletePermissionMode: PermissionMode;
    chatTheme: 'auto' | 'editor' | 'slate' | 'ocean' | 'light';
  };
  models: {
    enabledModelIds: string[];
    modelOverrides: Record<string, { enabled: boolean }>;
  };
  mcp: { serverEnabled: Record<string, boolean> };
  rulesSkillsCommands: {
    scopeDefault: 'all' | 'user' | 'project';
    thirdPartyDiscovery: ThirdPartyDiscovery;
    externalSkillEnabled: Record<string, boolean>;
  };
}

export interface PartialSettings {
  general?: Partial<SharedSettings['general']>;
  models?: Partial<SharedSettings['models']>;
  mcp?: Partial<SharedSettings['mcp']>;
  /**
   * `Partial` reaches one level deep. Without this `Omit`, a patch naming `thirdPartyDiscovery`
   * would need all its fields; as it stands, `{ codex: false }` is enough.
   */
  rulesSkillsCommands?: Partial<Omit<SharedSettings['rulesSkillsCommands'], 'thirdPartyDiscovery'>> & {
    thirdPartyDiscovery?: Partial<ThirdPartyDiscovery>;
  };
}
