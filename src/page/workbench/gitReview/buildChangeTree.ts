/*
 * Turns a flat list of changed files into nested folders, and that tree into the flat rows to be
 * shown. `buildChangeTree` creates folders as paths call for them and sorts once all files are
 * placed; `changeTreeRows` then walks the tree, skips what lies in closed folders and gives each
 * row its place among its siblings.
 */
import { compareNames } from '../../../protocol/values/nameOrder.ts';
import type { TreePlace } from '../../kit/controls/Tree.tsx';
import type { ReviewedFile } from './reviewedFiles.ts';

interface ChangeTreeNode {
  /** Empty for the root, as is its path. */
  name: string;
  path: string;
  directories: ChangeTreeNode[];
  files: ReviewedFile[];
}

/** A row of the tree as it is shown. */
export type ChangeTreeRow = TreePlace & { name: string; path: string } & (
    { kind: 'folder' } | { kind: 'file'; file: ReviewedFile }
  );

export function buildChangeTree(files: readonly ReviewedFile[]): ChangeTreeNode {
  const root: ChangeTreeNode = { name: '', path: '', directories: [], files: [] };
  // Holding the root under the empty path ends the climb in `folderAt`, and lets the sorting below
  // reach every folder without recursion.
  const nodeByPath = new Map([['', root]]);
  const folderAt = (path: string): ChangeTreeNode => {
    const known = nodeByPath.get(path);
    if (known) return known;
    const slash = path.lastIndexOf('/');
    const folder = { name: path.slice(slash + 1), path, directories: [], files: [] };
    // Creates missing parents first. For a top-level folder `slash` is -1, which `slice` would
    // take as “all but the last character”, hence the limit to 0.
    folderAt(path.slice(0, Math.max(slash, 0))).directories.push(folder);
    nodeByPath.set(path, folder);
    return folder;
  };
  // For “src/x.ts” the name starts at 4, so the folder is the first 3 characters, “src”. A file at
  // the top gives the empty path, the root.
  for (const file of files)
    folderAt(file.path.slice(0, Math.max(fileNameStart(file.path) - 1, 0))).files.push(file);
  for (const { directories, files } of nodeByPath.values()) {
    directories.sort((left, right) => compareNames(left.name, right.name));
    files.sort((left, right) => compareNames(left.path, right.path));
  }
  return root;
}

/** On so many levels it has rows once all folders are open. */
export const levelsOf = ({ directories }: ChangeTreeNode): number =>
  1 + directories.reduce((most, directory) => Math.max(most, levelsOf(directory)), 0);

/** The rows of all folders that are open. */
export function changeTreeRows(
  { directories, files }: ChangeTreeNode,
  closedFolders: ReadonlySet<string>,
  depth = 0,
): ChangeTreeRow[] {
  // Positions start at 1 and files go on after the folders: with two folders, the first file is
  // third.
  const siblingCount = directories.length + files.length;
  return [
    ...directories.flatMap((folder, index) => {
      const { name, path } = folder;
      const isOpen = !closedFolders.has(path);
      const place = { depth, isOpen, position: index + 1, siblingCount };
      const row: ChangeTreeRow = { kind: 'folder', ...place, name, path };
      return isOpen ? [row, ...changeTreeRows(folder, closedFolders, depth + 1)] : [row];
    }),
    ...files.map((file, index): ChangeTreeRow => {
      const place = { depth, position: directories.length + index + 1, siblingCount };
      return { kind: 'file', ...place, name: fileNameOf(file.path), path: file.path, file };
    }),
  ];
}

/** With the "/" at the end that a repository inside this one has. */
export function fileNameOf(path: string): string {
  return path.slice(fileNameStart(path));
}

function fileNameStart(path: string) {
  // The search starts before the last character, so a slash at the end isn't taken for a
  // separator: “nested/” starts at 0 and keeps its whole name.
  return path.lastIndexOf('/', path.length - 2) + 1;
}
