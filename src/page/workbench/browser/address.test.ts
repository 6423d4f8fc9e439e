import { expect, test } from 'vitest';
import { describeLoadError, normalizeAddressInput } from './address.ts';

test.each([
  ['  ', ''],
  ['localhost', 'http://localhost'],
  ['LOCALHOST:5173/app?a=1', 'http://LOCALHOST:5173/app?a=1'],
  ['0.0.0.0#top', 'http://0.0.0.0#top'],
  ['my_server.test:8080', 'http://my_server.test:8080'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['example.com/a:1', 'https://example.com/a:1'],
  ['HTTP://example.com', 'HTTP://example.com'],
  ['about:blank', 'about:blank'],
  ['file:///etc/passwd', 'https://file:///etc/passwd'],
])('the address bar takes "%s" for "%s"', (typed, url) => {
  expect(normalizeAddressInput(typed)).toBe(url);
});

test.each([
  ['ERR_CONNECTION_REFUSED', 'localhost:3000 refused the connection. Make sure the server is running.'],
  ['ERR_NAME_NOT_RESOLVED', 'We couldn’t find localhost:3000. Check the address.'],
  ['ERR_CONNECTION_TIMED_OUT', 'localhost:3000 took too long to respond.'],
  ['ERR_CERT_DATE_INVALID', 'We couldn’t load localhost:3000. ERR_CERT_DATE_INVALID'],
])('%s is explained', (description, text) => {
  expect(describeLoadError({ code: -1, description, url: 'http://localhost:3000/a' })).toBe(text);
});
