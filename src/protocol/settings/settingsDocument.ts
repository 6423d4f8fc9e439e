import type { PartialSettings, PermissionMode, SharedSettings, ThirdPartyDiscovery } from './settings.ts';
import { isObject } from '../values/values.ts';

type Groups = Omit<SharedSettings, 'version'>;
type General = Groups['general'];

/** All that is to be known of one setting, wherever it is read, changed or stored. */
interface Field<Value> {
  byDefault: Readonly<Value>;
  /** What is valid of anything read or received; undefined for nothing. */
  read(value: unknown): (Value extends ThirdPartyDiscovery ? Partial<Value> : Value) | undefined;
  /** A change brings some of the entries, and the others stay; else it replaces the value. */
  changesByEntry?: 'everywhere' | 'in whole documents';
}

export const DEFAULT_DISCOVERY: Readonly<ThirdPartyDiscovery> = {
  enabled: true,
  codex: true,
  claude: true,
  agents: true,
  cursor: true,
  codexPath: '~/.codex/skills',
  claudePath: '~/.claude/skills',
};

const permission = oneOf<PermissionMode>('ask', { ask: true, always: true });

/** A setting that is missing here, or a word that one can have, is an error of the type checker. */
const FIELDS: { [Group in keyof Groups]: { [Name in keyof Groups[Group]]: Field<Groups[Group][Name]> } } = {
  general: {
    textSize: oneOf<General['textSize']>('medium', { small: true, medium: true, large: true }),
    defaultModel: { byDefault: null, read: readDefaultModel },
    terminalPermissionMode: permission,
    mcpPermissionMode: permission,
    fileDeletePermissionMode: permission,
    chatTheme: oneOf<General['chatTheme']>(
      'auto',
      { auto: true, editor: true, slate: true, ocean: true, light: true },
      { system: 'auto', settings: 'ocean' },
    ),
  },
  models: {
    enabledModelIds: { byDefault: [], read: readModelIds },
    modelOverrides: { byDefault: {}, read: readModelOverrides },
  },
  mcp: {
    serverEnabled: { byDefault: {}, read: readSwitches, changesByEntry: 'in whole documents' },
  },
  rulesSkillsCommands: {
    scopeDefault: oneOf<Groups['rulesSkillsCommands']['scopeDefault']>('all', {
      all: true,
      user: true,
      project: true,
    }),
    thirdPartyDiscovery: {
      byDefault: DEFAULT_DISCOVERY,
      read: readDiscovery,
      changesByEntry: 'everywhere',
    },
    externalSkillEnabled: { byDefault: {}, read: readSwitches, changesByEntry: 'everywhere' },
  },
};

const DEFAULT_SETTINGS = { version: 1, ...mapFields(({ byDefault }) => byDefault) } as SharedSettings;

export function getDefaultSettings(): SharedSettings {
  return structuredClone(DEFAULT_SETTINGS);
}

/** Keeps what is valid of anything read or received. */
export function normalizePartial(value: unknown): PartialSettings {
  return mapFields((field, group, name) => field.read(asRecord(asRecord(value)?.[group])?.[name]));
}

/** The same with the defaults for all that is left open. */
export function normalizeSettings(value: unknown): SharedSettings {
  return mergeSettings(DEFAULT_SETTINGS, normalizePartial(value));
}

/** Lays a patch over a whole document. A server's switch changes alone; a list of models replaces the one before. */
export function mergeSettings(base: SharedSettings, patch: PartialSettings): SharedSettings {
  const merged = mapFields(({ changesByEntry }, group, name) => {
    const [before, change] = [valueIn(base, group, name), valueIn(patch, group, name)];
    if (change === undefined) return before;
    return changesByEntry ? { ...asRecord(before), ...present(change as object) } : change;
  });
  return structuredClone({ version: 1, ...merged }) as SharedSettings;
}

