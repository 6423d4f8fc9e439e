import { filesAmong } from './linkedFiles.ts';
import { runGit } from './runGit.ts';

/** The names of some ten thousand files. With more of them, to look for each would take long. */
const MAX_OUTPUT_BYTES = 1024 * 1024;

/**
 * The files that git keeps although its own rules say to ignore them, such as one log among many, as relative paths.
 * Ripgrep goes by the rules alone. There are none when the signal ends the search.
 */
export async function findTrackedFiles(
  root: string,
  leftOut: readonly string[],
  signal: AbortSignal,
): Promise<string[]> {
  const args = ['ls-files', '--cached', '--ignored', '--exclude-standard', '-z'];
  const { code, stdout } = await runGit(root, args, 'look', { signal, maxOutput: MAX_OUTPUT_BYTES });
  if (code !== 0) return [];
  const paths = stdout.split('\0').filter(Boolean);
  return filesAmong(
    root,
    paths.filter(path => !path.split('/').some(name => leftOut.includes(name))),
  );
}
