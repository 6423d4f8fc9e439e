/*
 * Builds a tree from bare paths and compares its rows, indented by depth, with all folders open
 * and with one closed.
 */
import { expect, test } from 'vitest';
import { buildChangeTree, changeTreeRows } from './buildChangeTree.ts';
import type { ReviewedFile } from './reviewedFiles.ts';

test('lists folders before files, and hides what is in closed ones', () => {
  const paths = ['b.ts', 'A.ts', 'src/x/y/deep.ts', 'src/x.ts', 'src/a/1.ts', 'nested/'];
  // The cast suffices because the tree reads nothing but `path` from a file.
  const root = buildChangeTree(paths.map(path => ({ path }) as ReviewedFile));
  const shown = (closed: string[] = []) =>
    changeTreeRows(root, new Set(closed)).map(({ depth, name }) => '  '.repeat(depth) + name);
  expect(shown()).toEqual([
    'src',
    '  a',
    '    1.ts',
    '  x',
    '    y',
    '      deep.ts',
    '  x.ts',
    'A.ts',
    'b.ts',
    'nested/',
  ]);
  // Closing “src/x” keeps its own row and hides “y” with all below it.
  expect(shown(['src/x'])).toEqual(['src', '  a', '    1.ts', '  x', '  x.ts', 'A.ts', 'b.ts', 'nested/']);
});
