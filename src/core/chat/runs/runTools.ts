/*
 * Carries out the tool requests of a chat run and links the executor with the user, the history
 * and the server manager. A request gets a key, is announced, may be refused or redirected, and is
 * executed; its envelope is then published and returned. Meanwhile the executor calls back through
 * its options for consent, questions, sign-ins and file edits. Notes on a call are filed in the
 * history's `callNotes`, where `appendRecoveredToolHistory` finds them later. The to-do list, the
 * servers already offered and the edit flag last for the whole run. The wait limit and the
 * approval form are functions that work without a `RunTools`.
 */
import { randomUUID } from 'node:crypto';
import type { ChatEvent, McpAuthPhase } from '../../../protocol/conversation/chatEvent.ts';
import type { ApprovalRequest } from '../../../protocol/conversation/prompts.ts';
import {
  INTERRUPTED_CALL_ERROR,
  normalizeToolName,
  STOPPED_CALL_ERROR,
  UNDECIDED_CALL_ERROR,
  UNSTARTED_CALL_ERROR,
  type FileEditPreview,
  type FileEditRecord,
  type LocalTool,
  type ToolRequest,
  type ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { getGlobalSettings } from '../../storage/settings/settingsFiles.ts';
import type { ChatHost } from '../chatHost.ts';
import { isMcpAuthCancelled, type ApprovalForm, type RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ShellNotificationSession } from '../../tools/shell/shellNotifications.ts';
import { findFileOfCall } from '../../tools/files/seenFiles.ts';
import { TodoList } from '../../tools/calls/todoList.ts';
import type { ToolExecutionOptions } from '../../tools/calls/toolCall.ts';
import type { RunHistory } from './runHistory.ts';
import { isAllowed } from './standingConsent.ts';
import { appendToolHistoryMessage, buildRecoveredToolResultMessage } from './toolHistory.ts';
import { withTimeout } from '../../withTimeout.ts';

/**
 * Also goes into the error text, where 105_000 / 1000 gives "105s".
 */
const DESKTOP_TOOL_TIMEOUT_MS = 105_000;

/** The others wait for the user or for something outside, or must not be given up half-way. */
const hasTimeout: Record<LocalTool, boolean> = {
  read_file: true,
  list_dir: true,
  grep: true,
  glob_file_search: true,
  await_shell_task: true,
  todo_write: true,
  CreatePlan: true,
  run_terminal_cmd: false,
  AskQuestions: false,
  CallMcpTool: false,
  ListMcpResources: false,
  FetchMcpResource: false,
  write_file: false,
  search_replace: false,
  delete_file: false,
};

const SIDE_CHAT_COMMAND_NOTE =
  'Side chats cannot notify you when a command ends. Use await_shell_task to wait for it.';

interface RunToolsOptions {
  /**
   * Serves as the session id too: in events, in prompts and when looking the run up in
   * `cancelledRuns`.
   */
  runId: string;
  workspaceRoot: string;
  history: RunHistory;
  mcpManager: RunMcpManager;
  publish: (event: ChatEvent) => void;
  /** Missing in a side chat. */
  notifications?: ShellNotificationSession;
  /**
   * Aborts when the user cancels the run and also when the application ends; `cancelledRuns` tells
   * the two apart.
   */
  stopSignal: AbortSignal;
  /** True once the run was cancelled. A tool that still works then must not begin to wait for the user. */
  mustStop: () => boolean;
}

/** `callKey` names the call for good: some models use the ids of their calls again. */
type KnownRequest = ToolRequest & { callKey: string };

/** Answers the service's tool requests of one run, one after another. */
export class RunTools {
  /** A tool of this run has edited a file. */
  hasEditedFile = false;
  readonly #host: ChatHost;
  readonly #options: RunToolsOptions;
  /**
   * Holds name and address pairs and is not emptied, so a run asks about the same pair only once.
   */
  readonly #promptedMcpServers = new Set<string>();
  readonly #todoList: TodoList;

  constructor(host: ChatHost, options: RunToolsOptions) {
    this.#host = host;
    this.#options = options;
    const { runId } = options;
    // Field initialisers run before this body, so `#readMessages` exists although it is declared
    // further down. It touches `#options` only when it is called.
    this.#todoList = new TodoList(runId, this.#readMessages);
  }

  /**
   * An arrow function, because it is handed on without its object. It fetches the history anew at
   * each call, so a tool sees the messages as they are then.
   */
  readonly #readMessages = async () => (await this.#options.history.latest()).messages;

  /**
   * Files a note, announces the call, executes it and publishes the outcome. A call that finds the
   * run already stopped gets an error envelope and causes neither a `tool_request` nor a
   * `tool_result` event.
   */
  async onToolRequest(received: ToolRequest): Promise<ToolResultEnvelope> {
    const { runId: sessionId, workspaceRoot, history, mcpManager, publish } = this.#options;
    // Before anybody hears of the call: from then on a stop has to reach the tool itself.
    await this.#endSwitchedOffServers();
    const callKey = randomUUID();
    const request = { ...received, tool: normalizeToolName(received.tool), callKey };
    const { toolId, toolCallId, tool, args, assistantText, assistantTextStreamed } = request;
    // Filed under the service's id, with `toolId` in its place when that is empty. This comes
    // before the stop check, so that a call that wasn't started has its key on record too. A later
    // call with the same id replaces the note.
    history.callNotes.set(toolCallId || toolId, { callKey });
    if (this.#options.stopSignal.aborted) return { toolId, error: UNSTARTED_CALL_ERROR };
    const described = { sessionId, callKey, toolId, toolCallId, tool, args };
    // An empty last piece ends the reasoning before the tool request appears.
    publish({ type: 'reasoning', sessionId, delta: '', done: true });
    publish({ type: 'tool_request', ...described, assistantText, assistantTextStreamed });

    // Set by the callback while the tool runs. After several edits in one call, the last preview
    // remains.
    let fileEdit: FileEditPreview | undefined;
    const envelope = await withToolExecutionTimeout(
      request,
      signal => this.#execute(request, preview => (fileEdit = preview), signal),
      this.#options.stopSignal,
    );

    // Looked at after the tool has run, so that a read by this very call counts. Once the session
    // has the flag, nothing is saved again.
    if (mcpManager.orvanteelGoogleRead && !history.session.orvanteelGoogle) {
      await history.saveFields({ orvanteelGoogle: true });
    }
    // A disk that doesn't answer may be why it has failed.
    const file =
      'result' in envelope ? await findFileOfCall(workspaceRoot, request, envelope.result) : undefined;
    // Replaces the first note by a fuller one, with the same `callKey`.
    if (fileEdit || file) {
      history.callNotes.set(toolCallId || toolId, { callKey, ...(fileEdit && { fileEdit }), ...file });
    }
    const error = 'error' in envelope ? envelope.error : undefined;
    publish({ type: 'tool_result', ...described, result: envelope, error });
    return envelope;
  }

  /** Records a tool call and its result here, where the service won't send them back. */
  async appendRecoveredToolHistory(request: ToolRequest, envelope: ToolResultEnvelope): Promise<void> {
    const { history } = this.#options;
    const messages = await history.messagesOfReply();
    // Must form the id as `onToolRequest` does. Without a note, the result is written without
    // `localMeta`.
    const note = history.callNotes.get(request.toolCallId || request.toolId);
    const result = buildRecoveredToolResultMessage(request, envelope);
    const completed = appendToolHistoryMessage(
      messages,
      request,
      note ? { ...result, localMeta: note } : result,
    );
    // Relies on new messages standing at the end: with 4 messages before and 6 after, those at
    // index 4 and 5 are appended. One at a time keeps their order.
    for (const message of completed.slice(messages.length)) await history.appendCanonicalMessage(message);
  }

  async #execute(
    request: KnownRequest,
    onPreview: (preview: FileEditPreview) => void,
    stopSignal?: AbortSignal,
  ): Promise<ToolResultEnvelope> {
    const { mcpManager, workspaceRoot, notifications } = this.#options;
    const { tools } = this.#host;
    const { toolId } = request;
    // Asked about the request as it came, before any redirection. A refusal becomes the call's
    // error, and the executor isn't reached.
    const refusal = mcpManager.refuse(request);
    if (refusal) return { toolId, error: refusal };

    const redirected = mcpManager.redirect(request);
    // The key of the original request is put in again, so prompts and edits of a redirected call
    // still belong to the call that was announced. `stopSignal` is the one from
    // `withToolExecutionTimeout`; for a tool with a limit it aborts at the timeout as well.
    const options = {
      ...this.#toolOptions({ ...redirected, callKey: request.callKey }, onPreview),
      stopSignal,
    };
    // `Object` turns missing or null arguments into an empty object, so reading `notify` can't
    // throw.
    if (notifications || Object(redirected.args).notify === undefined) {
      return tools.executeToolRequest(redirected, workspaceRoot, options);
    }
    // Without a notification session `notify` can't be honoured. It is taken out, the other
    // arguments stay, and the result says what to do instead.
    const { notify: _notify, ...args } = redirected.args;
    const envelope = await tools.executeToolRequest({ ...redirected, args }, workspaceRoot, options);
    return withSideChatNote(envelope);
  }

  /**
   * Reads the settings anew each time, since a server can be switched off between the start of a
   * call and the user's consent.
   */
  async #endSwitchedOffServers() {
    this.#options.mcpManager.setServerEnabled((await getGlobalSettings()).mcp.serverEnabled);
  }

  /**
   * Builds the hooks for a single call. They close over `request`, so whatever the executor asks
   * through them is shown under that call's key.
   */
  #toolOptions(request: KnownRequest, onPreview: (preview: FileEditPreview) => void): ToolExecutionOptions {
    const { runId: sessionId, history, mcpManager, notifications, stopSignal, mustStop } = this.#options;
    // A function, not a value, because the signal may abort while a question is open.
    const endsWithApplication = () => stopSignal.aborted && !this.#host.state.cancelledRuns.has(sessionId);
    return {
      autoApprove: history.session.yolo,
      // What the settings allow is looked up when it comes to that.
      confirmMcp: true,
      sessionId,
      notifications,
      todoList: this.#todoList,
      readMessages: this.#readMessages,
      mcpManager,
      // A refusal, or a cancelled run, gives `false`. If the signal has aborted but the run isn't
      // in `cancelledRuns`, a missing consent is thrown as an error instead.
      onConfirm: async approval => {
        const isApproved = await this.#askForConsent(approval, request);
        // Nobody has refused it, and the model shouldn't believe so when the conversation goes on.
        if (!isApproved && endsWithApplication()) throw new Error(UNDECIDED_CALL_ERROR);
        // The question may have been open for long.
        if (isApproved) await this.#endSwitchedOffServers();
        return isApproved;
      },
      onAskQuestion: async args => {
        const { approvals } = this.#host;
        if (mustStop()) return { answers: {} };
        // Prompts carry the `callKey` as their `toolId`, because the service's ids may occur twice
        // in a run.
        const { callKey: toolId, toolCallId } = request;
        const answers = await approvals.requestQuestion({ sessionId, toolId, toolCallId, args });
        // Nobody has left it unanswered on purpose.
        if (endsWithApplication()) throw new Error(INTERRUPTED_CALL_ERROR);
        return answers;
      },
      onMcpAuthentication: (serverName, url) => this.#offerMcpSignIn(request, serverName, url),
      onFileEdit: record => onPreview(this.#onFileEdit(request, record)),
    };
  }

  /**
   * Looks at the settings, then at the cancellation, and only then asks. An action that the
   * settings allow is therefore approved even in a cancelled run, without a prompt.
   */
  async #askForConsent(
    approval: ApprovalRequest,
    { callKey, toolCallId, toolId }: KnownRequest,
  ): Promise<boolean> {
    const { runId: sessionId, history, mustStop } = this.#options;
    if (isAllowed(approval, await getGlobalSettings())) return true;
    const { approvals } = this.#host;
    if (mustStop()) return false;
    // Not awaited yet: the prompt has to be looked up, and the call marked as undecided, while the
    // user is still thinking.
    const decision = approvals.requestApproval({ sessionId, toolId: callKey, request: approval });
    // The user may have allowed it earlier.
    if (!approvals.open(sessionId).some(prompt => prompt.toolId === callKey)) return decision;
    const callId = toolCallId || toolId;
    // A failed write is reported when the turn ends, and must not leave the question without anybody to hear the answer.
    await history.noteUndecidedCall(callId, true).catch(() => {});
    const isApproved = await decision;
    // Takes the mark away again, after an approval as after a refusal.
    await history.noteUndecidedCall(callId, false);
    return isApproved;
  }

  #onFileEdit({ tool, callKey, toolCallId, toolId }: KnownRequest, record: FileEditRecord): FileEditPreview {
    const { runId: sessionId, workspaceRoot, publish } = this.#options;
    this.hasEditedFile = true;
    this.#host.tools.rememberDesktopDirty(workspaceRoot, record.filePath);
    // Equal texts need no diff: "a" to "a" gives an empty preview with 0 lines added and removed.
    // A null `beforeText` goes to the diff even when the new text is empty.
    const preview =
      record.beforeText !== null && record.beforeText === record.afterText
        ? emptyPreview(record)
        : withoutFileHeaders(this.#host.tools.buildFileEditPreview(record));
    const lines = fileEditPreviewLines(preview);
    // `callKey` identifies the call; `toolId` carries the service's id here, unlike in the
    // prompts.
    publish({ type: 'file_edit', sessionId, callKey, toolId: toolCallId || toolId, tool, preview, lines });
    return preview;
  }

  /** Offers to sign in to a server in the user's browser; answers what the model is told of it. */
  async #offerMcpSignIn(request: KnownRequest, server: string, url: string): Promise<string> {
    const { runId: sessionId, mcpManager } = this.#options;
    const { approvals, plugins } = this.#host;
    // Comes before the pair is recorded, so this answer can be given again for the same server.
    const needsItsPage = await plugins.pluginNeedsItsPage(server, url);
    if (needsItsPage) return `${needsItsPage} No tool was run. Do not retry this turn.`;
    // JSON keeps the two parts apart; simply joined, "a" with "bc" and "ab" with "c" would be the
    // same.
    const pair = JSON.stringify([server, url]);
    if (this.#promptedMcpServers.has(pair)) {
      return 'No new authentication request. Do not retry this turn.';
    }
    // Recorded before the user is asked, so a skipped or failed sign-in isn't offered again in
    // this run either.
    this.#promptedMcpServers.add(pair);

    const stopped = mcpManager.authenticationSignal;
    const { host } = new URL(url);
    // The card is decoration: if it can't be had, the question shows the server's name and host.
    const card = await plugins.pluginCard(server, url).catch(() => undefined);
    // The sign-in may have been called off during the lookup; then no question is opened.
    stopped.throwIfAborted();
    // One id joins the question, the progress events and the entry in `chatAuthAttempts`.
    const approvalId = randomUUID();
    const { answers } = await approvals.requestQuestion({
      sessionId,
      approvalId,
      mcpAuthentication: true,
      plugin: card ?? { name: server, host },
      toolId: request.callKey,
      toolCallId: request.toolCallId,
      args: {
        title: `Authenticate ${server}`,
        questions: [
          {
            id: 'mcp_auth',
            prompt: `Open your browser to sign in and connect to ${host}.`,
            options: [
              { id: 'authenticate', label: 'Authenticate' },
              { id: 'skip', label: 'Not now' },
            ],
          },
        ],
      },
    });
    // Anything but a plain choice of `authenticate` counts as skipped, including the empty answers
    // of a withdrawn question.
    if (stopped.aborted || answers.mcp_auth?.selected_option_ids?.[0] !== 'authenticate') {
      return 'Authentication skipped. No tool was run. Do not retry this turn.';
    }
    return this.#signIn(approvalId, server, url);
  }

  async #signIn(approvalId: string, server: string, url: string): Promise<string> {
    const { runId: sessionId, workspaceRoot, mcpManager, publish } = this.#options;
    const { chatAuthAttempts } = this.#host.state;
    const attempt = new AbortController();
    // Aborts with the manager's own signal or with this attempt alone, whichever comes first.
    const signal = AbortSignal.any([mcpManager.authenticationSignal, attempt.signal]);
    let hasEnded = false;
    const report = (phase: McpAuthPhase) => {
      // Some browsers only answer once they are closed, long after the sign-in.
      if (hasEnded) return;
      // Each phase other than these two is final. It is still published, and whatever follows is
      // dropped.
      hasEnded = phase !== 'opening' && phase !== 'waiting';
      publish({ type: 'mcp_auth_progress', sessionId, approvalId, phase });
    };
    // Registered before `opening` is published, so whoever hears of the attempt can already abort
    // it.
    chatAuthAttempts.set(approvalId, attempt);
    try {
      report('opening');
      if (mcpManager.chatAuthTarget(server, true)) {
        await mcpManager.signInForSession(workspaceRoot, server, url, signal, async authorizationUrl => {
          // The address may arrive after an abort; then no page must open.
          signal.throwIfAborted();
          await this.#host.openExternal(authorizationUrl);
          // The attempt may have been aborted while the browser was opening, and `waiting` would
          // then be out of date.
          if (!signal.aborted) report('waiting');
        });
      } else {
        // Another chat has asked the same, and the user has signed in there.
        await mcpManager.prepareForChat(workspaceRoot);
      }
      report('connected');
    } catch (error) {
      // An error while the signal is live is reported as `failed` and thrown on. The same error
      // after an abort counts as `canceled` and becomes an answer for the model.
      if (!signal.aborted && !isMcpAuthCancelled(error)) {
        report('failed');
        throw error;
      }
      report('canceled');
      return 'Sign-in canceled. No tool was run. Do not retry this turn. Answer the original request briefly without repeating the cancellation notice. For a connection check, say only that access could not be verified.';
    } finally {
      // Runs after success, cancellation and failure, so no finished attempt stays in the shared
      // state.
      chatAuthAttempts.delete(approvalId);
    }
    return 'Authenticated. No tool was run. Read the updated tool descriptors and continue the original request using normal tool permissions.';
  }
}

