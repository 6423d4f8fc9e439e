/*
 * Feeds small blocks of front matter to the two readers and compares what they find, then gives
 * frontMatter texts of millions of characters to hold it to time in proportion to their length.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../../testing/processorTime.ts';
import { declaresHooks, frontMatter } from './pluginFrontMatter.ts';

test.each([
  ['description: >\n  Ships it,\n  then rests.', 'Ships it, then rests.'],
  ['description: |-  # kept short\n  Issue #1 # two', 'Issue #1 # two'],
  ['  # all of it is indented\n  description: Ships\n    it', 'Ships it'],
  ["'Description': 'It''s done' # really", "It's done"],
  ['description: "a # b\\n\\"c\\"" # d', 'a # b "c"'],
  ['description: "a # b\n  c # d"', 'a # b c # d'],
  ['description: C# and F#  # languages', 'C# and F#'],
  ['description: # nothing\ntools:\n- Read', ''],
  ['description: Ships\r\nname: ship\r', 'Ships'],
])('reads the description of %j', (block, description) => {
  // The byte order mark must not hide the opening line, and the name after the closing line must
  // not count.
  expect(frontMatter(`\uFEFF---\n${block}\n---\nname: of the body`).get('description')).toBe(description);
});

// The closing line follows directly, so its line break is the opening line's own. A search that
// began after it would find the last line instead and take the body's name for a field.
test('an empty block ends at once', () => {
  expect(frontMatter('---\n---\nname: of the body\n---\n').size).toBe(0);
});

// In braces the word is enough wherever it stands, while in the last case it is only a value and
// an indented key.
test.each([
  ['hooks:\n  Stop: x', true],
  ['name: a\n"Hooks" : {}', true],
  ['{ "name": "a", "hooks": {} }', true],
  ['name: hooks\nmetadata:\n  hooks: none', false],
])('finds hooks in %j: %s', (block, found) => {
  expect(declaresHooks(`---\n${block}\n---\n`)).toBe(found);
});

test.each([
  ['one long line of blanks', `a: b${' '.repeat(3_000_000)}c`],
  ['many signs of comments', `a: b${'#'.repeat(3_000_000)}`],
  ['a quote that never ends', `a: "${'\\'.repeat(3_000_000)}`],
  ['many lines of one value', `a: b${'\n c'.repeat(1_000_000)}`],
])('text made to take long is read in a moment: %s', (_, block) => {
  const start = processorTime();
  frontMatter(`---\n${block}\n---\n`);
  // With a step for each pair of characters it would take hours.
  expect(processorTime() - start).toBeLessThan(20_000);
});
