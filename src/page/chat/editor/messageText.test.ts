/*
 * Checks where references and mentioned files are found in a text. Places are compared as compact
 * strings, label and start for references, path and joined segments for mentions, so that a wrong
 * order, boundary or owner shows in the failure.
 */
import { expect, test } from 'vitest';
import type { TabMention } from '../../../protocol/conversation/messages.ts';
import { locateReferences, splitMessageText } from './messageText.ts';

/**
 * The label tells apart two references to one slug. Without an occurrence the field is left out,
 * which sends the reference to the search for whole words instead of the numbered place.
 */
const fix = (occurrence?: number, label = 'fix') => ({
  kind: 'command',
  slug: 'fix',
  label,
  ...(occurrence === undefined ? {} : { occurrence }),
});

test.each([
  ['the listed ones take their own places', '/fix then /fix', [fix(1, 'a'), fix(0, 'b')], ['b@0', 'a@10']],
  [
    'without a place, words are taken in turn',
    '/fix then /fix',
    [fix(undefined, 'a'), fix(undefined, 'b')],
    ['a@0', 'b@10'],
  ],
  ['only a word of its own counts as typed', 'a/fix /fixes (/fix) /fix, done', [fix()], ['fix@20']],
  ['a known place may lie within a word', 'a/fix', [fix(0)], ['fix@1']],
  ['one that the text no longer has is left out', '/fix', [fix(1)], []],
])('references in a text: %s', (_name, text, references, expected) => {
  // For "a/fix /fixes (/fix) /fix, done" the slashes at 1 and 14 follow a letter or a bracket and
  // the one at 6 begins a longer slug, which leaves 20.
  const located = locateReferences(text, references);
  expect(located.map(({ start, reference }) => `${reference.label}@${start}`)).toEqual(expected);
});

/**
 * A folder keeps its closing slash: "src/" is named "src/", "docs/a.ts" is "a.ts".
 */
const file = (fullPath: string): TabMention => ({ fileName: /[^/]+\/?$/.exec(fullPath)![0], fullPath });

test.each([
  [
    'names with blanks, and a comma behind them',
    'see @release notes.md, ok',
    ['docs/release notes.md', 'release'],
    'see |<docs/release notes.md>|, ok',
  ],
  ['a longer name that begins alike is another file', '@a.tsx and @a.ts.', ['a.ts'], '@a.tsx and |<a.ts>|.'],
  ['something written right behind the only one', '@a.tsok', ['a.ts'], '<a.ts>|ok'],
  ['files of one name take their places in turn', '@i.ts @i.ts', ['a/i.ts', 'b/i.ts'], '<a/i.ts>| |<b/i.ts>'],
  ['whole paths', '@src/a.ts @src/', ['src/a.ts', 'src/'], '<src/a.ts>| |<src/>'],
  ['unknown names stay text', 'me@home @todo.md', ['notes.md'], 'me@home @todo.md'],
])('mentioned files in a text: %s', (_name, text, paths, expected) => {
  // Without references only files are placed, and each "|" in the result marks a border between
  // segments.
  const segments = splitMessageText(text, [], paths.map(file));
  expect(
    segments
      .map(part => (part.type === 'mention' ? `<${part.path}>` : 'value' in part && part.value))
      .join('|'),
  ).toBe(expected);
});
