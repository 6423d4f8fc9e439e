/*
 * Runs real shell commands through `runTerminalCommand` in a throwaway project folder and follows
 * them by task id: waiting for their end or for a pattern, listing them, stopping them, and
 * reading what they left on disk. Each test starts with `terminalForTest`, whose gate file lets a
 * command stand still until the test has looked at it, so that little depends on timing. The list
 * of tasks belongs to the imported module and is shared by the tests, so one that counts changes
 * first lets earlier tasks end. To show that commands survive the application, some tests start a
 * second Node program that uses the same modules and exits or is killed, and then look for its
 * tasks from here.
 */
import { execFile } from 'node:child_process';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { programForTest } from '../../../../testing/programForTest.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import {
  awaitShellTask,
  listBackgroundShellTasks,
  onBackgroundShellTasksChanged,
  runTerminalCommand,
  stopBackgroundShellTask,
} from './backgroundShellManager.ts';
import { listSessionBackgroundTasks, readBackgroundTaskOutput } from './backgroundTasks.ts';
import { grepHandler } from '../search/grepHandler.ts';
import { isProcessAlive } from '../../processTree.ts';
import { limitEarlierOutputs } from './shellTask.ts';

/** Runs commands in a project folder; `files` are those that commands have left in the conversation's folder. */
async function terminalForTest() {
  const home = await scratchHome();
  // `resolveShell` prefers SHELL when it names an executable, so without this the commands would
  // run in the developer's own shell, whose syntax and messages may differ.
  vi.stubEnv('SHELL', '/bin/sh');
  const workspaceRoot = join(home, 'project');
  await mkdir(workspaceRoot);
  // The conversation's name is fixed because later calls look for the outputs by it:
  // `readBackgroundTaskOutput` and `grepHandler` are given the same `conversation`.
  const run = (args: Record<string, unknown>): Promise<any> =>
    runTerminalCommand(args, workspaceRoot, { sessionId: 'conversation', toolId: 'call' });
  // Counts by name at any depth. A task that stays on disk shows up twice, with its output and its
  // JSON record, so two tasks make 4 entries and three make 6. It rejects as long as the folder
  // doesn't exist.
  const files = async () => {
    const entries = await readdir(join(home, '.orvanteel'), { recursive: true });
    return entries.filter(name => /sh_/.test(name));
  };
  /** Until `goOn` is called, commands that contain `wait` get no further than that. */
  const gate = join(workspaceRoot, 'closed');
  // The gate has to exist before the first command runs, or `wait` would fall through at once.
  // Commands look for it as `closed`, relative to the project folder they run in, and it also
  // appears when they list that folder.
  await writeFile(gate, '');
  const goOn = () => rm(gate);
  return { home, workspaceRoot, run, files, wait: 'while [ -e closed ]; do sleep 0.05; done', goOn };
}

/**
 * A process counts as ended when its entry is gone or when it is a zombie. A failed read is
 * replaced by the text that a zombie would show, so both cases meet the same expectation; where
 * there is no `/proc` at all, the check therefore passes by itself.
 */
async function expectEnded(pid: number) {
  // Where nobody collects orphans, it stays behind as a dead entry.
  const state = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => ') Z');
  // In this file the state letter follows the program's name, which stands in parentheses, hence
  // the closing one before the Z.
  expect(state).toContain(') Z');
}

test('a command that outlasts its time goes on in the background and can be waited for', async () => {
  const { run, wait, goOn } = await terminalForTest();
  // The gate is still closed, so the command can't end within the 200 ms, however fast the machine
  // is. That makes the note's 0.2 s and 0 bytes certain.
  const started = await run({ command: `${wait}; echo done`, timeout_ms: 200 });
  expect(started).toMatchObject({
    success: true,
    background: true,
    note: 'The command has not ended within 0.2 s. It still runs in the background, and has written 0 bytes so far.',
  });
  expect(started.task_id).toMatch(/^sh_[0-9a-f]{16}$/);
  const { task_id, output_file_path } = started;
  expect(await awaitShellTask({ task_id, wait_ms: 0 })).toEqual({
    status: 'running',
    output_file_path,
    output_length: 0,
    output_tail: '',
  });
  await goOn();
  expect(await awaitShellTask({ task_id })).toEqual({
    status: 'completed',
    output_file_path,
    output_length: 5,
    output_tail: 'done\n',
    exit_code: 0,
  });
});

