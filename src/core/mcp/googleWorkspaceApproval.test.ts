/*
 * Checks how approval forms are put to the user and answered, when a reply counts as the user's
 * content, and how requests end with the run. The tests send real requests to a test server:
 * `connect` starts it, queues the results that it gives in turn, and hands back the client with
 * its mocks and the recorded requests. Discovery happens inside `connect` and takes nothing from
 * the queue, so `requests[0]` is the discovery and a test's own calls start at index 1.
 */
import { ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startHttpsServer } from '../../../testing/httpsServer.ts';
import { failure, type Answer } from '../../../testing/service/http.ts';
import {
  GoogleWorkspaceApprovalClient,
  GoogleWorkspaceApprovalTransport,
} from './googleWorkspaceApproval.ts';
import type { ApprovalForm } from './mcpManager.ts';

/**
 * A result that asks for approval with one form, filed under `key`. What `choice` holds is spread
 * last, so it can add a title or labels, and can also replace the type to make the form invalid.
 */
const challenge = (key: string, choice: object = {}) => ({
  resultType: 'input_required',
  requestState: `state of ${key}`,
  inputRequests: {
    [key]: {
      method: 'elicitation/create',
      params: {
        mode: 'form',
        message: 'Share the file?',
        requestedSchema: {
          type: 'object',
          properties: { approval_choice: { type: 'string', enum: ['yes', 'no'], ...choice } },
        },
      },
    },
  },
});

test('each challenge is put to the user, and all answers go with the repeated call', async () => {
  const { client, choose, requests, onContent } = await connect([
    challenge('first', { enumNames: ['Share', 'Keep private'], title: 'Share it?' }),
    challenge('second'),
    { content: [{ type: 'text', text: 'Shared' }], note: 'kept' },
  ]);
  // The first form is answered with index 1, which must reach the server as the value "no" and not
  // as the label "Keep private". The second is dismissed, which must become a cancel.
  choose.mockResolvedValueOnce(1).mockResolvedValueOnce(undefined);
  expect(await callTool(client)).toEqual({ content: [{ type: 'text', text: 'Shared' }], note: 'kept' });
  const form = { product: 'Google Drive', tool: 'share', message: 'Share the file?' };
  expect(choose.mock.calls.map(([asked]) => asked)).toEqual([
    { ...form, question: 'Share it?', labels: ['Share', 'Keep private'] },
    { ...form, question: 'Allow this Google Drive action?', labels: ['yes', 'no'] },
  ]);
  // Two challenges make three calls: the first one, and a repetition after each form.
  expect(requests.map(({ method }) => method)).toEqual(['server/discover', ...Array(3).fill('tools/call')]);
  // The last call carries the newest state but the answers to both forms, the earlier one
  // included.
  expect(requests.at(-1)).toMatchObject({
    headers: {
      'mcp-method': 'tools/call',
      'mcp-name': 'share',
      'mcp-protocol-version': '2026-07-28',
    },
    params: {
      name: 'share',
      requestState: 'state of second',
      inputResponses: {
        first: { action: 'accept', content: { approval_choice: 'no' } },
        second: { action: 'cancel' },
      },
    },
  });
  // There is no session to remember the client, so the discovery must identify it just as the tool
  // calls do.
  for (const { params } of requests) {
    expect(params._meta).toEqual({
      'io.modelcontextprotocol/protocolVersion': '2026-07-28',
      'io.modelcontextprotocol/clientInfo': { name: 'Orvanteel Desktop', version: '1.2.3' },
      'io.modelcontextprotocol/clientCapabilities': { elicitation: { form: {} } },
    });
  }
  // The two challenges don't count as content; the final result with its text does.
  expect(onContent).toHaveBeenCalledOnce();
});

// Three forms are answered, which makes four calls. The challenge that comes back from the fourth
// ends the request before `choose` is asked again.
test('a server that asks a fourth time gets no answer', async () => {
  const { client, choose, requests } = await connect(['a', 'b', 'c', 'd'].map(key => challenge(key)));
  await expect(callTool(client)).rejects.toThrow('Unexpected Google Workspace approval request.');
  expect(choose).toHaveBeenCalledTimes(3);
  expect(requests.map(({ method }) => method)).toEqual(['server/discover', ...Array(4).fill('tools/call')]);
});

