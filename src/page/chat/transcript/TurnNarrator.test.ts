/*
 * Feeds a narrator successive states of a turn and checks what each reading adds to what was said
 * before. The order of the calls matters, since the narrator remembers how far it has read.
 */
import { expect, test } from 'vitest';
import type { TranscriptRow } from '../../rows/types.ts';
import { TurnNarrator } from './TurnNarrator.ts';

const ask: TranscriptRow = { type: 'ask', id: 'a', turnId: 't', text: 'Go', mentions: [], images: [] };
/**
 * While streaming, a reply keeps the id 'live'; the stored ones below get others.
 */
const reply = (text: string, streaming = true, id = 'live') =>
  ({ type: 'llm_message', id, text, streaming }) as const;
const command = (status: 'pending' | 'approved'): TranscriptRow => ({
  type: 'terminal_command',
  id: 'command',
  sessionId: 's',
  command: 'npm test',
  explanation: '',
  status,
});

/** Somebody who has been there since before the turn. */
function listener() {
  const narrator = new TurnNarrator();
  // This reading of an idle conversation makes the next one not the first. Otherwise the ask,
  // which has no sentAt, would count as old and its text would stay unsaid.
  narrator.read([], false);
  return (rows: TranscriptRow[], isRunning = true) => narrator.read([ask, ...rows], isRunning);
}

test('a turn says each paragraph once, however its rows are replaced, what it waits for, and its end', () => {
  const hear = listener();
  expect(hear([reply('I will')])).toEqual([]);
  // "Then" has no line end yet, so it is held back.
  expect(hear([reply('I will look.\n\nThen')])).toEqual(['I will look.']);
  expect(hear([reply('I will look.\n\nThen test.', false), command('pending')])).toEqual([
    'Then test.',
    'Waiting for approval: npm test',
  ]);
  expect(hear([reply('I will look.\n\nThen test.', false), command('approved'), reply('All')])).toEqual([]);
  // New ids must not cause repetition: replies are matched by their place in the turn.
  const stored = [reply('I will look.\n\nThen test.', false, 'm1'), reply('All pass.', false, 'm2')];
  expect(hear(stored, false)).toEqual(['All pass.', 'Response ended.']);
  // The turn had already ended at the last reading, so its end isn't said twice.
  expect(hear(stored, false)).toEqual([]);
});

test('who opens a conversation in the middle of a turn hears only what is new, and what waits', () => {
  const narrator = new TurnNarrator();
  const begun = reply('One.\n\nTwo.\n\n');
  expect(narrator.read([ask, begun, command('pending')], true)).toEqual(['Waiting for approval: npm test']);
  // The first reading took in "One." and "Two." silently, which leaves only the third paragraph.
  expect(narrator.read([ask, reply('One.\n\nTwo.\n\nThree.\n\n')], true)).toEqual(['Three.']);
});

// In the code example the empty line counts too, which makes 3 lines. The table's rule is dropped.
test.each([
  ['## A **bold** _word_ and `a__b`', 'A bold word and a__b'],
  ['See [the notes](https://docs.test) for *.ts and x * y', 'See the notes for *.ts and x * y'],
  ['Run:\n```sh\nnpm test\n\nnpm start\n```\nDone.', 'Run:\nCode, 3 lines.\nDone.'],
  ['| a | b |\n| - | - |\n| c | d |', 'a, b\nc, d'],
  ['- one\n- two', '- one\n- two'],
])('%j is spoken without its markup', (text, spoken) => {
  const hear = listener();
  hear([]);
  expect(hear([reply(text, false), command('approved')])).toEqual([spoken]);
});
