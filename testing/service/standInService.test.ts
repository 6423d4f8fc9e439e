import { createHash, randomUUID } from 'node:crypto';
import { readFile, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { CLI_SUPPORTED_TOOLS } from '../../src/core/tools/calls/toolExecutor.ts';
import { folderForTest } from '../folderForTest.ts';
import type { ChatRequest, Message, ToolResult } from './contract.ts';
import { serviceForTest } from './forTests.ts';
import { startStandInService, type StandInService } from './standInService.ts';

/**
 * The toolId is left out because the client copies it from the request being answered.
 */
type RunTool = (tool: string, args: any) => Omit<ToolResult, 'toolId'>;

interface Conversation {
  mode?: 'agent' | 'ask';
  earlier?: Message[];
  workspaceRoot?: string;
  displayText?: string;
}

/** A plain client: reads a whole chat stream and posts the result of each tool until it is taken. */
async function chat(
  service: StandInService,
  text: string,
  runTool?: RunTool,
  { mode = 'agent', earlier = [], workspaceRoot, displayText }: Conversation = {},
) {
  // Offered only when the caller can run tools; without runTool the request carries an empty list.
  const tools = ['read_file', 'write_file', 'delete_file', 'list_dir', 'grep', 'search_replace'];
  tools.push('run_terminal_cmd', 'todo_write', 'AskQuestions', 'CreatePlan');
  const request: ChatRequest = {
    messages: [...earlier, { role: 'user', text, displayText }],
    context: { mode, workspaceRoot, clientSupportedTools: runTool ? tools : [] },
    model: 'auto',
  };
  const response = await post(service, '/api/chat/stream', request);
  const events: { name: string; data: any }[] = [];
  const posts: (number | string)[] = [];
  let sessionId = '';
  let unread = '';
  for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
    // An event ends with an empty line, but a chunk may end anywhere, so the last piece is kept
    // for the next round. With "event: a\nda" unread and "ta: {}\n\nev" arriving, one whole block
    // comes out and "ev" waits.
    const blocks = (unread + chunk).split('\n\n');
    unread = blocks.pop()!;
    for (const block of blocks) {
      // Strict on purpose of the format: one event line and one data line. A block of another
      // shape gives null here, and the destructuring fails the test.
      const [, name, json] = /^event: (.+)\ndata: (.+)$/.exec(block)!;
      const data = JSON.parse(json);
      events.push({ name, data });
      // This event has to come before the first tool request, because the id is part of the
      // address that results are posted to.
      if (name === 'session') sessionId = data.sessionId;
      if (name !== 'tool_request') continue;
      // The tool runs once, outside the loop, so that a repeated post sends the same result again.
      const result = { toolId: data.toolId, ...runTool!(data.tool, data.args) };
      let status;
      // Tries until the service answers 200, without a limit or a pause; a result that is never
      // taken ends in the test's timeout. A rejected fetch counts as "broken", so faults of both
      // kinds show up in posts in their order.
      do {
        status = await post(service, `/api/tool-result/${sessionId}`, result).then(
          answer => answer.status,
          () => 'broken',
        );
        posts.push(status);
      } while (status !== 200);
    }
  }
  // The reply is undefined when the stream ended without a complete event, as after a failing
  // script.
  return {
    events,
    posts,
    reply: events.findLast(event => event.name === 'complete')?.data.full_response as string,
    tools: events.filter(event => event.name === 'tool_request').map(event => event.data.tool),
  };
}

/**
 * The given headers come last and can replace the defaults; an empty Authorization sends the
 * request without the token.
 */