/** Lays a patch over a partial document. Unlike in a whole document, the servers' switches are replaced together. */
export function mergePartial(base: PartialSettings, patch: PartialSettings): PartialSettings {
  return normalizePartial(
    mapFields(({ changesByEntry }, group, name) => {
      const [before, change] = [valueIn(base, group, name), valueIn(patch, group, name)];
      if (changesByEntry === 'everywhere') return { ...asRecord(before), ...asRecord(change) };
      return change === undefined ? before : change;
    }),
  );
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
  const kept = Object.entries(asRecord(file) ?? {}).flatMap(([key, value]) => {
    if (!Object.hasOwn(known, key)) return [[key, value]];
    const knownGroup = asRecord((known as Record<string, unknown>)[key]);
    // What users name themselves, such as servers, is a part of the settings as a whole.
    if (!knownGroup || !Object.keys(knownGroup).length) return [];
    const group = asRecord((settings as Record<string, unknown>)[key]);
    const fullGroup = keepUnknownFields(group ?? {}, value, knownGroup);
    return group || Object.keys(fullGroup).length ? [[key, fullGroup]] : [];
  });
  return { ...settings, ...Object.fromEntries(kept) };
}

/** A document of what `make` answers for each field; without what it answers undefined for. */
function mapFields(make: (field: Field<unknown>, group: string, name: string) => unknown): PartialSettings {
  const groups = Object.entries(FIELDS).map(([group, fields]) => {
    const values = Object.entries(fields).map(([name, field]) => [name, make(field, group, name)]);
    return [group, present(Object.fromEntries(values))] as const;
  });
  return Object.fromEntries(groups.filter(([, values]) => Object.keys(values).length));
}

function valueIn(document: object, group: string, name: string): unknown {
  return asRecord((document as Record<string, unknown>)[group])?.[name];
}

/** `words` names all that are allowed, `earlier` what some were called before. */
function oneOf<Word extends string>(
  byDefault: Word,
  words: Record<Word, true>,
  earlier: Record<string, Word> = {},
): Field<Word> {
  const read = (value: unknown) => {
    if (typeof value !== 'string') return undefined;
    if (Object.hasOwn(earlier, value)) return earlier[value];
    return Object.hasOwn(words, value) ? (value as Word) : undefined;
  };
  return { byDefault, read } as Field<Word>;
}

function readDefaultModel(value: unknown) {
  if (value === null) return null;
  return typeof value === 'string' ? value.trim() || null : undefined;
}

function readModelIds(value: unknown) {
  const read = (id: unknown) => (id && typeof id !== 'object' ? String(id).trim() : '');
  return Array.isArray(value) ? value.map(read).filter(Boolean) : undefined;
}

/** As a part of a file, no overrides only mean that it has none of its own. */
function readModelOverrides(value: unknown) {
  const overrides = Object.entries(asRecord(value) ?? {}).flatMap(([key, override]) => {
    const enabled = asRecord(override)?.enabled;
    return key.trim() && typeof enabled === 'boolean' ? [[key.trim(), { enabled }] as const] : [];
  });
  return overrides.length ? Object.fromEntries(overrides) : undefined;
}

/** Each field is kept when it is of the same type as its default. */
function readDiscovery(value: unknown): Partial<ThirdPartyDiscovery> | undefined {
  const discovery = asRecord(value);
  if (!discovery) return undefined;
  const fields = Object.entries(DEFAULT_DISCOVERY).flatMap(([key, byDefault]) =>
    typeof discovery[key] === typeof byDefault ? [[key, discovery[key]]] : [],
  );
  return Object.fromEntries(fields);
}

function readSwitches(value: unknown): Record<string, boolean> | undefined {
  const record = asRecord(value);
  if (!record) return undefined;
  const entries = Object.entries(record).filter(([key]) => key.trim());
  return Object.fromEntries(entries.map(([key, enabled]) => [key, Boolean(enabled)]));
}

/** A plain object, or nothing. */
export function asRecord(value: unknown): Record<string, unknown> | undefined {
  return isObject(value) ? value : undefined;
}

/** Without the fields that are undefined. */
function present<T extends object>(value: T): T {
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as T;
}
