/*
 * Feeds hand-made chat events through continueTurn and checks which rows TurnPrompts.addTo returns
 * for the resulting turn. Each turn is built from the one before, while a single TurnPrompts per
 * test carries the questions from call to call.
 */
import { expect, test } from 'vitest';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { questionRow } from '../../rows/promptRows.ts';
import { continueTurn, NO_TURN, TurnPrompts } from './runningTurn.ts';

const event = (event: object) => ({ sessionId: 'run', ...event }) as ChatEvent;
const token = (delta: string) => event({ type: 'token', delta });
const call = (tool: string, toolCallId: string, args = {}) =>
  event({ type: 'tool_request', callKey: toolCallId, tool, toolCallId, args });

/**
 * Its toolId is the key of the AskQuestions call below, which is how the question finds its place.
 */
const question = questionRow({ approvalId: 'q', sessionId: 'run', toolId: 'c1', title: '', questions: [] });

test('a question that arrives before the events that led to it stands behind them all the same', () => {
  const prompts = new TurnPrompts();
  let turn = continueTurn(NO_TURN, [event({ type: 'run_started' })], 'project');
  // No call c1 is known yet, so the question goes behind the row that is last now, the status.
  expect(prompts.addTo(turn, [question], []).map(({ type }) => type)).toEqual(['status', 'plan_question']);

  // From here the place recorded for c1 wins over the one remembered on arrival.
  turn = continueTurn(turn, [token('Let me ask.'), call('AskQuestions', 'c1')], 'project');
  turn = continueTurn(turn, [token('Thank you.')], 'project');
  const shown = ['Let me ask.', undefined, 'Thank you.'];
  // No questions are passed here, so the middle entry can only come from what prompts has kept.
  const texts = () => prompts.addTo(turn, [], []).map(row => ('text' in row ? row.text : undefined));
  // The shell forgets it when the turn ends, a moment before the whole transcript is there.
  expect(texts()).toEqual(shown);
  prompts.clear();
  expect(texts()).toEqual(['Let me ask.', 'Thank you.']);
});

test('the command that waits for consent has its buttons, until it is answered', () => {
  const turn = continueTurn(NO_TURN, [call('run_terminal_cmd', 'c2', { command: 'ls' })], 'project');
  const request = { kind: 'run_terminal_cmd', title: '', body: 'ls' } as const;
  const approval = { approvalId: 'a', sessionId: 'run', toolId: 'c2', request };
  const prompts = new TurnPrompts();
  expect(prompts.addTo(turn, [], [approval])).toMatchObject([{ id: 'a', status: 'pending' }]);
  // Approvals are not kept between calls: without one in the list, the row is back to running.
  expect(prompts.addTo(turn, [], [])).toMatchObject([{ status: 'running' }]);
});
