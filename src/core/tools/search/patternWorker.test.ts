/*
 * Puts patterns to real worker threads and checks their answers, the time limit, and that a
 * waiting thread holds nothing open.
 */
import { expect, onTestFinished, test } from 'vitest';
import { PatternWorker } from './patternWorker.ts';

function patternWorker(pattern: string, flags = '') {
  const worker = new PatternWorker('the pattern', pattern, flags);
  onTestFinished(() => worker.dispose());
  return worker;
}

test('an idle one does not keep the application from ending', async () => {
  const openPorts = () => process.getActiveResourcesInfo().filter(name => name === 'MessagePort').length;
  const before = openPorts();
  await patternWorker('a').firstMatch('a');
  expect(openPorts()).toBe(before);
});

test('finds the first match, and every match with empty ones among them', async () => {
  expect(await patternWorker('^b.*', 'm').firstMatch('ab\nbc\nbd')).toBe('bc');
  // The first character is there to be looked back at: it shows that "b" starts no line.
  expect(await patternWorker('^b', 'm').firstMatch('ab', 1)).toBeNull();
  // In "axx" the pattern matches nothing at 0, "xx" at 1 and nothing again at the end, 3. An empty
  // match must push the search on, or it would never finish.
  expect(await patternWorker('x*').allMatches(['axx', ''])).toEqual([[0, 1, 3], [0]]);
});

test('gives up on a pattern that takes for ever, while the main thread goes on', async () => {
  // Fifty "a" before a "!" can be split among the nested repeats in exponentially many ways, and
  // each fails.
  const worker = patternWorker('(a+)+$');
  let ticks = 0;
  const ticking = setInterval(() => ticks++, 50);
  const hopeless = worker.firstMatch('a'.repeat(50) + '!');
  await expect(hopeless).rejects.toThrow('the pattern exceeded its matching time budget');
  clearInterval(ticking);
  expect(ticks).toBeGreaterThan(5);
  // The first failure ends the worker for good, even for a harmless text.
  await expect(worker.firstMatch('a')).rejects.toThrow('the pattern exceeded its matching time budget');
});
