import { homedir } from 'node:os';
import type { TerminalRequests } from '../../protocol/bridge/desktopApi.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import type { TerminalPlacement } from '../../protocol/workspace/terminals.ts';
import { requireSession } from '../../core/chat/sessionWrites.ts';
import {
  listSessionBackgroundTasks,
  readBackgroundTaskOutput,
  stopSessionBackgroundTask,
} from '../../core/tools/shell/backgroundTasks.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

export function terminalRequests({ chat, terminals, terminalViews }: Services): HandlersOf<TerminalRequests> {
  return {
    listTerminals: ({ sessionId, placement }) => {
      const owner = trimmedText(sessionId);
      return owner ? terminals.list(owner, placementOf(placement)) : [];
    },
    createTerminal: async ({ sessionId, placement, cols, rows, title, colorScheme }) => {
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
    writeTerminal: ({ id, data }) => {
      terminals.write(id, data);
      return { ok: true };
    },
    resizeTerminal: ({ id, cols, rows }) => {
      terminals.resize(id, cols, rows);
      return { ok: true };
    },
    killTerminal: ({ id }) => {
      terminals.kill(id);
      return { ok: true };
    },
    getTerminalBuffer: ({ id }) => terminals.getBuffer(id),
    hidesTerminalInput: ({ id }) => terminals.hidesInput(id),
    writeToTerminalProgram: ({ id, data }) => terminals.writeToProgram(id, data),
    reportTerminalDrawn: ({ id, length }) => {
      if (typeof id === 'string') terminalViews.report(id, typeof length === 'number' ? length : null);
    },

    listBackgroundTasks: ({ sessionId }) => listSessionBackgroundTasks(trimmedText(sessionId)),
    stopBackgroundTask: ({ sessionId, taskId }) => ({
      ok: stopSessionBackgroundTask(trimmedText(sessionId), trimmedText(taskId)),
    }),
    readBackgroundTaskOutput: ({ sessionId, taskId, offset }) => {
      const id = trimmedText(taskId);
      if (!id || typeof sessionId !== 'string') return null;
      return readBackgroundTaskOutput(sessionId.trim(), id, typeof offset === 'number' ? offset : 0);
    },
  };
}

function placementOf(value: unknown): TerminalPlacement | undefined {
  return value === 'dock' || value === 'workbench' ? value : undefined;
}
