/** The order in which people look for names: case and accents only decide between names that are else the same. */
export const compareNames = new Intl.Collator().compare;
