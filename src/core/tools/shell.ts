import { spawn, type ChildProcess } from 'node:child_process';
import { isExecutableFile } from '../programs.ts';

/**
 * Runs a command in a shell. Both outputs go straight into the open file, so nothing of them passes
 * through the application, and the command outlives it.
 */
export function spawnInShell(shell: string, command: string, cwd: string, outputFile: number): ChildProcess {
  const child = spawn(command, {
    shell,
    cwd,
    stdio: ['ignore', outputFile, outputFile],
    windowsHide: true,
    // A process group of its own can be ended as a whole.
    detached: process.platform !== 'win32',
  });
  child.unref();
  return child;
}

/** The user's own where possible. */
export async function resolveShell(): Promise<string> {
  if (process.platform === 'win32') return process.env.ComSpec || 'cmd.exe';
  for (const path of [process.env.SHELL, '/bin/bash']) {
    if (path?.trim() && (await isExecutableFile(path))) return path;
  }
  return '/bin/sh';
}
