import type { PermissionMode, SharedSettings, ThirdPartyDiscovery } from '../../protocol/settings.ts';
import { isObject, trimmedText } from '../../protocol/values.ts';

/** The settings that can be changed here. */
export interface SettingsDocument {
  version: 1;
  general: Omit<SharedSettings['general'], 'defaultModel'>;
  models: SharedSettings['models'];
  mcp: SharedSettings['mcp'];
  rulesSkillsCommands: Omit<SharedSettings['rulesSkillsCommands'], 'scopeDefault'>;
}

/** Every field of the document is there afterwards; what is none of them is left out. */
export function normalizeSettings(value: unknown): SettingsDocument {
  const [general, models, mcp, library] = ['general', 'models', 'mcp', 'rulesSkillsCommands'].map(group =>
    recordOf(recordOf(value)[group]),
  );
  return {
    version: 1,
    general: {
      textSize: textSizeOrDefault(general.textSize),
      terminalPermissionMode: permissionModeOrDefault(general.terminalPermissionMode),
      mcpPermissionMode: permissionModeOrDefault(general.mcpPermissionMode),
      fileDeletePermissionMode: permissionModeOrDefault(general.fileDeletePermissionMode),
      chatTheme: chatThemeOrDefault(general.chatTheme),
    },
    models: {
      enabledModelIds: Array.isArray(models.enabledModelIds)
        ? [...new Set(models.enabledModelIds.map(id => String(id ?? '').trim()).filter(Boolean))]
        : [],
      modelOverrides: cleanModelOverrides(models.modelOverrides),
    },
    mcp: { serverEnabled: normalizeEnabledMap(mcp.serverEnabled) },
    rulesSkillsCommands: {
      thirdPartyDiscovery: normalizeDiscovery(recordOf(library.thirdPartyDiscovery)),
      externalSkillEnabled: normalizeEnabledMap(library.externalSkillEnabled),
    },
  };
}

/**
 * What a save has to send: the settings that are no longer as they are stored, or as they were last sent; undefined when
 * there are none. All others may have been changed by somebody else meanwhile, or be a project's own.
 */
export function settingsForSave(
  draft: SettingsDocument,
  stored: SettingsDocument,
  sent: SentSettings,
): SentSettings | undefined {
  const storedValues = valuesOf(stored);
  const changed = [...valuesOf(draft)].filter(
    ([path, value]) => value !== storedValues.get(path) || (sent.has(path) && value !== sent.get(path)),
  );
  return changed.length > 0 ? new Map(changed) : undefined;
}

/** The draft with everything that is stored differently by now, except what the user has changed. */
export function takeStored(
  draft: SettingsDocument,
  before: SettingsDocument,
  stored: SettingsDocument,
  sent: SentSettings,
): SettingsDocument {
  const edited = settingsForSave(draft, before, new Map()) ?? new Map();
  const own = [...valuesOf(draft)].filter(([path]) => edited.has(path) || sent.has(path));
  return normalizeSettings(documentOf(new Map([...valuesOf(stored), ...own])));
}

/** Each setting that changes by itself: its place in the document and its value, both as JSON. */
export type SentSettings = ReadonlyMap<string, string>;

export function documentOf(values: SentSettings): object {
  const document: Record<string, any> = {};
  for (const [path, value] of values) {
    const keys: string[] = JSON.parse(path);
    const last = keys.pop()!;
    let group = document;
    for (const key of keys) group = group[key] ??= {};
    // Assigning would not make a field of a server that is called "__proto__".
    Object.defineProperty(group, last, { value: JSON.parse(value), enumerable: true, configurable: true });
  }
  return document;
}

function valuesOf({ version, ...groups }: SettingsDocument): Map<string, string> {
  const values = new Map<string, string>();
  const collect = (value: unknown, path: string[]) => {
    // The list of models means nothing without the exceptions from it, and the other way round.
    if (isObject(value) && path[0] !== 'models') {
      for (const [key, inner] of Object.entries(value)) collect(inner, [...path, key]);
    } else {
      values.set(JSON.stringify(path), JSON.stringify(value));
    }
  };
  collect(groups, []);
  return values;
}

function cleanModelOverrides(value: unknown): Record<string, { enabled: boolean }> {
  const overrides = Object.entries(recordOf(value)).flatMap(([key, override]) => {
    const enabled = recordOf(override).enabled;
    return key.trim() && typeof enabled === 'boolean' ? [[key.trim(), { enabled }] as const] : [];
  });
  return Object.fromEntries(overrides);
}

function textSizeOrDefault(value: unknown) {
  return value === 'small' || value === 'large' ? value : 'medium';
}

function permissionModeOrDefault(value: unknown): PermissionMode {
  return value === 'always' ? 'always' : 'ask';
}

function chatThemeOrDefault(value: unknown) {
  // An earlier name.
  if (value === 'settings') return 'ocean';
  return value === 'ocean' || value === 'light' || value === 'slate' || value === 'editor' ? value : 'auto';
}

function normalizeDiscovery(value: Record<string, unknown>): ThirdPartyDiscovery {
  const isOn = (name: keyof ThirdPartyDiscovery) => value[name] !== false;
  return {
    enabled: isOn('enabled'),
    codex: isOn('codex'),
    claude: isOn('claude'),
    agents: isOn('agents'),
    cursor: isOn('cursor'),
    codexPath: trimmedText(value.codexPath) || '~/.codex/skills',
    claudePath: trimmedText(value.claudePath) || '~/.claude/skills',
  };
}

function normalizeEnabledMap(value: unknown): Record<string, boolean> {
  const entries = Object.entries(recordOf(value)).filter(([key]) => key.trim());
  return Object.fromEntries(entries.map(([key, enabled]) => [key, Boolean(enabled)]));
}

const recordOf = (value: unknown): Record<string, any> => (isObject(value) ? value : {});
