import { expect, test } from 'vitest';
import { filterModelsBySettings } from '../../protocol/modelValues.ts';
import { normalizeGatewayDescriptors, normalizeModelOptions } from './modelOptions.ts';

const models = [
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
  const enabled = filterModelsBySettings(models, { models: { enabledModelIds, modelOverrides } });
  expect(enabled.map(model => model?.value)).toEqual(expected);
});

test('takes what is right of the descriptions that the service sends', () => {
  const entries = [
    { label: ' A ', value: 'a', maxImages: '3', reasoning: true, availableGatewayIds: [' x ', 1, ''] },
    { label: ' ', value: 'b' },
    'c',
  ];
  expect(normalizeModelOptions(entries)).toStrictEqual([
    { label: 'A', value: 'a', reasoning: true, availableGatewayIds: ['x'] },
  ]);
  const gateways = [{ id: 'g', label: 'G', authStrategy: 'magic', catalogSource: 1 }, { id: 'h' }];
  expect(normalizeGatewayDescriptors(gateways)).toStrictEqual([
    { id: 'g', label: 'G', authStrategy: 'backend', catalogSource: 'platform' },
  ]);
  expect(normalizeModelOptions({})).toEqual([]);
});