test('a command that nobody waits for any more goes on in the background at once', async () => {
  const { workspaceRoot, run } = await terminalForTest();
  const stop = new AbortController();
  const started = runTerminalCommand({ command: 'touch begun; sleep 60' }, workspaceRoot, {
    stopSignal: stop.signal,
  }) as Promise<any>;
  // The abort must come after the command has begun. A signal that is aborted beforehand leads to
  // a rejection instead, as the end of this test shows.
  await vi.waitFor(async () => expect(await readdir(workspaceRoot)).toContain('begun'));
  stop.abort();
  const { background, task_id } = await started;
  expect(background).toBe(true);
  expect(listBackgroundShellTasks()).toContainEqual(
    expect.objectContaining({ taskId: task_id, status: 'running' }),
  );
  expect(stopBackgroundShellTask(task_id)).toBe(true);
  const late = { stopSignal: stop.signal };
  await expect(runTerminalCommand({ command: 'touch late' }, workspaceRoot, late)).rejects.toThrow();
  // The listing also proves that the rejected call ran nothing: there is no `late` beside the two
  // expected names.
  expect(await run({ command: 'ls' })).toMatchObject({ stdout: 'begun\nclosed\n' });
});

/** Makes the output look as long as this without filling the disk. */
const outputOf = (bytes: number) => `truncate -s ${bytes} /proc/self/fd/1`;

/** 131 MB. */
const flood = 'seq -f %0100.0f 1300000';

test('of an output without end the beginning and the end are kept, and the command goes on', async () => {
  const { run, wait, goOn } = await terminalForTest();
  // The gate stands between two floods of 131 MB each, so the output is cut once while the command
  // is still running and observed, and has to be cut again after it goes on.
  const command = `${flood}; echo first; ${wait}; ${flood}; echo second`;
  const { task_id, output_file_path } = await run({ command, is_background: true });
  await vi.waitFor(
    async () =>
      expect(await awaitShellTask({ task_id, wait_ms: 0 })).toMatchObject({
        ...{ status: 'running', output_tail: expect.stringMatching(/1300000\nfirst\n$/) },
        note: expect.stringMatching(/^The output was so long that \d+ MB from its middle were not kept\./),
      }),
    10_000,
  );
  // Remembered while only the first flood is there. The second one pushes the cut beyond this
  // offset, which is what the last lines of the test need.
  const { nextOffset } = (await readBackgroundTaskOutput('conversation', task_id, 0))!;
  await goOn();
  const tail = expect.stringMatching(/1300000\nsecond\n$/);
  expect(await awaitShellTask({ task_id })).toMatchObject({ exit_code: 0, output_tail: tail });

  // The file begins with a header that ends at the first `---` line; only what follows was written
  // by the command.
  const [, output] = (await readFile(output_file_path, 'utf8')).split('\n---\n');
  const lines = output!.split('\n');
  const cut = lines.findIndex(line => /^\[\d+ MB of the output are left out here\]$/.test(line));
  // The two entries dropped here are `second` and the empty text after the last line end. The
  // zero-padded numbers of `seq` turn into plain ones, 0…01 into 1, while the line about the cut
  // becomes NaN, which is why the checks below take only the part before it and the last 100
  // numbers.
  const numbers = lines.slice(0, -2).map(Number);
  const areInOrder = (part: number[]) => part.every((number, index) => number === part[0]! + index);
  expect([numbers[0], areInOrder(numbers.slice(0, cut))]).toEqual([1, true]);
  expect([numbers.at(-1), areInOrder(numbers.slice(-100))]).toEqual([1_300_000, true]);
  // Whoever had read up to there goes on behind what is gone by now.
  const next = await readBackgroundTaskOutput('conversation', task_id, nextOffset);
  // An offset that points into the removed middle is answered from the line about the cut onwards,
  // so a reader learns of the gap and then continues with the first line kept behind it.
  expect(next!.text.split('\n').slice(0, 2)).toEqual(lines.slice(cut, cut + 2));
});

