import { expect, test } from 'vitest';
import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import { RunEvents } from './runEvents.ts';

test('hours of work are told again without what files held', () => {
  const events = new RunEvents();
  events.begin({ type: 'run_started', sessionId: 'a', requestId: 'r' });
  const contents = 'x'.repeat(100_000);
  const tell = (event: object) => events.add({ sessionId: 'a', ...event } as ChatEvent);
  const call = (tool: string, args: object, result: object) => {
    const described = { toolId: tool, toolCallId: tool, tool, args };
    tell({ type: 'tool_request', ...described });
    tell({ type: 'tool_result', ...described, result: { toolId: tool, result } });
  };
  call('read_file', { target_file: 'a.txt' }, { success: true, contents });
  call('run_terminal_cmd', { command: 'ls' }, { stdout: 'a.txt' });
  for (const text of ['x', contents]) {
    tell({ type: 'file_edit_progress', progress: { tool: 'write_file', lines: [{ sign: '+', text }] } });
  }
  expect(events.retell().at(-1)).toMatchObject({ progress: { lines: [{ text: contents }] } });
  call('write_file', { file_path: 'a.txt', contents }, { success: true });
  for (const delta of ['One', ' two']) tell({ type: 'token', delta });

  expect(JSON.stringify(events.retell()).length).toBeLessThan(3000);
  expect(events.retell()).toMatchObject([
    { type: 'run_started' },
    { args: { target_file: 'a.txt' } },
    { result: { result: { success: true } } },
    { args: { command: 'ls' } },
    { result: { result: { stdout: 'a.txt' } } },
    { args: { file_path: 'a.txt' } },
    { result: { result: { success: true } } },
    { delta: 'One two' },
  ]);
});

test('what ends while the page loads is told to the next one, once; nobody keeps it for a closed window', () => {
  const events = new RunEvents();
  const run = () => {
    events.begin({ type: 'run_started', sessionId: 'a', requestId: 'r' });
    events.add({ type: 'token', sessionId: 'a', delta: 'Done' });
    events.add({ type: 'run_stopped', sessionId: 'a', requestId: 'r' });
    return events.retell().map(({ type }) => type);
  };
  expect(run()).toEqual([]);
  events.onPageEnded();
  expect(run()).toEqual(['run_started', 'token', 'run_stopped']);
  expect(run()).toEqual([]);
  events.onPageEnded();
  events.forgetUnheard();
  expect(run()).toEqual([]);
});
