import { expect, test } from 'vitest';
import type {
  ApprovalPrompt,
  ApprovalRequest,
  QuestionPrompt,
} from '../../../protocol/conversation/prompts.ts';
import { ApprovalBroker } from './approvalBroker.ts';

type Pushed = { channel: string; payload: ApprovalPrompt | QuestionPrompt };

function brokerForTest() {
  const pushed: Pushed[] = [];
  const observed: unknown[] = [];
  const broker = new ApprovalBroker(
    { send: (channel, payload) => void pushed.push({ channel, payload } as Pushed) },
    {
      promptOpened: ({ approvalId }) => void observed.push(['opened', approvalId]),
      promptClosed: ({ approvalId }, answer) => void observed.push(['closed', approvalId, answer]),
    },
  );
  return { broker, pushed, observed };
}

const command = (body: string, details?: string): ApprovalRequest => ({
  kind: 'run_terminal_cmd',
  title: 'Run terminal command',
  body,
  details,
});
const tool = (name: string, server: string, details?: string): ApprovalRequest => ({
  kind: 'mcp_tool',
  title: `Call MCP tool ${name}`,
  body: `Server ${server}`,
  details,
});
const resource = (body: string, server: string): ApprovalRequest => ({
  kind: 'mcp_resource',
  title: 'Fetch MCP resource',
  body,
  details: `Server ${server}`,
});
const deletion: ApprovalRequest = {
  kind: 'delete_file',
  title: 'Delete file a.txt',
  body: 'The model wants to delete a file.',
};
const question = {
  title: 'Colour',
  questions: [{ id: 'q', prompt: 'Which?', options: [{ id: 'red', label: 'Red' }] }],
};

test.each<{ allowed: ApprovalRequest; covers: ApprovalRequest[]; asksFor: ApprovalRequest[] }>([
  {
    allowed: command('npm test', 'To see'),
    covers: [command('npm test', 'Again')],
    asksFor: [command('npm run x'), { ...deletion, body: 'npm test' }],
  },
  {
    allowed: tool('read', 'docs', '{"page":1}'),
    covers: [tool('read', 'docs', '{"page":2}')],
    asksFor: [tool('read', 'other'), tool('write', 'docs')],
  },
  {
    allowed: tool('a:Server b', 'c'),
    covers: [],
    asksFor: [tool('a', 'b:Server c')],
  },
  {
    allowed: resource('docs://1', 'docs'),
    covers: [resource('docs://2', 'docs')],
    asksFor: [resource('docs://1', 'other')],
  },
  { allowed: deletion, covers: [], asksFor: [deletion] },
])('$allowed.title, allowed for the conversation, covers just its like', async row => {
  const { broker, pushed, observed } = brokerForTest();
  const ask = (request: ApprovalRequest, sessionId = 'chat') =>
    broker.requestApproval({ sessionId, toolId: 'tool', request });
  const asked = ask(row.allowed);
  broker.answerApproval(pushed[0].payload.approvalId, true, true);
  expect(await asked).toBe(true);

  observed.length = 0;
  for (const request of row.covers) expect(await ask(request)).toBe(true);
  expect([pushed.length, observed]).toEqual([1, []]);

  for (const request of row.asksFor) void ask(request);
  void ask(row.allowed, 'chat-side');
  expect(pushed).toHaveLength(row.asksFor.length + 2);
});

test('a rejection is never remembered, and only the first answer counts', async () => {
  const { broker, pushed } = brokerForTest();
  const ask = () => broker.requestApproval({ sessionId: 'chat', toolId: 'tool', request: command('rm x') });
  const first = ask();
  const { approvalId } = pushed[0].payload;
  expect(broker.answerApproval(approvalId, false, true)).toBe(true);
  expect(broker.answerApproval(approvalId, true, true)).toBe(false);
  expect(await first).toBe(false);
  void ask();
  expect(broker.open('chat')).toHaveLength(1);
});

test('rejecting a conversation answers its prompts and nobody else’s', async () => {
  const { broker, pushed, observed } = brokerForTest();
  const answers = broker.requestQuestion({
    sessionId: 'chat',
    toolId: 'tool',
    approvalId: 'mine',
    fixedChoices: true,
    args: question,
  });
  const approved = broker.requestApproval({ sessionId: 'chat', toolId: 'tool', request: deletion });
  void broker.requestApproval({ sessionId: 'other', toolId: 'tool', request: deletion });
  expect(pushed[0]).toEqual({
    channel: 'desktop:question-request',
    payload: { approvalId: 'mine', sessionId: 'chat', toolId: 'tool', fixedChoices: true, ...question },
  });

  // A window that was opened meanwhile sees them again, approvals first.
  const [{ payload: asked }, { payload: approval }] = pushed;
  broker.resend('chat');
  expect(pushed.slice(3).map(({ payload }) => payload)).toEqual([approval, asked]);

  observed.length = 0;
  broker.rejectSession('chat');
  expect(await approved).toBe(false);
  expect(await answers).toEqual({ answers: {} });
  expect(observed).toEqual([
    ['closed', approval.approvalId, { approved: false }],
    ['closed', 'mine', { answers: {} }],
  ]);
  expect([broker.open('chat').length, broker.open('other').length]).toEqual([0, 1]);
});
