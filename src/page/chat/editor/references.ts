/*
 * Words the reasons that keep a message from being sent as it is. The limit check normalizes the
 * raw references once, then compares distinct commands, skills and elements and finally the
 * skills' total size; the first limit exceeded decides the text. An empty text means that there is
 * nothing to tell.
 */
import { normalizeReferences, type ReferenceKind } from '../../../protocol/conversation/messageReferences.ts';
import { MAX_BROWSER_ELEMENTS_PER_MESSAGE } from '../../../protocol/conversation/quotesAndElements.ts';
import {
  MAX_COMMANDS_PER_MESSAGE,
  MAX_SKILLS_PER_MESSAGE,
  MAX_SKILL_ATTACHMENT_BYTES,
  SKILLS_TOO_LARGE,
  TOO_MANY_COMMANDS,
  TOO_MANY_SKILLS,
} from '../../../protocol/conversation/referenceLimits.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';

/** Why these are too many for one message, or an empty text. */
export function checkReferenceLimits(
  references: unknown,
  skills: Pick<SlashCatalog['skills'][number], 'id' | 'bytes'>[],
): string {
  const normalized = normalizeReferences(references);
  // A set, so that something referred to twice counts once. Commands are told apart by slug,
  // skills and elements by id.
  const distinct = (kind: ReferenceKind, field: 'slug' | 'id') =>
    new Set(normalized.filter(reference => reference.kind === kind).map(reference => reference[field]));
  if (distinct('command', 'slug').size > MAX_COMMANDS_PER_MESSAGE) return TOO_MANY_COMMANDS;
  const skillIds = distinct('skill', 'id');
  // The number goes before the size, so too many skills that are also too large are reported as
  // too many.
  if (skillIds.size > MAX_SKILLS_PER_MESSAGE) return TOO_MANY_SKILLS;
  if (distinct('element', 'id').size > MAX_BROWSER_ELEMENTS_PER_MESSAGE) {
    return `Add up to ${MAX_BROWSER_ELEMENTS_PER_MESSAGE} browser elements to one message.`;
  }
  const bytesById = new Map(skills.map(skill => [skill.id, skill.bytes]));
  // Each distinct skill adds its bytes once, and one that the given list lacks adds 0. A sum equal
  // to the limit still passes.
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
