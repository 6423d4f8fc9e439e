import type { Answer } from './answer.ts';
import type { FileIndex } from './fileIndex.ts';
import { statusOf } from './fileStatus.ts';

/** The paths that a search would look at. Only of files that exist can more be said than what their names tell. */
export function searchablePaths(
  root: string,
  paths: string[],
  isIgnored: (path: string) => boolean,
  isListed: (path: string) => boolean,
): string[] {
  return paths.filter(path => !isIgnored(path) && (!statusOf(`${root}/${path}`)?.isFile() || isListed(path)));
}

/** Of the given paths those that differ from the index, or hold something that does. */
export function changedPaths(index: FileIndex, paths: string[]): string[] {
  const changed = new Set<string>();
  for (const path of index.changedPaths) {
    for (
      let end = path.length;
      end > 0 && !changed.has(path.slice(0, end));
      end = path.lastIndexOf('/', end - 1)
    ) {
      changed.add(path.slice(0, end));
    }
  }
  return paths.filter(path => changed.has(path));
}

export function splitPaths(input: string): string[] {
  return input.split('\0').filter(Boolean);
}

export function pathsAnswer(paths: string[]): Answer {
  return { code: 0, output: paths.join('\0'), reason: '' };
}
