import { expect, onTestFinished, test } from 'vitest';
import { startSite } from '../../../testing/site.ts';
import { fetchPicture, isPublic } from './fetchPicture.ts';

test.each([
  ['93.184.216.34', true],
  ['2606:4700::1111', true],
  ['127.0.0.1', false],
  ['10.1.2.3', false],
  ['172.31.0.1', false],
  ['172.32.0.1', true],
  ['192.168.1.1', false],
  ['169.254.169.254', false],
  ['::1', false],
  ['fd00::1', false],
  ['fe80::1', false],
  ['::ffff:127.0.0.1', false],
])('pictures from %s: %s', (address, allowed) => {
  expect(isPublic(address)).toBe(allowed);
});

test.each([
  'http://example.com/a.png',
  'https://127.0.0.1/a.png',
  'https://[::1]/a.png',
  'https://0x7f.1/a.png',
  // Public name, private address.
  'https://localhost/a.png',
])('%s is never asked', async url => {
  await expect(fetchPicture(url)).rejects.toThrow(/No picture is taken|fetch failed/);
});

test('the host that the user has chosen is asked wherever it is, and leads to no other one in a closed network', async () => {
  const asked: string[] = [];
  const site = await startSite(({ url, headers }, response) => {
    asked.push(url!);
    const location = { '/moved': '/a.png', '/away': `http://localhost:${site.port}/a.png` }[url!];
    if (location) return response.writeHead(302, { location }).end();
    response.writeHead(200, { 'content-type': 'image/png' }).end(headers.host);
  });
  onTestFinished(() => site.stop());
  const { host } = new URL(site.address);
  const { type, bytes } = await fetchPicture(`${site.address}/moved`, host);
  expect([type, bytes.toString()]).toEqual(['image/png', host]);
  await expect(fetchPicture(`${site.address}/away`, host)).rejects.toThrow(
    'No picture is taken from localhost',
  );
  expect(asked).toEqual(['/moved', '/a.png', '/away']);
});
