/*
 * Turns any value into a valid partial settings document and lays such documents over one another.
 * Values from outside pass through normalizePartial, which drops what it does not recognise;
 * mergeSettings then fills a whole document, while mergePartial yields another partial one. Before
 * a file is written, keepUnknownFields adds back what the file held beyond the known fields.
 * Throughout, undefined means "not set" and falls out, whereas null is a real value of the default
 * model. No call changes its arguments or the shared defaults.
 */
import type { PartialSettings, SharedSettings, ThirdPartyDiscovery } from '../../protocol/settings.ts';

/**
 * Also the schema for normalizeDiscovery: a field added here is accepted from then on, with the
 * type of its default.
 */
export const DEFAULT_DISCOVERY: Readonly<ThirdPartyDiscovery> = {
  enabled: true,
  codex: true,
  claude: true,
  agents: true,
  cursor: true,
  codexPath: '~/.codex/skills',
  claudePath: '~/.claude/skills',
};

/**
 * Also the default list of known fields for keepUnknownFields, where an empty object marks a map
 * whose keys users choose.
 */
const DEFAULT_SETTINGS: Readonly<SharedSettings> = {
  version: 1,
  general: {
    textSize: 'medium',
    defaultModel: null,
    terminalPermissionMode: 'ask',
    mcpPermissionMode: 'ask',
    fileDeletePermissionMode: 'ask',
    chatTheme: 'auto',
  },
  models: { enabledModelIds: [], modelOverrides: {} },
  mcp: { serverEnabled: {} },
  rulesSkillsCommands: {
    scopeDefault: 'all',
    thirdPartyDiscovery: DEFAULT_DISCOVERY,
    externalSkillEnabled: {},
  },
};

export function getDefaultSettings(): SharedSettings {
  // Readonly covers the top level only, so callers get a copy whose groups they can change.
  return structuredClone(DEFAULT_SETTINGS);
}

/** Keeps what is valid of anything read or received. */
export function normalizePartial(value: unknown): PartialSettings {
  const { general, models, mcp, rulesSkillsCommands } = asRecord(value) ?? {};
  // A group with nothing valid is left out, but an empty serverEnabled object is kept: in
  // mergePartial it replaces the base's switches and so clears them.
  return present({
    general: unlessEmpty(normalizeGeneral(asRecord(general) ?? {})),
    models: unlessEmpty(normalizeModels(asRecord(models) ?? {})),
    mcp: unlessEmpty(present({ serverEnabled: switches(asRecord(mcp)?.serverEnabled) })),
    rulesSkillsCommands: unlessEmpty(normalizeLibrary(asRecord(rulesSkillsCommands) ?? {})),
  });
}

/** Lays a patch over a whole document. A server's switch changes alone; a list of models replaces the one before. */
export function mergeSettings(base: SharedSettings, patch: PartialSettings): SharedSettings {
  const { general, models, mcp, rulesSkillsCommands: library } = patch;
  // The clone keeps the result from sharing nested objects with base or patch. In general, present
  // stops an undefined field from hiding the base's value, while a null defaultModel gets through.
  // An empty modelOverrides replaces the base's, which resets every model.
  return structuredClone({
    version: 1,
    general: { ...base.general, ...present(general ?? {}) },
    models: {
      enabledModelIds: Array.isArray(models?.enabledModelIds)
        ? models.enabledModelIds
        : base.models.enabledModelIds,
      modelOverrides: asRecord(models?.modelOverrides) ? models!.modelOverrides! : base.models.modelOverrides,
    },
    mcp: { serverEnabled: { ...base.mcp.serverEnabled, ...mcp?.serverEnabled } },
    rulesSkillsCommands: {
      scopeDefault: library?.scopeDefault ?? base.rulesSkillsCommands.scopeDefault,
      thirdPartyDiscovery: {
        ...base.rulesSkillsCommands.thirdPartyDiscovery,
        ...present(library?.thirdPartyDiscovery ?? {}),
      },
      externalSkillEnabled: {
        ...base.rulesSkillsCommands.externalSkillEnabled,
        ...library?.externalSkillEnabled,
      },
    },
  });
}

/** Lays a patch over a partial document. Unlike in a whole document, the servers' switches are replaced together. */
export function mergePartial(base: PartialSettings, patch: PartialSettings): PartialSettings {
  const [baseLibrary, patchLibrary] = [base.rulesSkillsCommands, patch.rulesSkillsCommands];
  // Normalizing the merged result removes undefined fields, so an explicit undefined in
  // patch.general deletes the base's value here, unlike in mergeSettings.
  return normalizePartial({
    general: { ...base.general, ...patch.general },
    models: {
      ...base.models,
      ...patch.models,
      modelOverrides: asRecord(patch.models?.modelOverrides) ?? base.models?.modelOverrides,
    },
    mcp: { ...base.mcp, ...patch.mcp },
    rulesSkillsCommands: {
      ...baseLibrary,
      ...patchLibrary,
      thirdPartyDiscovery: { ...baseLibrary?.thirdPartyDiscovery, ...patchLibrary?.thirdPartyDiscovery },
      externalSkillEnabled: { ...baseLibrary?.externalSkillEnabled, ...patchLibrary?.externalSkillEnabled },
    },
  });
}

/**
 * The settings as they are to be stored in a file: with everything that it holds and that only others know, such as a newer
 * version or another program.
 */
