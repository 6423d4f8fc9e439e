import { readTextValue, splitFrontMatter } from '../../../protocol/values/frontMatter.ts';

const CLOSED_BLOCK = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/;

/** What keeps other tools from reading a skill's front matter; empty when nothing does. */
export function checkSkillFrontmatter(text: string): string {
  const trimmed = text.trim();
  if (!trimmed)
    return 'Skill metadata is missing. Add YAML frontmatter with `name` and `description` at the top.';
  if (!trimmed.startsWith('---'))
    return 'Skill metadata is missing. Start the file with YAML frontmatter so discovery can read it reliably.';
  const block = CLOSED_BLOCK.exec(trimmed)?.[1];
  if (block === undefined) return 'Skill frontmatter looks incomplete. Close the metadata block with `---`.';

  const lines = block
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#'));
  if (lines.some(line => line.indexOf(':') < 1))
    return 'Skill frontmatter has invalid lines. Use simple `key: value` entries only.';
  const has = (key: string) =>
    lines.some(line => {
      const colon = line.indexOf(':');
      return line.slice(0, colon).trim().toLowerCase() === key && line.slice(colon + 1).trim() !== '';
    });
  const missing = ['name', 'description'].filter(key => !has(key));
  if (missing.length === 2) return 'Add `name` and `description` to the skill frontmatter.';
  return missing[0] ? `Add a \`${missing[0]}\` field to the skill frontmatter.` : '';
}

/** Empty when it gives none. */
export function skillNameFromFrontmatter(text: string): string {
  return readField(text, 'name');
}

/** Whether a skill's own text says that it is switched on, if it does. */
export function skillEnabledFromFrontmatter(text: string): boolean | undefined {
  const value = readField(text, 'enabled');
  return value === 'true' || value === 'false' ? value === 'true' : undefined;
}

/** Whether they say the same, apart from whether the skill is switched on. */
export function isSameSkillText(text: string, other: string): boolean {
  return textWithoutState(text) === textWithoutState(other);
}

function textWithoutState(text: string) {
  const { entries, body } = splitFrontMatter(text);
  const lines = (entries ?? []).filter(({ key }) => key !== 'enabled').flatMap(entry => entry.lines);
  return [...lines, '---', body.trim()].join('\n');
}

/** It is read as the store reads it: what comes back from there must stay the same, however often it is saved. */
function readField(text: string, name: string): string {
  if (!CLOSED_BLOCK.test(text)) return '';
  const field = splitFrontMatter(text).entries?.find(({ key }) => key?.toLowerCase() === name);
  return field ? readTextValue(field).trim() : '';
}
