/*
 * Checks the two steps that entered values go through, trimming by filledValues and then the
 * strict look by validateConnectValues, and that connectValuesValid gives the same verdict as both
 * in a row. Most cases share a form of one required input, token, and one optional, team.
 */
import { expect, test } from 'vitest';
import type { PluginConnectField } from '../../protocol/settings/plugins.ts';
import { connectValuesValid, filledValues, validateConnectValues } from './connectValues.ts';

const field = (id: string, required: boolean): PluginConnectField => ({
  id,
  required,
  title: id,
  help: '',
  sensitive: false,
  stage: 'connect',
});
const inputs = [field('token', true), field('team', false)];

// Trimming comes first, so the two blanks end as a missing token, while the tab and the line break
// stand inside the text, where trimming can't reach them.
test.each<[string, Record<string, string>]>([
  ['a required value that is missing', { team: 'a' }],
  ['nothing but blanks', { token: '  ' }],
  ['a value that is too long', { token: 'x'.repeat(4097) }],
  ['a tab', { token: 'a\tb' }],
  ['a line break', { token: 'a\nb' }],
  ['a variable', { token: 'a$HOME' }],
  ['a variable in braces', { token: 'a${1}' }],
])('%s is refused before it is sent', (_what, values) => {
  expect(connectValuesValid(inputs, values)).toBe(false);
  expect(() => validateConnectValues(inputs, filledValues(inputs, values))).toThrow(
    'Enter the required fields.',
  );
});

test('blanks that were copied along are left out', () => {
  const copied = { token: ' a b\u00a0\n', team: ' ' };
  expect(connectValuesValid(inputs, copied)).toBe(true);
  expect(filledValues(inputs, copied)).toEqual({ token: 'a b' });
});

test('what may be sent goes as it was entered, without what was left empty', () => {
  // 4006 characters, under the limit of 4096. A dollar before a digit and a brace that is never
  // closed don't count as variables.
  const token = `${'x'.repeat(4000)} $5 ${'${'}`;
  expect(validateConnectValues(inputs, { token, team: '' })).toEqual({ token });
  // Nothing is required here; five inputs alone are refused, as a form has at most four.
  const tooMany = ['a', 'b', 'c', 'd', 'e'].map(id => field(id, false));
  expect(connectValuesValid(tooMany, {})).toBe(false);
  expect(() => validateConnectValues(inputs, { token, other: 'x' })).toThrow();
});
