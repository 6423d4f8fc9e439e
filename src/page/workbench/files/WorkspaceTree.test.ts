/*
 * Drives a `WorkspaceTree` with a fake listing that knows the root but refuses its only folder.
 */
import { expect, test, vi } from 'vitest';
import type { WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import { WorkspaceTree } from './WorkspaceTree.ts';

test("a folder that can't be listed is closed again and explained until the next try, not shown as empty", async () => {
  const folder: WorkspaceEntry = {
    name: 'data',
    path: '/project/data',
    relativePath: 'data',
    type: 'directory',
  };
  const refusal = new Error('EACCES');
  // The root is asked for with an empty path, so only the folder inside it is refused.
  const list = vi.fn(async ({ relativePath }: { relativePath?: string }) => {
    if (relativePath) throw refusal;
    return [folder];
  });
  const tree = new WorkspaceTree('/project', list);
  const told = vi.fn();
  tree.onRefusal(told);
  tree.refresh();
  await vi.waitFor(() => expect(tree.get().rows).toHaveLength(1));
  tree.toggle('data');
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(refusal));
  expect(tree.get().rows).toMatchObject([{ entry: folder, isOpen: false }]);

  // The refusal is withdrawn by the toggle itself, before the new listing answers, hence no
  // waiting here.
  list.mockResolvedValue([]);
  tree.toggle('data');
  expect(told).toHaveBeenLastCalledWith(null);
});
