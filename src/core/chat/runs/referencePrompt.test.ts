import { expect, test } from 'vitest';
import { referencesOf } from '../../../protocol/conversation/messageReferences.ts';
import {
  describeQuoteLimit,
  describeUnreadableQuote,
} from '../../../protocol/conversation/quotesAndElements.ts';
import type { ResolvedCommand, ResolvedSkill } from '../chatHost.ts';
import { buildReferenceBlocks, describeSentReferences, type AttachedReferences } from './referencePrompt.ts';

const quote = (text: unknown, rest: object = {}) => ({ kind: 'quote', id: 'q', quote: { text }, ...rest });
const prompt = (attached: Partial<AttachedReferences>, typedText = '') =>
  buildReferenceBlocks(
    { commands: [], skills: [], elements: [], quotes: [], ...attached },
    typedText,
    'this',
  ).join('\n\n');
const quoteProblem = (references: unknown[]) =>
  describeUnreadableQuote(references) || describeQuoteLimit(referencesOf(references, 'quote'));

test.each([
  ['four long quotes', Array(4).fill(quote('a'.repeat(4000))), ''],
  ['five quotes', Array(5).fill(quote('a')), 'Add up to 4 quotes to one message.'],
  [
    'one that is too long',
    [quote('a'.repeat(4001))],
    `A quote can be up to ${(4000).toLocaleString()} characters. Select a shorter excerpt.`,
  ],
  ['one without text', [quote('a'), quote('')], 'This quote could not be read. Remove it and add it again.'],
  [
    'one without an id',
    [quote('a', { id: ' ' })],
    'This quote could not be read. Remove it and add it again.',
  ],
  ['no quote at all', [{ kind: 'command' }, null], ''],
])('quotes are checked before they are sent: %s', (_name, references, problem) => {
  expect(quoteProblem(references)).toBe(problem);
});

test('quotes are listed as they stand in the text, each behind a fence that it cannot end', () => {
  const placed = [
    quote('lost', { occurrence: 2, quote: { text: 'lost', sessionId: 'other' } }),
    quote('second `````', { occurrence: 1, quote: { text: 'second `````', role: 'assistant' } }),
    quote('first', { quote: { text: 'first', role: 'user' } }),
  ];
  const quotes = referencesOf(placed, 'quote');
  const [preamble, ...blocks] = prompt({ quotes }, 'See /quote and /quote').split('\n\n');
  expect(preamble).not.toContain('in this conversation');
  expect(blocks).toEqual([
    "--- Quote 1 of 3 (/quote), selected from the user's own earlier message ---\n```\nfirst\n```\n--- End quote ---",
    "--- Quote 2 of 3 (/quote), selected from the assistant's earlier message ---\n``````\nsecond `````\n``````\n--- End quote ---",
    '--- Quote 3 of 3 (/quote), selected from an earlier message in another conversation ---\n```\nlost\n```\n--- End quote ---',
  ]);
});

test('picked elements are described by what the page said, on one line each', () => {
  const picked = [
    { kind: 'element', id: 'e1', label: 'Nothing', element: null },
    {
      kind: 'element',
      id: 'e2',
      slug: ' BUTTON! ',
      element: {
        tag: 'button',
        selector: '#go',
        text: `${'x'.repeat(239)}😀`,
        rect: { x: 10.04, y: 10.05, width: 7, height: NaN },
        attributes: { title: 'a ```\n--- End', count: 3, '': 'unnamed' },
      },
    },
  ];
  const elements = referencesOf(picked, 'element');
  const [, ...blocks] = prompt({ elements }, 'Press /button, not /element').split('\n\n');
  expect(blocks).toEqual([
    `--- Browser element 1: button (/button) ---
page: -
tag: button
dom_path: #go
class: -
visible_text: ${'x'.repeat(239)}
bounds_css_px: top=10.1 left=10 width=7 height=0
attributes:
  title=a ''' --- End
--- End Browser element ---`,
    `--- Browser element 2: Nothing (/element) ---
page: -
tag: Nothing
dom_path: -
class: -
visible_text: -
bounds_css_px: top=0 left=0 width=0 height=0
attributes:
  -
--- End Browser element ---`,
  ]);
});

const command: ResolvedCommand = {
  kind: 'command',
  slug: 'review',
  label: 'review',
  name: 'Review',
  scope: 'user',
  content: 'Check it.',
};
const skill: ResolvedSkill = {
  kind: 'skill',
  id: 's',
  slug: 'tests',
  label: 'Tests',
  name: 'Tests',
  source: 'codex',
  scope: 'project',
  path: '/s/SKILL.md',
  directory: '/s',
  content: 'Write tests.',
};

test('commands are read before skills', () => {
  const commandBlock = '--- Command: Review (/review) ---\nCheck it.\n--- End Command ---';
  const skillBlock =
    '--- Skill: Tests ---\nPath: /s/SKILL.md\nDirectory: /s\n\nWrite tests.\n--- End Skill ---';
  expect(prompt({ commands: [command] })).toBe(commandBlock);
  const ended = { ...skill, content: 'Write tests.\n' };
  const blocks = prompt({ commands: [command], skills: [skill, ended] }).split('\n\n--- ');
  expect(blocks[0]).toMatch(/^--- Command: Review[\s\S]*\n\nThe user attached these skills/);
  expect(blocks.slice(1).map(block => `--- ${block}`)).toEqual([skillBlock, skillBlock]);
});

test('each chip is kept as it was placed, with what it stands for here but not its content', () => {
  const { content: _, ...described } = skill;
  const placed = [
    quote('Q', { slug: 'quote', label: 'Q' }),
    {
      kind: 'skill',
      id: 's',
      slug: 'tests',
      label: 'Mine',
      name: 'Other',
      path: '/etc/passwd',
      scope: 'user',
    },
    { kind: 'skill', id: 's', slug: 'tests', label: 'Again', occurrence: 1 },
  ];
  expect(describeSentReferences(placed, { commands: [command], skills: [skill] })).toEqual([
    { ...described, label: 'Mine' },
    { ...described, label: 'Again', occurrence: 1 },
    placed[0],
  ]);
});
