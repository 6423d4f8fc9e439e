import { join, resolve } from 'node:path';
import { fileIdentity, isSameFile, type FileIdentity } from '../../storage/files/fileIdentity.ts';
import { RecentlyUsed } from '../../storage/files/recentlyUsed.ts';
import { filesAmong } from './linkedFiles.ts';
import { runGit } from '../runGit.ts';

/** The names of some ten thousand files. With more of them, to look for each would take long. */
const MAX_OUTPUT_BYTES = 1024 * 1024;
const KEPT_FOLDERS = 10;
/** By folder, as git's index and the folder's own rules were then: among 150,000 files, git takes longer than ripgrep for
 *  all the rest. */
const known = new RecentlyUsed<{ index: FileIdentity; rules: FileIdentity; paths: string[] }>(KEPT_FOLDERS);

/**
 * The files that git keeps although its own rules say to ignore them, such as one log among many, as relative paths.
 * Ripgrep goes by the rules alone. There are none when the signal ends the search.
 */
export async function findTrackedFiles(
  root: string,
  leftOut: readonly string[],
  signal: AbortSignal,
): Promise<string[]> {
  const { code, stdout } = await runGit(root, ['rev-parse', '--git-path', 'index'], 'look', { signal });
  if (code !== 0) return [];
  const index = await fileIdentity(resolve(root, stdout.replace(/\r?\n$/, '')));
  const rules = await fileIdentity(join(root, '.gitignore'));
  let tracked = known.get(root);
  if (!tracked || !isSameFile(tracked.index, index) || !isSameFile(tracked.rules, rules)) {
    const paths = await listIgnored(root, signal);
    if (!paths) return [];
    tracked = { index, rules, paths };
    known.set(root, tracked, 1);
  }
  return filesAmong(
    root,
    tracked.paths.filter(path => !path.split('/').some(name => leftOut.includes(name))),
  );
}

async function listIgnored(root: string, signal: AbortSignal): Promise<string[] | null> {
  const args = ['ls-files', '--cached', '--ignored', '--exclude-standard', '-z'];
  const { code, stdout } = await runGit(root, args, 'look', { signal, maxOutput: MAX_OUTPUT_BYTES });
  return code === 0 ? stdout.split('\0').filter(Boolean) : null;
}
