/*
 * Checks that what only the history knows about a call reaches the row of that call and no other,
 * even when call ids come again. One helper plays three turns as live rows and writes the matching
 * history beside them, holding back some results from the rows. The first test sends both through
 * the background, failure and card updates and compares the outline. The second gives five calls
 * of one turn the same id and expects the same rows live, from the history, and when stored rows
 * are joined to a summarized history.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { updateBackgroundCommands } from './backgroundCommands.ts';
import { settleConnectCards } from './connectCards.ts';
import { historyToRows } from './historyRows.ts';
import { joinToHistory } from './joinToHistory.ts';
import { restoreToolFailures, settleOpenCards } from './openCards.ts';
import { applyQuestionRequest } from './promptRows.ts';
import {
  calls,
  conversationId,
  outline,
  play,
  request,
  result,
  summary,
  toolResult,
  user,
  type Step,
} from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';
import type { TranscriptRow } from './types.ts';

/**
 * Has no id of its own, because `session` gives it one that is either unique or shared by a whole
 * column.
 */
type UntoldStep = Omit<Step, 'id'> & {
  /** Its row never heard of the result. */
  isLate?: true;
  /**
   * After the request, a question with `mcpAuthentication` is put to the live rows for this call,
   * and the outline then shows a question in place of the completed card.
   */
  needsSignIn?: true;
};

/**
 * Without `isLate` the row is told the answer at once; with it, the exit code stands only in the
 * history.
 */
const command = (text: string, answer: Step['result'], isLate?: true): UntoldStep => ({
  tool: 'run_terminal_cmd',
  args: { command: text },
  result: answer,
  isLate,
});
/**
 * Always late, so the row settles without an answer. A success in the history leaves the notice
 * "Edit result unavailable", while an error turns it into a failed step.
 */
const write = (path: string, answer: Step['result']): UntoldStep => ({
  tool: 'write_file',
  args: { file_path: path },
  result: answer,
  isLate: true,
});
const mail: UntoldStep = { tool: 'CallMcpTool', args: { server: 'mail', toolName: 'send' } };

// The calls of one column have the same id when the model numbers them anew.
const turns: UntoldStep[][] = [
  [
    command('npm test', { exitCode: 0, stdout: 'passed' }),
    write('a.ts', { success: true }),
    mail,
    command('make', { exitCode: 0 }, true),
  ],
  [
    command('git push', { background: true, task_id: 'sh_1' }),
    write('b.ts', { error: 'Denied' }),
    { ...mail, needsSignIn: true },
    command('make', { exitCode: 2 }, true),
  ],
  [command('git log', { exitCode: 0 }), write('c.ts', { success: true }), mail],
];
/**
 * Tells the end of the `git push` of the second turn, found by its task id `sh_1` and not by a
 * call id. Its exit code 1 is why that command is expected as failed.
 */
const pushEnded: Step = {
  id: 'call_shell_notify_1',
  tool: 'await_shell_task',
  args: {},
  result: { task_id: 'sh_1', status: 'completed', exit_code: 1, output_tail: 'refused' },
};

/** What was shown of the session, and its history. Without keys as they were stored long ago. */
function session(hasOwnIds: boolean, hasKeys: boolean) {
  const rows: TranscriptRow[] = [];
  const messages: CanonicalMessage[] = [];
  for (const [turn, steps] of turns.entries()) {
    const turnId = `turn-${turn}`;
    rows.push({ type: 'ask', turnId, text: turnId, mentions: [], images: [] });
    messages.push(user(turnId, { localMeta: { turnId } }));
    // Starts empty in each turn, so that a repeated id is never played against rows of an earlier
    // turn.
    let live: TranscriptRow[] = [];
    for (const [column, untold] of steps.entries()) {
      const callKey = `${turn}-${column}`;
      // With shared ids, column 1 is `call-1` in all three turns, for a.ts, b.ts and c.ts alike,
      // while the keys are `0-1`, `1-1` and `2-1`.
      const step = { ...untold, callKey, id: hasOwnIds ? `call-${callKey}` : `call-${column}` };
      live = play([request(step)], { rows: live }).rows;
      if (step.needsSignIn) {
        const prompt = { approvalId: 'q', sessionId: 'c1', toolId: callKey, toolCallId: step.id };
        live = applyQuestionRequest(live, { ...prompt, mcpAuthentication: true, title: '', questions: [] });
      }
      // A late result is kept from the row here, but the next line still writes it to the history.
      if (!step.isLate) live = play([result(step)], { rows: live }).rows;
      messages.push(calls(step), toolResult(hasKeys ? step : { ...step, callKey: undefined }));
    }
    // Keys are taken away only after the turn has been played and settled, so that just the stored
    // form lacks them.
    rows.push(...settleLiveRows(live).map(row => (hasKeys ? row : { ...row, callKey: undefined })));
  }
  // Stands after the last turn, so the end of the push has to find a row of an earlier turn.
  messages.push(calls(pushEnded), toolResult(pushEnded));
  return { rows, messages };
}