/** Answers the position of the label that the user has chosen. */
export async function chooseInApprovalForm(
  host: Pick<ChatHost, 'approvals'>,
  { sessionId, publish }: { sessionId: string; publish: (event: ChatEvent) => void },
  form: ApprovalForm,
  signal: AbortSignal,
): Promise<number | undefined> {
  const { approvals } = host;
  // A signal that has already aborted fires no event for a new listener, so the form would stay
  // open.
  if (signal.aborted) return undefined;
  const approvalId = randomUUID();
  // The empty answer lets the pending `requestQuestion` return, and the event tells listeners that
  // the form is closed.
  const withdraw = () => {
    approvals.answerQuestion(approvalId, { answers: {} });
    publish({ type: 'question_closed', sessionId, approvalId });
  };
  signal.addEventListener('abort', withdraw);
  try {
    const { answers } = await approvals.requestQuestion({
      sessionId,
      approvalId,
      toolId: approvalId,
      fixedChoices: true,
      args: {
        title: `${form.product} · ${form.tool}`,
        questions: [
          {
            id: 'approval_choice',
            prompt: [form.question, form.message].filter(Boolean).join('\n\n'),
            options: form.labels.map((label, index) => ({ id: String(index), label })),
          },
        ],
      },
    });
    const chosen = answers.approval_choice?.selected_option_ids ?? [];
    // Option ids are the positions as text: for the labels Yes and No, "1" gives 1, while "7"
    // gives -1 and so `undefined`.
    const index = form.labels.findIndex((_label, index) => String(index) === chosen[0]);
    // Position 0 is a valid choice, so callers must compare with `undefined` and not test for
    // truth.
    return chosen.length === 1 && index !== -1 && !signal.aborted ? index : undefined;
  } finally {
    // The signal may outlive the form; a later abort would otherwise answer and close it a second
    // time.
    signal.removeEventListener('abort', withdraw);
  }
}

