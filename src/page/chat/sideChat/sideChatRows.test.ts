/*
 * Checks how sideChatRows joins two accounts of the same side chat: the transcript, with whole
 * messages and tool calls, and the side messages, with how each turn ended. The tests cover
 * footers, questions still on their way, stopped and failed turns, and the approval of plans.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE } from '../../../protocol/conversation/plans.ts';
import type { SideMessage } from '../../../protocol/conversation/sideChats.ts';
import { sideChatRows } from './sideChatRows.ts';

const user = (text: string) => ({ role: 'user' as const, text });
const assistant = (text: string, more: Partial<SideMessage> = {}) => ({
  role: 'assistant' as const,
  text,
  ...more,
});
const at = '2026-01-01T10:00:00.000Z';

/**
 * Not running by default, so that the last turn too counts as finished and gets its footer and any
 * unsaved end.
 */
const rowsOf = (transcript: CanonicalMessage[], messages: SideMessage[], running = false) =>
  sideChatRows(transcript, messages, 'side-chat:p', 'project', running);

test('each finished turn ends with its footer, and each question knows its place', () => {
  const turns = [user('One'), assistant('First'), user('Two'), assistant('Second')];
  const messages = [user('One'), assistant('First', { completedAt: at }), user('Two'), assistant('Second')];
  // sideIndex counts all side messages, replies included, so the second question has 2. Its reply
  // has no completedAt, and the footer's time stays empty.
  expect(rowsOf(turns, messages)).toMatchObject([
    { type: 'ask', text: 'One', sideIndex: 0 },
    { type: 'llm_message', text: 'First', sideFooter: { at } },
    { type: 'ask', text: 'Two', sideIndex: 2 },
    { type: 'llm_message', text: 'Second', sideFooter: { at: '' } },
  ]);
});

test('a question shows before its turn is in the transcript, and a stopped one says so', () => {
  const messages = [user('One'), assistant('Fir', { stopped: true }), user('Two'), assistant('')];
  // The transcript has one question and the messages have two, at 0 and 2, so the one at 2 becomes
  // a pending row. Although the chat is running, the first turn is no longer the last and counts
  // as finished.
  expect(rowsOf([user('One'), assistant('Fir')], messages, true)).toMatchObject([
    { text: 'One' },
    { text: 'Fir' },
    { id: 'side-chat:p:stopped:0', type: 'status', text: 'Stopped' },
    { id: 'side-chat:p:pending:2', type: 'ask', text: 'Two', sideIndex: 2 },
  ]);
});

test('what a failed turn had begun to say stays in view', () => {
  const call = { id: 'c1', type: 'function', function: { name: 'read_file', arguments: '{}' } } as const;
  const turn: CanonicalMessage[] = [
    user('One'),
    { role: 'assistant', text: 'Let me look.', toolCalls: [call] },
    { role: 'tool', toolName: 'read_file', toolCallId: 'c1', text: '{}' },
  ];
  const texts = (transcript: CanonicalMessage[], messages: SideMessage[]) =>
    rowsOf(transcript, messages).flatMap(row => (row.type === 'llm_message' ? [row.text] : []));
  const broken = [user('One'), assistant('Let me look. I see')];
  // The saved row covers the first 12 characters of the reply; what follows, trimmed, becomes a
  // row of its own.
  expect(texts(turn, broken)).toEqual(['Let me look.', 'I see']);
  // With no saved reply to subtract, the whole text is the rest.
  expect(texts([user('One')], broken)).toEqual(['Let me look. I see']);
  // The last of several messages is all that is kept of a reply that ended well.
  expect(texts([...turn, assistant('Done.')], [user('One'), assistant('Done.')])).toEqual([
    'Let me look.',
    'Done.',
  ]);
});

test('a plan is approved once the next question says so, even while that is on its way', () => {
  const call = { id: 'c1', type: 'function', function: { name: 'CreatePlan', arguments: '{}' } } as const;
  const planned: CanonicalMessage[] = [
    user('Plan it'),
    { role: 'assistant', text: '', toolCalls: [call] },
    { role: 'tool', toolName: 'CreatePlan', toolCallId: 'c1', text: '{"name":"Plan"}' },
  ];
  const plan = (messages: SideMessage[], running: boolean) =>
    rowsOf(planned, messages, running).find(({ type }) => type === 'plan_created');
  // No question follows the plan, so nothing has approved it.
  expect(plan([user('Plan it')], false)).toMatchObject({ approvalStatus: 'pending' });
  const approved = [user('Plan it'), user(PLAN_APPROVED_MESSAGE)];
  // The transcript lacks the second question. It becomes a pending group behind the plan's, and
  // its text alone approves the plan, as no path is named.
  expect(plan(approved, true)).toMatchObject({ approvalStatus: 'approved' });
});

test('of two plans the one is approved whose button was pressed', () => {
  const planned = (path: string): CanonicalMessage[] => [
    user(`Plan ${path}`),
    {
      role: 'assistant',
      text: '',
      toolCalls: [{ id: path, type: 'function', function: { name: 'CreatePlan', arguments: '{}' } }],
    },
    { role: 'tool', toolName: 'CreatePlan', toolCallId: path, text: JSON.stringify({ path }) },
  ];
  // The approval comes right after the steel plan but names the oak one. Without that name the
  // plan just before it, steel, would count as approved.
  const approval = { ...user(PLAN_APPROVED_MESSAGE), localMeta: { approvedPlan: 'oak.md' } };
  const transcript = [...planned('oak.md'), ...planned('steel.md'), approval];
  // The approval is the third question in both cases, so its plan is looked up at index 2: from
  // localMeta in the first, from the last argument in the second.
  const messages = [user('Plan oak.md'), user('Plan steel.md'), user(PLAN_APPROVED_MESSAGE)];
  // The second has the approval on its way.
  for (const rows of [
    rowsOf(transcript, messages, false),
    sideChatRows(transcript.slice(0, -1), messages, 'key', 'demo', true, 'oak.md'),
  ]) {
    const plans = rows.filter(row => row.type === 'plan_created');
    expect(plans.map(({ approvalStatus }) => approvalStatus)).toEqual(['approved', 'pending']);
  }
});
