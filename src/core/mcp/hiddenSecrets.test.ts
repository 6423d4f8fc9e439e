/*
 * Checks that secrets from a server's config or credential are replaced by "[hidden]" in texts,
 * collected output and errors, and that long output and errors are cut short.
 */
import { expect, test } from 'vitest';
import { HiddenSecrets } from './hiddenSecrets.ts';

// `PLACE` doesn't sound like a secret, so its value must stay readable, as must the number.
test.each([
  [
    'variables that sound like it',
    { command: 'c', args: [], env: { MY_TOKEN: 'abcdefgh', PLACE: 'harbour-1' } },
  ],
  ['headers, also without their scheme', { url: 'u', headers: { Authorization: 'Bearer abcdefgh' } }],
])('hides %s', (_, config) => {
  expect(new HiddenSecrets(config).hide('In harbour-1: abcdefgh, 1234567')).toBe(
    'In harbour-1: [hidden], 1234567',
  );
});

test('hides a credential and the tokens in it', () => {
  const credential = 'a-grant\n{"access":"access-1","refresh":"refresh-1"}';
  const secrets = new HiddenSecrets({ url: 'u' }, credential);
  expect(secrets.hide(`${credential} access-1 refresh-1`)).toBe('[hidden] [hidden] [hidden]');
});

// The secret arrives in two pieces. With its mark the text has 9 + `rest` characters, so 4087 dots
// just fit into 4096, and longer runs move the cut through the mark.
test('a secret shows in no part, wherever the output is cut', () => {
  const secrets = new HiddenSecrets({ command: 'c', args: [], env: { KEY: 'abcdefghij' } });
  for (let rest = 4080; rest < 4110; rest++) {
    const output = secrets.collectOutput();
    for (const text of ['x', 'abcde', 'fghij', '.'.repeat(rest)]) output.add(text);
    expect(output.end()).toMatch(/^x?(\[?hidden\]|[hidden]*\])?\.+$/);
    expect(output.end().length).toBeLessThanOrEqual(4096);
  }
});

test('says why a server could not be reached', () => {
  const cause = Object.assign(new Error(''), { code: 'ECONNREFUSED' });
  const error = new HiddenSecrets({ url: 'u' }).clean(new TypeError('fetch failed', { cause }));
  expect(error.message).toBe('fetch failed: ECONNREFUSED');
});

test('cuts what a server answered with a whole page', () => {
  const error = new HiddenSecrets({ url: 'u' }).clean(new Error(`Refused: ${'x'.repeat(5_000_000)}`));
  expect(error.message).toMatch(/^Refused: x+$/);
  // The stack repeats the message, so both must be cut.
  expect(error.message.length + error.stack!.length).toBeLessThan(50_000);
});
