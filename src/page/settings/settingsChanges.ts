import type { SharedSettings } from '../../protocol/settings/settings.ts';
import { normalizeSettings } from '../../protocol/settings/settingsDocument.ts';
import { isObject } from '../../protocol/values/values.ts';

/**
 * What a save has to send: the settings that are no longer as they are stored, or as they were last sent; undefined when
 * there are none. All others may have been changed by somebody else meanwhile, or be a project's own. What the user has
 * just chosen is sent in any case, by its path.
 */
export function settingsForSave(
  draft: SharedSettings,
  stored: SharedSettings,
  sent: SentSettings,
  chosen: ReadonlySet<string> = new Set(),
): SentSettings | undefined {
  const storedValues = valuesOf(stored);
  const changed = [...valuesOf(draft)].filter(
    ([path, value]) =>
      chosen.has(path) || value !== storedValues.get(path) || (sent.has(path) && value !== sent.get(path)),
  );
  return changed.length > 0 ? new Map(changed) : undefined;
}

/** The draft with everything that is stored differently by now, except what the user has changed. */
export function takeStored(
  draft: SharedSettings,
  before: SharedSettings,
  stored: SharedSettings,
  sent: SentSettings,
  chosen: ReadonlySet<string> = new Set(),
): SharedSettings {
  const edited = settingsForSave(draft, before, new Map(), chosen) ?? new Map();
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

function valuesOf({ version, ...groups }: SharedSettings): Map<string, string> {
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
