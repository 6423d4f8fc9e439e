import type { OrvanteelDesktop } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import type { WorkspaceChangeEvent } from '../../../protocol/workspace/workspaceFiles.ts';

type Watching = Pick<OrvanteelDesktop, 'watchWorkspace' | 'unwatchWorkspace' | 'onWorkspaceChanged'>;

const RETRY_MS = 2000;

/**
 * Tells of changed files in the folder until the returned function is called. Without any paths, everything may have
 * changed. `onUnwatched` is told when the system can't watch it.
 */
export function watchWorkspace(
  desktop: Watching,
  workspaceRoot: string,
  onChange: (event: WorkspaceChangeEvent) => void,
  onUnwatched: (error: unknown) => void = () => {},
): Off {
  let watchId: string | undefined;
  let isOver = false;
  const stop = desktop.onWorkspaceChanged(event => {
    if (event.watchId !== watchId) return;
    onChange(event);
    if (!event.isOver) return;
    watchId = undefined;
    // Another folder may stand there by now, or soon.
    beginLater();
  });
  const unwatch = (id: string) => {
    desktop.unwatchWorkspace({ watchId: id }).catch(error => {
      console.warn('Could not end the watch of a workspace:', error);
    });
  };
  let retry: ReturnType<typeof setTimeout> | undefined;
  const begin = (isAgain: boolean) =>
    desktop.watchWorkspace({ workspaceRoot }).then(
      answer => {
        if (isOver) return unwatch(answer.watchId);
        watchId = answer.watchId;
        if (isAgain) onChange({ watchId, workspaceRoot, changedPaths: [] });
      },
      error => {
        if (isOver) return;
        // It may come back, with a disk or from the archive.
        if (String(error).includes('ENOENT')) beginLater();
        else onUnwatched(error);
      },
    );
  const beginLater = () => {
    retry = setTimeout(() => void begin(true), RETRY_MS);
  };
  void begin(false);
  return () => {
    isOver = true;
    clearTimeout(retry);
    stop();
    if (watchId) unwatch(watchId);
  };
}