/**
 * Gives up waiting for a tool that takes too long, or whose run is stopped. The tool itself goes on; its late result is
 * dropped.
 */
export async function withToolExecutionTimeout(
  { tool, toolId }: ToolRequest,
  operation: (stopSignal?: AbortSignal) => Promise<ToolResultEnvelope>,
  stopSignal?: AbortSignal,
): Promise<ToolResultEnvelope> {
  // Compared with `false` on purpose: a tool missing from the table gives `undefined` and gets the
  // limit. Tools without one receive the run's signal and have to react to a stop themselves.
  if (hasTimeout[tool as LocalTool] === false) return operation(stopSignal);
  // A separate controller, since the run's signal doesn't abort at a timeout and the tool should
  // hear of both.
  const unawaited = new AbortController();
  // Serves the timeout and the stop; the state of `stopSignal` decides which error the model
  // reads.
  const giveUp = () => {
    unawaited.abort();
    return {
      toolId,
      error: stopSignal?.aborted
        ? STOPPED_CALL_ERROR
        : `${tool} timed out after ${DESKTOP_TOOL_TIMEOUT_MS / 1000}s in the desktop host`,
    };
  };
  return withTimeout(operation(unawaited.signal), DESKTOP_TOOL_TIMEOUT_MS, giveUp, stopSignal);
}

