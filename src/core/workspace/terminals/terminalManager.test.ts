import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { TerminalEvent } from '../../../protocol/workspace/terminals.ts';
import { TerminalManager, type CreateTerminalOptions } from './terminalManager.ts';

const MEGABYTE = 1_000_000;
/** Much longer than anything here takes, since a busy computer passes on little output at a time. */
const PATIENCE_MS = 120_000;

test('keeps the end of the output and tells of start, output and end', async () => {
  const { terminals, events, open, until } = await startedManager();
  const { id, ...record } = open({ title: 'Mine' });
  expect(record).toMatchObject({
    title: 'Mine',
    cwd: process.env.HOME,
    shell: '/bin/sh',
    placement: 'dock',
    ownerSessionId: 'one',
  });
  terminals.write(id, `head -c 3000000 /dev/zero | tr '\\0' x; echo; echo END$TERM\n`);
  await until(() => terminals.getBuffer(id).includes('ENDxterm-256color'));
  await until(() => terminals.getBuffer(id).length < 1.5 * MEGABYTE);
  expect(terminals.getBuffer(id)).toContain('x'.repeat(900_000));

  terminals.resize(id, 0, 0);
  terminals.write(id, 'stty size; exit 3\n');
  await until(() => events.at(-1)?.type === 'exit');
  expect(events.at(-1)).toEqual({ type: 'exit', id, exitCode: 3 });
  expect(outputOf(events)).toContain('\n1 1\r\n');
  expect(events[0]).toMatchObject({ type: 'created', terminal: { id } });
  expect(terminals.getBuffer(id)).toBe('');
});

test('lists and ends the terminals of a conversation', async () => {
  const { terminals, events, open, until } = await startedManager();
  const dock = open({});
  const tab = open({ placement: 'workbench' });
  const other = open({ ownerSessionId: 'two' });
  expect(terminals.list('one')).toEqual([dock, tab]);
  expect(terminals.list('one', 'workbench')).toEqual([tab]);
  terminals.killForSession('one');
  expect(terminals.list()).toEqual([other]);
  await until(() => events.filter(event => event.type === 'exit').length === 2);
  terminals.write(dock.id, 'x');
  terminals.resize(dock.id, 1, 1);
  terminals.kill(dock.id);
});

test('holds up a program that prints faster than a listener takes it', async () => {
  const { terminals, events, open, until } = await startedManager();
  const { id } = open({});
  const listen = (take: (data: string) => Promise<void>) =>
    terminals.subscribe(event => (event.type === 'data' && event.id === id ? take(event.data) : undefined));
  /** Whatever nobody holds up comes meanwhile. */
  const letAnotherPrint = async () => {
    const another = open({});
    terminals.write(another.id, 'yes | head -c 500000; exit\n');
    await until(() => events.some(event => event.type === 'exit' && event.id === another.id));
  };
  const pending: (() => void)[] = [];
  let received = 0;
  listen(data => {
    received += data.length;
    return new Promise(resolve => pending.push(resolve));
  });
  const leave = listen(() => new Promise(() => {}));
  terminals.write(id, 'yes\n');
  await until(() => received > 64_000);
  await letAnotherPrint();
  expect(received).toBeLessThan(200_000);

  // Ctrl+C gets through all the same.
  terminals.write(id, '\x03');
  await until(() => !terminals.isAtWork(id));
  terminals.write(id, "echo 'STOP''PED'\n");
  for (const resolve of pending.splice(0)) resolve();
  await letAnotherPrint();
  expect(outputOf(events)).not.toContain('STOPPED');
  // A listener that leaves holds nobody up any more.
  leave();
  await until(() => outputOf(events).includes('STOPPED'));
});

test('passes on what a program goes on printing once a frame', async () => {
  const { terminals, events, open, until } = await startedManager();
  const { id } = open({});
  const start = performance.now();
  terminals.write(id, 'for n in $(seq 300); do echo $n; sleep 0.001; done; exit\n');
  await until(() => events.at(-1)?.type === 'exit');
  expect(outputOf(events)).toContain('\n300\r\n');
  expect(events.length).toBeLessThan(25 + (performance.now() - start) / 16);
});