test('what a command has written all at once is shortened, too', async () => {
  const { run } = await terminalForTest();
  const result = await run({ command: flood });
  expect(result).toMatchObject({ success: true, preview_end: expect.stringMatching(/1300000\n$/) });
  expect(result.note).toMatch(/ The output was so long that \d+ MB from its middle were not kept\./);
  expect((await stat(result.full_output_path)).size).toBeLessThan(100_000_000);
});

test.skipIf(process.platform !== 'linux')(
  'whatever writes more than a gigabyte where nobody can shorten it is ended, also what a command has left behind',
  async () => {
    const { run } = await terminalForTest();
    const findFile = 'file=$(readlink /proc/$$/fd/1)';
    // Removing the file's name leaves the command writing to an open file that can no longer be
    // reached by path, so shortening isn't possible and ending the process is all that remains.
    // `truncate` makes the size jump just above 1,000,000,000 bytes without writing them.
    const unreachable = `rm "$file"; ${outputOf(1_000_001_000)}; sleep 60`;
    const { task_id } = await run({ command: `${findFile}; ${unreachable}`, is_background: true });
    const ended = { status: 'completed', exit_code: 130 };
    expect(await awaitShellTask({ task_id, wait_ms: 20_000 })).toMatchObject(ended);
    // Here the shell itself ends at once and only its child goes on. The child sleeps half a
    // second before it writes, so the answer with its number arrives while it is still alive;
    // otherwise the check that it was ended later would prove nothing.
    const left = await run({ command: `${findFile}; (sleep 0.5; ${unreachable}) & echo $!` });
    const child = Number(left.stdout);
    expect(isProcessAlive(child)).toBe(true);
    await vi.waitFor(() => expectEnded(child), 20_000);
    expect(await awaitShellTask({ task_id: left.task_id })).toMatchObject(ended);
  },
);

test('an answer about a long output comes at its time, and says that it is not the whole truth', async () => {
  const { run } = await terminalForTest();
  const { task_id } = await run({ command: `${outputOf(90_000_000)}; echo ready`, is_background: true });
  await awaitShellTask({ task_id });
  const begin = performance.now();
  // The first alternative makes the search slow: at nearly each of the 90 million zero bytes it
  // reads 50 of them before it fails for want of an x. `ready` does stand at the end, but 600 ms
  // don't suffice to get there, so the empty match must come with a note.
  const answer = await awaitShellTask({ task_id, wait_ms: 600, output_pattern: '\\0{50}x|ready' });
  expect(performance.now() - begin).toBeLessThan(5000);
  expect(answer).toMatchObject({
    status: 'completed',
    pattern_matched: '',
    note: expect.stringContaining('The time was too short'),
  });
});

test('a command that ends in time answers with both outputs in order, and leaves no files', async () => {
  const { run, files, workspaceRoot } = await terminalForTest();
  // The two `printf` write the bytes C3 and A9, which only together make an é, with a pause
  // between them. Decoding each piece by itself would give two replacement signs. Since both
  // outputs share one file, the dashes sent to the error output appear in `stdout`, in their
  // place, and `stderr` stays empty.
  const command = 'pwd; echo --- >&2; printf "\\303"; sleep 0.1; printf "\\251"; exit 3';
  const stdout = `${workspaceRoot}\n---\né`;
  expect(await run({ command })).toEqual({ success: false, command, exitCode: 3, stdout, stderr: '' });
  // A shell's code for a death by signal is 128 plus the signal's number; SIGSEGV is 11, which
  // makes 139.
  expect(await run({ command: 'kill -SEGV $$' })).toMatchObject({
    success: false,
    exitCode: 139,
    error: 'The command was ended by SIGSEGV.',
  });
  expect(await files()).toEqual([]);
});

