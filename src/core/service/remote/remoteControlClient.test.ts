import { expect, onTestFinished, test, vi } from 'vitest';
import { serviceForTest } from '../../../../testing/service/forTests.ts';
import type { StandInService } from '../../../../testing/service/standInService.ts';
import {
  buildWebSocketUrl,
  RemoteControlClient,
  type RemoteControlOptions,
  type RemotePresence,
} from './remoteControlClient.ts';

const presence: RemotePresence = { workspaceRoot: '/boats', model: 'auto', mode: 'agent', status: 'idle' };
const model = { value: 'auto', label: 'Auto', maxImages: 'many', reasoning: true, secret: 'x' };

function clientFor(service: StandInService, options: Partial<RemoteControlOptions> = {}) {
  const client = new RemoteControlClient({
    backendUrl: service.url,
    authToken: service.accessToken,
    remoteId: 'my id',
    ...options,
  });
  onTestFinished(() => client.dispose());
  return client;
}

const callbacks = () => ({
  getPresence: () => presence,
  onMessage: vi.fn(),
  onPromptResponse: vi.fn(),
  onConfigChange: vi.fn(),
  onCancel: vi.fn(),
});

const requestsTo = (service: StandInService, end: string) =>
  service.requests.filter(({ path }) => path.endsWith(end));

test('requests go below the path of the service, the socket to its root; tokens go out merged and in order', async () => {
  const service = await serviceForTest();
  // The service knows the conversation at its root as well.
  await clientFor(service).register(presence);
  service.answer('/base/', { body: { session: { attachUrl: ' https://dashboard.example/1 ' } } }, Infinity);
  const client = clientFor(service, { backendUrl: `${service.url}/base/` });
  await client.register({ ...presence, title: 'Boats', availableModels: [model] });
  expect(client.getShareableUrl()).toBe('https://dashboard.example/1');
  const { body } = await service.request('/base/api/remote/sessions/register');
  expect(body).toEqual({
    ...presence,
    remoteId: 'my id',
    title: 'Boats',
    availableModels: [{ value: 'auto', label: 'Auto', reasoning: true }],
  });

  client.startHeartbeatLoop(callbacks());
  await client.emitEvent('status', { status: 'processing' });
  for (const delta of ['a', 'b', 'c']) void client.emitEvent('token', { delta });
  void client.emitEvent('tool_request', { tool: 'grep' });
  void client.emitEvent('reasoning', { delta: 'd' });
  void client.emitEvent('token', { delta: 'e' });
  void client.emitEvent('reasoning', { delta: '', done: true });
  void client.emitEvent('token', { delta: 'f' });
  // Nothing follows the last token: it is sent by itself after a moment.
  const dashboard = await service.remote.session();
  await dashboard.event('token', 3);
  void client.emitEvent('token', { delta: 'last' });
  await client.dispose();

  expect(dashboard.frames[0]).toEqual({ type: 'presence', payload: presence });
  expect(dashboard.events.map(({ event, data }) => [event, data._clientSeq, data.delta])).toEqual([
    ['status', 1, undefined],
    ['token', 4, 'abc'],
    ['tool_request', 5, undefined],
    ['reasoning', 6, 'd'],
    ['token', 7, 'e'],
    ['reasoning', 8, ''],
    ['token', 9, 'f'],
    ['token', 10, 'last'],
  ]);
  expect(service.requests.at(-1)).toMatchObject({
    path: '/base/api/remote/sessions/my%20id/unregister',
    body: { remove: true },
  });
  await client.emitEvent('status', { status: 'idle' });
  expect(dashboard.events).toHaveLength(8);
  expect(buildWebSocketUrl('https://host.example/base/?a#b', 'x/y')).toBe(
    'wss://host.example/api/remote/sessions/x%2Fy/ws',
  );
});

test('a lost connection comes back until it holds, and the dashboard learns again how things stand', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const service = await serviceForTest();
  const changes: boolean[] = [];
  const client = clientFor(service, { onConnectionChange: connected => changes.push(connected) });
  await client.register(presence);
  client.startHeartbeatLoop(callbacks());
  const dashboard = await service.remote.session();
  await dashboard.presence();

  service.answer('/api/remote/sessions/my%20id/ws', { status: 503 });
  dashboard.disconnect();
  await dashboard.presence(2);
  expect(changes).toEqual([true, false, false, true]);
  expect(warn).toHaveBeenCalledWith('[Remote] Failed to reconnect socket:', expect.any(Error));

  // An event does not wait for the next attempt, and the presence follows it.
  dashboard.disconnect();
  await vi.waitFor(() => expect(changes).toHaveLength(5));
  await client.emitEvent('status', { status: 'idle' });
  await dashboard.presence(3);
  expect(dashboard.frames.slice(-2).map(({ type }) => type)).toEqual(['event', 'presence']);
});

test('a token that the service refuses for the connection is renewed', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const service = await serviceForTest();
  let token = 'refused';
  const renewAuthToken = vi.fn(async () => (token = service.accessToken));
  const client = clientFor(service, { getAuthToken: () => token, renewAuthToken });
  await client.register(presence);
  token = 'refused later';
  client.startHeartbeatLoop(callbacks());
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toMatch(/ws$/));
  await client.emitEvent('status', { status: 'idle' });
  expect(renewAuthToken.mock.calls).toEqual([['refused'], ['refused later']]);
});

