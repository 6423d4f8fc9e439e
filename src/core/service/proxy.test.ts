import { createServer } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { Agent, fetch as fetchOfPackage, getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import { RemoteControlClient } from './remote/remoteControlClient.ts';
import { agentOfEnvironment, useProxyOfEnvironment } from './proxy.ts';

/** The environment names it, and it finds the stand-in service behind every name. */
async function proxyForTest() {
  const service = await serviceForTest();
  const port = Number(new URL(service.url).port);
  const asked: string[] = [];
  const tunnels: Duplex[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url!);
    void fetchOfPackage(service.url + new URL(request.url!).pathname, { dispatcher: new Agent() })
      .then(answer => answer.text())
      .then(text => response.end(text));
  }).on('connect', (request, socket) => {
    asked.push(request.url!);
    const target = connect(port, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      target.pipe(socket).pipe(target);
    });
    target.on('error', () => {});
    socket.on('error', () => {});
    tunnels.push(socket);
  });
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  const before = getGlobalDispatcher();
  onTestFinished(() => {
    setGlobalDispatcher(before);
    vi.unstubAllEnvs();
    proxy.closeAllConnections();
    for (const tunnel of tunnels) tunnel.destroy();
    proxy.close();
  });
  // Without "http://", as most programs take it.
  vi.stubEnv('HTTP_PROXY', `127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  vi.stubEnv('NO_PROXY', 'intranet.example');
  useProxyOfEnvironment();
  return { service, asked };
}

test('requests go through the proxy of the environment, but not those to this computer', async () => {
  const { service, asked } = await proxyForTest();
  for (const [name, send] of [
    ['one', fetch],
    ['two', fetchOfPackage],
  ] as const) {
    expect(await (await send(`http://${name}.example/api/health`)).json()).toEqual({ ok: true });
    expect(asked.splice(0)).toHaveLength(1);
    expect(await (await send(`${service.url}/api/health`)).json()).toEqual({ ok: true });
    expect(asked).toEqual([]);
  }
});

test('so do the connection of remote control and pictures from the web', async () => {
  const { service, asked } = await proxyForTest();
  const onConnectionChange = vi.fn();
  const client = new RemoteControlClient({
    backendUrl: 'http://dashboard.example',
    authToken: service.accessToken,
    remoteId: 'one',
    onConnectionChange,
  });
  onTestFinished(() => client.dispose());
  const presence = { workspaceRoot: '/boats', model: 'auto', mode: 'agent', status: 'idle' } as const;
  await client.register(presence);
  const ignore = () => {};
  client.startHeartbeatLoop({
    getPresence: () => presence,
    onMessage: ignore,
    onPromptResponse: ignore,
    onConfigChange: ignore,
    onCancel: ignore,
  });
  await vi.waitFor(() => expect(onConnectionChange).toHaveBeenCalledWith(true));
  // The request and the connection.
  expect(asked.splice(0)).toEqual(['dashboard.example:80', 'dashboard.example:80']);

  const { fetchPicture } = await import('./fetchPicture.ts');
  // The stand-in has no certificate.
  await expect(fetchPicture('https://pictures.example/a.png')).rejects.toThrow();
  expect(asked).toEqual(['pictures.example:443']);
  await expect(fetchPicture('https://intranet.example/a.png')).rejects.toThrow();
  expect(asked).toHaveLength(1);
});

test('a proxy that cannot be used is left out, and its password told nobody', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const address of ['http://', 'gopher://user:secret@proxy', 'http://user:secret%@proxy:80']) {
    vi.stubEnv('HTTPS_PROXY', address);
    expect(() => agentOfEnvironment()).not.toThrow();
  }
  expect(warn).toHaveBeenCalledTimes(3);
  expect(warn.mock.calls.join()).not.toContain('secret');
});
