import { expect, test } from 'vitest';
import { collectGarbage } from '../../../testing/collectGarbage.ts';
import { startHttpsServer } from '../../../testing/httpsServer.ts';
import type { Answer } from '../../../testing/service/http.ts';
import { fetchDirectly } from './fetchDirectly.ts';

test('a redirect is refused, and an answer that goes on and on can be given up', async () => {
  const moved: Answer = { status: 302, headers: { location: '/' } };
  const endless: Answer = { headers: { 'Content-Length': '1000' }, body: 'It begins' };
  const address = await startHttpsServer(({ path }) => (path === '/moved' ? moved : endless));
  await expect(fetchDirectly(`${address}/moved`)).rejects.toThrow('fetch failed');
  const stop = new AbortController();
  const response = await fetchDirectly(address, { signal: stop.signal });
  const outcome = expect(response.text()).rejects.toThrow('aborted');
  await collectGarbage();
  stop.abort();
  await outcome;
});