test('loses no output of a shell that ends while it is held up', async () => {
  const { terminals, events, open, until } = await startedManager();
  terminals.subscribe(() => new Promise(() => {}));
  const { id } = open({});
  terminals.write(id, "head -c 67000 /dev/zero | tr '\\0' x; echo 'EN''D'; exit\n");
  await until(() => events.at(-1)?.type === 'exit');
  expect(outputOf(events)).toContain('xEND\r\n');
});

test('does not wait for a program that reads nothing', async () => {
  const { terminals, events, open, until } = await startedManager();
  const { id } = open({});
  terminals.write(
    id,
    'stty raw -echo; echo READY; until [ -e go ]; do sleep 0.1; done; head -c 300000 | wc -c; exit\n',
  );
  await until(() => /READY\s*$/.test(outputOf(events)));
  terminals.write(id, 'é'.repeat(150_000));
  // Never reached by a write that waits until it is read.
  await writeFile(join(process.env.HOME!, 'go'), '');
  await until(() => events.at(-1)?.type === 'exit');
  expect(outputOf(events)).toMatch(/\b300000\b/);
});

test('tells whether another program than the shell has the keyboard, also a script of the same shell', async () => {
  const { terminals, open, until } = await startedManager();
  const { id } = open({});
  const isShown = (text: string) => until(() => terminals.getBuffer(id).includes(text));
  terminals.write(id, "sleep 60 & echo 'REA''DY'\n");
  await isShown('READY');
  expect(terminals.writeToProgram(id, 'echo WRONG\n')).toBe(false);
  terminals.write(id, 'sh -c \'read word; echo "<$word>"; true\'\n');
  await until(() => terminals.writeToProgram(id, ''));
  expect(terminals.writeToProgram(id, 'right\n')).toBe(true);
  await isShown('<right>');
  expect(terminals.getBuffer(id)).not.toContain('WRONG');
});

test.each([
  [false, 'LOGIN'],
  [true, 'OURS'],
])('with keepsEnvironment %s, a shell has the variables of %s', async (keepsEnvironment, expected) => {
  const { terminals, open, until } = await startedManager({ keepsEnvironment });
  await writeFile(join(process.env.HOME!, '.profile'), 'export PREFIX=LOGIN\n');
  vi.stubEnv('PREFIX', 'OURS');
  const { id } = open({});
  terminals.write(id, 'echo "<$PREFIX>"\n');
  await until(() => /<(LOGIN|OURS)>/.test(terminals.getBuffer(id)));
  expect(terminals.getBuffer(id)).toContain(`<${expected}>`);
});

test('fails when the shell cannot be started', async () => {
  const { terminals, events, open } = await startedManager();
  const home = process.env.HOME!;
  await writeFile(join(home, 'file'), '');
  expect(() => terminals.create(join(home, 'gone'), { ownerSessionId: 'one' })).toThrow('ENOENT');
  expect(() => terminals.create(join(home, 'file'), { ownerSessionId: 'one' })).toThrow('not a folder');
  vi.stubEnv('SHELL', join(home, 'file'));
  expect(() => open({})).toThrow('EACCES');
  expect([terminals.list(), events]).toEqual([[], []]);
});

async function startedManager(options?: { keepsEnvironment: boolean }) {
  const home = await scratchHome();
  vi.stubEnv('SHELL', '/bin/sh');
  const terminals = new TerminalManager(options);
  onTestFinished(() => terminals.killAll());
  const events: TerminalEvent[] = [];
  terminals.subscribe(event => void events.push(event));
  return {
    terminals,
    events,
    open: (options: Partial<CreateTerminalOptions>) =>
      terminals.create(home, { ownerSessionId: 'one', ...options }),
    until: (condition: () => boolean) => vi.waitUntil(condition, { timeout: PATIENCE_MS, interval: 20 }),
  };
}

function outputOf(events: TerminalEvent[]) {
  return events.map(event => (event.type === 'data' ? event.data : '')).join('');
}
