import type { OrvanteelDesktop } from '../../protocol/desktopApi.ts';
import type { Off } from '../../protocol/off.ts';
import type { WorkspaceChangeEvent } from '../../protocol/workspaceFiles.ts';

type Watching = Pick<OrvanteelDesktop, 'watchWorkspace' | 'unwatchWorkspace' | 'onWorkspaceChanged'>;

/** Tells of changed files in the folder until the returned function is called. */
export function watchWorkspace(
  desktop: Watching,
  workspaceRoot: string,
  onChange: (event: WorkspaceChangeEvent) => void,
): Off {
  let watchId: string | undefined;
  let isOver = false;
  const stop = desktop.onWorkspaceChanged(event => {
    if (event.watchId === watchId) onChange(event);
  });
  const unwatch = (id: string) => {
    desktop.unwatchWorkspace({ watchId: id }).catch(error => {
      console.warn('Could not end the watch of a workspace:', error);
    });
  };
  desktop.watchWorkspace({ workspaceRoot }).then(
    answer => {
      if (isOver) unwatch(answer.watchId);
      else watchId = answer.watchId;
    },
    () => {
      // What is shown of the workspace is then as fresh as when it was last read.
    },
  );
  return () => {
    isOver = true;
    stop();
    if (watchId) unwatch(watchId);
  };
}
