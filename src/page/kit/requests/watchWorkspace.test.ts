import { expect, onTestFinished, test, vi } from 'vitest';
import type { WorkspaceChangeEvent } from '../../../protocol/workspace/workspaceFiles.ts';
import { watchWorkspace } from './watchWorkspace.ts';

test('watches a folder again once it is back', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isThere = true;
  let count = 0;
  let push = (_event: WorkspaceChangeEvent) => {};
  const changes: string[][] = [];
  const stop = watchWorkspace(
    {
      watchWorkspace: async () => {
        if (!isThere) throw new Error('ENOENT: no such file or directory');
        return { watchId: `${++count}` };
      },
      unwatchWorkspace: async () => ({ ok: true }),
      onWorkspaceChanged: listener => {
        push = listener;
        return () => {};
      },
    },
    '/project',
    ({ changedPaths }) => changes.push(changedPaths),
  );
  const tell = (watchId: string, path: string, end?: { isOver: true }) =>
    push({ watchId, workspaceRoot: '/project', changedPaths: [path], ...end });
  await vi.advanceTimersByTimeAsync(0);
  isThere = false;
  tell('1', '/project', { isOver: true });
  tell('1', 'late');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(changes).toEqual([['/project']]);
  isThere = true;
  await vi.advanceTimersByTimeAsync(10_000);
  tell('2', '/project/new');
  expect(changes).toEqual([['/project'], [], ['/project/new']]);
  stop();
});
