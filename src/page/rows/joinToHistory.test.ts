/*
 * Joins rows that were on the page with messages from the stored history and compares the outcome
 * as outline strings. The shown turns hold a thought, which the messages lack, so a "reasoning
 * Hm." in the expected list proves that a turn came from the rows, and its absence that it was
 * built anew from the history. The last two tests cover rows that outlive two summaries, and what
 * is left before another try.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { TranscriptRow } from './types.ts';
import { historyToRows } from './historyRows.ts';
import { joinToHistory, rowsBeforeRetry } from './joinToHistory.ts';
import {
  calls,
  conversationId,
  outline,
  play,
  reasoning,
  reply,
  request,
  result,
  summary,
  token,
  toolResult,
  user,
  type Step,
} from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';

/**
 * The turn id doubles as the text, so a case that passes another text, like `question('one',
 * 'uno')`, is a changed message of the same turn. Without `at` there is no time to compare, and
 * only the text decides whether the question is the same.
 */
const question = (turnId: string, text = turnId, at?: string) => user(text, { localMeta: { turnId, at } });
/**
 * The id is part of the command line, so two of these steps can be told apart by their text as
 * well as by their call.
 */
const command = (id: string): Step => ({
  id,
  tool: 'run_terminal_cmd',
  args: { command: `make ${id}` },
  result: { exitCode: 0 },
});
const ran = (id: string) => [calls(command(id)), toolResult(command(id))];
/**
 * The path is fixed whatever the id, so `listed('2')` and `listed('3')` are separate calls that
 * look alike. A case needs this to show that a repeated step behind a summary is not mistaken for
 * the earlier one.
 */
const listed = (id: string) => {
  const step: Step = { id, tool: 'list_dir', args: { path: 'src' }, result: { entries: [] } };
  return [calls(step), toolResult(step)];
};
/**
 * Each call builds its messages as a history of their own, so positions start over, and questions
 * from separate calls carry the same row id until a join gives them new ones.
 */
const rowsOf = (...messages: CanonicalMessage[]) => historyToRows(messages, conversationId, 'demo');
const join = (rows: TranscriptRow[], ...messages: CanonicalMessage[]) =>
  joinToHistory(rows, messages, conversationId, 'demo');
/**
 * It is spread from the summary because a notice is only put in when the history has a summary
 * message. The file name returns in the text of that notice.
 */
const loss: CanonicalMessage = { ...summary, localMeta: { damagedFile: 'old.jsonl' } };

/** A turn as it was watched: with a thought, which the history doesn't have. */
const watched = (turnId: string, id: string, text: string, at?: string) => [
  ...rowsOf(question(turnId, turnId, at)),
  ...settleLiveRows(
    play([reasoning('Hm.', true), request(command(id)), result(command(id)), token(text)]).rows,
  ),
];
/**
 * Four rows: question, thought, command, reply. Cases cut them by position, so `slice(0, 2)` ends
 * before the command and `slice(0, 3)` right behind it.
 */
const one = watched('one', '1', 'First');
const two = watched('two', '2', 'Second');
const outlineOfOne = ['ask one', 'reasoning Hm.', 'approved $ make 1', 'llm_message First'];
const outlineOfTwo = ['ask two', 'reasoning Hm.', 'approved $ make 2', 'llm_message Second'];
const notice = 'notice Chat context summarized.';
/**
 * Any id but `summary:restored` makes this a notice that was really shown. It keeps its place, and
 * no second one is added.
 */
const shownNotice: TranscriptRow = { id: 'summary:1', type: 'notice', text: 'Chat context summarized.' };
/**
 * Four messages, as a command takes two: its call and its result. `slice(0, 3)` therefore ends
 * with the command done and no reply yet.
 */
const oneTold = [question('one'), ...ran('1'), reply('First')];
const twoTold = [question('two'), ...ran('2'), reply('Second')];

