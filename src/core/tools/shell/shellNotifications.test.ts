/*
 * Runs real shell commands in the background and checks which events `ShellNotifications` hands to
 * a conversation, when, and in what order. Most tests build that conversation with a helper whose
 * callbacks stand in for the agent: one says whether it may be disturbed, the other records each
 * delivered batch. A test starts commands through the helper, waits for a number of batches and
 * then looks at their events. The last two tests need no process, as they check the validation of
 * `notify` and the messages made from events.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { isShellNotificationRecord } from '../../../protocol/conversation/shellNotifications.ts';
import type { ShellNotificationEvent } from './shellNotifications.ts';
import {
  awaitShellTask,
  listBackgroundShellTasks,
  runTerminalCommand,
  stopBackgroundShellTask,
} from './backgroundShellManager.ts';
import {
  appendShellNotifications,
  shellTaskIds,
  ShellNotifications,
  validateShellNotify,
} from './shellNotifications.ts';

/** A conversation that is idle unless `busy`; `deliveries` are the events that reached it. */
async function conversationForTest() {
  const home = await scratchHome();
  // Outside Windows `resolveShell` tries SHELL first, so the result doesn't depend on the shell of
  // whoever runs the tests.
  vi.stubEnv('SHELL', '/bin/sh');
  const workspaceRoot = join(home, 'project');
  await mkdir(workspaceRoot);
  const deliveries: ShellNotificationEvent[][] = [];
  const chat = { busy: false, attempts: 0, isCurrent: () => true };
  const notifications = new ShellNotifications(
    () => {
      // Counts every time the session asks, also when it is refused, so a test can tell that an
      // event is ready although nothing was delivered.
      chat.attempts++;
      return !chat.busy;
    },
    async (events, isCurrent) => {
      chat.isCurrent = isCurrent;
      deliveries.push(events);
    },
    () => {},
  );
  const start = async (command: string, notify: unknown): Promise<string> => {
    const args = { command, notify, is_background: true };
    const { task_id } = (await runTerminalCommand(args, workspaceRoot, { notifications })) as any;
    // Several commands sleep far longer than their test lasts and would otherwise go on after it.
    onTestFinished(() => void stopBackgroundShellTask(task_id));
    return task_id;
  };
  const delivered = (count: number) => vi.waitFor(() => expect(deliveries).toHaveLength(count));
  // `Object.assign` gives back `chat` itself, so a test that sets `busy` changes what the callback
  // above reads; a copy would leave the session with the old value.
  return Object.assign(chat, { notifications, deliveries, start, delivered });
}

const onExit = { on: 'exit' };
const onOutput = (pattern: string) => ({ on: 'output', pattern });

// The expected tails follow from the limits. In the first row 5000 + 4 bytes are printed and the
// last 4096 begin within the padding. In the third, "no\n" has 3 characters: 1366 of them make
// 4098, and cutting to 4096 drops the first "no", so the tail begins with a line end. Its pattern,
// `exit_code`, stands in the footer, which must not be searched.
test.each([
  [
    'an exit',
    'printf "%5000s" x; echo " é"; exit 2',
    onExit,
    {
      reason: 'process_exited',
      status: 'completed',
      exit_code: 2,
      output_tail: expect.stringMatching(/^ +x é\n$/),
    },
  ],
  [
    'a match that was written in two parts',
    'printf "rea"; sleep 0.5; echo "dy: 80"; sleep 60',
    onOutput('^ready: \\d+$'),
    { reason: 'output_matched', status: 'running', pattern_matched: 'ready: 80', output_tail: 'ready: 80\n' },
  ],
  [
    // Several reads long; what the application writes after it is no output.
    'an end without a match',
    'yes no | head -n 100000',
    onOutput('exit_code'),
    { reason: 'process_exited', exit_code: 0, output_tail: 'no\n'.repeat(1366).slice(-4096) },
  ],
  [
    'a pattern that takes for ever',
    'echo aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa!; sleep 60',
    onOutput('(a+)+$'),
    { reason: 'monitor_error', error: 'notify.pattern exceeded its matching time budget' },
  ],
])('tells of %s', async (_, command, notify, event) => {
  const { start, delivered, deliveries } = await conversationForTest();
  const task_id = await start(command, notify);
  await delivered(1);
  expect(deliveries).toEqual([[expect.objectContaining({ task_id, ...event })]]);
});

test('hears at once of a line that comes amid a lot of output', async () => {
  const { start, delivered } = await conversationForTest();
  const begin = performance.now();
  // As much as would take a minute at one step for each look at the file.
  await start(
    'yes no | head -c 16000000; echo ready; yes no | head -c 16000000; sleep 600',
    onOutput('ready'),
  );
  await delivered(1);
  // 16,000,000 bytes before the line are about 245 steps of 65,536 bytes. With 250 ms between them
  // that takes some 61 seconds, so the limit holds only if steps follow each other without a pause
  // while the reader is behind.
  expect(performance.now() - begin).toBeLessThan(30_000);
});

