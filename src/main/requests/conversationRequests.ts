import { resolve } from 'node:path';
import type { ConversationRequests } from '../../protocol/bridge/desktopApi.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import {
  createSession,
  createWorktreeSession,
  forkSession,
} from '../../core/chat/conversations/newSessions.ts';
import { deleteSession } from '../../core/chat/conversations/sessionDeletion.ts';
import { summarizeSession } from '../../core/chat/conversations/summarizeSession.ts';
import { letRest, saveSessionUiState } from '../../core/chat/conversations/sessionUiState.ts';
import { requireSession } from '../../core/chat/sessionWrites.ts';
import type { Dialogs } from '../../platform/platform.ts';
import type { MainWindow } from '../mainWindow.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

/** Reading a longer one would hold up everything else, which is too much for what may never be opened. In bytes. */
const LONGEST_PREPARED = 4_000_000;

export function conversationRequests(
  { chat, engine, sideChats, sessions, repositories }: Services,
  dialogs: Dialogs,
  mainWindow: MainWindow,
): HandlersOf<ConversationRequests> {
  return {
    removeRepository: async repositoryId => {
      const id = trimmedText(repositoryId);
      if (!id) throw new Error('Repository ID is required.');
      const removed = (await repositories.list()).repositories.find(repository => repository.id === id);
      const conversations = removed
        ? await sessions.listSessionSummaries(removed.workspaceRoot).catch(error => {
            if (chat.state.hasAnyRun) throw error;
            console.warn('[Desktop] Removing a project whose conversations could not be listed:', error);
            return [];
          })
        : [];
      // Side chats included, which the sidebar doesn't show as running.
      if (conversations.some(conversation => chat.state.hasRun(conversation.id))) {
        throw new Error('The agent still works in this project. Stop it before you remove the project.');
      }
      await repositories.remove(id);
      for (const conversation of conversations) letRest(chat, conversation.id);
      return { ok: true };
    },
    loadSession: async (sessionId, heldVersion, purpose) => {
      // What a page has sent before it ended may still be on its way to the disk; the next page would overwrite it.
      await sessions.sessionTurnStartWrites.get(sessionId);
      // Asked first: what changes while the conversation is read makes the version old, never the conversation.
      const version = await sessions.sessionVersion(sessionId);
      const opens = purpose === 'open';
      if (version && version === heldVersion) {
        if (opens) await repositories.noteActiveSession(sessionId);
        return { version };
      }
      if (!opens) {
        // It would have to be read again anyway.
        if (!version) return null;
        if ((await sessions.sessionSize(sessionId)) > LONGEST_PREPARED) return { version };
      }
      const session = await sessions.loadSession(sessionId);
      if (!session) return null;
      if (opens) await repositories.noteActiveSession(session.id);
      const text = JSON.stringify(session);
      // With its pictures it can be much longer than its files.
      if (!opens && text.length > LONGEST_PREPARED) return { version };
      // A picture that is missing now may be back the next time.
      return { version: text.includes('"missing":true') ? '' : version, text };
    },
    deleteSession: async sessionId => {
      // The window may not show it, so that it would end without a word.
      if (chat.state.hasSideRun(sessionId)) {
        throw new Error(
          'The agent still works in a side chat of this conversation. Stop it before you delete the conversation.',
        );
      }
      await deleteSession({ host: chat, engine, sideChats }, sessionId);
      return { ok: true };
    },
    summarizeSession: sessionId => summarizeSession(chat, sessionId),

    pickRepository: async ({ model } = {}) => {
      const parent = mainWindow.current;
      const folder = parent && (await dialogs.pickFolder({ title: 'Open repository', parent }));
      if (!folder) return null;
      const workspaceRoot = resolve(folder);
      const repository = await repositories.upsert(workspaceRoot);
      const session = await createSession(chat, {
        workspaceRoot,
        title: 'New chat',
        model: typeof model === 'string' ? model : undefined,
      });
      return { repository, session };
    },
    createSession: input => createSession(chat, input),
    createWorktreeSession: input => createWorktreeSession(chat, input),
    forkSession: ({ sourceSessionId, uptoMessageIndex }) =>
      forkSession(chat, sourceSessionId, uptoMessageIndex),
    saveSessionUiState: async ({ sessionId, patch, keptRows }) => {
      await saveSessionUiState(chat, sessionId, patch, keptRows);
      return { ok: true };
    },
    renameSession: ({ sessionId, title }) =>
      sessions.serializeSessionTurnStartWrite(sessionId, async () => {
        const newTitle = trimmedText(title);
        if (newTitle) {
          await sessions.updateSession(sessionId, { title: newTitle });
          chat.remote.event({ type: 'session_meta', sessionId, meta: { title: newTitle } });
        }
        return requireSession(chat, sessionId);
      }),
  };
}
