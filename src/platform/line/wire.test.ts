/*
 * Sends values through pack and unpack and expects the same back, then checks that what is no data
 * throws.
 */
import { expect, test } from 'vitest';
import { pack, unpack } from './wire.ts';

test.each([
  ['undefined', undefined],
  ['nested gaps', { a: undefined, list: [1, undefined, { b: undefined }], none: null }],
  ['numbers that JSON lacks', [NaN, Infinity, -Infinity, 0]],
  ['dates and long numbers', { at: new Date(5), big: 2n ** 70n }],
  ['bytes', { bytes: Uint8Array.from({ length: 300 }, (_, n) => n) }],
  ['broken pairs of characters', 'a\ud800b'],
  ['names that mean something to the language', JSON.parse('{"__proto__": {"x": 1}, "constructor": null}')],
])('%s arrive as they were', (_case, value) => {
  // Unlike toEqual, this tells a key that holds undefined from a missing one.
  expect(unpack(pack(value))).toStrictEqual(value);
});

test('what is no data is refused, with its place', () => {
  // Keys and array indexes join with dots.
  expect(() => pack({ list: [1, { run: () => {} }] })).toThrow('A function cannot be sent (at list.1.run).');
  expect(() => pack(new Map())).toThrow('A Map cannot be sent.');
});