function post(service: StandInService, path: string, body: unknown, headers: Record<string, string> = {}) {
  return fetch(service.url + path, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${service.accessToken}`,
      ...headers,
    },
    body: JSON.stringify(body),
  });
}

test('a scripted turn holds the stream until the result of its tool has come', async () => {
  const service = await serviceForTest();
  let seen: unknown;
  service.turn(async turn => {
    turn.token('I will read it.');
    seen = await turn.tool('read_file', { target_file: 'a.txt' });
    turn.reply('It says hello.');
    // Sent after the reply to show that the stream stays open until the script itself returns.
    turn.event('status', { message: 'after the end' });
  });
  const { events, reply } = await chat(service, 'Read a.txt', () => ({ result: { content: '1 | hello' } }));

  expect(seen).toEqual({ content: '1 | hello' });
  expect(reply).toBe('It says hello.');
  // Drops a name that equals the one before it, because a text may be split into several token
  // events and their number doesn't matter here: token, token, usage becomes token, usage.
  const names = events.map(event => event.name).filter((name, index, all) => name !== all[index - 1]);
  expect(names).toEqual([
    ...['session', 'token', 'history_append', 'tool_request', 'history_append'],
    ...['token', 'history_append', 'usage', 'complete', 'status'],
  ]);
  // The history grows by two messages: the assistant's text with its tool call, then the tool's
  // result. One toolCallId links both with the request in the stream.
  const [asking, answered] = events.filter(event => event.name === 'history_append');
  const request = events.find(event => event.name === 'tool_request')!.data;
  expect(asking.data.message).toMatchObject({
    text: 'I will read it.',
    toolCalls: [{ id: request.toolCallId }],
  });
  // The history holds the result as JSON text, whereas the script received it as an object.
  expect(answered.data.message).toEqual({
    role: 'tool',
    text: '{"content":"1 | hello"}',
    toolCallId: request.toolCallId,
    toolName: 'read_file',
  });
  expect((await service.request('/api/chat/stream')).body.messages[0].text).toBe('Read a.txt');
});

test('requests get the faults scripted for them, then the usual answer', async () => {
  const service = await serviceForTest();
  // A turn can also be a plain answer instead of a script. The body begins with "<", so it goes
  // out as HTML.
  service.turn({ status: 502, body: '<html>Bad gateway</html>' });
  const refused = await post(service, '/api/chat/stream', { messages: [] });
  expect([refused.status, refused.headers.get('content-type')]).toEqual([502, 'text/html; charset=utf-8']);
  expect(await refused.text()).toBe('<html>Bad gateway</html>');

  // The path is only the beginning of the one requested, since the session's id isn't known yet.
  // The last argument makes the fault apply twice.
  service.answer('/api/tool-result/', { status: 503, body: { error: 'busy' } }, 2);
  service.answer('/api/tool-result/', 'broken connection');
  service.turn(async turn => turn.reply(JSON.stringify(await turn.tool('list_dir'))));
  const { posts, reply } = await chat(service, 'List', () => ({ error: 'No.' }));
  // Two scripted 503s, one broken connection, and then the service's own 200: four posts for a
  // single run of the tool.
  expect(posts).toEqual([503, 503, 'broken', 200]);
  expect(reply).toBe('{"error":"No."}');

  service.answer('/api/health', 'no answer');
  // The connection stays open in silence, so only the client's own timeout ends the request.
  await expect(fetch(`${service.url}/api/health`, { signal: AbortSignal.timeout(50) })).rejects.toThrow();
  // No fault is left for this path by now, so the 404 is the service's own answer to an unknown
  // session.
  const late = await post(service, '/api/tool-result/gone', { toolId: 'x', result: {} });
  expect([late.status, await late.json()]).toEqual([404, { error: 'Session not found' }]);
});

test('bytes arrive cut as scripted, and a broken connection breaks the read', async () => {
  const service = await serviceForTest();
  // The emoji takes four bytes in UTF-8, so a cut can fall inside a character; that is why the
  // bytes are joined before they are decoded. The text has a length of 37, which makes the last
  // check ask for at least 19 chunks.
  const text = 'event: token\ndata: {"delta":"a😀b"}\n\n';
  service.turn(async turn => {
    await turn.inPieces(text);
    await turn.breakConnection();
  });
  const response = await post(service, '/api/chat/stream', { messages: [] });
  const chunks: Uint8Array[] = [];
  // Collects into an outer array, so what arrived before the break is still there once the read
  // has failed.
  const reading = (async () => {
    for await (const chunk of response.body!) chunks.push(chunk);
  })();
  // Node's fetch reports a body cut off midway with this word.
  await expect(reading).rejects.toThrow('terminated');
  expect(Buffer.concat(chunks).toString()).toBe(text);
  // A reader that is late gets a few pieces at once.
  expect(chunks.length).toBeGreaterThan(text.length / 2);
});

test('a failure inside a script reaches the client, and the test through close', async () => {
  // Started directly, because this test has to call close itself and see it reject.
  const service = await startStandInService();
  service.turn(() => {
    throw new Error('expected 1 to be 2');
  });
  const { events } = await chat(service, 'Hello');
  // The message is matched by pattern, which leaves room for other words around the script's own
  // error.
  expect(events.at(-1)).toMatchObject({ name: 'error', data: { message: /expected 1 to be 2/ } });
  await expect(service.close()).rejects.toThrow('expected 1 to be 2');
});

test('a client that leaves ends the script without a failure', async () => {
  const service = await startStandInService();
  // Resolves when the turn's signal aborts. The tool call below never gets a result, so the script
  // is still waiting at that moment.
  const left = new Promise(resolve => {
    service.turn(async turn => {
      turn.signal.addEventListener('abort', resolve);
      await turn.tool('CreatePlan', {});
    });
  });
  const response = await post(service, '/api/chat/stream', { messages: [] });
  await response.body!.cancel();
  // Closing before this could abort the turn by itself, and the test would no longer show that the
  // client's leaving did it.
  await left;
  // Resolves only if the interrupted tool call wasn't recorded as a failure of the script.
  await service.close();
});

test('signing in needs the right verifier and address; codes and refresh tokens work once', async () => {
  const service = await serviceForTest();
  const codeVerifier = 'a-verifier-that-only-this-client-knows';
  const redirectUri = 'http://127.0.0.1:9/callback';
  // Opens the sign-in page and reads the redirect instead of following it, since no one needs to
  // listen at the callback address.
  const signIn = async () => {
    const query = new URLSearchParams({
      redirect_uri: redirectUri,
      code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
      code_challenge_method: 'S256',
      state: 'my state',
    });
    const answer = await fetch(`${service.url}/auth/ide?${query}`, { redirect: 'manual' });
    return new URL(answer.headers.get('location')!).searchParams;
  };
  // Goes out without an access token, as a client that isn't signed in yet would do.
  const exchange = (body: object) => post(service, '/api/v1/auth/ide/token', body, { Authorization: '' });
  // Fetches a fresh code for every attempt, because a failed exchange uses its code up as well.
  // The changes come last and override single fields.
  const withCode = async (changes: object) => {
    const code = (await signIn()).get('code');
    return { grantType: 'authorization_code', code, codeVerifier, redirectUri, ...changes };
  };
  const profile = (token: string) =>
    fetch(`${service.url}/api/v1/auth/me`, { headers: { Authorization: `Bearer ${token}` } });

  expect((await signIn()).get('state')).toBe('my state');
  expect((await exchange(await withCode({ codeVerifier: 'guessed' }))).status).toBe(400);
  expect((await exchange(await withCode({ redirectUri: 'http://127.0.0.1:8/callback' }))).status).toBe(400);

  // Kept in a variable so that the very same request can be sent twice; the second time its code
  // is gone.
  const request = await withCode({});
  const tokens: any = await (await exchange(request)).json();
  expect((await exchange(request)).status).toBe(400);
  expect((await profile(tokens.accessToken)).status).toBe(200);
  expect((await profile('made-up')).status).toBe(401);

  // This drops the token that the service starts with too, so from here on only newly issued ones
  // are accepted.
  service.signIn.revokeAccessTokens();
  expect((await profile(tokens.accessToken)).status).toBe(401);
  const refresh = { grantType: 'refresh_token', refreshToken: tokens.refreshToken };
  const renewed: any = await (await exchange(refresh)).json();
  expect((await profile(renewed.accessToken)).status).toBe(200);
  // The refresh token was removed when it was used above, so a repeat gets 400.
  expect((await exchange(refresh)).status).toBe(400);

  // The page still redirects and still returns the state, but brings the error in place of a code.
  service.signIn.refuseWith = 'denied';
  expect(Object.fromEntries(await signIn())).toEqual({ error: 'denied', state: 'my state' });
});

test('the OpenAI sign-in gives tokens that open the usage of their own account only', async () => {
  const service = await serviceForTest();
  const verifier = 'another-verifier';
  const redirect_uri = 'http://localhost:1455/auth/callback';
  const query = new URLSearchParams({
    redirect_uri,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state: 's',
  });
  const page = await fetch(`${service.url}/oauth/authorize?${query}`, { redirect: 'manual' });
  const code = new URL(page.headers.get('location')!).searchParams.get('code')!;
  const form = { grant_type: 'authorization_code', code, redirect_uri, code_verifier: verifier };
  // With URLSearchParams as its body, fetch sends a form rather than JSON, and the service has to
  // parse it as such.
  const answer = await fetch(`${service.url}/oauth/token`, {
    method: 'POST',
    body: new URLSearchParams(form),
  });
  const tokens: any = await answer.json();

  // A JSON Web Token has three parts divided by dots; the claims are the middle one.
  const claims = JSON.parse(Buffer.from(tokens.id_token.split('.')[1], 'base64url').toString());
  expect(claims).toMatchObject({ sub: 'user-1', auth: { chatgpt_account_id: 'account-1' } });
  const usage = (account: string) =>
    fetch(`${service.url}/backend-api/wham/usage`, {
      headers: { Authorization: `Bearer ${tokens.access_token}`, 'ChatGPT-Account-Id': account },
    });
  expect(await (await usage('account-1')).json()).toMatchObject({ account_id: 'account-1' });
  // The token is valid, but the account named in the header isn't the one it was issued for.
  expect((await usage('account-2')).status).toBe(401);
});

test('the remote socket carries frames both ways, for a registered conversation only', async () => {
  const service = await serviceForTest();
  const headers = {
    Authorization: `Bearer ${service.accessToken}`,
    'X-Remote-Request-Id': randomUUID(),
  };
  // Only the first "http" is replaced, which turns the scheme into "ws". The id is encoded here
  // and has to match "my id" after decoding.
  const socketUrl = `${service.url.replace('http', 'ws')}/api/remote/sessions/my%20id/ws`;
  // The ws client reports a refused upgrade as an error whose message contains the HTTP status.
  const refusal = (socket: WebSocket) => new Promise<Error>(resolve => socket.once('error', resolve));
  expect((await refusal(new WebSocket(socketUrl, { headers }))).message).toContain('404');

  await post(service, '/api/remote/sessions/register', { remoteId: 'my id', title: 'Talk' }, headers);
  // Now the conversation exists, but the request has no headers, so the missing token decides.
  expect((await refusal(new WebSocket(socketUrl))).message).toContain('401');

  const session = await service.remote.session();
  // Not awaited yet: it stays pending until a socket is open, and that socket is created on the
  // next line.
  const received = session.message('From the dashboard', { id: 'm1' });
  const socket = new WebSocket(socketUrl, { headers });
  // Listening starts before the connection is open, so a frame sent right after opening isn't
  // missed.
  const first = await new Promise(resolve =>
    socket.once('message', data => resolve(JSON.parse(String(data)))),
  );
  await received;
  expect(first).toEqual({ type: 'message', payload: { id: 'm1', text: 'From the dashboard' } });

  socket.send('{"type":"event","event":"token","data":{"delta":"a","_clientSeq":1}}');
  expect(await session.event('token')).toEqual({ delta: 'a', _clientSeq: 1 });

  session.disconnect();
  // The client has to notice the break by itself, as no closing handshake takes place.
  await new Promise(resolve => socket.once('close', resolve));
  await post(service, '/api/remote/sessions/my%20id/unregister', { remove: true }, headers);
  // The session object fetched earlier is the one that the service marks, so the change is visible
  // here.
  expect(session.unregistered).toBe(true);
});

/**
 * Canned results by tool name. Nothing is read from or run on the disk; the replies expected below
 * repeat these values, such as the title "Boats", the one changed file in the git output and the
 * label "A fault".
 */
const results: Record<string, (args: any) => unknown> = {
  list_dir: () => ({ files: ['src/', 'README.md'] }),
  read_file: ({ target_file }) => ({
    content: target_file === 'README.md' ? '1 | # Boats\n2 | \n3 | Rents out boats.' : 'File not found.',
  }),
  run_terminal_cmd: () => ({ success: true, exitCode: 0, stdout: '## main\n M src/a.ts\n', stderr: '' }),
  AskQuestions: ({ questions }) => ({
    answers: { [questions[0].id]: { selected_option_ids: ['x'], selected_labels: ['A fault'] } },
  }),
};
/**
 * A tool without an entry gets a general success. Its two replacements are what the search_replace
 * case reads back as "2 times".
 */
const runTool: RunTool = (tool, args) => ({
  result: results[tool]?.(args) ?? { success: true, replacements: 2 },
});

// Each row has what the user says, the tools expected in exactly this order, and a pattern for the
// reply. Several rows test the reading of a sentence: a closing full stop isn't part of ".env",
// "please" isn't part of a command or file name, yet it is the term in "Search for please", and
// deleting plan.md doesn't make a plan.
test.each<[said: string, tools: string[], reply: RegExp]>([
  [
    'What is this?',
    ['list_dir', 'read_file', 'run_terminal_cmd'],
    /“Boats”\. Rents out boats\.[^]*1 changed file/,
  ],
  ['How do I run this project?', ['list_dir', 'read_file', 'run_terminal_cmd'], /What I found/],
  ['Run `git status`, please', ['run_terminal_cmd'], /`git status` succeeded/],
  ['Run the tests, please!', ['run_terminal_cmd'], /`npm test` succeeded/],
  ['create a file docs/a.md with "Hi"', ['write_file'], /created `docs\/a\.md`/],
  ['Create a file called .env.', [], /left it as it is/],
  ['Create a file link.txt', [], /left it as it is/],
  ['replace "a b" with c in x.ts', ['search_replace'], /`a b` in `x\.ts`, 2 times/],
  ['Delete old.txt', ['delete_file'], /deleted `old\.txt`/],
  ['Delete plan.md please', ['delete_file'], /deleted `plan\.md`/],
  ['Search for please', ['grep'], /`please` nowhere/],
  ['Ask me something', ['AskQuestions'], /working on\? \*\*A fault\*\*/],
  ['Make a plan', ['CreatePlan'], /ready for your decision/],
  [
    'The plan is approved. Implement it now.',
    ['todo_write', 'list_dir', 'todo_write', 'write_file', 'todo_write'],
    /created `PROJECT-OVERVIEW\.md`/,
  ],
])('without a script, "%s" is done with real tools', async (said, tools, reply) => {
  const workspaceRoot = await folderForTest({ '.env': 'KEY=1', 'package.json': '{}' });
  // The link points to nothing, so a check that follows it would report the name as free; the
  // service must still leave it alone.
  await symlink('nowhere', join(workspaceRoot, 'link.txt'));
  const answer = await chat(await serviceForTest(), said, runTool, { workspaceRoot });
  expect(answer.tools).toEqual(tools);
  expect(answer.reply).toMatch(reply);
});

// Here no package.json gives a command for the tests, so the reply has to ask for one unless the
// sentence names it. The rows tell "the tests" from commands that merely begin alike, such as
// "test -f notes.md" or "tests/all.sh". The last two wrap the sentence in a command block and give
// what the user typed as displayText.
test.each<[said: string, reply: RegExp, displayText?: string]>([
  ['Run the tests.', /can't find out how the tests [^]*Tell me the command/],
  ['Run the test suite', /Tell me the command/],
  ['Run the unit tests again', /Tell me the command/],
  ['Run test -f notes.md', /^`test -f notes\.md` succeeded/],
  ['Run the command test -f notes.md', /^`test -f notes\.md` succeeded/],
  ['Run the tests/all.sh', /^`tests\/all\.sh` succeeded/],
  ['Run the tests with python3 -m unittest, please.', /^`python3 -m unittest` succeeded/],
  ['Run all tests with `go test ./...`', /^`go test \.\/\.\.\.` succeeded/],
  [
    '--- Command: Check ---\n# check\n\nRun the tests\n\nUser input: with pytest -x\n--- End Command ---',
    /^`pytest -x` succeeded/,
    '/check with pytest -x',
  ],
  [
    '--- Command: Check (/check) ---\nRun the tests\n--- End Command ---\n\nUser input: /check with pytest',
    /^`pytest` succeeded/,
    '/check with pytest',
  ],
])(
  'without a script and a package.json, "%s" runs only what it is told',
  async (said, reply, displayText) => {
    // An empty folder, unlike the one in the table before.
    const workspaceRoot = await folderForTest();
    const answer = await chat(await serviceForTest(), said, runTool, { workspaceRoot, displayText });
    expect(answer.reply).toMatch(reply);
  },
);

test('without a script, it explains itself once, and then says what it did not understand', async () => {
  const service = await serviceForTest();
  const { reply } = await chat(service, 'Hello', runTool);
  // The first exchange is sent back as history, from which it can be seen that the explanation was
  // already given.
  const earlier: Message[] = [
    { role: 'user', text: 'Hello' },
    { role: 'assistant', text: reply },
  ];
  const answer = await chat(service, 'Thank you', runTool, { earlier });
  expect(answer.tools).toEqual([]);
  expect(answer.reply).toMatch(/^I don't understand “Thank you”\. Try:/);
});

test('without a script, it changes nothing in ask mode and admits to having no tools', async () => {
  const service = await serviceForTest();
  // The client offers all its tools, so the empty list comes from the mode alone.
  expect((await chat(service, 'Delete old.txt', runTool, { mode: 'ask' })).tools).toEqual([]);
  // Without runTool the client offers no tools, and the reply has to say so.
  expect((await chat(service, 'Hello')).reply).toContain('I have no tools here');
});

test('the contract tells the arguments of each tool that the application offers', async () => {
  // Types are gone at run time, so the contract is read as text.
  const contract = await readFile(join(import.meta.dirname, 'contract.ts'), 'utf8');
  // Takes the lines up to the first closing brace at the start of a line, which ends the
  // interface; braces of nested types are indented and don't stop it.
  const [, told] = /interface ToolArguments {\n(.+?)\n}/s.exec(contract)!;
  // Exactly two spaces of indentation pick the tool names and pass over the arguments nested
  // deeper. Arrays are compared in order, so the contract has to list the tools in the same
  // sequence as the application.
  expect([...told.matchAll(/^ {2}(\w+):/gm)].map(([, name]) => name)).toEqual(CLI_SUPPORTED_TOOLS);
});
