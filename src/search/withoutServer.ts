import { spawn } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomically } from '../core/storage/files/atomicWrites.ts';
import { createFolder } from '../core/storage/files/folders.ts';
import { createIgnoreMatcher, ignoringFolders } from '../core/tools/search/ignore.ts';
import { notReady, withoutIndex, type Answer, type Request } from './answer.ts';
import { listFiles } from './listFiles.ts';
import { pathsAnswer, searchablePaths, splitPaths } from './pathCommands.ts';
import { commandOfOurs, findRipgrep } from './selfCommand.ts';
import { Storage } from './storage.ts';

/** With fewer files ripgrep alone has the answer before this program has even started a few times. */
const MIN_FILES = 100_000;
/** Says why there is no index. It is believed for a while, so that not every search has to find out again. */
const REASON_FILE = 'no-index';
const REASON_LIFETIME_MS = 10 * 60_000;

/** Does what can be done without an index, and has one prepared for the next searches if it is worth it. */
export async function answerWithoutServer(
  { command, input, caller }: Request,
  root: string,
  indexFolder: string,
): Promise<Answer> {
  const paths = splitPaths(input);
  if (command === 'snapshot-changed-paths') return pathsAnswer(paths);
  if (command === 'filter-paths') {
    const isIgnored = ignoringFolders(await createIgnoreMatcher(root));
    const files = new Set(await listedFiles(root));
    return pathsAnswer(searchablePaths(root, paths, isIgnored, path => files.has(path)));
  }
  if (command !== 'search') return notReady('There is no index.');
  const reason = readReason(indexFolder) ?? (await findReason(root, indexFolder));
  if (reason) return withoutIndex(reason);
  startServer(root, caller);
  return notReady('The index is being prepared.');
}

/** Keeps others from preparing an index for a while. */
export async function rememberReason(indexFolder: string, reason: string): Promise<void> {
  await writeFileAtomically(join(indexFolder, REASON_FILE), reason);
}

function readReason(indexFolder: string): string | null {
  const file = join(indexFolder, REASON_FILE);
  try {
    const age = Date.now() - statSync(file).mtimeMs;
    return age >= 0 && age < REASON_LIFETIME_MS ? readFileSync(file, 'utf8') : null;
  } catch {
    return null;
  }
}

async function findReason(root: string, indexFolder: string): Promise<string | null> {
  await createFolder(indexFolder);
  let reason;
  try {
    new Storage(root);
    const isIgnored = ignoringFolders(await createIgnoreMatcher(root));
    const files = await listedFiles(root, MIN_FILES * 2);
    if (files.filter(path => !isIgnored(path)).length >= MIN_FILES) return null;
    reason = 'There are few files.';
  } catch (error) {
    reason = (error as Error).message;
  }
  await rememberReason(indexFolder, reason);
  return reason;
}

async function listedFiles(root: string, enough?: number): Promise<string[]> {
  return (await listFiles(await findRipgrep(), root, [root], {}, enough)).paths;
}

function startServer(root: string, caller: number) {
  const [program, ...args] = commandOfOurs('serve', '--root', root, String(caller));
  // Lives on without us, and not in the project, which the user may want to remove.
  spawn(program, args, { cwd: homedir(), detached: true, stdio: 'ignore', windowsHide: true }).unref();
}
