import { useCallback, useEffect, useState } from 'react';
import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { isSameData } from '../../state/data/isSameData.ts';

const BACKGROUND_TASK_POLL_MS = 1500;
const NO_TASKS: BackgroundTaskSummary[] = [];

/** The commands that a conversation has in the background; none without an id. While one runs and the overview is
 *  shown, its last line of output is kept fresh. */
export function useBackgroundTasks(sessionId: string, overviewShown: boolean) {
  const [answer, setAnswer] = useState({ sessionId, tasks: NO_TASKS });
  const tasks = answer.sessionId === sessionId ? answer.tasks : NO_TASKS;
  const isAnyRunning = tasks.some(({ status }) => status === 'running');
  const [requests] = useState(() => new LatestRequest());

  const refresh = useCallback(async () => {
    const isLatest = requests.begin();
    let listed: BackgroundTaskSummary[];
    try {
      listed = await orvanteelDesktop.listBackgroundTasks({ sessionId });
    } catch {
      // The next change or the next look brings them.
      return;
    }
    if (!isLatest()) return;
    // Nothing is drawn anew for the same list.
    setAnswer(held =>
      held.sessionId === sessionId && isSameData(held.tasks, listed) ? held : { sessionId, tasks: listed },
    );
  }, [sessionId, requests]);

  useEffect(() => {
    if (!sessionId) return;
    const stop = orvanteelDesktop.onBackgroundTasksChanged(() => void refresh());
    return () => {
      stop();
      requests.cancel();
    };
  }, [sessionId, refresh, requests]);

  useEffect(() => {
    if (!sessionId) return;
    void refresh();
    if (!overviewShown || !isAnyRunning) return;
    const timer = setInterval(() => void refresh(), BACKGROUND_TASK_POLL_MS);
    return () => clearInterval(timer);
  }, [sessionId, refresh, overviewShown, isAnyRunning]);

  const stop = useCallback(
    (taskId: string) => {
      orvanteelDesktop.stopBackgroundTask({ sessionId, taskId }).catch(error => {
        console.warn('Could not stop a background task:', error);
      });
    },
    [sessionId],
  );
  return { tasks, stop };
}
