import { randomUUID } from 'node:crypto';
import type { SentMessage } from '../../../protocol/conversation/conversation.ts';
import type { RetryChatInput, StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import { getBackendErrorStatusCode } from '../../service/backendErrors.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import type { ChatHost, ChatRunOptions, EditedTurnState } from '../chatHost.ts';
import type { ShellNotificationSession } from '../../tools/shell/shellNotifications.ts';
import { ChatRun, describeFailure, isRetryable } from './chatRun.ts';
import { emitChat, keepUnsentMessage } from '../sessionWrites.ts';

/** Starts, stops and restores the runs of all conversations: one for the whole process. */
export class ChatEngine {
  readonly #host: ChatHost;
  /** Conversations whose runs end only because the application does. */
  readonly #interrupted = new Set<string>();

  constructor(host: ChatHost) {
    this.#host = host;
  }

  /** Sends a message of the page's, which gets it back should it never become part of the history. */
  startChat(input: StartChatInput): { ok: true } {
    const { sessionId, images = [], tabs = [], references = [], ...message } = input;
    return this.startDetachedChatRun(input, false, { submission: { ...message, images, tabs, references } });
  }

  /**
   * Answers at once; what happens then is told in chat events. The checks and the entry of the run are one
   * step, so that of two starts at the same time only one gets through.
   */
  startDetachedChatRun(
    input: RetryChatInput & Partial<StartChatInput>,
    retry: boolean,
    {
      notification,
      earlierToken,
      submission,
      isRemote,
    }: Pick<ChatRunOptions, 'notification' | 'earlierToken'> & {
      submission?: SentMessage;
      isRemote?: boolean;
    } = {},
  ): { ok: true } {
    const { state, remote } = this.#host;
    const { sessionId, requestId } = input;
    state.refuseDuringWorkspaceMutation();
    if (state.isBusy(sessionId)) throw new Error('This thread already has an active run.');
    state.awaitingSignIn.delete(sessionId);
    const startInput: StartChatInput = { ...input, text: input.text ?? '' };
    const edit: EditedTurnState = { removedTasks: new Set(), rolledBack: false };
    const started: Parameters<typeof state.runEvents.begin>[0] = {
      type: 'run_started',
      sessionId,
      requestId,
      ...(notification && { continuation: true }),
      ...(submission && { submission }),
    };
    state.runEvents.begin(started);
    // The window hasn't begun it, and a message that is sent there from now on has to wait.
    if (isRemote || (earlierToken && !notification)) this.#host.push('desktop:chat-event', started);
    const task = this.#keep(sessionId, submission)
      .then(() => this.runChat(startInput, { retry, notification, earlierToken, edit, remote: isRemote }))
      .catch(error => this.#reportFailure(sessionId, error, !retry))
      .then(() => this.#endTask(startInput, edit));
    state.activeRunTasks.set(sessionId, task);
    if (!notification) remote.turnStarted(startInput);
    return { ok: true };
  }

  /** Carries out one turn. Side chats call this themselves; everybody else starts a detached run. */
  async runChat(input: StartChatInput, options: ChatRunOptions = {}): Promise<void> {
    const notifications = options.side ? undefined : this.getShellNotifications(input.sessionId);
    await new ChatRun(this.#host, input, options, notifications).run();
  }

  cancelDesktopRun(sessionId: string): { ok: boolean } {
    const { state } = this.#host;
    state.shellNotifications.get(sessionId)?.cancel();
    if (!state.activeRuns.has(sessionId) && !state.activeRunTasks.has(sessionId)) return { ok: false };
    this.cancelRun(sessionId);
    return { ok: true };
  }

  /** Stops a run for its user, also one of a side chat, and also before it has begun. */
  cancelRun(runId: string): void {
    const { state, browser, approvals } = this.#host;
    state.cancelledRuns.add(runId);
    state.browserRunManagers.get(runId)?.cancel();
    browser.cancel(runId);
    approvals.rejectSession(runId);
    state.activeRuns.get(runId)?.abort();
  }

  /** Those of all conversations, for their user, with all that would begin another one by itself. Resolves when they are
   *  over. */
  async stopAllRuns(): Promise<void> {
    const { state } = this.#host;
    for (const notifications of state.shellNotifications.values()) notifications.cancel();
    for (const sessionId of state.activeRunTasks.keys()) this.cancelRun(sessionId);
    await Promise.all(state.activeRunTasks.values());
  }

  /** Ends a run because the application does. What it asks the user then counts as undecided, and not as refused. */
  interruptRun(runId: string): void {
    const { state, approvals } = this.#host;
    const client = state.activeRuns.get(runId);
    if (client) client.abort();
    else state.cancelledRuns.add(runId);
    // Connecting to a server can take longer than anybody wants to wait for the application to end.
    state.browserRunManagers.get(runId)?.cancel();
    approvals.rejectSession(runId);
  }

  /** Ends the runs of all conversations before the application does. They are over when their tasks have settled. */
  abortAllRuns(): void {
    const { state } = this.#host;
    for (const sessionId of state.activeRunTasks.keys()) {
      if (!state.cancelledRuns.has(sessionId)) this.#interrupted.add(sessionId);
      this.interruptRun(sessionId);
    }
  }

  /** Tells a window that was opened or reloaded meanwhile of the runs that go on, and asks again what they ask. */
  restoreRuns(): void {
    const { state, approvals } = this.#host;
    // Only the window has forgotten them; the remote dashboard has not.
    for (const event of state.runEvents.retell()) this.#host.push('desktop:chat-event', event);
    for (const sessionId of state.summaries.keys()) {
      this.#host.push('desktop:chat-event', { type: 'summarizing', sessionId, isUnderWay: true });
    }
    for (const sessionId of state.activeRunTasks.keys()) approvals.resend(sessionId);
    // Runs of side chats have no task; the page loads their steps itself.
    for (const runId of state.activeRuns.keys())
      if (!state.activeRunTasks.has(runId)) approvals.resend(runId);
  }

  cancelChatMcpAuth(approvalId: unknown): void {
    if (typeof approvalId === 'string') this.#host.state.chatAuthAttempts.get(approvalId)?.abort();
  }

  /** Ends of background commands that the agent waits for start a run of their own. */
  getShellNotifications(sessionId: string): ShellNotificationSession {
    const { state, tools } = this.#host;
    let notifications = state.shellNotifications.get(sessionId);
    if (!notifications) {
      notifications = tools.createShellNotifications(
        () => this.#mayContinueByItself(sessionId),
        async (events, isCurrent) => {
          const requestId = randomUUID();
          this.startDetachedChatRun({ sessionId, requestId }, true, {
            notification: { events, isCurrent },
            earlierToken: state.lastTokens.get(sessionId),
          });
          await state.activeRunTasks.get(sessionId);
        },
        error => console.error('[Desktop] Shell notification failed:', error),
      );
      state.shellNotifications.set(sessionId, notifications);
    }
    return notifications;
  }

  /** Somebody has signed in. Conversations of that person that had to wait for it go on; all others wait for a click. */
  async continueAfterSignIn(): Promise<void> {
    const { state, sessions, signIn } = this.#host;
    const { backendUrl } = await loadConfig();
    for (const sessionId of [...state.awaitingSignIn]) {
      const earlierToken = state.lastTokens.get(sessionId);
      if (!(await signIn.getAccessToken(backendUrl, earlierToken))) continue;
      const session = await sessions.loadSession(sessionId);
      // The user may have gone on or given up meanwhile.
      const isWaiting = session?.turnFailure && state.awaitingSignIn.has(sessionId);
      if (isWaiting && this.#mayContinueByItself(sessionId)) {
        this.startDetachedChatRun({ sessionId, requestId: randomUUID() }, true, { earlierToken });
      }
    }
  }

  /** Together with what the page saves as it sends the message: its composer is empty now. */
  async #keep(sessionId: string, submission: SentMessage | undefined) {
    const { sessions } = this.#host;
    if (!submission) return sessions.sessionTurnStartWrites.get(sessionId);
    await sessions.serializeSessionTurnStartWrite(sessionId, () =>
      sessions.keepSubmission(sessionId, submission),
    );
  }

  #mayContinueByItself(sessionId: string) {
    const { state } = this.#host;
    return (
      !state.isBusy(sessionId) &&
      !state.workspaceMutationPending &&
      !this.#host.isQuitting() &&
      this.#host.isWindowOpen()
    );
  }

  /** Only for failures from before the first write; later ones the run tells itself. */
  async #reportFailure(sessionId: string, error: unknown, rollback: boolean) {
    if (Object(error).reported === true) return;
    if (rollback) await keepUnsentMessage(this.#host, sessionId);
    emitChat(this.#host, {
      type: 'error',
      sessionId,
      message: describeFailure(error),
      // What is to be answered is stored, so whatever was in the way, the user can try again.
      retryable: !rollback || isRetryable(error),
      statusCode: getBackendErrorStatusCode(error),
      rollback,
    });
  }

  #endTask({ sessionId, requestId }: StartChatInput, { removedTasks, rolledBack }: EditedTurnState) {
    const { state } = this.#host;
    state.activeRunTasks.delete(sessionId);
    state.cancelledRuns.delete(sessionId);
    if (removedTasks.size > 0) this.getShellNotifications(sessionId).release(removedTasks, rolledBack);
    const interrupted = this.#interrupted.delete(sessionId);
    if (interrupted) void this.#markCutOff(sessionId);
    emitChat(this.#host, {
      type: 'run_stopped',
      sessionId,
      requestId: typeof requestId === 'string' ? requestId.trim() : '',
      ...(interrupted && { interrupted }),
    });
    state.shellNotifications.get(sessionId)?.flush();
  }

  /** With the next start the sidebar shows where a reply was cut off, unless that is what opens then. */
  async #markCutOff(sessionId: string) {
    const { sessions, repositories } = this.#host;
    await sessions
      .serializeSessionTurnStartWrite(sessionId, async () => {
        const { activeSessionId } = await repositories.list();
        if (sessionId !== activeSessionId) await sessions.updateSession(sessionId, { unread: true });
      })
      .catch(error => console.warn('[Desktop] Failed to mark a reply that was cut off:', error));
  }
}