/**
 * Leaves out rows that are neither added nor removed, so an empty preview gives an empty list.
 */
function fileEditPreviewLines({ rows }: FileEditPreview): { sign: '+' | '-'; text: string }[] {
  return rows
    .filter(({ kind }) => kind === 'add' || kind === 'remove')
    .map(({ kind, text }) => ({ sign: kind === 'add' ? '+' : '-', text }));
}

/**
 * The counts are 0 because nothing changed; `withoutFileHeaders` uses null for counts that aren't
 * known.
 */
function emptyPreview({ filePath, appliedAt }: FileEditRecord): FileEditPreview {
  const title = 'Edited file';
  return { filePath, action: 'edited', title, added: 0, removed: 0, rows: [], truncated: false, appliedAt };
}

/** Rows with the file names of a diff mean that it was never split into lines. */
function withoutFileHeaders(preview: FileEditPreview): FileEditPreview {
  // Demands a row without a line number that also names the file, so that an ordinary line
  // starting with dashes isn't taken for a header.
  const hasHeader = (start: string) =>
    preview.rows.some(
      ({ line, text }) => line === undefined && text.startsWith(start) && text.includes(preview.filePath),
    );
  // Both headers must be there; one alone leaves the preview as it is.
  if (preview.diffUnavailable || !hasHeader('--- ') || !hasHeader('+++ ')) return preview;
  return { ...preview, rows: [], added: null, removed: null, truncated: true, diffUnavailable: true };
}

/**
 * Changes only the result of a command that went to the background and has a task id to wait for.
 * Errors, null results and finished commands pass through untouched.
 */
function withSideChatNote(envelope: ToolResultEnvelope): ToolResultEnvelope {
  const result = 'result' in envelope ? (envelope.result as Record<string, unknown> | null) : null;
  if (result?.background !== true || typeof result.task_id !== 'string') return envelope;
  // An existing note is kept in front: "Started." becomes "Started. Side chats cannot notify
  // you…". A missing one leaves no stray space.
  const note = [result.note, SIDE_CHAT_COMMAND_NOTE].filter(Boolean).join(' ');
  return { toolId: envelope.toolId, result: { ...result, note } };
}