// The last case fails in the schema check, whose message names the path of the wrong field; the
// other two have messages of their own.
test.each<[string, object, string]>([
  [
    'empty form',
    { ...challenge('a'), inputRequests: {} },
    'Google Workspace returned an empty approval form.',
  ],
  [
    'a label too many',
    challenge('a', { enumNames: ['1', '2', '3'] }),
    'Invalid Google Workspace approval choices.',
  ],
  ['a form of another kind', challenge('a', { type: 'number' }), 'approval_choice'],
])('a challenge with %s fails without a question', async (_case, answer, message) => {
  const { client, choose } = await connect([answer]);
  await expect(callTool(client)).rejects.toThrow(message);
  expect(choose).not.toHaveBeenCalled();
});

test('only a tool call may ask for approval', async () => {
  const { client, choose } = await connect([challenge('a')]);
  await expect(client.request({ method: 'tools/list' }, ResultSchema)).rejects.toThrow(
    'Unexpected Google Workspace approval request.',
  );
  expect(choose).not.toHaveBeenCalled();
});

// An empty list in a known place proves that nothing was read. A result without a known list might
// hold anything, so it counts, and so does a refusal whose text may quote a file.
test.each<[string, object, boolean]>([
  ['an empty list', { content: [] }, false],
  ['something unknown', { files: [] }, true],
  ['structured content', { content: [], structuredContent: { a: 1 } }, true],
  ['a refused sign-in', failure(401, 'invalid_token') as object, false],
  ['a refused request', failure(403, 'You may not read "Salaries".') as object, true],
])("%s counts as the user's content: %s", async (_case, answer, isContent) => {
  const { client, onContent } = await connect([answer]);
  // The refused cases reject, which doesn't matter here: the test looks at the report alone.
  await callTool(client).catch(() => {});
  expect(onContent).toHaveBeenCalledTimes(isContent ? 1 : 0);
});

test('the end of the run ends its requests, and says nothing of those that are done', async () => {
  const { client, requests, stop } = await connect([{ content: [] }, 'no answer']);
  await callTool(client);
  const waiting = callTool(client);
  // Discovery, the finished call and the waiting one make three. Stopping earlier could end the
  // second call before it was sent, and then there would be nothing to cancel.
  await vi.waitFor(() => expect(requests).toHaveLength(3));
  stop();
  await expect(waiting).rejects.toThrow();
  await vi.waitFor(() => expect(requests).toHaveLength(4));
  // Request ids count from 0, so 2 is the waiting call. A cancellation for id 1 would mean that
  // the finished call still listened to the run's signal.
  expect(requests[3]).toMatchObject({ method: 'notifications/cancelled', params: { requestId: 2 } });
  await expect(callTool(client)).rejects.toThrow();
  // A call after the end is refused before it is sent, so the count stays at four.
  expect(requests).toHaveLength(4);
});

function callTool(client: GoogleWorkspaceApprovalClient) {
  return client.request({ method: 'tools/call', params: { name: 'share', arguments: {} } }, ResultSchema);
}

/** Connected to a server that gives these results, or answers, in turn. */
async function connect(answers: (object | 'no answer')[]) {
  const requests: any[] = [];
  const url = await startHttpsServer(({ body, headers }) => {
    requests.push({ ...body, headers });
    if (body.method === 'server/discover') return { body: { jsonrpc: '2.0', id: body.id, result: {} } };
    // A notification has no id and gets no result. It must not use up an answer that is meant for
    // a request.
    if (body.id === undefined) return { status: 202 };
    const answer = answers.shift()!;
    // The text is compared first, because `in` throws on a string. An object with a status is a
    // whole HTTP answer, others are wrapped as results.
    if (answer === 'no answer' || 'status' in answer) return answer as Answer;
    return { body: { jsonrpc: '2.0', id: body.id, result: answer } };
  });
  const choose = vi.fn<(form: ApprovalForm) => Promise<number | undefined>>().mockResolvedValue(0);
  const onContent = vi.fn();
  const run = new AbortController();
  const ui = { version: '1.2.3', choose };
  const client = new GoogleWorkspaceApprovalClient(ui, run.signal, 'Google Drive', onContent);
  await client.connect(new GoogleWorkspaceApprovalTransport(new URL(url), fetch, 'Google Drive'));
  onTestFinished(() => client.close());
  return { client, choose, requests, onContent, stop: () => run.abort() };
}
