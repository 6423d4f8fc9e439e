import { isObject } from '../../../protocol/values/values.ts';
import { remember } from './remember.ts';

type KeyValueStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** What was stored as JSON. Anything unreadable counts as nothing stored. */
export function storedJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

/** The stored items that the page can show. With others among them, which may hold words of the user, all is put aside. */
export function storedItems<Item>(
  storage: KeyValueStorage,
  key: string,
  isUsable: (item: any) => item is Item,
): Item[] {
  const stored = storedJson(storage.getItem(key));
  const items = Array.isArray(stored) ? stored.filter(isUsable) : [];
  if (!Array.isArray(stored) || items.length < stored.length) putAside(storage, key);
  return items;
}

/** The next change would write over it. */
export function putAside(storage: KeyValueStorage, key: string) {
  const text = storage.getItem(key);
  if (text) remember(storage, `${key}.unusable`, text);
}

/** An object in which all these are texts. */
export function hasTexts(value: unknown, ...names: string[]): value is Record<string, any> {
  return isObject(value) && names.every(name => typeof value[name] === 'string');
}
