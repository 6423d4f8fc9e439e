import { readdir } from 'node:fs/promises';
import { lookingEnvironment, usersPath } from '../../environment.ts';
import { findProgram } from '../../programs.ts';
import { findBundledRipgrep } from '../../ripgrep.ts';
import { findRealPath, realFolder } from '../../storage/files/realPath.ts';
import { isOutsideWorkspace } from '../toolPaths.ts';
import { lookingGit, repositoryNamesPrograms, withoutIndexLock } from './lookingGit.ts';
import { safeReadOnlyWords } from './safeCommands.ts';
import { leadsToSystemFile } from './systemFiles.ts';

export interface ProgramStart {
  /** With a shell, the whole command. */
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  shell?: string;
}

/**
 * What to start for a command that only looks at things, so that nobody needs to be asked; undefined for any other. It is
 * the program itself, as the user has installed it or, for "rg", as it came with the application, with the words that were
 * checked: the user's shell may read them in its own way, and find a program of the same name in the project.
 */
export async function findLookingProgram(
  command: string,
  workspaceRoot: string,
): Promise<ProgramStart | undefined> {
  const [name, ...words] = safeReadOnlyWords(command, workspaceRoot) ?? [];
  if (!name) return undefined;
  const isWindows = process.platform === 'win32';
  // Some shells have it built in, others don't know it.
  const [programName, args] = name === 'where' && !isWindows ? ['which', ['-a', ...words]] : [name, words];
  // What a version manager has put into the PATH would start the one that the project names.
  const file = await (name === 'rg' ? findBundledRipgrep() : findProgram(programName));
  if (!file) {
    // One that only a project has starts once the user agrees.
    const isMissing = !isWindows && !(await findProgram(programName, usersPath()));
    return isMissing ? missingProgram(name) : undefined;
  }
  if (!isOutsideWorkspace(realFolder(workspaceRoot), await findRealPath(file))) return undefined;
  if (name === 'git') {
    if (await repositoryNamesPrograms(workspaceRoot, args[0])) return undefined;
    // Without this, files that were only touched would be listed.
    const start = await lookingGit(file, workspaceRoot, ['-c', 'diff.autoRefreshIndex=true', ...args]);
    const indexEnv = args[0] === 'diff' ? await withoutIndexLock(file, workspaceRoot) : {};
    return { file, args: start.args, env: { ...start.env, ...indexEnv } };
  }
  // It could be a file of the project, and name programs.
  const { RIPGREP_CONFIG_PATH: _, ...env } = lookingEnvironment();
  if (name === 'rg') {
    // These may be links. Of what they lead to, rg tells whatever makes no sense as a pattern.
    if (['.ignore', '.rgignore', '.gitignore'].some(file => leadsToSystemFile(workspaceRoot, file)))
      return undefined;
    // The programs that unpack files would take such a name for an option, and some of those write.
    const unpacks = args.some(word => /^(--search-zip$|-[^-]*z)/.test(word));
    // Where they can't be listed, rg finds none either, and says so.
    const names = unpacks ? await readdir(workspaceRoot).catch(() => []) : [];
    if (names.some(name => name.startsWith('-'))) return undefined;
    args.unshift('--no-ignore-messages');
  }
  // That one tells which program a command of the user's would start.
  return { file, args, env: programName === 'which' ? { ...env, PATH: usersPath() } : env };
}

/** Says what a shell would. */
function missingProgram(name: string): ProgramStart {
  const script = 'echo "$0: command not found" >&2; exit 127';
  return { file: '/bin/sh', args: ['-c', script, name], env: lookingEnvironment() };
}
