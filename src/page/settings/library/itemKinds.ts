/*
 * Holds the texts and templates for the three kinds of library items, and the helpers that turn
 * names and paths into what is shown or saved. Command names from either source pass through the
 * same slug function, so a name typed for a new command and one read from its path are normalized
 * alike. That slug then replaces the placeholders which the command template contains.
 */
import { normalizeCommandSlug } from '../../../protocol/conversation/referenceMarkers.ts';
import type { LibraryKind } from '../../../protocol/settings/settingsRequests.ts';

interface KindTexts {
  title: string;
  /** One of them. */
  singular: string;
  description: string;
  nameLabel: string;
  namePlaceholder: string;
  contentPlaceholder: string;
  contentRows: number;
  /** What a new one begins with. */
  template: string;
  /** The part of it that is written first. */
  placeholder: string;
}

/**
 * The settings tab shows its cards in this order, and the item store lists the kinds by it, so a
 * kind left out here is neither loaded nor shown.
 */
export const scopedItemKinds: readonly LibraryKind[] = ['rules', 'skills', 'commands'];

/**
 * The item store compares a nameless new item with its template to tell whether anything was
 * typed; one that still equals it isn't kept.
 */
export const kindTexts: Record<LibraryKind, KindTexts> = {
  rules: {
    title: 'Rules',
    singular: 'rule',
    description: 'Rules that guide assistant behavior.',
    nameLabel: 'Name',
    namePlaceholder: 'code-review-rule',
    contentPlaceholder: 'Write the exact rule instructions to inject into chat.',
    contentRows: 7,
    template: '',
    placeholder: '',
  },
  skills: {
    title: 'Skills',
    singular: 'skill',
    description: 'Reusable skills available for assistant workflows.',
    nameLabel: 'Name',
    namePlaceholder: 'api-debugger',
    contentPlaceholder: 'Use YAML frontmatter at the top, then add the skill instructions in markdown below.',
    contentRows: 12,
    template: `---
name: my-skill
description: Describe what this skill does and when to use it.
---

# Skill Overview

Describe when to use this skill and what it should accomplish.

## Inputs
- Required context (e.g. file path, selected code, task description)
- Optional context

## Steps
1. First step.
2. Second step.

## Output
- Expected response format (e.g. inline code, markdown report, list).`,
    placeholder: 'Describe what this skill does and when to use it.',
  },
  commands: {
    title: 'Commands',
    singular: 'command',
    description: 'Slash commands and reusable prompts.',
    nameLabel: 'Command file name',
    namePlaceholder: 'new-command',
    contentPlaceholder:
      'Write the reusable prompt for this command. The slash trigger follows the file name.',
    contentRows: 7,
    template: `# <command-name>

Write your command content here.

This command will be available in chat with /{command-name}`,
    placeholder: 'Write your command content here.',
  },
};

function commandSlugOf(text: string): string {
  // A name such as `???` leaves nothing to build a slug from, and the command would have an empty
  // trigger.
  return normalizeCommandSlug(text) || 'command';
}

/** What the user types after the slash. */
export function commandSlugFromPath(path: string): string {
  const fileName = path.split(/[/\\]/).at(-1)!;
  // Drops the last extension alone: `Review PR.final.md` becomes `Review PR.final`, and then
  // `review-pr-final`.
  return commandSlugOf(fileName.replace(/\.[^.]*$/, ''));
}

/** Puts a command's own name where its template left a place for it. */
export function applyCommandName(kind: LibraryKind, name: string, content: string): string {
  // Text of every kind is trimmed, so blank content comes out empty whatever the name.
  const text = content.trim();
  if (kind !== 'commands') return text;
  const slug = commandSlugOf(name);
  return (
    text
      .replaceAll('/{command-name}', `/${slug}`)
      // Longer names that begin like this belong to others.
      .replace(/\/new-command(?![\w-])/g, `/${slug}`)
      .replaceAll('<command-name>', slug)
      .replace(/# new-command(?![\w-])/g, `# ${slug}`)
  );
}

export function skillFolderName(path: string): string {
  // Trailing separators go first, or they would count as an empty last part. The second to last
  // part is then the folder: `pdf` for `/me/skills/pdf/SKILL.md`, and nothing for a bare
  // `SKILL.md`.
  return (
    path
      .replace(/[/\\]+$/, '')
      .split(/[/\\]/)
      .at(-2) ?? ''
  );
}

const MAX_PATH_LENGTH = 90;

export function shortenPathTail(path: string): string {
  // The slice starts at 3 - 90 = -87, so the last 87 characters and the three dots make up exactly
  // 90.
  return path.length <= MAX_PATH_LENGTH ? path : `...${path.slice(3 - MAX_PATH_LENGTH)}`;
}
