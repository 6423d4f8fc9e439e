/*
 * Runs chat conversations against the backend and reports their progress through `#emit`. A
 * session has to come from `create` before `start` accepts it, since sessions are looked up in
 * memory alone. `start` records the user's text, marks the session as busy and returns at once,
 * while `#run` streams the reply in the background. Everything that happens after that reaches the
 * caller as events, ending with `run_stopped`. The map of clients serves both as the busy mark and
 * as the handle that `cancel` uses.
 */
import { basename } from 'node:path';
import type { DesktopSession } from '../protocol/conversation.ts';
import type { ChatEvent } from '../protocol/chatEvent.ts';
import type { StartChatInput } from '../protocol/desktopApi.ts';
import type { ToolRequest } from '../protocol/toolCalls.ts';
import { BackendClient } from '../core/service/backendClient.ts';
import { loadConfig } from '../core/settings/config.ts';
import type { DesktopSessionStore } from '../core/storage/desktopSessionStore.ts';

/** Conversations about a project's words only: the model gets no tools yet, and nothing is kept on disk. */
export class Conversations {
  readonly #sessions: DesktopSessionStore;
  readonly #emit: (event: ChatEvent) => void;
  readonly #sessionById = new Map<string, DesktopSession>();
  readonly #clientBySessionId = new Map<string, BackendClient>();

  constructor(sessions: DesktopSessionStore, emit: (event: ChatEvent) => void) {
    this.#sessions = sessions;
    this.#emit = emit;
  }

  async create(input: { workspaceRoot: string }) {
    const session = await this.#sessions.createSession({ workspaceRoot: String(input.workspaceRoot) });
    this.#sessionById.set(session.id, session);
    return session;
  }

  start({ sessionId, requestId, text }: StartChatInput) {
    const session = this.#sessionById.get(sessionId);
    if (!session) throw new Error(`Session not found: ${sessionId}`);
    // Checked before the text is added, so a refused start leaves no stray message in the history.
    if (this.#clientBySessionId.has(sessionId)) throw new Error('This thread already has an active run.');
    session.messages.push({ role: 'user', text });
    // Marks the session as busy before anything is awaited. `#run` puts the configured client in
    // its place once the settings are loaded.
    this.#clientBySessionId.set(sessionId, new BackendClient(''));
    void this.#run(session).finally(() => {
      // The busy mark goes before the event is sent, so whoever hears `run_stopped` can start the
      // next run at once.
      this.#clientBySessionId.delete(sessionId);
      this.#emit({ type: 'run_stopped', sessionId, requestId });
    });
    return { ok: true };
  }

  cancel(sessionId: string) {
    this.#clientBySessionId.get(sessionId)?.abort();
    // The entry is removed in a promise callback, which can't run between these two lines. So `ok`
    // tells whether a run was under way when the call came.
    return { ok: this.#clientBySessionId.has(sessionId) };
  }

  async #run(session: DesktopSession) {
    const sessionId = session.id;
    try {
      const { backendUrl } = await loadConfig();
      const client = new BackendClient(backendUrl, process.env.ORVANTEEL_AUTH_TOKEN);
      this.#clientBySessionId.set(sessionId, client);
      await client.streamChat(
        {
          messages: session.messages,
          model: session.model || 'auto',
          context: {
            workspaceRoot: session.workspaceRoot,
            mode: session.mode,
            clientSessionId: sessionId,
            requestedModel: session.model || 'auto',
            source: 'desktop',
            clientSupportedTools: [],
            userInfo: {
              osVersion: process.platform,
              workspacePath: basename(session.workspaceRoot),
              isGitRepo: false,
            },
          },
        },
        {
          onToken: delta => this.#emit({ type: 'token', sessionId, delta }),
          onStatus: message => this.#emit({ type: 'status', sessionId, message }),
          // Appended to the same array that `start` adds to, so the next request carries this
          // reply as well.
          onHistoryAppend: message => void session.messages.push(message),
          onError: message => this.#emit({ type: 'error', sessionId, message, rollback: false }),
          // A tool request is answered with an error as its result instead of a thrown one.
          onToolRequest: async ({ toolId, tool }: ToolRequest) => ({
            toolId,
            error: `This application has no tool "${tool}".`,
          }),
        },
      );
    } catch (error) {
      // The stream has already told its own failures.
      if ((error as { reported?: boolean }).reported) return;
      const message = error instanceof Error ? error.message : String(error);
      this.#emit({ type: 'error', sessionId, message, rollback: false });
    }
  }
}
