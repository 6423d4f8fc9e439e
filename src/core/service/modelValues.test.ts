import { expect, test } from 'vitest';
import { getAvailableGatewayIdsForModelValue } from './modelValues.ts';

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
