/*
 * Pins down how command names are put into templates and how names and shortened paths are taken
 * from file paths.
 */
import { expect, test } from 'vitest';
import { applyCommandName, commandSlugFromPath, shortenPathTail, skillFolderName } from './itemKinds.ts';

// The third name has no usable character and falls back to `command`; the second leaves
// `/new-command-line` alone, as it merely begins like the placeholder.
test.each([
  ['Review PR!', '# <command-name>\n\nCall /{command-name}\n', '# review-pr\n\nCall /review-pr'],
  ['Ship', '# new-command\n/new-command, not /new-command-line', '# ship\n/ship, not /new-command-line'],
  ['???', '/{command-name}', '/command'],
  ['Ship', ' \n', ''],
])('a command named %s stands in its template', (name, template, text) => {
  expect(applyCommandName('commands', name, template)).toBe(text);
  // Other kinds keep their placeholders and are just trimmed.
  expect(applyCommandName('rules', name, template)).toBe(template.trim());
});

test('reads names out of paths of both kinds', () => {
  expect(commandSlugFromPath('C:\\me\\commands\\Review PR.final.md')).toBe('review-pr-final');
  expect(commandSlugFromPath('/me/commands/ship.md')).toBe('ship');
  expect(skillFolderName('/me/skills/pdf/SKILL.md')).toBe('pdf');
  expect(skillFolderName('SKILL.md')).toBe('');
  const path = `/${'a'.repeat(90)}`;
  // The path has 91 characters, one too many; without its slash it has exactly 90 and stays whole.
  expect(shortenPathTail(path)).toBe(`...${'a'.repeat(87)}`);
  expect(shortenPathTail(path.slice(1))).toBe('a'.repeat(90));
});
