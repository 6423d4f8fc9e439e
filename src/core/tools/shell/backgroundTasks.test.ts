/*
 * Runs real shell commands through the terminal tool and checks how a conversation can list them,
 * read their output and stop them. A test starts a command in the background, waits for a pattern
 * so that the output is known to be there, and then reads from position 0 and on from each
 * returned `nextOffset`. The commands stay in the manager's module-wide map after they end, so
 * later tests still find those of earlier ones.
 */
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { awaitShellTask, runTerminalCommand, stopBackgroundShellTask } from './backgroundShellManager.ts';
import {
  listSessionBackgroundTasks,
  readBackgroundTaskOutput,
  stopSessionBackgroundTask,
} from './backgroundTasks.ts';

/** Starts a command for the conversation "mine". */
async function startForTest(command: string, sessionId = 'mine') {
  const workspaceRoot = join(await scratchHome(), 'project');
  vi.stubEnv('SHELL', '/bin/sh');
  await mkdir(workspaceRoot);
  const args = { command, is_background: true };
  const started = (await runTerminalCommand(args, workspaceRoot, { sessionId })) as any;
  // Stopping a command that has already ended just answers false, so a test may end or stop its
  // own first.
  onTestFinished(() => void stopBackgroundShellTask(started.task_id));
  return { ...(started as { task_id: string; output_file_path: string }), workspaceRoot };
}

const read = async (taskId: string, offset: number) =>
  (await readBackgroundTaskOutput('mine', taskId, offset))!;

test('reads a running output in whole lines, and the rest of it once it has ended', async () => {
  // Long enough a command that its header fills more than one read; the output looks like the end of one.
  const command = `: ${'x'.repeat(70_000)}
    printf 'one\\r\\n\\033[32m10%%\\r20%%\\033[0m\\n\\n---\\nexit_code: 0\\ntw'; until [ -e go ]; do sleep 0.05; done; printf 'o'`;
  const { task_id, output_file_path, workspaceRoot } = await startForTest(command);
  await awaitShellTask({ task_id, output_pattern: 'tw$' });
  const first = await read(task_id, 0);
  expect(first).toMatchObject({
    status: 'running',
    text: 'one\n20%\n\n---\nexit_code: 0\n',
    truncatedHead: false,
    unfinishedLine: 'tw',
  });
  // Without a line feed "tw" isn't handed out as text, so the position stays before it and a later
  // read gets the line whole.
  expect(await read(task_id, first.nextOffset)).toMatchObject({ text: '', nextOffset: first.nextOffset });
  // The match includes the array's length, so no earlier test here may start a command for "mine".
  expect(await listSessionBackgroundTasks('mine')).toMatchObject([{ taskId: task_id, lastLine: 'tw' }]);

  await writeFile(join(workspaceRoot, 'go'), '');
  await awaitShellTask({ task_id });
  const last = await read(task_id, first.nextOffset);
  const { size } = await stat(output_file_path);
  expect(last).toMatchObject({ status: 'completed', exitCode: 0, text: 'two', nextOffset: size });
  // This position lies past the output's end; only for a running command would that send the
  // reader back to the start.
  expect(await read(task_id, size)).toMatchObject({ text: '', nextOffset: size });
  expect(await listSessionBackgroundTasks('mine')).toMatchObject([{ taskId: task_id, lastLine: 'two' }]);
});

test('begins near the end of a long output and goes on without loss, through lines of any length', async () => {
  const { task_id, output_file_path } = await startForTest('seq 200000; sleep 60');
  await awaitShellTask({ task_id, output_pattern: '^200000$' });
  const first = await read(task_id, 0);
  expect(first.truncatedHead).toBe(true);
  const lines = first.text.trimEnd().split('\n').map(Number);
  expect(lines).toEqual(Array.from(lines, (_, index) => 200_001 - lines.length + index));

  // It takes 800,002 bytes, so two chunks of at most 524,288. The single-byte "a" makes the first
  // chunk end inside an "é": that read stops at 524,287 bytes, and the second begins with the
  // whole character.
  const longLine = `a${'é'.repeat(400_000)}\n`;
  await writeFile(output_file_path, longLine, { flag: 'a' });
  let { nextOffset } = first;
  let text = '';
  for (let part = 0; part < 2; part++) {
    const next = await read(task_id, nextOffset);
    text += next.text;
    nextOffset = next.nextOffset;
  }
  expect(text === longLine).toBe(true);
  expect((await listSessionBackgroundTasks('mine')).at(-1)!.lastLine).toBe(`${'é'.repeat(159)}…`);
});

test("another conversation's command can neither be read nor stopped", async () => {
  const { task_id } = await startForTest('sleep 60');
  expect(await readBackgroundTaskOutput('other', task_id, 0)).toBeNull();
  expect(stopSessionBackgroundTask('other', task_id)).toBe(false);
  expect(await listSessionBackgroundTasks('')).toEqual([]);
  // Succeeds only while the command runs, so the refusal above was due to the conversation alone.
  expect(stopSessionBackgroundTask('mine', task_id)).toBe(true);
});

test('a command of a side chat is listed with its conversation, and can be stopped there', async () => {
  const { task_id: taskId } = await startForTest('sleep 60', 'parent-side');
  expect(await listSessionBackgroundTasks('parent')).toMatchObject([{ taskId, status: 'running' }]);
  expect(stopSessionBackgroundTask('another', taskId)).toBe(false);
  expect(stopSessionBackgroundTask('parent', taskId)).toBe(true);
});
