/*
 * Checks which warning a skill's front matter gets, and which name is read from it.
 */
import { expect, test } from 'vitest';
import { checkSkillFrontmatter, skillNameFromFrontmatter } from './skillFrontMatter.ts';

// Lines starting with `#` are skipped and a key without a value counts as missing, so the fifth
// text lacks both fields. The last one, which is complete, must give an empty warning.
test.each([
  [' \n', /^Skill metadata is missing. Add/],
  ['# Title\n---\nname: a\n---', /^Skill metadata is missing. Start/],
  ['---\nname: a\ndescription: b\n----\nBody', /incomplete/],
  ['---\nname my-skill\nname: a\ndescription: b\n---', /invalid lines/],
  ['---\n# by hand\nversion: 1\nname:\n---', /^Add `name` and `description`/],
  ['---\nname: a\n---\nBody', /^Add a `description`/],
  ['---\r\nDescription: b\r\n---\r\nBody', /^Add a `name`/],
  ['\n\n---\nname: a\n\ndescription: b\n---\nBody', /^$/],
])('%j is met with %s', (text, warning) => {
  expect(checkSkillFrontmatter(text)).toMatch(warning);
});

test.each([
  ['name: pdf-tools', 'pdf-tools'],
  [String.raw`name: "C:\\data \"new\""`, String.raw`C:\data "new"`],
  ["Name: 'it''s'", "it's"],
  ['metadata:\n  name: other\nname: own', 'own'],
  ['name: >\n  two\n  lines', 'two lines'],
  ['title: none', ''],
])('a skill with %j is called %j', (block, name) => {
  expect(skillNameFromFrontmatter(`---\n${block}\n---\nBody`)).toBe(name);
  // The block has to begin at the very first character, so a blank line before it means no name.
  expect(skillNameFromFrontmatter(`\n---\n${block}\n---\nBody`)).toBe('');
  // Four dashes don't close the block.
  expect(skillNameFromFrontmatter(`---\n${block}\n----\nBody`)).toBe('');
});
