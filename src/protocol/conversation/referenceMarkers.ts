import { isObject } from '../values/values.ts';

/** What the references of a message have, whatever they stand for. */
export interface MarkedReference {
  slug: string;
  label?: string;
  /** Which occurrence of its marker (a slash and the slug) in the text it stands for. */
  occurrence?: number;
  [key: string]: unknown;
}

/** The short name of a command, a skill or an element: what follows the slash in a message, in any script. May be empty. */
export function normalizeCommandSlug(text: unknown): string {
  return (
    String(text ?? '')
      .trim()
      .toLowerCase()
      // Some systems take a letter and its accent apart in the names of files.
      .normalize('NFC')
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
      .replace(/^-|-$/g, '')
  );
}

/** Where the text has the slash and slug that stand for the reference; infinity when they are gone. */
export function markerPosition(
  text: string,
  { slug, occurrence = 0 }: Pick<MarkedReference, 'slug' | 'occurrence'>,
): number {
  let position = -1;
  for (let found = 0; found <= occurrence; found++) {
    position = text.indexOf(`/${slug}`, position + 1);
    if (position === -1) return Infinity;
  }
  return position;
}

/** Whether the slash at the text's beginning belongs to a reference, and was not typed. `references` may be unchecked. */
export function beginsWithReference(text: string, references: unknown): boolean {
  if (!Array.isArray(references)) return false;
  return references.some(reference => {
    const slug = normalizeCommandSlug(reference?.slug);
    return slug !== '' && markerPosition(text, { slug, ...occurrenceOf(reference) }) === 0;
  });
}

/** To be spread into a checked reference. */
export function occurrenceOf(reference: unknown): { occurrence?: number } {
  const occurrence = isObject(reference) ? reference.occurrence : undefined;
  return Number.isInteger(occurrence) && occurrence >= 0 ? { occurrence } : {};
}
