/*
 * Checks that switchModel turns a list of enabled models into overrides and changes the outcome
 * for one model alone.
 */
import { expect, test } from 'vitest';
import { isModelEnabled } from '../../protocol/settings/modelValues.ts';
import { switchModel } from './modelSwitch.ts';

const models = [
  { value: 'a', defaultEnabled: true },
  { value: 'b', defaultEnabled: true },
  { value: 'c', defaultEnabled: false },
];
const off = { enabled: false };
const on = { enabled: true };

// In the first row the list holds just 'a', so 'b', on by default, needs an override to stay off.
// 'gone' isn't among the models and keeps its override.
test.each([
  ['a list', { enabledModelIds: ['a'], modelOverrides: {} }, 'c', true, { b: off, c: on }],
  [
    'a list and overrides',
    { enabledModelIds: ['a'], modelOverrides: { b: on, gone: off } },
    'c',
    true,
    { gone: off, c: on },
  ],
  ['overrides', { enabledModelIds: [], modelOverrides: { a: off } }, 'a', true, {}],
  ['no choice yet', { enabledModelIds: [], modelOverrides: {} }, 'a', false, { a: off }],
])('with %s, a switch changes one model', (_, choice, value, enabled, modelOverrides) => {
  const changed = switchModel(choice, models, value, enabled);
  expect(changed).toEqual({ enabledModelIds: [], modelOverrides });
  for (const model of models) {
    // The other models are held against the choice before the switch.
    const expected = model.value === value ? enabled : isModelEnabled(model, choice);
    expect(isModelEnabled(model, changed)).toBe(expected);
  }
});
