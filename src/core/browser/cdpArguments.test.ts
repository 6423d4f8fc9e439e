/*
 * Pins down which `browser_cdp` calls get through validation and with which message others fail.
 * The first table spreads its rows over a `command` action and matches part of the error text, so
 * several rows also fix the order of the checks. A second test covers calls that must pass, and
 * the last table shows how origins are normalised or refused.
 */
import { expect, test } from 'vitest';
import { parseAuthorizedOrigin, validateBrowserCdpArgs } from './cdpArguments.ts';

/**
 * Complete but for `authorizedOrigins`, so rows that spread it get as far as the origin check.
 */
const script = { method: 'Page.addScriptToEvaluateOnNewDocument', source: '1' };
const media = { method: 'Emulation.setEmulatedMedia' };

// `toString` and `constructor` are names that plain objects inherit; they must be refused like
// unknown ones, whether as method, argument or media feature.
test.each([
  [{}, 'A CDP command requires method.'],
  [{ method: 'Input.dispatchKeyEvent' }, 'Invalid argument: method'],
  [{ method: 'toString' }, 'Invalid argument: method'],
  [{ method: 'DOM.getDocument', constructor: 1 }, 'Invalid argument: constructor'],
  [{ method: 'DOM.getOuterHTML', selector: 'p' }, 'DOM.getOuterHTML does not accept selector.'],
  [{ method: 'DOM.getOuterHTML' }, "DOM.getOuterHTML requires nodeId from this document's DOM inspection."],
  [{ method: 'DOM.querySelector', nodeId: 'a' }, 'DOM.querySelector requires selector (1–1000 characters).'],
  [
    { method: 'Runtime.evaluate', expression: '' },
    'Runtime.evaluate requires expression (1–16000 characters).',
  ],
  [{ ...script }, 'authorizedOrigins must be 1–8 non-empty strings.'],
  [
    { ...script, authorizedOrigins: ['http://a.test', 'http://a.test/path'] },
    'without credentials or paths.',
  ],
  [{ method: 'Emulation.setDeviceMetricsOverride', width: 800 }, 'height must be an integer from 1 to 4320.'],
  [media, 'Emulation.setEmulatedMedia requires media and/or features.'],
  [
    { ...media, features: [{ name: 'prefers-color-scheme', value: 'reduce' }] },
    'Supported media features are',
  ],
  [{ ...media, features: [{ name: 'constructor', value: 'name' }] }, 'Supported media features are'],
  [
    { ...media, features: [{ name: 'hover', value: 'none', more: 1 }] },
    'Media features only accept name and value.',
  ],
  [{ ...media, features: [null] }, 'Each media feature must be { name, value }.'],
])('refuses %j', (args, message) => {
  expect(() => validateBrowserCdpArgs({ action: 'command', ...args })).toThrow(message);
});

test('takes whole calls, and console actions only by themselves', () => {
  for (const args of [
    { ...script, authorizedOrigins: ['http://a.test', 'about:blank'], runImmediately: true },
    { ...media, media: '', features: [] },
    { method: 'DOM.getDocument', depth: 8 },
  ]) {
    // Passing means not throwing, so there is nothing to expect.
    validateBrowserCdpArgs({ viewId: 'browser:1', action: 'command', ...args });
  }
  validateBrowserCdpArgs({ action: 'read_console', viewId: 'browser:1' });
  // `depth` is a known name, so this call gets past the first check and fails on the console rule.
  expect(() => validateBrowserCdpArgs({ action: 'clear_console', depth: 1 })).toThrow('Console actions');
});

test.each([
  ['https://a.test/', 'https://a.test'],
  ['http://A.test:80', 'http://a.test'],
  ['about:blank', 'about:blank'],
  ['http://user@a.test', null],
  ['http://a.test/?', null],
  ['file:///', null],
  ['a.test', null],
])('%s names the origin %s', (value, origin) => {
  // No message is asked for, since `a.test` fails in `new URL` itself.
  if (origin) expect(parseAuthorizedOrigin(value)).toBe(origin);
  else expect(() => parseAuthorizedOrigin(value)).toThrow();
});
