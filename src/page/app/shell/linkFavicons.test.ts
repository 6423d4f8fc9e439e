/*
 * Checks that a web link is cut down to its scheme and lower-case host without the closing dot,
 * and that private or unusable addresses give an empty string.
 */
import { expect, test } from 'vitest';
import { faviconUrlFor } from './linkFavicons.ts';

test.each([
  ['HTTPS://Docs.Example.COM./a?b#c', 'https://icons.test/?domain=https%3A%2F%2Fdocs.example.com&sz=32'],
  ['http://10.0.0.1/', ''],
  ['http://[::1]/', ''],
  ['http://intranet/', ''],
  ['http://printer.local/', ''],
  ['http://nas.home.arpa/', ''],
  ['ftp://example.com/', ''],
  ['no address', ''],
])('the icon service hears of %s only what it may know', (link, address) => {
  expect(faviconUrlFor(link, 'https://icons.test/')).toBe(address);
});