// Each entry has a name, the shown rows, the history and the expected outline. Take the steps
// removed in the middle of a turn: of the built rows "ask two", "make 3" and "Second" only the
// first was shown, so two are unseen. The shown "make 2" is not among the built rows, so the
// thought and "make 2" are kept, and the cut reply "Sec" goes. The notice is put two rows before
// the end of the turn, in front of "make 3".
test.each<[string, TranscriptRow[], CanonicalMessage[], string[]]>([
  [
    'turns that are known look as they did',
    [...one, ...two],
    [...oneTold, ...twoTold],
    [...outlineOfOne, ...outlineOfTwo],
  ],
  [
    'a turn that went on unseen is told by the history',
    [...one, ...two.slice(0, 2), { type: 'llm_message', text: 'Sec', streaming: false }],
    [...oneTold, ...twoTold],
    [...outlineOfOne, 'ask two', 'approved $ make 2', 'llm_message Second'],
  ],
  [
    'so is a final reply whose letters stand in an earlier one',
    [...one, ...rowsOf(question('two'), reply('Line 12 says it.'), ...ran('2'))],
    [...oneTold, question('two'), reply('Line 12 says it.'), ...ran('2'), reply('12')],
    [...outlineOfOne, 'ask two', 'llm_message Line 12 says it.', 'approved $ make 2', 'llm_message 12'],
  ],
  [
    'a stopped reply stays as far as it came, also behind another turn',
    [...rowsOf(question('one')), { type: 'llm_message', text: 'Half', streaming: false }],
    [question('one'), question('two')],
    ['ask one', 'llm_message Half', 'ask two'],
  ],
  [
    'a changed message has taken the place of all behind it',
    [...one, ...two],
    [question('one', 'uno'), reply('Uno')],
    ['ask uno', 'llm_message Uno'],
  ],
  [
    'also when it says the same again',
    watched('one', '1', 'First', '2026-01-01T00:00:00.000Z'),
    [question('one', 'one', '2026-01-02T00:00:00.000Z')],
    ['ask one'],
  ],
  [
    'a summary keeps the turns that it has removed, and came after all that was shown',
    [...one, ...two],
    [summary, ...twoTold],
    [...outlineOfOne, ...outlineOfTwo, notice],
  ],
  [
    'and a change of the first message behind it removes what followed',
    [...one, ...two, ...rowsOf(question('three'), reply('Third'))],
    [summary, question('two', 'due')],
    [...outlineOfOne, notice, 'ask due'],
  ],
  [
    'a turn that went on after a summary had removed its question has its end',
    one,
    [summary, reply('First'), ...ran('3'), reply('The end')],
    [...outlineOfOne, notice, 'approved $ make 3', 'llm_message The end'],
  ],
  [
    'steps stay that a summary has removed in the middle of a turn, whose end nobody saw',
    [...one, ...two.slice(0, 3), { type: 'llm_message', text: 'Sec', streaming: false }],
    [summary, question('two'), ...ran('3'), reply('Second')],
    [...outlineOfOne, ...outlineOfTwo.slice(0, 3), notice, 'approved $ make 3', 'llm_message Second'],
  ],
  [
    'also when the same is done again after it',
    [...one, ...rowsOf(question('two'), reply('Look.'), ...listed('2'))],
    [summary, question('two'), reply('Look.'), reply('Again.'), ...listed('3')],
    [
      ...outlineOfOne,
      'ask two',
      'llm_message Look.',
      'step [Listed src]',
      notice,
      'llm_message Again.',
      'step [Listed src]',
    ],
  ],
  [
    'a notice that was shown stands before the end that nobody saw',
    [...one, ...two.slice(0, 3), shownNotice, { type: 'llm_message', text: 'Sec', streaming: false }],
    [summary, question('two'), reply('Second')],
    [...outlineOfOne, ...outlineOfTwo.slice(0, 3), notice, 'llm_message Second'],
  ],
  [
    'also when the history still has all its steps',
    [...rowsOf(question('two'), ...ran('2')), shownNotice],
    [summary, ...twoTold],
    ['ask two', 'approved $ make 2', notice, 'llm_message Second'],
  ],
  [
    'replies that were shown as one are not shown again',
    [...one, ...rowsOf(question('two'), reply('Look. Run.'), ...ran('2'), reply('Second'))],
    [summary, question('two'), reply('Look.'), reply('Run.'), ...ran('2'), reply('Second')],
    [...outlineOfOne, 'ask two', 'llm_message Look. Run.', 'approved $ make 2', 'llm_message Second', notice],
  ],
  [
    'also when the summary has removed their question',
    [...one, ...rowsOf(question('two'), reply('Look. Run.'), ...ran('2'), reply('Second'))],
    [summary, reply('Look.'), reply('Run.'), ...ran('2'), reply('Second')],
    [...outlineOfOne, 'ask two', 'llm_message Look. Run.', 'approved $ make 2', 'llm_message Second', notice],
  ],
  [
    'a message of long ago has no id, but its row may have got one',
    [...one, ...two],
    [summary, user('one'), ...ran('1'), reply('First'), ...twoTold],
    [...outlineOfOne, ...outlineOfTwo, notice],
  ],
  [
    'without a summary its notice goes',
    [...join(one, summary), ...two],
    [...oneTold, ...twoTold],
    [...outlineOfOne, ...outlineOfTwo],
  ],
  [
    'what a damaged file has lost stays wherever it stood',
    [...one, ...two, ...rowsOf(question('three'), reply('Third'))],
    [loss, ...oneTold, question('three'), reply('Third'), question('four')],
    [
      ...outlineOfOne,
      ...outlineOfTwo,
      'ask three',
      'llm_message Third',
      expect.stringContaining('kept as old.jsonl.'),
      'ask four',
    ],
  ],
])('%s', (_, rows, messages, expected) => {
  const joined = join(rows, ...messages);
  expect(outline(joined)).toEqual(expected);
  // Editing and forking find the message by the id of its row.
  const places = messages.flatMap(({ role }, index) =>
    role === 'user' ? `desktop-msg:c1:${index}:user` : [],
  );
  // Rows without an id are skipped here, so a question that only the rows still know must have
  // given up its old id for a key. If it had kept it, the list would be too long, and an edit
  // could reach the wrong message.
  expect(joined.flatMap(({ type, id }) => (type === 'ask' && id ? id : []))).toEqual(places);
  // Nothing is drawn anew for it.
  expect(join(joined, ...messages)).toBe(joined);
});

