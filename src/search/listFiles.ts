import { isUtf8 } from 'node:buffer';
import type { GrepToolArgs } from '../core/tools/search/grepOutput.ts';
import { isIgnoredFromAbove } from '../core/tools/search/gitRules.ts';
import { buildRipgrepArgs } from '../core/tools/search/ripgrepSearch.ts';
import { listWithRipgrep } from '../core/ripgrep.ts';

export interface FileList {
  /** Relative to the root. */
  paths: string[];
  /** Some files have names that aren't valid text, which nobody could open by them; they aren't in the list. */
  hasOddNames: boolean;
  /** Some folders couldn't be read. */
  isIncomplete: boolean;
}

/** The files that ripgrep would search, with the globs or the type of the arguments. Stops at the given number. */
export async function listFiles(
  ripgrep: string,
  root: string,
  targets: string[],
  args: GrepToolArgs,
  enough = Infinity,
): Promise<FileList> {
  // The last of these options decides what ripgrep does; the pattern plays no part.
  const filters = { glob: args.glob, type: args.type, output_mode: 'files_with_matches', pattern: 'x' };
  const options = ['--null', ...((await isIgnoredFromAbove(root)) ? ['--no-ignore-parent'] : [])];
  const child = listWithRipgrep(ripgrep, [...buildRipgrepArgs(filters, targets, true), ...options], root);
  const list: FileList = { paths: [], hasOddNames: false, isIncomplete: false };
  const start = root.endsWith('/') ? root.length : root.length + 1;
  const add = (bytes: string) => {
    const name = Buffer.from(bytes, 'latin1');
    if (isUtf8(name)) list.paths.push(name.toString().slice(start));
    else list.hasOddNames = true;
  };
  let rest = '';
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => (errors += text));
  child.stdout.setEncoding('latin1').on('data', (text: string) => {
    const all = rest + text;
    const paths = all.split('\0');
    rest = paths.pop()!;
    // Most names need no decoding.
    if (/[\x80-\xff]/.test(all)) paths.forEach(add);
    else for (const path of paths) list.paths.push(path.slice(start));
    if (list.paths.length >= enough) child.kill();
  });
  const code = await new Promise<number | null>((resolve, reject) => {
    child.once('error', reject).once('close', resolve);
  });
  if (list.paths.length >= enough) return list;
  if (code === null || code > 2 || errors.trim()) {
    throw new Error(errors.trim() || `ripgrep could not list the files (${code}).`);
  }
  list.isIncomplete = code === 2;
  return list;
}
