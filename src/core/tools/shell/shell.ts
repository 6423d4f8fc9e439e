import { spawn, type ChildProcess } from 'node:child_process';
import { usersEnvironment } from '../../environment.ts';
import { isExecutableFile, withinMemory } from '../../programs.ts';
import type { ProgramStart } from '../consent/lookingProgram.ts';

/**
 * Both outputs go straight into the open file, so nothing of them passes through the application, and the command
 * outlives it.
 */
export function spawnCommand(
  { file, args, env, shell }: ProgramStart,
  cwd: string,
  outputFile: number,
): ChildProcess {
  // Without a shell it is one that nobody was asked about.
  const start = shell ? { file, args } : withinMemory(file, args);
  const child = spawn(start.file, start.args, {
    shell,
    cwd,
    env,
    stdio: ['ignore', outputFile, outputFile],
    windowsHide: true,
    // A process group of its own can be ended as a whole.
    detached: process.platform !== 'win32',
  });
  child.unref();
  return child;
}

/** In the user's own where possible. */
export async function inUsersShell(command: string): Promise<ProgramStart> {
  return { file: command, args: [], env: commandEnvironment(), shell: await resolveShell() };
}

/** For programs that nobody can draw on a screen for, or answer in an editor. */
function commandEnvironment(): NodeJS.ProcessEnv {
  // The variable would go before the settings, also before those that a command gives with "-c".
  const { GIT_EDITOR: _, ...env } = usersEnvironment();
  const count = Number(env.GIT_CONFIG_COUNT) || 0;
  return {
    ...env,
    TERM: 'dumb',
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: 'core.editor',
    [`GIT_CONFIG_VALUE_${count}`]: NO_EDITOR,
  };
}

const NO_EDITOR =
  'echo "No editor can be used here. Give the text with an option such as -m, or set GIT_EDITOR=true to keep it as it is." >&2; false';

async function resolveShell(): Promise<string> {
  if (process.platform === 'win32') return process.env.ComSpec || 'cmd.exe';
  for (const path of [process.env.SHELL, '/bin/bash']) {
    if (path?.trim() && (await isExecutableFile(path))) return path;
  }
  return '/bin/sh';
}