export function keepUnknownFields<Settings extends object>(
  settings: Settings,
  file: unknown,
  known: object = DEFAULT_SETTINGS,
): Settings {
  // With textSize 'large' in the settings and { version: 2, general: { textSize: 'small', zoom: 3
  // } } in the file, version stays that of the settings and general becomes { textSize: 'large',
  // zoom: 3 }.
  const kept = Object.entries(asRecord(file) ?? {}).flatMap(([key, value]) => {
    if (!Object.hasOwn(known, key)) return [[key, value]];
    const knownGroup = asRecord((known as Record<string, unknown>)[key]);
    // What users name themselves, such as servers, is a part of the settings as a whole.
    if (!knownGroup || !Object.keys(knownGroup).length) return [];
    const group = asRecord((settings as Record<string, unknown>)[key]);
    const fullGroup = keepUnknownFields(group ?? {}, value, knownGroup);
    // A group that the settings lack comes back only for its unknown fields, not as an empty
    // object.
    return group || Object.keys(fullGroup).length ? [[key, fullGroup]] : [];
  });
  return { ...settings, ...Object.fromEntries(kept) };
}

function normalizeGeneral(general: Record<string, unknown>) {
  return present<Partial<SharedSettings['general']>>({
    textSize: oneOf(general.textSize, ['small', 'medium', 'large']),
    defaultModel: normalizeDefaultModel(general.defaultModel),
    terminalPermissionMode: oneOf(general.terminalPermissionMode, ['ask', 'always']),
    mcpPermissionMode: oneOf(general.mcpPermissionMode, ['ask', 'always']),
    fileDeletePermissionMode: oneOf(general.fileDeletePermissionMode, ['ask', 'always']),
    chatTheme: normalizeChatTheme(general.chatTheme),
  });
}

function normalizeDefaultModel(value: unknown) {
  if (value === null) return null;
  // A blank string counts as null, while a value of another type gives undefined and leaves the
  // earlier choice in place.
  return typeof value === 'string' ? value.trim() || null : undefined;
}

function normalizeChatTheme(value: unknown) {
  // Earlier names of two themes.
  if (value === 'system') return 'auto';
  if (value === 'settings') return 'ocean';
  return oneOf(value, ['auto', 'editor', 'slate', 'ocean', 'light']);
}

function normalizeModels({ enabledModelIds, modelOverrides }: Record<string, unknown>) {
  // Only the enabled flag survives: { ' a ': { enabled: false, note: 1 } } becomes { a: { enabled:
  // false } }. Of keys that are equal once trimmed, the last wins.
  const overrides = Object.entries(asRecord(modelOverrides) ?? {}).flatMap(([key, value]) => {
    const enabled = asRecord(value)?.enabled;
    return key.trim() && typeof enabled === 'boolean' ? [[key.trim(), { enabled }] as const] : [];
  });
  // An empty list of ids is kept as a choice, but empty overrides are dropped, so
  // saveGlobalSettings has to put them back when a patch resets them.
  return present<Partial<SharedSettings['models']>>({
    enabledModelIds: Array.isArray(enabledModelIds)
      ? enabledModelIds.map(modelId).filter(Boolean)
      : undefined,
    modelOverrides: overrides.length ? Object.fromEntries(overrides) : undefined,
  });
}

function modelId(value: unknown) {
  // A number such as 5 becomes '5'; 0, null and objects become '', which the caller filters out.
  return value && typeof value !== 'object' ? String(value).trim() : '';
}

function normalizeLibrary(library: Record<string, unknown>) {
  const discovery = asRecord(library.thirdPartyDiscovery);
  return present<NonNullable<PartialSettings['rulesSkillsCommands']>>({
    scopeDefault: oneOf(library.scopeDefault, ['all', 'user', 'project']),
    thirdPartyDiscovery: discovery && normalizeDiscovery(discovery),
    externalSkillEnabled: switches(library.externalSkillEnabled),
  });
}

/** Each field is kept when it is of the same type as its default. */
function normalizeDiscovery(discovery: Record<string, unknown>): Partial<ThirdPartyDiscovery> {
  // A missing field has the type 'undefined', which matches no default, so it is left out rather
  // than filled in.
  const fields = Object.entries(DEFAULT_DISCOVERY).flatMap(([key, byDefault]) =>
    typeof discovery[key] === typeof byDefault ? [[key, discovery[key]]] : [],
  );
  return Object.fromEntries(fields);
}

function switches(value: unknown): Record<string, boolean> | undefined {
  const record = asRecord(value);
  if (!record) return undefined;
  const entries = Object.entries(record).filter(([key]) => key.trim());
  // Values are coerced, 1 to true and null to false, and keys keep their outer spaces, unlike
  // those of model overrides.
  return Object.fromEntries(entries.map(([key, enabled]) => [key, Boolean(enabled)]));
}

function oneOf<T extends string>(value: unknown, allowed: readonly T[]): T | undefined {
  return allowed.find(word => word === value);
}

/** A plain object, or nothing. */
export function asRecord(value: unknown): Record<string, unknown> | undefined {
  // The type of null and of arrays is 'object' too, so both need their own check.
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : undefined;
}

/** Without the fields that are undefined. */
function present<T extends object>(value: T): T {
  // Only undefined goes; null, false and empty strings stay.
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as T;
}

function unlessEmpty<T extends object>(value: T): T | undefined {
  return Object.keys(value).length ? value : undefined;
}
