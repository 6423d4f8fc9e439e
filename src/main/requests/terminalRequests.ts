import { homedir } from 'node:os';
import { trimmedText } from '../../protocol/values.ts';
import type { TerminalPlacement } from '../../protocol/terminals.ts';
import { requireSession } from '../../core/chat/sessionWrites.ts';
import {
  listSessionBackgroundTasks,
  readBackgroundTaskOutput,
  stopSessionBackgroundTask,
} from '../../core/tools/shell/backgroundTasks.ts';
import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** The user's terminals, and the commands that the agent runs in the background. */
export function answerTerminalRequests(requests: Requests, { chat, terminals, terminalViews }: Services) {
  requests.answerRecords({
    'desktop:list-terminals': ({ sessionId, placement }) => {
      const owner = trimmedText(sessionId);
      return owner ? terminals.list(owner, placementOf(placement)) : [];
    },
    'desktop:create-terminal': async ({ sessionId, placement, cols, rows, title, colorScheme }) => {
      const ownerSessionId = trimmedText(sessionId);
      if (!ownerSessionId) throw new Error('A conversation is required to create a terminal.');
      const { workspaceRoot } = await requireSession(chat, ownerSessionId);
      if (chat.state.workspaceMutationPending) {
        throw new Error('Wait for the workspace operation to finish before opening a terminal.');
      }
      const terminal = terminals.create(workspaceRoot || homedir(), {
        ownerSessionId,
        placement: placementOf(placement) ?? 'dock',
        cols,
        rows,
        title,
        colorScheme: colorScheme === 'light' || colorScheme === 'dark' ? colorScheme : undefined,
      });
      return { terminal, buffer: terminals.getBuffer(terminal.id) };
    },
    'desktop:write-terminal': ({ id, data }) => {
      terminals.write(id, data);
      return { ok: true };
    },
    'desktop:resize-terminal': ({ id, cols, rows }) => {
      terminals.resize(id, cols, rows);
      return { ok: true };
    },
    'desktop:kill-terminal': ({ id }) => {
      terminals.kill(id);
      return { ok: true };
    },
    'desktop:get-terminal-buffer': ({ id }) => terminals.getBuffer(id),
    'desktop:report-terminal-drawn': ({ id, length }) => {
      if (typeof id === 'string') terminalViews.report(id, typeof length === 'number' ? length : null);
    },

    'desktop:list-background-tasks': ({ sessionId }) => listSessionBackgroundTasks(trimmedText(sessionId)),
    'desktop:stop-background-task': ({ sessionId, taskId }) => ({
      ok: stopSessionBackgroundTask(trimmedText(sessionId), trimmedText(taskId)),
    }),
    'desktop:read-background-task-output': ({ sessionId, taskId, offset }) => {
      const id = trimmedText(taskId);
      if (!id || typeof sessionId !== 'string') return null;
      return readBackgroundTaskOutput(sessionId.trim(), id, typeof offset === 'number' ? offset : 0);
    },
  });
}

function placementOf(value: unknown): TerminalPlacement | undefined {
  return value === 'dock' || value === 'workbench' ? value : undefined;
}