test.each([
  ['each call its own', true, true],
  ['ids that come again in each turn', false, true],
  ['each call its own, stored long ago', true, false],
  ['ids that come again in each turn, stored long ago', false, false],
])('what the history tells of a call shows at that call, with %s', (_, hasOwnIds, hasKeys) => {
  const { rows, messages } = session(hasOwnIds, hasKeys);
  let shown = updateBackgroundCommands(rows, messages, conversationId);
  // Nothing more is to be learnt about it.
  expect(updateBackgroundCommands(shown, messages, conversationId)).toBe(shown);
  shown = restoreToolFailures(shown, messages, conversationId, 'demo');
  shown = settleConnectCards(settleOpenCards(shown, messages, conversationId), []);
  // Where ids are shared, `make` is `call-3` in two turns: exit code 0 must approve the first and
  // 2 must fail the second. In the same way "Denied" may reach b.ts only, not a.ts or c.ts.
  expect(outline(shown)).toEqual([
    'ask turn-0',
    'approved $ npm test',
    'notice Edit result unavailable: a.ts',
    'mcp_tool completed',
    'approved $ make',
    'ask turn-1',
    'failed $ git push',
    'failed step [Writing b.ts (Denied)]',
    'question ',
    'failed $ make',
    'ask turn-2',
    'approved $ git log',
    'notice Edit result unavailable: c.ts',
    'mcp_tool completed',
  ]);
});

test('steps of one turn whose ids come again keep apart, live, from the history and beside a summary', () => {
  const read = (path: string, answer = {}) => ({
    tool: 'read_file',
    args: { target_file: path },
    result: answer,
  });
  const erase = (path: string) => ({ tool: 'delete_file', args: { target_file: path } });
  // All five get the id `call`, so only `key-0` to `key-4` tell them apart, even within the turn.
  const steps = [
    read('a.ts'),
    read('b.ts', { error: 'Gone' }),
    read('c.ts'),
    erase('a.ts'),
    erase('b.ts'),
  ].map((step, index): Step => ({ id: 'call', callKey: `key-${index}`, ...step }));
  // The three reads fold into one group, which counts as failed because one of them did; each
  // deletion keeps a row of its own.
  const expected = [
    'group failed [Read a.ts, Read b.ts (Gone), Read c.ts]',
    'approved $ Delete: a.ts',
    'approved $ Delete: b.ts',
  ];
  // Each result follows its own request, before the next call with the same id begins.
  const live = settleLiveRows(play(steps.flatMap(step => [request(step), result(step)])).rows);
  expect(outline(live)).toEqual(expected);
  const ask = user('Go', { localMeta: { turnId: 't' } });
  const messages = [ask, ...steps.flatMap(step => [calls(step), toolResult(step)])];
  expect(outline(historyToRows(messages, conversationId, 'demo'))).toEqual(['ask Go', ...expected]);

  // The page had not heard of the last step.
  const [shownAsk] = historyToRows([ask], conversationId, 'demo');
  // The last four messages are the calls and results of the two deletions; the reads are left out.
  const history = [summary, ask, ...messages.slice(-4)];
  // `live[1]` is the first deletion. It must not come twice, and the second one, missing from the
  // rows, must be added after the notice.
  const kept = joinToHistory([shownAsk!, live[1]!], history, conversationId, 'demo');
  const notice = 'notice Chat context summarized.';
  expect(outline(kept)).toEqual(['ask Go', expected[1], notice, expected[2]]);
});
