/*
 * Rebuilds a message's references from data of any shape. `normalizeReferences` picks a reader by
 * each entry's `kind`; the reader builds a new object from the fields it knows, or returns null to
 * have the entry dropped. `referencesOf` does the same cleaning and then keeps one kind. The
 * reference types are derived from the readers' return types, so the table of readers decides
 * which kinds exist.
 */
import { readBrowserElement, readQuote } from './quotesAndElements.ts';
import { normalizeCommandSlug, occurrenceOf, type MarkedReference } from './referenceMarkers.ts';
import { objectsIn, trimmedText } from '../values/values.ts';

export interface CommandReference extends MarkedReference {
  kind: 'command';
  label: string;
}

export interface SkillReference extends MarkedReference {
  kind: 'skill';
  id: string;
  label: string;
}

/** All that a message can refer to, and how it is read from what may be damaged; null when it stands for nothing. */
const readerByKind = {
  command: readCommand,
  skill: readSkill,
  quote: readQuote,
  element: readBrowserElement,
};

export type ReferenceKind = keyof typeof readerByKind;
export type ReferenceOf<Kind extends ReferenceKind> = NonNullable<ReturnType<(typeof readerByKind)[Kind]>>;

/** The valid ones, in their order; what is stored or sent may hold anything. */
export function normalizeReferences(references: unknown): ReferenceOf<ReferenceKind>[] {
  // The own-property check matters: a `kind` such as 'constructor' would otherwise find a function
  // inherited from `Object.prototype` and call it.
  return objectsIn(references)
    .map(fields =>
      Object.hasOwn(readerByKind, fields.kind) ? readerByKind[fields.kind as ReferenceKind](fields) : null,
    )
    .filter(reference => reference !== null);
}

export function referencesOf<Kind extends ReferenceKind>(
  references: unknown,
  kind: Kind,
): ReferenceOf<Kind>[] {
  return normalizeReferences(references).filter(
    (reference): reference is ReferenceOf<Kind> => reference.kind === kind,
  );
}

function readCommand(fields: Record<string, any>): CommandReference | null {
  const slug = normalizeCommandSlug(fields.slug);
  if (!slug) return null;
  return { kind: 'command', ...placeOf(fields, slug), ...filledTexts(fields, ['name']), ...scopeOf(fields) };
}

function readSkill(fields: Record<string, any>): SkillReference | null {
  const id = trimmedText(fields.id);
  // A skill stands or falls with its id, a command with its slug. A skill with an id but no usable
  // slug gets the slug 'skill'.
  if (!id) return null;
  return {
    kind: 'skill',
    id,
    ...placeOf(fields, normalizeCommandSlug(fields.slug) || 'skill'),
    ...filledTexts(fields, ['name', 'source', 'path', 'directory']),
    ...scopeOf(fields),
  };
}

function placeOf(fields: Record<string, any>, slug: string) {
  return { slug, label: trimmedText(fields.label) || slug, ...occurrenceOf(fields) };
}

function filledTexts(fields: Record<string, any>, names: string[]): Record<string, string> {
  // Blank values leave no key at all, so a `name` of ' ' is absent from the result rather than
  // empty.
  return Object.fromEntries(names.map(name => [name, trimmedText(fields[name])]).filter(([, text]) => text));
}

function scopeOf({ scope }: Record<string, any>) {
  return scope === 'project' || scope === 'user' ? { scope } : {};
}