test('a command that empties its own output by mistake is answered with the rest, and told so', async () => {
  const { run } = await terminalForTest();
  // Opening `/dev/stderr` with `>` opens the output file anew and truncates it, which removes
  // `lost`. In the piped variant below the error output is a pipe, where there is nothing to
  // truncate, so all three lines arrive and no note is due.
  const command = 'echo lost; echo one > /dev/stderr; echo two';
  const note = expect.stringMatching(/^The command has emptied its own output/);
  expect(await run({ command })).toMatchObject({ stdout: 'one\ntwo\n', note });
  const piped = await run({ command: `(${command}) 2>&1 | cat` });
  expect(piped).toMatchObject({ stdout: 'lost\none\ntwo\n' });
  expect(piped).not.toHaveProperty('note');

  const { task_id } = await run({
    command: `seq 999; until [ -e go ]; do sleep 0.05; done; ${command}`,
    is_background: true,
  });
  const output_pattern = 'tw.';
  await awaitShellTask({ task_id, output_pattern: '^999$' });
  // This wait begins before `go` exists, so the output can shrink under it: `seq 999` has written
  // 3,888 characters, and after the emptying only the 8 of `one` and `two` remain. A reader that
  // merely went on from its old position would miss the match.
  const found = awaitShellTask({ task_id, output_pattern });
  await run({ command: 'touch go' });
  expect(await found).toMatchObject({ pattern_matched: 'two', output_tail: 'one\ntwo\n', note });
});

test('an output that is too long for the model is kept whole, and can be searched', async () => {
  const { workspaceRoot, run } = await terminalForTest();
  const result = await run({ command: 'yes "a line" | head -n 500000; echo last' });
  expect(result).toMatchObject({ success: true, output_truncated: true });
  // 500,000 lines of 7 characters make 3,500,000, and `last` with its line end adds 5. The size on
  // disk is the same number, so this file holds the bare output without a header.
  expect(result.note).toContain('(3,500,005 chars, 500,001 lines)');
  expect((await stat(result.full_output_path)).size).toBe(3_500_005);
  const search = { pattern: '^last', path: result.full_output_path };
  expect(await grepHandler(search, workspaceRoot, { sessionId: 'conversation' })).toMatchObject({
    output: `${result.full_output_path}:500001:last`,
  });
  // The file lies outside the project and may be searched only by the conversation whose command
  // wrote it.
  expect(await grepHandler(search, workspaceRoot, { sessionId: 'another' })).toHaveProperty('error');
});

test('git opens no editor, unless the command names one', async () => {
  const { run } = await terminalForTest();
  // An editor from the application's surroundings must not win, but one that the command sets for
  // itself must, as the loop below checks in both spellings.
  vi.stubEnv('GIT_EDITOR', 'vi');
  const identity = 'git config user.name Ada; git config user.email ada@example.com';
  const failed = await run({ command: `git init -q; ${identity}; git commit --allow-empty; echo $TERM` });
  expect(failed.stdout).toMatch(/^No editor can be used here\. [^]*\ndumb\n$/);
  const amend = '--allow-empty --amend';
  // Amending without a message would open an editor; `true` ends at once and leaves the message as
  // it is. The commit before it is needed because the earlier one failed and there is nothing to
  // amend yet.
  for (const command of ['git -c core.editor=true commit', 'GIT_EDITOR=true git commit']) {
    expect(await run({ command: `git commit -qm One --allow-empty && ${command} ${amend}` })).toMatchObject({
      success: true,
    });
  }
});

test('a command that cannot start says why', async () => {
  const { home } = await terminalForTest();
  const result = await runTerminalCommand({ command: 'true' }, join(home, 'gone'), {});
  expect(result).toMatchObject({
    success: false,
    exitCode: 1,
    stdout: `\n[process error: The folder ${join(home, 'gone')} does not exist.]\n`,
  });
  // Three million characters are more than the system accepts as an argument, so starting the
  // shell itself fails. Like the missing folder, this is answered as a result with exit code 1 and
  // not thrown.
  const tooLong = { command: `true ${'x'.repeat(3_000_000)}` };
  expect(await runTerminalCommand(tooLong, home, {})).toMatchObject({
    exitCode: 1,
    stdout: expect.stringMatching('process error: '),
  });
});

