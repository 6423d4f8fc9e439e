/*
 * Moves a `Silence` through attempts on a faked clock and looks at `tooLong` one second before the
 * limit and right at it.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { Silence } from './silence.ts';

beforeEach(() => {
  // `Silence` measures with `performance` and fires by `setTimeout`, so both must move together.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
});

const pass = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);

test('is too long after a minute in all, whoever has waited and been stopped', () => {
  const silence = new Silence();
  silence.beginAttempt();
  pass(20);
  silence.beginAttempt();
  pass(10);
  silence.endAttempt('stopped');
  silence.endAttempt('stopped');
  // Nobody waits.
  pass(100);
  // 20 and 10 seconds have counted, the idle 100 haven't: 29 more make 59.
  silence.beginAttempt();
  pass(29);
  expect(silence.tooLong.aborted).toBe(false);
  pass(1);
  expect(silence.tooLong.aborted).toBe(true);
  silence.endAttempt('stopped');
  silence.beginAttempt();
  expect(silence.tooLong.aborted).toBe(true);
});

test('begins anew once the server has answered, also for those who still wait', () => {
  const silence = new Silence();
  silence.beginAttempt();
  silence.beginAttempt();
  pass(50);
  // Taken before the answer, which keeps a signal that hasn't fired and restarts its minute.
  const { tooLong } = silence;
  silence.endAttempt('answered');
  pass(59);
  expect(tooLong.aborted).toBe(false);
  pass(1);
  expect(tooLong.aborted).toBe(true);
  silence.isTold = true;
  silence.endAttempt('answered');
  expect(silence).toMatchObject({ isTold: false, tooLong: { aborted: false } });
});
