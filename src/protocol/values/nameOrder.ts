const { compare } = new Intl.Collator(undefined, { numeric: true });

/** The order in which people look for names: numbers in them count as numbers; case and accents only decide between
 *  names that are else the same. */
export function compareNames(left: string, right: string): number {
  // "a1" and "a01" are the same to it. Lists come in any order, and must always be shown in one.
  return compare(left, right) || (left < right ? -1 : left > right ? 1 : 0);
}