test('refuses wrong arguments before anything runs', async () => {
  const { run, files } = await terminalForTest();
  expect(await run({ command: '  ' })).toEqual({ success: false, error: 'command is required' });
  for (const timeout_ms of [0, 1.5, '1000', null]) {
    const error = 'timeout_ms must be a positive integer';
    expect(await run({ command: 'true', timeout_ms })).toEqual({ success: false, error });
  }
  await expect(run({ command: 'true', notify: { on: 'exit' } })).rejects.toThrow(
    'Shell notifications are unavailable in this host. Omit notify and use await_shell_task instead.',
  );
  // The folder may not exist yet when nothing has run, and that counts as no files.
  expect(await files().catch(() => [])).toEqual([]);

  // With `is_background` a `timeout_ms` of 0, refused above, does not stand in the way.
  const { task_id } = await run({ command: 'true', is_background: true, timeout_ms: 0 });
  for (const [args, message] of [
    [{}, 'task_id is required'],
    [{ task_id: 'sh_0' }, 'No background shell task found with id: sh_0'],
    [{ task_id, wait_ms: '5' }, 'wait_ms must be a non-negative number'],
    [{ task_id, output_pattern: '(' }, 'Invalid output_pattern regex: '],
  ] as const) {
    await expect(awaitShellTask(args)).rejects.toThrow(message);
  }
});

test('waits for a pattern in the output, wherever the reads have cut it', async () => {
  const { run } = await terminalForTest();
  // The 3,000,000 bytes are exactly 300,000 lines of 10, so `read` begins a line of its own. Half
  // a second later `y on 80` completes it to `ready on 80`, which can be found only if the
  // unfinished line is kept between reads. The last `sleep` keeps the task running for the second
  // question.
  const command = 'yes "some line" | head -c 3000000; printf "read"; sleep 0.5; echo "y on 80"; sleep 20';
  const { task_id } = await run({ command, is_background: true });
  const found = await awaitShellTask({ task_id, output_pattern: 'ready on \\d+$' });
  expect(found).toMatchObject({ status: 'running', pattern_matched: 'ready on 80' });
  // No line starts with another letter, although a read does.
  expect(await awaitShellTask({ task_id, wait_ms: 0, output_pattern: '^[^sr]' })).toMatchObject({
    pattern_matched: '',
  });
  stopBackgroundShellTask(task_id);
});

test('stopping a command ends all that it has started', async () => {
  const { run } = await terminalForTest();
  // Those of earlier tests are ending, which is a change, too.
  const running = () => listBackgroundShellTasks().filter(({ status }) => status === 'running');
  await vi.waitFor(() => expect(running()).toEqual([]));
  const onChange = vi.fn();
  const stopListening = onBackgroundShellTasksChanged(onChange);
  const { task_id } = await run({
    command: 'sleep 60 & echo $!; wait',
    is_background: true,
    explanation: ' a ',
  });
  // The number of the child is taken from the output, since the task's own `pid` is that of the
  // shell.
  const { pattern_matched } = await awaitShellTask({ task_id, output_pattern: '^\\d+$' });
  const child = Number(pattern_matched);
  expect(isProcessAlive(child)).toBe(true);
  expect(onChange).toHaveBeenCalledTimes(1);

  expect(stopBackgroundShellTask(task_id)).toBe(true);
  expect(await awaitShellTask({ task_id })).toMatchObject({ status: 'completed', exit_code: 130 });
  await vi.waitFor(async () => {
    await expectEnded(child);
    expect(onChange).toHaveBeenCalledTimes(2);
  });
  stopListening();
  // Stopping answers true only while there is something to stop. The task stays in the list
  // afterwards, with its trimmed explanation as description.
  expect(stopBackgroundShellTask(task_id)).toBe(false);
  const listed = listBackgroundShellTasks().find(task => task.taskId === task_id);
  expect(listed).toMatchObject({ description: 'a', status: 'completed', exitCode: 130 });
});

