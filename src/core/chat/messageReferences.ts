import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { MessageReference } from '../../protocol/messages.ts';
import {
  MAX_COMMANDS_PER_MESSAGE,
  MAX_SKILLS_PER_MESSAGE,
  MAX_SKILL_ATTACHMENT_BYTES,
  SKILLS_TOO_LARGE,
  TOO_MANY_COMMANDS,
  TOO_MANY_SKILLS,
} from '../../protocol/referenceLimits.ts';
import { normalizeCommandSlug, occurrenceOf, beginsWithReference } from '../../protocol/referenceMarkers.ts';
import { findSkillId } from '../../protocol/skillIds.ts';
import { isObject, trimmedText } from '../../protocol/values.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import type { PromptLibraries, ReferenceResolution, ResolvedCommand, ResolvedSkill } from './chatHost.ts';

interface CommandReference extends MessageReference {
  kind: 'command';
  label: string;
}

interface SkillReference extends MessageReference {
  kind: 'skill';
  id: string;
  label: string;
}

type Refusal = { ok: false; message: string };

/** Loads what the commands and skills of a message stand for now, or says why the message can't be sent. */
export async function resolveMessageReferences(
  libraries: Pick<PromptLibraries, 'listScopedCommands' | 'listManualSkills'>,
  workspaceRoot: string,
  references: unknown,
  text: string,
): Promise<ReferenceResolution> {
  const normalized = normalizeMessageReferences(references);
  if (normalized.length === 0) return { ok: true, commands: [], skills: [] };
  const commands = await resolveCommandReferences(libraries, workspaceRoot, references, text);
  if (!commands.ok) return commands;
  const skillReferences = normalized.filter(reference => reference.kind === 'skill');
  if (skillReferences.length === 0) return { ok: true, commands: commands.references, skills: [] };
  const skills = await resolveSkillReferences(
    await libraries.listManualSkills(workspaceRoot),
    skillReferences,
  );
  return skills.ok ? { ok: true, commands: commands.references, skills: skills.skills } : skills;
}

/** The commands and skills among references of all kinds, in their order. */
export function normalizeMessageReferences(references: unknown): (CommandReference | SkillReference)[] {
  if (!Array.isArray(references)) return [];
  return references.flatMap((item): (CommandReference | SkillReference)[] => {
    if (!isObject(item)) return [];
    const slug = normalizeCommandSlug(item.slug);
    const label = trimmedText(item.label);
    const occurrence = occurrenceOf(item);
    if (item.kind === 'command' && slug) {
      return [{ kind: 'command', slug, label: label || slug, ...occurrence }];
    }
    const id = trimmedText(item.id);
    if (item.kind !== 'skill' || !id) return [];
    return [{ kind: 'skill', id, slug: slug || 'skill', label: label || slug || 'skill', ...occurrence }];
  });
}

async function resolveCommandReferences(
  libraries: Pick<PromptLibraries, 'listScopedCommands'>,
  workspaceRoot: string,
  references: unknown,
  text: string,
): Promise<{ ok: true; references: ResolvedCommand[] } | Refusal> {
  const placed = firstOfEach(
    normalizeMessageReferences(references).filter(reference => reference.kind === 'command'),
    ({ slug }) => slug,
  );
  if (placed.length > MAX_COMMANDS_PER_MESSAGE) {
    return refusal(TOO_MANY_COMMANDS);
  }
  const available = await libraries.listScopedCommands(workspaceRoot);
  const commandBySlug = new Map(available.map(command => [command.slug, command]));
  const missing = placed.map(({ slug }) => slug).filter(slug => !commandBySlug.has(slug));
  if (missing.length > 0) return refusal(describeUnavailableCommands(missing));

  const typed = readTypedLeadingCommandSlug(text, references);
  const sent = commandBySlug.get(typed)?.content
    ? [{ slug: typed, label: typed }, ...placed.filter(({ slug }) => slug !== typed)]
    : placed;
  return {
    ok: true,
    references: sent.map(({ slug, label }) => {
      const { name, scope, content } = commandBySlug.get(slug)!;
      return { kind: 'command', slug, label, name, scope, content };
    }),
  };
}

async function resolveSkillReferences(
  catalogue: ManualSkill[],
  references: SkillReference[],
): Promise<{ ok: true; skills: ResolvedSkill[] } | Refusal> {
  const attached = firstOfEach(references, ({ id }) => id);
  if (attached.length > MAX_SKILLS_PER_MESSAGE) {
    return refusal(TOO_MANY_SKILLS);
  }
  const skillById = new Map(catalogue.map(skill => [skill.id, skill]));
  const skills: ResolvedSkill[] = [];
  let totalBytes = 0;
  for (const { id, slug, label } of attached) {
    const skill = skillById.get(findSkillId([...skillById.keys()], id) ?? '');
    if (!skill) return refusal(`"${label}" is no longer available. Remove it and send again.`);
    const { name, source, scope, path } = skill;
    const bytes = await readFile(path).catch(() => undefined);
    if (!bytes) return refusal(`"${name}" couldn't be read. Remove it and send again.`);
    totalBytes += bytes.length;
    if (totalBytes > MAX_SKILL_ATTACHMENT_BYTES) {
      return refusal(SKILLS_TOO_LARGE);
    }
    const content = decodeUtf8(bytes);
    if (content === undefined) {
      return refusal(`"${name}" isn't valid UTF-8 text. Remove it and send again.`);
    }
    skills.push({
      kind: 'skill',
      id,
      slug,
      label,
      name,
      source,
      scope,
      path,
      directory: dirname(path),
      content,
    });
  }
  return { ok: true, skills };
}

/** The command that the user typed at the start of the text, without the menu's help; else an empty text. */
function readTypedLeadingCommandSlug(text: string, references: unknown): string {
  const trimmed = text.trim();
  const [, word = ''] = /^\/(\S+)/.exec(trimmed) ?? [];
  return word && !beginsWithReference(trimmed, references) ? normalizeCommandSlug(word) : '';
}

function describeUnavailableCommands(slugs: string[]): string {
  const names = slugs.map(slug => `/${slug}`).join(', ');
  return slugs.length === 1
    ? `${names} is no longer available. Remove it and send again.`
    : `${names} are no longer available. Remove them and send again.`;
}

function firstOfEach<Item>(items: Item[], keyOf: (item: Item) => string): Item[] {
  const keys = new Set<string>();
  return items.filter(item => !keys.has(keyOf(item)) && keys.add(keyOf(item)));
}

function decodeUtf8(bytes: Buffer) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}

function refusal(message: string): Refusal {
  return { ok: false, message };
}
