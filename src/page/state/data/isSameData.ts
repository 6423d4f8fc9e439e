import { isObject } from '../../../protocol/values/values.ts';

/** Whether both are stored the same. An absent field is as good as an undefined one. */
export function isSameData(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((item, index) => isSameData(item, right[index]));
  }
  if (!isObject(left) || !isObject(right)) return false;
  for (const name in left) if (!isSameData(left[name], right[name])) return false;
  for (const name in right) if (!(name in left) && right[name] !== undefined) return false;
  return true;
}
