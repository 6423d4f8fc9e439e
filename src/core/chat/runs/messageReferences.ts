import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { referencesOf, type SkillReference } from '../../../protocol/conversation/messageReferences.ts';
import {
  MAX_COMMANDS_PER_MESSAGE,
  MAX_SKILLS_PER_MESSAGE,
  MAX_SKILL_ATTACHMENT_BYTES,
  SKILLS_TOO_LARGE,
  TOO_MANY_COMMANDS,
  TOO_MANY_SKILLS,
} from '../../../protocol/conversation/referenceLimits.ts';
import {
  normalizeCommandSlug,
  beginsWithReference,
} from '../../../protocol/conversation/referenceMarkers.ts';
import { findSkillId } from '../../../protocol/settings/skillIds.ts';
import type { ManualSkill } from '../../library/manualSkills.ts';
import type { PromptLibraries, ReferenceResolution, ResolvedCommand, ResolvedSkill } from '../chatHost.ts';

type Refusal = { ok: false; message: string };

/** Loads what the commands and skills of a message stand for now, or says why the message can't be sent. */
export async function resolveMessageReferences(
  libraries: Pick<PromptLibraries, 'listScopedCommands' | 'listManualSkills'>,
  workspaceRoot: string,
  references: unknown,
  text: string,
): Promise<ReferenceResolution> {
  const skillReferences = referencesOf(references, 'skill');
  if (skillReferences.length === 0 && referencesOf(references, 'command').length === 0) {
    return { ok: true, commands: [], skills: [] };
  }
  const commands = await resolveCommandReferences(libraries, workspaceRoot, references, text);
  if (!commands.ok) return commands;
  if (skillReferences.length === 0) return { ok: true, commands: commands.references, skills: [] };
  const skills = await resolveSkillReferences(
    await libraries.listManualSkills(workspaceRoot),
    skillReferences,
  );
  return skills.ok ? { ok: true, commands: commands.references, skills: skills.skills } : skills;
}

async function resolveCommandReferences(
  libraries: Pick<PromptLibraries, 'listScopedCommands'>,
  workspaceRoot: string,
  references: unknown,
  text: string,
): Promise<{ ok: true; references: ResolvedCommand[] } | Refusal> {
  const placed = firstOfEach(referencesOf(references, 'command'), ({ slug }) => slug);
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