test('keeps what happens during a run, and delivers it at once afterwards', async () => {
  const chat = await conversationForTest();
  chat.busy = true;
  const first = await chat.start('true', onExit);
  // A refused attempt leaves the event with its subscription, and nothing asks again until the
  // next flush.
  await vi.waitFor(() => expect(chat.attempts).toBe(1));
  const cutAway = await chat.start('true', onExit);
  await vi.waitFor(() => expect(chat.attempts).toBe(2));
  const second = await chat.start('exit 1', onExit);
  await vi.waitFor(() => expect(chat.attempts).toBe(3));
  const read = await chat.start('true', onExit);
  // Passing the session on lets this reading count as the agent's own, so the command is in
  // neither delivery below.
  await awaitShellTask({ task_id: read }, chat.notifications);

  chat.notifications.hold([cutAway]);
  chat.busy = false;
  chat.notifications.flush();
  await chat.delivered(1);
  // Events come in the order in which the commands were started, without the held one.
  expect(chat.deliveries[0].map(event => event.task_id)).toEqual([first, second]);
  // The edit that cut it away was undone.
  chat.notifications.release([cutAway], true);
  // `release` flushes by itself. With `false` instead of `true` it would have dropped the event.
  await chat.delivered(2);
  expect(chat.deliveries[1].map(event => event.task_id)).toEqual([cutAway]);
});

test('cancelling drops what is pending, also for a command that is just being started', async () => {
  const chat = await conversationForTest();
  await chat.start('true', onExit);
  await chat.delivered(1);
  expect(chat.isCurrent()).toBe(true);
  const pending = await chat.start('sleep 60', onExit);
  const watch = chat.notifications.prepare();
  chat.notifications.cancel();
  expect(chat.isCurrent()).toBe(false);
  // `prepare` remembered the generation from before the cancel, so the watch does nothing and the
  // path is never opened.
  expect(watch({ on: 'exit' }, { taskId: 'sh_1', outputFilePath: '/gone', outputStart: 0 })).toBeUndefined();
  stopBackgroundShellTask(pending);
  // Waits without the session, so that only the cancel can be the reason why this exit isn't told.
  await awaitShellTask({ task_id: pending });
  await chat.start('true', onExit);
  await chat.delivered(2);
  expect(chat.deliveries[1]).toHaveLength(1);
  expect(chat.deliveries[1][0].task_id).not.toBe(pending);
});

test('at most 16 commands are watched, and the next one does not start', async () => {
  const chat = await conversationForTest();
  for (let count = 0; count < 16; count++) await chat.start('sleep 60', onExit);
  const before = listBackgroundShellTasks().length;
  await expect(chat.start('sleep 60', onExit)).rejects.toThrow(
    'At most 16 shell notifications may be pending per conversation',
  );
  // The limit is checked before the command is launched: with 16 pending the seventeenth fails and
  // leaves no process behind.
  expect(listBackgroundShellTasks()).toHaveLength(before);
});

test.each([
  [null, 'notify must be an object'],
  [{ on: 'exit', when: 'now' }, 'notify only accepts on and pattern'],
  [{ on: 'output' }, 'notify requires on: "exit", or on: "output" with a nonempty pattern'],
  [onOutput('x'.repeat(1025)), 'notify requires on: "exit", or on: "output" with a nonempty pattern'],
  [onOutput('('), 'notify.pattern must be a valid JavaScript regular expression'],
])('refuses %j', (notify, message) => {
  // `toThrow` looks for a part of the message, so the table can leave out its end. The pattern of
  // 1025 characters is one over the limit.
  expect(() => validateShellNotify(notify)).toThrow(message);
});

test('reaches the model as a call that it made itself', () => {
  const started = { role: 'tool', toolName: 'run_terminal_cmd', text: '{"task_id":"sh_1"}' } as const;
  // Contains "task_id" and so gets past the quick text check, but fails to parse and must be
  // skipped without an error.
  const noise = { ...started, text: 'not JSON: "task_id"' };
  const event = { task_id: 'sh_1', status: 'completed', output_tail: 'a', output_file_path: '/o' } as const;
  const messages = appendShellNotifications(
    [started, noise],
    [
      { ...event, reason: 'process_exited', exit_code: 0 },
      { ...event, reason: 'monitor_error', status: 'running', error: 'gone' },
    ],
  );
  expect(shellTaskIds(messages)).toEqual(new Set(['sh_1']));
  // The first two messages are the given ones; after them come one assistant message with both
  // calls and a result for each, in the order of the events.
  const [call, exited, failed] = messages.slice(2);
  expect([call, exited, failed].every(isShellNotificationRecord)).toBe(true);
  expect(call.toolCalls!.map(({ id }) => id)).toEqual([exited.toolCallId, failed.toolCallId]);
  expect(call.toolCalls![0].function).toEqual({ name: 'await_shell_task', arguments: '{"task_id":"sh_1"}' });
  // Fields without a value, here `pattern_matched` and `monitor_error`, vanish in
  // `JSON.stringify`.
  expect(exited.text).toBe(
    '{"task_id":"sh_1","status":"completed","output_file_path":"/o","output_tail":"a","exit_code":0,' +
      '"background_notification":{"reason":"process_exited","message":"Background process exited (0). ' +
      'Delivered by the notification you asked for when the task started; this was not a wait."}}',
  );
  expect(JSON.parse(failed.text!)).toMatchObject({ monitor_error: 'gone' });
});
