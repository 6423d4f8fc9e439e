const MAX_NAMES = 20;

/** Tells the model what its answer lacks. */
export function unreadableNote(names: string[]): string {
  const more = names.length - MAX_NAMES;
  const named = names.slice(0, MAX_NAMES).join(', ');
  return `Left out because it can't be read: ${named}${more > 0 ? ` and ${more} more` : ''}`;
}
