import { expect, test, vi } from 'vitest';
import { transcriptOptions } from './highlight.ts';
import { HighlightCache } from './HighlightCache.ts';

const ts = transcriptOptions('ts');

test('highlights the same code once, however many ask at a time', async () => {
  const highlight = vi.fn(async (code: string) => `<${code}>`);
  const cache = new HighlightCache(highlight);
  expect(cache.get('a', ts)).toBe('');
  // The second call comes while the first is pending and shares its promise; "ts" and "TS" lead to
  // the same key.
  expect(
    await Promise.all([cache.highlight('a', ts), cache.highlight('a', transcriptOptions('TS'))]),
  ).toEqual(['<a>', '<a>']);
  expect(cache.get('a', ts)).toBe('<a>');
  expect(highlight).toHaveBeenCalledTimes(1);
  // Another theme makes another key, so the same code is highlighted again.
  await cache.highlight('a', { lang: 'ts', theme: 'github-light' });
  expect(highlight).toHaveBeenCalledTimes(2);
});

test('tries again what has failed', async () => {
  const highlight = vi.fn().mockRejectedValueOnce(new Error('no such language')).mockResolvedValue('html');
  const cache = new HighlightCache(highlight);
  await expect(cache.highlight('a', ts)).rejects.toThrow('no such language');
  expect(await cache.highlight('a', ts)).toBe('html');
});

test('forgets what was not used for longest', async () => {
  const cache = new HighlightCache(async code => code.repeat(100), 300);
  await cache.highlight('a', ts);
  await cache.highlight('b', ts);
  // Moves "a" behind "b". Three results of 100 characters and their keys exceed 300, so "c" pushes
  // out "b".
  await cache.highlight('a', ts);
  await cache.highlight('c', ts);
  expect(['a', 'b', 'c'].map(code => cache.get(code, ts) !== '')).toEqual([true, false, true]);
});
