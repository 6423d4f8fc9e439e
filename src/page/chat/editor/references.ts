import type { MessageReference } from '../../../protocol/messages.ts';
import { MAX_BROWSER_ELEMENTS_PER_MESSAGE } from '../../../protocol/quotesAndElements.ts';
import {
  MAX_COMMANDS_PER_MESSAGE,
  MAX_SKILLS_PER_MESSAGE,
  MAX_SKILL_ATTACHMENT_BYTES,
  SKILLS_TOO_LARGE,
  TOO_MANY_COMMANDS,
  TOO_MANY_SKILLS,
} from '../../../protocol/referenceLimits.ts';
import { normalizeCommandSlug, occurrenceOf } from '../../../protocol/referenceMarkers.ts';
import type { SlashCatalog } from '../../../protocol/settingsRequests.ts';
import { isObject, trimmedText } from '../../../protocol/values.ts';

/** The valid ones, in their order; what is stored may hold anything. */
export function normalizeReferences(references: unknown): MessageReference[] {
  if (!Array.isArray(references)) return [];
  return references.map(normalizeReference).filter(reference => reference !== null);
}

function normalizeReference(value: unknown): MessageReference | null {
  if (!isObject(value)) return null;
  const id = trimmedText(value.id);
  const common = (slugWithoutOwn: string) => {
    const slug = normalizeCommandSlug(value.slug) || slugWithoutOwn;
    return { slug, label: trimmedText(value.label) || slug, ...occurrenceOf(value) };
  };
  switch (value.kind) {
    case 'command': {
      const reference = common('');
      return reference.slug
        ? { kind: 'command', ...reference, ...filledTexts(value, ['name']), ...scopeOf(value) }
        : null;
    }
    case 'skill':
      if (!id) return null;
      return {
        kind: 'skill',
        id,
        ...common('skill'),
        ...filledTexts(value, ['name', 'source', 'path', 'directory']),
        ...scopeOf(value),
      };
    case 'quote': {
      if (!id || !isObject(value.quote) || typeof value.quote.text !== 'string' || !value.quote.text)
        return null;
      const { text, ...origin } = value.quote;
      const known = ['sessionId', 'messageId', 'role'].filter(field => typeof origin[field] === 'string');
      const quote = { text, ...Object.fromEntries(known.map(field => [field, origin[field]])) };
      return { kind: 'quote', id, ...common('quote'), quote };
    }
    case 'element':
      if (!id) return null;
      return {
        kind: 'element',
        id,
        ...common('element'),
        element: isObject(value.element) ? value.element : {},
      };
    default:
      return null;
  }
}

/** Why these are too many for one message, or an empty text. */
export function checkReferenceLimits(
  references: unknown,
  skills: Pick<SlashCatalog['skills'][number], 'id' | 'bytes'>[],
): string {
  const normalized = normalizeReferences(references);
  const distinct = (kind: MessageReference['kind'], field: 'slug' | 'id') =>
    new Set(normalized.filter(reference => reference.kind === kind).map(reference => reference[field]));
  if (distinct('command', 'slug').size > MAX_COMMANDS_PER_MESSAGE) return TOO_MANY_COMMANDS;
  const skillIds = distinct('skill', 'id');
  if (skillIds.size > MAX_SKILLS_PER_MESSAGE) return TOO_MANY_SKILLS;
  if (distinct('element', 'id').size > MAX_BROWSER_ELEMENTS_PER_MESSAGE) {
    return `Add up to ${MAX_BROWSER_ELEMENTS_PER_MESSAGE} browser elements to one message.`;
  }
  const bytesById = new Map(skills.map(skill => [skill.id, skill.bytes]));
  const bytes = [...skillIds].reduce<number>((sum, id) => sum + (bytesById.get(id as string) ?? 0), 0);
  return bytes > MAX_SKILL_ATTACHMENT_BYTES ? SKILLS_TOO_LARGE : '';
}

/** What to tell about commands and skills that no longer exist; empty when there are none. */
export function describeUnavailable(labels: string[]): string {
  if (labels.length === 0) return '';
  return labels.length === 1
    ? `${labels[0]} is no longer available. Remove it to send.`
    : `${labels.join(', ')} are no longer available. Remove them to send.`;
}

function filledTexts(value: Record<string, unknown>, fields: string[]) {
  const filled = fields.map(field => [field, trimmedText(value[field])]).filter(([, text]) => text);
  return Object.fromEntries(filled) as Record<string, string>;
}

function scopeOf({ scope }: Record<string, unknown>) {
  return scope === 'project' || scope === 'user' ? { scope } : {};
}