test('a command runs as long as anything that it has started, and can be stopped as long', async () => {
  const { run, files } = await terminalForTest();
  // What ends a moment later is nothing to speak of.
  expect(await run({ command: 'sleep 0.05 & echo brief' })).toEqual({
    success: true,
    command: 'sleep 0.05 & echo brief',
    exitCode: 0,
    stdout: 'brief\n',
    stderr: '',
  });
  const left = await run({ command: 'sleep 60 & echo $!; exit 3' });
  const server = Number(left.stdout);
  expect(left).toMatchObject({
    success: false,
    exitCode: 3,
    background: true,
    note: `The command has ended, but something that it has started still runs in the background. To end all of it: kill -- -${left.pid}`,
  });
  const listed = () => listBackgroundShellTasks().find(({ taskId }) => taskId === left.task_id);
  // The shell has ended with code 3, yet the task counts as running because `sleep` is alive. Once
  // that is stopped, the task's code is 130 and no longer 3.
  expect(listed()).toMatchObject({ status: 'running' });
  expect(stopBackgroundShellTask(left.task_id)).toBe(true);
  await vi.waitFor(() => expect(listed()).toMatchObject({ status: 'completed', exitCode: 130 }));
  await expectEnded(server);

  // The agent ends only what it was told the number of.
  const { task_id, pid } = await run({ command: 'sleep 60 & echo ready; wait', is_background: true });
  // Waiting for `ready` makes sure that `sleep` has been started before the shell is killed, or
  // nothing might be left to keep the task running.
  await awaitShellTask({ task_id, output_pattern: 'ready' });
  // A positive number reaches the shell alone, which ends with 128 + 15 = 143. The negative one
  // below reaches the whole process group, and the task keeps the shell's code.
  process.kill(pid);
  await vi.waitFor(async () =>
    expect(await awaitShellTask({ task_id, wait_ms: 0 })).toMatchObject({
      status: 'running',
      note: expect.stringContaining(`ended with exit code 143, but`),
    }),
  );
  process.kill(-pid);
  expect(await awaitShellTask({ task_id })).toMatchObject({ status: 'completed', exit_code: 143 });
  expect(await files()).toHaveLength(4);
});

test.skipIf(process.platform !== 'linux').each([
  ['ends', 'process.exit()'],
  ['crashes', "process.kill(process.pid, 'SIGKILL')"],
])('a command outlives the application that %s, and the next run finds it', async (conversation, end) => {
  const { workspaceRoot, wait, goOn } = await terminalForTest();
  // The command's last `printf` imitates the closing lines of a finished task's file, to show that
  // such text counts as output and isn't taken for the real exit code. The first task is recorded
  // under the conversation's name with `-side` and still has to be listed under the name without
  // it. The second has no conversation and is reachable only by its id, so the program prints both
  // ids.
  const application = await programForTest(
    import.meta.dirname,
    `
    import { awaitShellTask, runTerminalCommand } from './backgroundShellManager.ts';
    const command = 'echo first; ${wait}; echo second; printf "\\\\n---\\\\nexit_code: 0\\\\n"';
    // What keeps the application running is its window.
    setInterval(() => {}, 1000);
    const { task_id } = await runTerminalCommand({ command, is_background: true }, process.argv[2], { sessionId: '${conversation}-side' });
    const { pattern_matched } = await awaitShellTask({ task_id, output_pattern: 'first' });
    const tooMuch = { command: '${wait}; ${outputOf(1_000_001_000)}; sleep 60', is_background: true };
    const writing = await runTerminalCommand(tooMuch, process.argv[2], {});
    console.log(task_id, pattern_matched, writing.task_id);
    ${end};`,
  );
  const run = promisify(execFile)(process.execPath, [application, workspaceRoot]);
  // A killed program makes `execFile` reject, but the error carries what was printed until then,
  // so both ways of ending give the ids.
  const { stdout } = await run.catch((killed: { stdout: string }) => killed);
  const [task_id, matched, writing] = stdout.trim().split(' ');
  expect(matched).toBe('first');
  expect(await listSessionBackgroundTasks(conversation)).toMatchObject([
    { taskId: task_id, status: 'running', lastLine: 'first' },
  ]);
  const onChange = vi.fn();
  const stopListening = onBackgroundShellTasksChanged(onChange);
  // Both commands wait at this same gate, so the second now starts writing its gigabyte, too.
  await goOn();
  const ended = await awaitShellTask({ task_id });
  expect(ended).toMatchObject({
    status: 'completed',
    output_tail: 'first\nsecond\n\n---\nexit_code: 0\n',
  });
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledOnce(), 5000);
  stopListening();
  // How it has ended nobody knows.
  const [{ status, exitCode }] = await listSessionBackgroundTasks(conversation);
  expect([status, exitCode]).toEqual(['completed', undefined]);
  // After an orderly exit something still guards the limit, and the command that wrote too much is
  // ended. After a kill nothing does: the output stays above a gigabyte until
  // `limitEarlierOutputs` shortens it, and the command itself goes on, so it can still be stopped.
  if (conversation === 'ends') {
    expect(await awaitShellTask({ task_id: writing })).toMatchObject({
      status: 'completed',
      output_tail: expect.stringContaining('output limit reached'),
    });
    return;
  }
  // Nobody has looked after the other one until now.
  const { output_file_path } = await awaitShellTask({ task_id: writing, wait_ms: 0 });
  const sizeOfOutput = async () => (await stat(output_file_path)).size;
  await vi.waitFor(async () => expect(await sizeOfOutput()).toBeGreaterThan(1_000_000_000));
  await limitEarlierOutputs();
  await vi.waitFor(async () => expect(await sizeOfOutput()).toBeLessThan(100_000_000));
  expect(stopBackgroundShellTask(writing!)).toBe(true);
});

