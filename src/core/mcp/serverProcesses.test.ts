/*
 * Plays through the death of an application with real processes: its note on disk must spare its
 * servers while it lives and have them ended once it is gone. Modules are loaded afresh to act as
 * new starts, although all of them share this test's process id.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { killProcessTree, readLinuxStart } from '../processTree.ts';
import { thisMachine } from '../storage/files/thisMachine.ts';

test('the servers of an application that was killed are ended by the next start, and nothing else is', async () => {
  const home = await scratchHome();
  const notes = join(home, '.orvanteel/desktop/mcp-processes');
  const [application, left, other] = [startProgram(), startProgram(), startProgram()];
  const ended: string[] = [];
  left.on('exit', () => ended.push('left'));
  other.on('exit', () => ended.push('other'));
  const { serverProcesses: servers } = await freshRegistry();
  servers.add(left, async () => {});
  servers.add(other, async () => {});
  const ours = join(notes, `${thisMachine()}-${process.pid}.json`);
  // Notes are written in the background, so the file may not be there yet, or not hold both
  // servers.
  const noted = await vi.waitFor(async () => {
    const content = JSON.parse(await readFile(ours, 'utf8'));
    expect(content.servers).toHaveLength(2);
    return content;
  });
  // They are another application's, and the number of one now belongs to another program.
  noted.started = startOf(application);
  // No process started at that time, so this entry fits no running program and "other" must
  // survive.
  noted.servers[1].started = 'long ago';
  await writeFile(join(notes, `${application.pid}.json`), JSON.stringify(noted));
  // Another machine's process of this number, which none has here.
  const foreign = 'ab12-999999999.json';
  await writeFile(join(notes, foreign), '{}');
  // A note under our own process id counts as left behind, so the next start would end "left" too
  // early.
  await rm(ours);

  const { serverProcesses } = await freshRegistry();
  await serverProcesses.endLeftovers();
  serverProcesses.add(startProgram(), async () => {});
  // Shows that noting still works after the cleanup. The last start then ends this program and
  // removes its note as well.
  await vi.waitFor(async () => expect(await readdir(notes)).toContain(basename(ours)));
  expect(ended).toEqual([]);

  application.kill('SIGKILL');
  await once(application, 'exit');
  const { serverProcesses: next } = await freshRegistry();
  // The exit is listened for before the cleanup begins, so it cannot be missed.
  await Promise.all([once(left, 'exit'), next.endLeftovers()]);
  expect(ended).toEqual(['left']);
  expect(await readdir(notes)).toEqual([foreign]);
});

/**
 * A reset module has an empty list of running servers, as after a restart, and knows the earlier
 * ones from disk alone.
 */
function freshRegistry() {
  vi.resetModules();
  return import('./serverProcesses.ts');
}

function startProgram() {
  // Outside Windows each program leads a process group of its own, so that ending one as a tree
  // leaves the others and the test alone.
  const program = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], {
    stdio: 'ignore',
    detached: process.platform !== 'win32',
  });
  onTestFinished(() => killProcessTree(program.pid!));
  return program;
}

/** Just started, by the clock of systems that count no other way. */
const startOf = ({ pid }: ChildProcess) => readLinuxStart(pid!) ?? String(Date.now());