test('a conversation is registered at no other address than the service’s own', async () => {
  const [service, other] = [await serviceForTest(), await serviceForTest()];
  const path = '/api/remote/sessions/register';
  service.answer(path, { status: 308, headers: { Location: other.url + path } });
  await expect(clientFor(service).register(presence)).rejects.toThrow(
    `sends its visitors on to ${other.url}`,
  );
  expect(other.requests).toEqual([]);
});

test('a connection that has died without a word is noticed, and made anew', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const service = await serviceForTest();
  const changes: boolean[] = [];
  const client = clientFor(service, { onConnectionChange: connected => changes.push(connected) });
  await client.register(presence);
  const received = callbacks();
  client.startHeartbeatLoop(received);
  const dashboard = await service.remote.session();
  for (const count of [1, 2, 3, 4]) {
    await dashboard.presence(count);
    await dashboard.pinged(count - 1);
    await vi.advanceTimersByTimeAsync(15_000);
  }
  expect(changes).toEqual([true]);

  // A picture on its way here holds back the answers.
  dashboard.fallSilent();
  for (const count of [1, 2, 3]) {
    await dashboard.cancel();
    await vi.waitFor(() => expect(received.onCancel).toHaveBeenCalledTimes(count));
    await vi.advanceTimersByTimeAsync(15_000);
  }
  expect(changes).toEqual([true]);

  await vi.advanceTimersByTimeAsync(30_000);
  await client.emitEvent('status', { status: 'idle' });
  await dashboard.event('status');
  expect(changes).toEqual([true, false, true]);
});

test.each(['lookup of the access token', 'handshake'])(
  'a stalled %s does not hold up the end',
  async stalled => {
    const service = await serviceForTest();
    let finishLookup = () => {};
    const getAuthToken = vi.fn(async () => service.accessToken);
    const client = clientFor(service, { getAuthToken });
    await client.register(presence);
    if (stalled === 'handshake') service.answer('/api/remote/sessions/my%20id/ws', 'no answer');
    else {
      const lookup = new Promise<string>(resolve => (finishLookup = () => resolve(service.accessToken)));
      getAuthToken.mockReturnValueOnce(lookup);
    }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    client.startHeartbeatLoop(callbacks());
    void client.emitEvent('status', { status: 'idle' });
    if (stalled === 'handshake') await service.request('/api/remote/sessions/my%20id/ws');

    const disposals = [client.dispose(), client.dispose()];
    await vi.advanceTimersByTimeAsync(15_000);
    await Promise.all(disposals);
    vi.useRealTimers();
    finishLookup();
    // Long enough for a connection begun now to reach the service.
    await new Promise(resolve => setTimeout(resolve, 200));
    expect(requestsTo(service, '/unregister')).toHaveLength(1);
    expect(requestsTo(service, '/ws')).toHaveLength(stalled === 'handshake' ? 1 : 0);
    expect((await service.remote.session()).frames).toEqual([]);
  },
);

test('frames that make no sense are passed over, and the next one is acted on', async () => {
  const service = await serviceForTest();
  const client = clientFor(service);
  await client.register(presence);
  const received = callbacks();
  client.startHeartbeatLoop(received);
  const dashboard = await service.remote.session();
  const malformed = [
    ...['', 'no JSON', 'null', '[]', '"message"', '{"type":"unheard of"}', '{"type":"message"}'],
    ...['{"type":"message","payload":null}', '{"type":"message","payload":{"id":"1","text":5}}'],
    ...['{"type":"prompt_response"}', '{"type":"prompt_response","payload":"yes"}'],
    ...['{"type":"config_change"}', '{"type":"config_change","payload":{"model":"","mode":5}}'],
  ];
  for (const frame of malformed) await dashboard.send(frame);
  await dashboard.send('{"type":"message","payload":{"id":"1","text":"Hi","modelOverride":{},"images":"x"}}');
  await dashboard.configure({ mode: 'plan' });
  await dashboard.send('{"type":"viewer_state","payload":{"viewerCount":-1}}');
  await dashboard.cancel();
  await vi.waitFor(() => expect(received.onCancel).toHaveBeenCalled());
  expect(received.onMessage.mock.calls).toEqual([[{ id: '1', text: 'Hi' }]]);
  expect(received.onPromptResponse).not.toHaveBeenCalled();
  expect(received.onConfigChange.mock.calls).toEqual([[{ mode: 'plan' }]]);
});

test.each([
  [{ status: 403, body: 'Not you' }, /^Remote request failed \(403\): Not you$/],
  [{ status: 403, body: { error: 'Not you' } }, /^Remote request failed \(403\): Not you$/],
  [{ status: 502, body: '<html><h1>Bad gateway</h1></html>' }, /^Connection interrupted/],
  [{ body: { session: { attachUrl: ' ' } } }, 'Remote registration did not return an attach URL.'],
  [{ body: '<html>' }, 'Remote request failed (200): the answer is not JSON.'],
  ['broken connection' as const, 'Connection interrupted. Please try again in a moment.'],
])('registering fails when the service answers %j', async (answer, message) => {
  const service = await serviceForTest();
  service.answer('/api/remote/sessions/register', answer);
  await expect(clientFor(service).register(presence)).rejects.toThrow(message);
});

test('the last access token serves as long as no new one can be had', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const service = await serviceForTest();
  const getAuthToken = async () => {
    throw new Error('No network');
  };
  await clientFor(service, { getAuthToken }).register(presence);
  await expect(clientFor(service, { getAuthToken, authToken: ' ' }).register(presence)).rejects.toThrow(
    'Remote control requires an authenticated CLI session.',
  );
});