test('rows from before two summaries are told apart, though their messages had the same places', () => {
  const summarized = join(rowsOf(question('one'), reply('First')), summary);
  // The second turn is built from position 0 like the first, so its question would bring the same
  // id again. The first join has already exchanged the ids of turn one for keys, and this one does
  // so for turn two.
  const twice = join([...summarized, ...rowsOf(question('two'), reply('Second'))], summary);
  // Two rows for each turn and a single notice, which the second join must not double.
  expect(twice).toHaveLength(5);
  expect(new Set(twice.map(({ id, key }) => id ?? key)).size).toBe(5);
});

test('another try goes on behind the steps that were taken, without the words that come again', () => {
  // Behind the question stand four rows: thought, command, thought, "Half". The last step is the
  // second of them, and the history has no reply that would reach further, so the cut falls there
  // and three rows remain with the question.
  const cutOff = [...one.slice(0, 3), ...settleLiveRows(play([reasoning('So', true), token('Half')]).rows)];
  const told = oneTold.slice(0, 3);
  // The thought before the command stays although the history lacks it, because a step follows it.
  // Only what stands behind the last step comes again.
  expect(outline(rowsBeforeRetry(cutOff, told, conversationId))).toEqual(outlineOfOne.slice(0, 3));
  // A later one may have failed before it had begun.
  expect(rowsBeforeRetry(one, oneTold, conversationId)).toBe(one);
});
