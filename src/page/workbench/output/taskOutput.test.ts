import { expect, test } from 'vitest';
import { addOutput, NO_OUTPUT, readUpToNow } from './taskOutput.ts';
import { taskOutputStatus } from './TaskOutputView.tsx';

test('keeps the last 400,000 characters, from the beginning of a line on', () => {
  const lines = Array.from({ length: 60_000 }, (_, line) => `line ${line}\n`);
  const first = addOutput(NO_OUTPUT, { text: lines.slice(0, 30_000).join(''), truncatedHead: false });
  expect(first).toEqual({ text: lines.slice(0, 30_000).join(''), trimmed: false });
  const both = addOutput(first, { text: lines.slice(30_000).join(''), truncatedHead: false });
  expect(both.trimmed).toBe(true);
  expect(both.text).toMatch(/^line \d+\n/);
  expect(both.text).toMatch(/\nline 59999\n$/);
  expect(both.text.length).toBeGreaterThan(399_980);
  const oneLine = addOutput(both, { text: 'x'.repeat(400_001), truncatedHead: false });
  expect(oneLine.text).toBe('x'.repeat(400_000));
  const ended = addOutput(oneLine, { text: '\n', truncatedHead: false });
  expect(ended.text).toBe(`${'x'.repeat(399_999)}\n`);
});

test.each(['running', 'completed'] as const)(
  'of much output that is new, the end is read: %s',
  async status => {
    const end = 10_000_000;
    const state = { command: 'make', startedAt: '', status, text: '', truncatedHead: false };
    const asked: number[] = [];
    let next = 1000;
    const read = async (offset: number) => {
      asked.push(offset);
      const nextOffset = offset === 0 ? end : Math.min(end, offset + 500_000);
      return { ...state, nextOffset };
    };
    await readUpToNow(next, read, part => (next = part!.nextOffset));
    expect(asked.slice(0, 3)).toEqual([1000, 501_000, 0]);
    expect([next, asked.length]).toEqual([end, status === 'running' ? 3 : 4]);
  },
);

test.each([
  [{ status: 'running' }, 'Running · 1m 15s', 'running'],
  [{ status: 'completed', exitCode: 0, endedAt: '2026-01-01T00:00:09.500Z' }, 'Done · 9s', 'done'],
  [{ status: 'completed', exitCode: 0 }, 'Done', 'done'],
  [{ status: 'completed', exitCode: 2 }, 'Failed · exit 2', 'failed'],
  [{ status: 'completed', exitCode: 130 }, 'Stopped', 'stopped'],
] as const)('a command that is %j reads "%s"', (state, label, tone) => {
  const info = { command: 'make', startedAt: '2026-01-01T00:00:00Z', ...state };
  expect(taskOutputStatus(false, info, Date.parse('2026-01-01T00:01:15Z'))).toEqual({ label, tone });
});
