/*
 * Checks when an id whose path has changed still leads to a skill, and when the answer has to be
 * undefined.
 */
import { expect, test } from 'vitest';
import { findSkillId } from './skillIds.ts';

/**
 * Both `knots` ids shorten to `claude:project:knots/SKILL.md`, so an old path can't choose between
 * them, while an exact id still can. Plugin ids are never shortened and match only exactly.
 */
const skills = [
  'orvanteel:project:/disk/harbour/.orvanteel/skills/mooring/SKILL.md',
  'orvanteel:user:/home/ada/.orvanteel/skills/sailing/SKILL.md',
  'claude:project:/disk/harbour/a/.claude/skills/knots/SKILL.md',
  'claude:project:/disk/harbour/b/.claude/skills/knots/SKILL.md',
  'plugin:user:/home/ada/plugins/b/skills/review/SKILL.md',
];

test.each([
  ['itself', skills[3], skills[3]],
  ['one whose project was moved', 'orvanteel:project:/old/.orvanteel/skills/mooring/SKILL.md', skills[0]],
  ['one of another scope', 'orvanteel:user:/old/.orvanteel/skills/mooring/SKILL.md', undefined],
  ['one that may be either of two', 'claude:project:/old/.claude/skills/knots/SKILL.md', undefined],
  ["another plugin's", 'plugin:user:/home/ada/plugins/a/skills/review/SKILL.md', undefined],
  ['one that is gone', 'orvanteel:project:/disk/harbour/.orvanteel/skills/rowing/SKILL.md', undefined],
])('a message names %s', (_, named, expected) => {
  expect(findSkillId(skills, named!)).toBe(expected);
});
