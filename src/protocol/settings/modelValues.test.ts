import { expect, test } from 'vitest';
import {
  filterModelsBySettings,
  getAvailableGatewayIdsForModelValue,
  resolveDesktopNewSessionModel,
} from './modelValues.ts';

test.each([
  [' codex:gpt?effort=high', ['codex']],
  ['large?thinking=on', ['first', 'second']],
  ['small', []],
  [undefined, []],
])('the model value %j can run through the gateways %j', (value, gateways) => {
  const models = [
    null,
    { value: 'large', availableGatewayIds: [' first ', '', 'second'] },
    { value: 'small' },
    { value: 'codex:gpt', availableGatewayIds: ['first'] },
  ];
  expect(getAvailableGatewayIdsForModelValue(value, models)).toEqual(gateways);
});

test.each<[string, string[], string]>([
  ['large?context=1m', ['small', 'large'], 'large?context=1m'],
  ['gone', ['first', 'fallback'], 'fallback'],
  ['gone', ['first'], 'first'],
  [' gone ', [], 'gone'],
])('a new conversation that wishes for %j where %j are enabled gets %j', (wished, enabled, model) => {
  const models = enabled.map(value => ({ value }));
  expect(resolveDesktopNewSessionModel(wished, models, undefined, 'fallback')).toBe(model);
});

const offered = [
  { value: 'auto' },
  { value: 'codex:Auto', defaultEnabled: false },
  { value: 'a' },
  { value: 'b', defaultEnabled: false },
  { value: 'c' },
  { value: 1 },
  null,
];

test.each([
  [[], {}, ['auto', 'codex:Auto', 'a', 'c']],
  [['b'], {}, ['auto', 'codex:Auto', 'b']],
  [['b', 'c'], { c: { enabled: false }, a: { enabled: true } }, ['auto', 'codex:Auto', 'a', 'b']],
])('with the list %j and the switches %j it enables %j', (enabledModelIds, modelOverrides, expected) => {
  const enabled = filterModelsBySettings(offered, { models: { enabledModelIds, modelOverrides } });
  expect(enabled.map(model => model?.value)).toEqual(expected);
});
