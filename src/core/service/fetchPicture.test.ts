import { expect, test } from 'vitest';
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
