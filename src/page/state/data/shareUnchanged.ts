import { isObject } from '../../../protocol/values/values.ts';

/**
 * The new value, with every part that equals the old one's replaced by that very object. So an answer that repeats what
 * is known redraws nothing. For data as JSON has it.
 */
export function shareUnchanged<Value>(previous: unknown, next: Value): Value {
  if (previous === next) return next;
  if (Array.isArray(previous) && Array.isArray(next)) {
    // Entries with ids are the same ones wherever they stand in the list.
    const previousById = new Map(previous.filter(isObject).map(item => [item.id, item]));
    const items = next.map((item, index) =>
      shareUnchanged(typeof item?.id === 'string' ? previousById.get(item.id) : previous[index], item),
    );
    const isSame = items.length === previous.length && items.every((item, index) => item === previous[index]);
    return (isSame ? previous : items) as Value;
  }
  if (isObject(previous) && isObject(next)) {
    const fields = definedFields(next).map(
      ([name, value]) => [name, shareUnchanged(previous[name], value)] as const,
    );
    const isSame =
      fields.length === definedFields(previous).length &&
      fields.every(([name, value]) => value === previous[name]);
    return (isSame ? previous : Object.fromEntries(fields)) as Value;
  }
  return next;
}

const definedFields = (value: object) => Object.entries(value).filter(([, field]) => field !== undefined);
