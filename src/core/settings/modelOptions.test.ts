/*
 * Feeds both normalizers a mix of good, wrong and missing fields and compares all that comes out.
 */
import { expect, test } from 'vitest';
import { normalizeGatewayDescriptors, normalizeModelOptions } from './modelOptions.ts';

test('takes what is right of the descriptions that the service sends', () => {
  const entries = [
    { label: ' A ', value: 'a', maxImages: '3', reasoning: true, availableGatewayIds: [' x ', 1, ''] },
    { label: ' ', value: 'b' },
    'c',
  ];
  // The strict comparison also fails on a key that is present but undefined, so `maxImages: '3'`
  // must vanish altogether, not just lose its value.
  expect(normalizeModelOptions(entries)).toStrictEqual([
    { label: 'A', value: 'a', reasoning: true, availableGatewayIds: ['x'] },
  ]);
  const gateways = [{ id: 'g', label: 'G', authStrategy: 'magic', catalogSource: 1 }, { id: 'h' }];
  expect(normalizeGatewayDescriptors(gateways)).toStrictEqual([
    { id: 'g', label: 'G', authStrategy: 'backend', catalogSource: 'platform' },
  ]);
  expect(normalizeModelOptions({})).toEqual([]);
});
