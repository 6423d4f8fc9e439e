import { expect, test } from 'vitest';
import { getAvailableGatewayIdsForModelValue, resolveDesktopNewSessionModel } from './modelValues.ts';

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