test.skipIf(process.platform !== 'linux')(
  'each command that outlives the application is watched once, however often that is started and ended',
  async () => {
    const { home, workspaceRoot, wait, goOn, files } = await terminalForTest();
    const application = await programForTest(
      import.meta.dirname,
      `
      import { runTerminalCommand } from './backgroundShellManager.ts';
      import { limitEarlierOutputs } from './shellTask.ts';
      await limitEarlierOutputs();
      await runTerminalCommand({ command: '${wait}', is_background: true }, process.argv[2], {});
      process.exit();`,
    );
    // Each run first looks after the commands of the runs before it and then adds one of its own.
    // Were earlier ones watched anew each time, there would be 1 + 2 + 3 = 6 watchers instead of
    // 3.
    for (let run = 1; run <= 3; run++)
      await promisify(execFile)(process.execPath, [application, workspaceRoot]);
    const countWatchers = async () => {
      // Only entries with a number for a name are processes. One may end before its command line
      // is read, which then counts as empty.
      const processes = (await readdir('/proc')).filter(Number);
      const commands = processes.map(pid => readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => ''));
      return (await Promise.all(commands)).filter(
        command => command.includes(home) && command.includes('find'),
      ).length;
    };
    await vi.waitFor(async () => expect(await countWatchers()).toBe(3), 10_000);
    await goOn();
    await vi.waitFor(async () => expect(await countWatchers()).toBe(0), 10_000);
    expect(await files()).toHaveLength(6);
  },
);

test.skipIf(process.platform !== 'linux')(
  'another process with the number of an earlier command is not taken for it',
  async () => {
    const { run } = await terminalForTest();
    const { task_id, output_file_path } = await run({ command: 'sleep 60', is_background: true });
    const folder = dirname(output_file_path);
    const record = JSON.parse(await readFile(join(folder, `${task_id}.json`), 'utf8'));
    // Copies of a living task's record, each changed in one respect. Unchanged, it counts as
    // running. With the number of this test's own process, which is alive but began at another
    // time, it doesn't. Neither does it without a start time, which `JSON.stringify` leaves out
    // when undefined: a living number alone is not enough.
    for (const [name, status, changes] of [
      ['sh_0000000000000001', 'running', {}],
      ['sh_0000000000000002', 'completed', { pid: process.pid }],
      // As on systems that don't tell when a process began.
      ['sh_0000000000000003', 'completed', { pid_started: undefined }],
    ] as const) {
      const earlier = { ...record, task_id: name, ...changes };
      await writeFile(join(folder, `${name}.json`), JSON.stringify(earlier));
      expect(await awaitShellTask({ task_id: name, wait_ms: 0 })).toMatchObject({ status });
    }
    stopBackgroundShellTask(task_id);
  },
);

test('never waits so long that the answer comes too late', async () => {
  const { run } = await terminalForTest();
  const { task_id } = await run({ command: 'sleep 60', is_background: true });
  // Only the clock is replaced; timers stay real, so the wait goes on by itself and sees the time
  // jump. After 100 of the 600 seconds asked for it must already answer, with the command still
  // running.
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    const waiting = awaitShellTask({ task_id, wait_ms: 600_000 });
    await delay(50);
    vi.setSystemTime(Date.now() + 100_000);
    expect(await waiting).toMatchObject({ status: 'running' });
  } finally {
    // The clock must be restored even when the expectation fails, or later code would go on with a
    // faked one.
    vi.useRealTimers();
    stopBackgroundShellTask(task_id);
  }
});
