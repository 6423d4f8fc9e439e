import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { killProcessTree } from '../processTree.ts';

test('after the application was killed, its next start ends the servers that are left, and nothing else', async () => {
  const home = await scratchHome();
  const notes = join(home, '.orvanteel/desktop/mcp-processes.json');
  const [left, other] = [startProgram(), startProgram()];
  const ended: string[] = [];
  left.on('exit', () => ended.push('left'));
  other.on('exit', () => ended.push('other'));
  const { serverProcesses: killed } = await freshRegistry();
  killed.add(left, async () => {});
  killed.add(other, async () => {});
  const noted = await vi.waitFor(async () => {
    const processes = JSON.parse(await readFile(notes, 'utf8'));
    expect(processes).toHaveLength(2);
    return processes;
  });
  // Its number now belongs to another program.
  noted[1].started = 'long ago';
  await writeFile(notes, JSON.stringify(noted));

  const { serverProcesses } = await freshRegistry();
  await Promise.all([once(left, 'exit'), serverProcesses.endLeftovers()]);
  expect(ended).toEqual(['left']);
  await vi.waitFor(async () => expect(await readFile(notes, 'utf8')).toBe('[]'));
});

function freshRegistry() {
  vi.resetModules();
  return import('./serverProcesses.ts');
}

function startProgram() {
  const program = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], {
    stdio: 'ignore',
    detached: process.platform !== 'win32',
  });
  onTestFinished(() => killProcessTree(program.pid!));
  return program;
}
