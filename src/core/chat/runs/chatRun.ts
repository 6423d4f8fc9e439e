import { EVENT_USES, type ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { resolveDesktopContextUsageMetadata } from '../../../protocol/settings/contextWindow.ts';
import {
  NOT_SIGNED_IN,
  OTHER_ACCOUNT,
  SESSION_EXPIRED,
  type DesktopSession,
  type TurnFailure,
} from '../../../protocol/conversation/conversation.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import { isSummaryMessage, type CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import {
  UNSTARTED_CALL_ERROR,
  type ToolRequest,
  type ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { BackendClient, type EncodedJson } from '../../service/backendClient.ts';
import {
  getBackendErrorStatusCode,
  mayTryAgain,
  type BackendAuthFailure,
} from '../../service/backendErrors.ts';
import type { ChatContext, UserInfo } from '../../service/chatRequest.ts';
import type { ChatStreamCallbacks } from '../../service/chatStream.ts';
import { loadConfig, type CliConfig } from '../../storage/settings/config.ts';
import { resultsOfOpenCalls, type HistoryTurnStatus } from '../../storage/conversations/historyLog.ts';
import { getGlobalSettings } from '../../storage/settings/settingsFiles.ts';
import { buildChatContext, collectUserInfo } from '../chatContext.ts';
import { modelsOf, type ChatHost, type ChatRunOptions, type PromptLibraries } from '../chatHost.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ShellNotificationSession } from '../../tools/shell/shellNotifications.ts';
import { buildDesktopContextMeterPayload, buildDesktopContextUsagePayload } from './contextUsage.ts';
import { personalChatGptPlan } from '../gatewayAuth.ts';
import { RunHistory } from './runHistory.ts';
import { chooseInApprovalForm, RunTools } from './runTools.ts';
import { emitChat, keepUnsentMessage, requireSession, withLatestWorkbenchState } from '../sessionWrites.ts';
import { buildCompactedMessages, tellSummary } from '../conversations/summaryCompaction.ts';
import { generateTitle } from '../conversations/titles.ts';
import { StreamedWords } from './toldWords.ts';
import { prepareTurn, untilStopped, type PreparedTurn } from './turnInput.ts';
import {
  buildBackendErrorBoundaryMessage,
  isRecoverableToolDispatchFailure,
  isToolTimeoutError,
  isTurnLimitError,
  isRefusedSignInMessage,
  shouldAppendErrorBoundary,
  shouldRollbackPendingTurn,
} from './turnOutcome.ts';

interface FailureDetails {
  retryable?: boolean;
  statusCode?: number;
  authFailure?: BackendAuthFailure;
}

/** Once aborted, its run asks for no further stream, whatever it was doing at that moment. */
class RunClient extends BackendClient {
  readonly #stop = new AbortController();
  readonly stopSignal = this.#stop.signal;

  override abort() {
    this.#stop.abort(new Error('The response was stopped.'));
    super.abort();
  }
}

/** Put into `complete` once the stream is really over. */
interface Completion {
  usage?: unknown;
  model?: string;
}

interface Surroundings {
  userInfo: UserInfo;
  library: Awaited<ReturnType<PromptLibraries['loadPromptLibraries']>>;
}

/** What is true of one stream only. */
class StreamState {
  readonly words = new StreamedWords();
  /** The service has lost the stream, but its tool's result is in the history: another stream can go on. */
  shouldAutoContinue = false;
  receivedSummaryHistory = false;
  completion: Completion | undefined;
  /** Done here, while the history may still lack their results. By the ids of their calls, of which some models use the same
   *  again. */
  readonly toolSteps = new Map<string, { request: ToolRequest; envelope: ToolResultEnvelope }>();
}

/** One turn of a conversation, from the checked input to the saved end. */
export class ChatRun {
  readonly #host: ChatHost;
  readonly #input: StartChatInput;
  readonly #options: ChatRunOptions;
  readonly #runId: string;
  readonly #requestId: string;
  /** Missing in a side chat. */
  readonly #notifications: ShellNotificationSession | undefined;

  // Set while the run is being prepared, before anything uses them.
  #config!: CliConfig;
  #client!: RunClient;
  #turn!: PreparedTurn;
  #history!: RunHistory;
  #tools!: RunTools;
  /** Tells whose run it is. */
  #accessToken: string | undefined;

  /** Only the next start of the application asks for it. */
  #activeSessionNoted: Promise<void> | undefined;
  #stream = new StreamState();
  /** A run repeats its stream only once. */
  #hasAutoContinued = false;
  #hasCommittedToolHistory = false;
  /** The first completion, limit or error decides how the turn ends. */
  #outcome: 'completed' | 'limit' | 'failed' | undefined;

  constructor(
    host: ChatHost,
    input: StartChatInput,
    options: ChatRunOptions,
    notifications?: ShellNotificationSession,
  ) {
    this.#host = host;
    this.#input = input;
    this.#options = options;
    this.#runId = input.sessionId;
    this.#requestId = typeof input.requestId === 'string' ? input.requestId.trim() : '';
    this.#notifications = notifications;
  }

  /** Rejects only while nothing of the turn has been written. */
  async run(): Promise<void> {
    if (!this.#requestId) throw new Error('Chat request ID is required.');
    const { state } = this.#host;
    const session = this.#options.side?.session ?? (await requireSession(this.#host, this.#runId));
    this.#config = await loadConfig();
    this.#client = new RunClient(this.#config.backendUrl);
    // From here on the run can be stopped, whatever it waits for.
    state.activeRuns.set(this.#runId, this.#client);
    if (this.#isCancelled) this.#client.abort();
    try {
      await this.#runTurn(session);
    } finally {
      if (state.activeRuns.get(this.#runId) === this.#client) state.activeRuns.delete(this.#runId);
    }
  }

  async #runTurn(session: DesktopSession) {
    const { notification } = this.#options;
    this.#history = new RunHistory(this.#host, session, event => this.#publish(event), this.#options.side);
    if (notification) {
      if (!notification.isCurrent()) return;
      await this.#history.takeInBrokenReply();
      // Nobody else remembers them, so they don't wait for anything that may fail.
      await this.#appendNotifications(notification.events);
      // Nobody in the window has begun it, and a message that is sent meanwhile has to know of it.
      this.#tellStart({ continuation: true });
    }
    try {
      await this.#prepare();
    } catch (error) {
      if (notification) await this.#keepFailure({ message: describeFailure(error), retryable: true });
      throw error;
    }
    const saving = this.#startTurn(session);
    // The service is asked once the turn is on the disk. What it has to know is gathered meanwhile.
    const surroundings = this.#readSurroundings();
    await saving;
    try {
      this.#holdRemovedTasks(session.messages);
      await this.#carryOut(surroundings);
    } catch (error) {
      await this.#handleRunError(describeFailure(error), {
        retryable: isRetryable(error),
        statusCode: getBackendErrorStatusCode(error),
      });
    } finally {
      await this.#finish();
    }
  }

  // ------------------------------------------------------------ the beginning

  async #prepare() {
    const { stopSignal, backendUrl } = this.#client;
    const { state, signIn } = this.#host;
    const { earlierToken } = this.#options;
    const accessToken = await untilStopped(signIn.getAccessToken(backendUrl, earlierToken), stopSignal);
    if (!accessToken && !this.#mustStop) {
      if (earlierToken) state.awaitingSignIn.add(this.#runId);
      throw new Error((await this.#isSomebodyElseSignedIn(earlierToken)) ? OTHER_ACCOUNT : NOT_SIGNED_IN);
    }
    this.#client.setAuthToken(accessToken);
    this.#accessToken = accessToken;
    if (accessToken && !this.#options.side) state.lastTokens.set(this.#runId, accessToken);
    const { session } = this.#history;
    const sources = { host: this.#host, config: this.#config, client: this.#client, session, stopSignal };
    this.#turn = await prepareTurn(sources, this.#input, this.#options.retry ?? false);
  }

  async #isSomebodyElseSignedIn(ownToken: string | undefined): Promise<boolean> {
    if (!ownToken) return false;
    const { signIn } = this.#host;
    const { backendUrl } = this.#client;
    const tokenNow = await signIn.getAccessToken(backendUrl).catch(() => undefined);
    return Boolean(tokenNow && !(await signIn.getAccessToken(backendUrl, ownToken)));
  }

  async #appendNotifications(events: NonNullable<ChatRunOptions['notification']>['events']) {
    const messages = this.#host.tools.appendShellNotifications(this.#history.session.messages, events);
    const saved = await this.#history.addMessages(messages);
    this.#publish({
      type: 'history_replace',
      sessionId: this.#runId,
      messages: saved.messages,
      reason: 'backend',
    });
  }

  #tellStart(details: Partial<Extract<ChatEvent, { type: 'run_started' }>>) {
    this.#publish({
      type: 'run_started',
      sessionId: this.#runId,
      requestId: this.#requestId,
      // By the clock that dates the run's messages: a busy page may hear of both only together.
      toldAt: Date.now(),
      ...details,
    });
  }

  /** The first write of the turn: from here on it has to be ended, too. */
  async #startTurn(loaded: DesktopSession) {
    const { model, mode, submittedAt, codexConnection, userMessage, fallbackTitle, typedText } = this.#turn;
    if (userMessage && this.#turn.replaceFromMessageIndex === undefined) {
      await this.#history.takeInBrokenReply();
      this.#turn.base = this.#history.session.messages;
    }
    const session: DesktopSession = {
      ...this.#history.session,
      model,
      mode,
      codexConnection,
      lastSubmittedAt: submittedAt,
      interrupted: false,
      // The end of a background command answers nobody yet.
      turnFailure: this.#options.notification ? loaded.turnFailure : undefined,
      brokenReply: undefined,
      contextUsage: model === loaded.model ? loaded.contextUsage : null,
    };
    if (!userMessage) {
      await this.#history.continueTurn(session);
      return;
    }
    if (this.#isEdited) {
      this.#host.tools.forgetFiles(this.#runId);
      userMessage.localMeta = { ...userMessage.localMeta, edited: true };
    }
    await this.#history.startTurn({
      session: {
        ...session,
        title: fallbackTitle ?? session.title,
        messages: [...this.#turn.base, userMessage],
        empty: false,
      },
      replaceHistory: this.#turn.replaceFromMessageIndex !== undefined,
      displayText: typedText,
    });
  }

  /** The user has taken back what came after the message. */
  get #isEdited() {
    return this.#turn.replaceFromMessageIndex !== undefined || (this.#options.side?.edited ?? false);
  }

  /** The end of a command that the user has cut away must not start a run while the edit is unsettled. */
  #holdRemovedTasks(before: CanonicalMessage[]) {
    const { edit } = this.#options;
    if (!edit || this.#turn.replaceFromMessageIndex === undefined) return;
    const { tools } = this.#host;
    const keptTasks = tools.shellTaskIds(this.#turn.base);
    for (const id of tools.shellTaskIds(before)) if (!keptTasks.has(id)) edit.removedTasks.add(id);
    if (edit.removedTasks.size > 0) this.#notifications?.hold(edit.removedTasks);
  }

  async #carryOut(surroundings: Promise<Surroundings>) {
    const { side, notification, earlierToken } = this.#options;
    const { userMessage, base, replaceFromMessageIndex, fallbackTitle, model, mode } = this.#turn;
    const { state, repositories } = this.#host;
    const sessionId = this.#runId;
    if (!side && !notification && !earlierToken)
      this.#activeSessionNoted = repositories.noteActiveSession(sessionId);

    if (!notification) this.#tellStart({ model, mode });
    // The user may have renamed the conversation while the turn was being prepared.
    const hasFallbackTitle = fallbackTitle !== undefined && this.#history.session.title === fallbackTitle;
    if (hasFallbackTitle) this.#publish({ type: 'session_meta', sessionId, meta: { title: fallbackTitle } });
    if (userMessage) {
      const messageIndex = base.length;
      this.#publish({
        type: 'user_message',
        sessionId,
        message: userMessage,
        messageIndex,
        replaceFromMessageIndex,
      });
    }
    const { serverEnabled } = (await getGlobalSettings()).mcp;
    if (this.#mustStop) return;
    if (!side && hasFallbackTitle && this.#turn.typedText) void this.#requestTitle(fallbackTitle);

    const mcpManager = this.#createMcpManager(serverEnabled);
    state.browserRunManagers.set(sessionId, mcpManager);
    this.#tools = new RunTools(this.#host, {
      runId: sessionId,
      workspaceRoot: this.#history.session.workspaceRoot,
      history: this.#history,
      mcpManager,
      publish: event => this.#publish(event),
      notifications: this.#notifications,
      stopSignal: this.#client.stopSignal,
      mustStop: () => this.#mustStop,
    });
    await this.#streamUntilDone(await this.#buildContext(mcpManager, surroundings));
  }

  #createMcpManager(serverEnabled: Record<string, boolean>): RunMcpManager {
    const { mcpConfigPath } = this.#config;
    const { notification, earlierToken, remote } = this.#options;
    const { workspaceRoot, projectRoot } = this.#history.session;
    const sessionId = this.#runId;
    const publish = (event: ChatEvent) => this.#publish(event);
    return this.#host.createMcpManager({
      workspaceTrusted: true,
      serverEnabled,
      configPathOverride: mcpConfigPath,
      runId: sessionId,
      workspaceRoot,
      projectRoot,
      canAskUser: () => !notification && !earlierToken && !remote && this.#host.isWindowOpen(),
      approvalForms: {
        version: this.#host.appVersion,
        choose: (form, signal) => chooseInApprovalForm(this.#host, { sessionId, publish }, form, signal),
      },
      hasBrowser: this.#options.side === undefined,
      orvanteelGoogleApp: !personalChatGptPlan(this.#turn.gatewayAuth),
    });
  }

  /** All of the first request that can be had before the turn is stored. */
  async #readSurroundings(): Promise<Surroundings> {
    const { libraries, state } = this.#host;
    const { workspaceRoot } = this.#history.session;
    const reading = Promise.all([
      collectUserInfo(workspaceRoot),
      libraries
        .loadPromptLibraries({ workspaceRoot, workspaceTrusted: true })
        .catch(logged('[Desktop] Failed to load rules and skills:', { rules: [], skills: [] })),
    ]);
    state.sentHistories.prepare(this.#runId, this.#turn.base);
    const [userInfo, library] = await reading;
    return { userInfo, library };
  }

  /** What fails here costs the run only its MCP servers or the skills of plugins. */
  async #buildContext(mcpManager: RunMcpManager, surroundings: Promise<Surroundings>): Promise<ChatContext> {
    const { plugins, settings, tools } = this.#host;
    const { workspaceRoot, projectRoot } = this.#history.session;
    const [{ userInfo, library }, mcp] = await Promise.all([
      surroundings,
      mcpManager.prepareForChat(workspaceRoot).catch(error => this.#tellMissingServers(error)),
    ]);
    if (mcpManager.silentServers.length > 0) {
      // The next message waits for them again if they answer by now.
      void settings
        .tryMcpServers(workspaceRoot, [...mcpManager.silentServers])
        .catch(logged('[Desktop] Failed to try silent MCP servers:', undefined));
    }
    if (mcpManager.unansweredServers.length > 0) {
      const names = mcpManager.unansweredServers.map(name => `“${name}”`).join(', ');
      this.#tellOfServers(`The agent goes on without MCP servers that don't answer: ${names}`);
    }
    const serverNames = (mcp?.servers ?? []).map(({ name }) => name);
    const usableServers = new Set(serverNames.filter(name => !mcpManager.googleRefusal(name)));
    const pluginSkills = await plugins
      .pluginAgentSkills(usableServers)
      .catch(logged('[Desktop] Failed to load plugin skills:', []));
    const skills = [...library.skills, ...pluginSkills];
    return buildChatContext({
      workspaceRoot,
      projectRoot,
      mode: this.#turn.mode,
      model: this.#turn.model,
      sessionId: this.#runId,
      userInfo,
      clientSupportedTools: tools.supportedTools,
      ...(mcp && { mcp }),
      ...(library.rules.length > 0 && { rules: library.rules }),
      ...(skills.length > 0 && { skills }),
      promptCacheKey: this.#options.side?.promptCacheKey,
    });
  }

  #tellMissingServers(error: unknown): null {
    if (this.#mustStop) return null;
    console.warn('[Desktop] MCP preparation failed:', error);
    this.#tellOfServers(`The agent works without MCP servers and browser: ${(error as Error).message}`);
    return null;
  }

  #tellOfServers(message: string) {
    const sessionId = this.#runId;
    this.#publish({ type: 'status', sessionId, id: 'mcp', message, persist: true, loading: false });
  }

  // ------------------------------------------------------------ the stream

  async #streamUntilDone(context: ChatContext) {
    const { notification } = this.#options;
    for (;;) {
      this.#stream = new StreamState();
      const { messages } = await this.#history.latest();
      if (this.#mustStop || notification?.isCurrent() === false) return;
      const { model, gatewayAuth } = this.#turn;
      const request = { messages, context, model, gatewayAuth };
      this.#history.beginReply();
      await this.#streamOnce(this.#host.state.sentHistories.encode(this.#runId, request));
      if (this.#mustStop || !this.#stream.completion) await this.#completeToolHistory();
      const { completion, shouldAutoContinue } = this.#stream;
      if (completion && this.#history.session.turnFailure) {
        await this.#history.saveFields({ turnFailure: null }).catch(() => {});
      }
      const session = withLatestWorkbenchState(this.#host, await this.#history.latest());
      if (this.#history.writeFailure !== undefined) return this.#reportWriteFailure();
      if (completion) {
        const { usage, model } = completion;
        this.#publish({
          type: 'complete',
          sessionId: this.#runId,
          requestId: this.#requestId,
          session,
          usage,
          model,
        });
      }
      if (!shouldAutoContinue) return;
    }
  }

  /** Settles when nothing more will come, and everything that came has been handled. */
  async #streamOnce(request: EncodedJson) {
    let onStreamEnd = () => {};
    const ended = new Promise<void>(resolve => (onStreamEnd = resolve));
    await this.#client.streamChat(request, { ...this.#callbacks(), onStreamEnd });
    await ended;
  }

  #callbacks(): Required<Omit<ChatStreamCallbacks, 'onStreamEnd'>> {
    const sessionId = this.#runId;
    return {
      refreshAuthToken: () => this.#renewToken(),
      onReadOn: () => this.#host.windowKeptUp(),
      onToken: delta => {
        this.#stream.words.add(delta);
        this.#publish({ type: 'token', sessionId, delta });
      },
      onReasoning: (delta, done) => this.#publish({ type: 'reasoning', sessionId, delta, done }),
      onRetryReset: () => {
        this.#stream.words.clear();
        this.#publish({ type: 'retry_reset', sessionId });
      },
      onHistoryAppend: async message => {
        if (message.role === 'assistant' || message.role === 'tool') this.#hasCommittedToolHistory = true;
        if (message.role === 'assistant' && message.toolCalls?.length) this.#forgetStepsUnless([message]);
        // Behind a reply they would stand in the wrong place.
        else if (message.role === 'assistant') this.#stream.toolSteps.clear();
        const { messages } = this.#history.session;
        await this.#history.commit(message);
        this.#stream.words.onHistoryTold(messages, this.#history.session.messages, true);
      },
      onHistoryReplace: async messages => {
        const hasSummary = messages.some(isSummaryMessage);
        if (hasSummary) this.#stream.receivedSummaryHistory = true;
        this.#hasCommittedToolHistory = true;
        const told = this.#stream.words.onHistoryTold(this.#history.session.messages, messages);
        if (hasSummary) await this.#keepShownSteps();
        this.#forgetStepsUnless(messages);
        await this.#history.replaceCanonicalMessages(messages, hasSummary ? 'summary' : 'backend', told);
      },
      onStatus: message => this.#publish({ type: 'status', sessionId, message }),
      onToolRequest: async request => {
        this.#stream.words.onToolRequest(request);
        const envelope = await this.#tools.onToolRequest(request);
        if (request.toolCallId) this.#stream.toolSteps.set(request.toolCallId, { request, envelope });
        return envelope;
      },
      onToolResultDispatched: (request, envelope) => this.#onToolResultDispatched(request, envelope),
      onToolResultDispatchFailed: (...failure) => this.#onToolResultDispatchFailed(...failure),
      onToolActivity: activity => {
        this.#stream.words.onToolActivity(activity);
        this.#publish({ type: 'tool_activity', sessionId, activity });
      },
      onFileEditProgress: progress => this.#publish({ type: 'file_edit_progress', sessionId, progress }),
      onUsage: (usage, model) => this.#onUsage(usage, model),
      onSummary: summary => this.#onSummary(summary),
      onLimit: payload => this.#handleRunLimit(payload),
      onError: (message, details) => this.#handleRunError(message, details),
      onComplete: (fullResponse, _parsed, usage, model) => this.#onComplete(fullResponse, usage, model),
    };
  }

  /** The service has gone on from its steps, unless it tells of one here. Only of the last it may still tell then. */
  #forgetStepsUnless(told: CanonicalMessage[]) {
    const { toolSteps } = this.#stream;
    if (told.some(({ toolCalls }) => toolCalls?.some(({ id }) => toolSteps.has(id)))) return;
    for (const id of [...toolSteps.keys()].slice(0, -1)) toolSteps.delete(id);
  }

  async #onToolResultDispatched(request: ToolRequest, envelope: ToolResultEnvelope) {
    if (request.tool !== 'CreatePlan' || 'error' in envelope) return;
    // The plan waits for the user now. What the service would say next belongs to the turn after that.
    try {
      await this.#recordLastStep(request, envelope);
    } finally {
      this.#completeTurn({});
      this.#client.abort();
    }
  }

  async #renewToken(): Promise<string | undefined> {
    const { backendUrl, authToken = '' } = this.#client;
    const token = await this.#host.signIn.refreshAccessToken(backendUrl, authToken);
    this.#client.setAuthToken(token);
    return token;
  }

  async #onToolResultDispatchFailed(
    request: ToolRequest,
    envelope: ToolResultEnvelope,
    reason: string,
    { authFailure, statusCode = getBackendErrorStatusCode({ message: reason }) }: FailureDetails,
  ) {
    await this.#recordLastStep(request, envelope);
    if (authFailure === 'refresh_unreachable') {
      return this.#handleRunError(reason, { authFailure });
    }
    if (statusCode === 401) {
      return this.#handleRunError(SESSION_EXPIRED, { statusCode, authFailure: 'sign_in_required' });
    }
    if (mayTryAgain({ message: reason, statusCode })) {
      return this.#handleRunError(reason, { retryable: true, statusCode });
    }
    if (!this.#hasAutoContinued && isRecoverableToolDispatchFailure(reason)) {
      this.#hasAutoContinued = true;
      this.#stream.shouldAutoContinue = true;
      return this.#publish({ type: 'status', sessionId: this.#runId, message: 'Continuing with result' });
    }
    return this.#handleRunError(`Failed to send tool result: ${reason}`, { statusCode });
  }

  /**
   * The service tells of a call before it runs and of its result afterwards. Where the stream ends between the two, the
   * history gets them here: with a call left open, all steps of that message would be lost with the next loading.
   */
  async #completeToolHistory() {
    const steps = [...this.#stream.toolSteps];
    // What is open then is the service's own, and may have been done.
    if (steps.length === 0) return;
    this.#stream.toolSteps.clear();
    // Some services tell of the results of one message together, so that earlier ones are missing, too.
    for (const [callId, { request, envelope }] of steps) {
      // Its result has been in the history otherwise, even if a summary has removed it since.
      const isUntold = this.#history.callNotes.has(callId);
      if (isUntold) await this.#recordToolHistory(request, envelope);
    }
    const left = (await this.#history.latest()).messages;
    for (const result of resultsOfOpenCalls(left, () => UNSTARTED_CALL_ERROR)) {
      await this.#history.appendCanonicalMessage(result);
    }
  }

  /** Where no more is read of the stream. */
  async #recordLastStep(request: ToolRequest, envelope: ToolResultEnvelope) {
    await this.#completeToolHistory();
    // One that has failed to begin, or whose call has no id, is not among the others.
    await this.#recordToolHistory(request, envelope);
  }

  async #recordToolHistory(request: ToolRequest, envelope: ToolResultEnvelope) {
    this.#hasCommittedToolHistory = true;
    await this.#tools.appendRecoveredToolHistory(request, envelope);
  }

  // ------------------------------------------------------------ usage, summaries and endings

  #usageInput(usage: Record<string, any>, resolvedModel: string | undefined, session: DesktopSession) {
    return {
      usage,
      cached: session.contextUsage,
      messageCount: session.messages.length,
      ...resolveDesktopContextUsageMetadata({
        usage,
        requestedModel: this.#turn.model,
        resolvedModel,
        models: modelsOf(this.#turn.bootstrap),
      }),
    };
  }

  #onUsage(usage: Record<string, any>, model: string | undefined) {
    const reading = buildDesktopContextMeterPayload(this.#usageInput(usage, model, this.#history.session));
    if (!reading) return;
    this.#publish({
      type: 'context_usage',
      sessionId: this.#runId,
      requestId: this.#requestId,
      usage: reading,
    });
  }

  async #onSummary({ text, loading, reason, model }: Record<string, any>) {
    const summary = typeof text === 'string' ? text.trim() : '';
    if (!summary) return;
    let session = await this.#history.latest();
    const isNew = !session.messages.some(isSummaryMessage);
    if (isNew || (this.#options.side && !this.#stream.receivedSummaryHistory)) {
      await this.#keepShownSteps();
      const { messages } = await this.#history.latest();
      const compacted = buildCompactedMessages(messages, summary);
      this.#forgetStepsUnless(compacted);
      session = await this.#history.replaceCanonicalMessages(compacted, 'summary');
    } else if (!session.hasSummary) {
      session = await this.#history.saveFields({ hasSummary: true });
    }
    if (session.contextUsage !== null) session = await this.#history.saveFields({ contextUsage: null });
    tellSummary(event => this.#publish(event), session, { reason, model, loading: loading === true });
  }

  /** Should the application be killed before the turn ends, nobody else would have the steps that a summary takes out of
   *  the history. */
  async #keepShownSteps() {
    if (this.#options.side) return;
    this.#publish({ type: 'summary_coming', sessionId: this.#runId });
    await this.#host.windowKeptUp();
  }

  async #onComplete(fullResponse: unknown, usage: unknown, model: string | undefined) {
    const response = typeof fullResponse === 'string' ? fullResponse.trim() : '';
    const { words } = this.#stream;
    const message = await this.#history.endReply(response, words.untold.trim(), words.toldReply);
    words.clear();
    if (typeof usage === 'object' && usage !== null) {
      const { session } = this.#history;
      const contextUsage = buildDesktopContextUsagePayload(this.#usageInput(usage, model, session));
      if (contextUsage) await this.#history.saveFields({ contextUsage }, { mayWait: true });
    }
    this.#completeTurn({ usage, model });
    if (message) this.#publish({ type: 'assistant_message', sessionId: this.#runId, message, usage, model });
  }

  #completeTurn(completion: Completion) {
    this.#outcome ??= 'completed';
    this.#stream.completion = completion;
  }

  async #handleRunLimit(payload: Record<string, any>) {
    if (this.#outcome || this.#isCancelled) return;
    this.#outcome = 'limit';
    const message = [payload.message, payload.title].find(text => typeof text === 'string' && text);
    const rollback = await this.#settleFailedTurn(message ?? 'Usage limit reached', false);
    this.#publish({ type: 'limit', sessionId: this.#runId, payload, rollback });
  }

  async #handleRunError(message: string, details: FailureDetails) {
    if (this.#outcome || this.#isCancelled) return;
    this.#outcome = 'failed';
    const failure = await this.#explainFailure(message, details);
    const { message: shown, retryable, statusCode } = failure;
    // The service may tell only now that the session has ended.
    const isOwnerGone = statusCode === 401 || shown === OTHER_ACCOUNT;
    if (isOwnerGone && this.#options.earlierToken) this.#host.state.awaitingSignIn.add(this.#runId);
    const rollback = await this.#settleFailedTurn(shown, retryable);
    const canRetry = !rollback && (retryable || statusCode === 401);
    // Of a change that was taken back nothing is left to be answered.
    if (!rollback) await this.#keepFailure({ ...failure, retryable: canRetry });
    this.#publish({ type: 'error', sessionId: this.#runId, message: shown, retryable, statusCode, rollback });
  }

  /** Only with the status 401 has the user to sign in again. */
  async #explainFailure(
    message: string,
    { retryable = false, statusCode, authFailure }: FailureDetails,
  ): Promise<TurnFailure> {
    // All steps up to here are in the history, and another try goes on behind them.
    if (isTurnLimitError(message)) return { message: 'Max iterations reached', retryable: true };
    if (authFailure === 'refresh_unreachable') return { message, retryable: true };
    if (statusCode === 401 && (await this.#isSomebodyElseSignedIn(this.#accessToken).catch(() => false))) {
      return { message: OTHER_ACCOUNT, retryable: true };
    }
    if (statusCode === 401 && !authFailure && this.#client.authToken) {
      // The service has taken back in the middle of its reply what it had accepted before.
      try {
        if (await this.#renewToken()) {
          // It may also have been the account of the model that was refused; then the message says so.
          const renewed = 'Your sign-in had to be renewed. Please try again.';
          return { message: isRefusedSignInMessage(message) ? renewed : message, retryable: true };
        }
      } catch (error) {
        return { message: describeFailure(error), retryable: true };
      }
    }
    return { message: isToolTimeoutError(message) ? 'Action timed out' : message, retryable, statusCode };
  }

  /** For the next start of the application. */
  async #keepFailure(turnFailure: TurnFailure) {
    // What can't be tried again may have been refused for these very words.
    const brokenReply = turnFailure.retryable ? this.#stream.words.leftByStop.trim() : '';
    // Already logged when it fails, and no reason to keep the failure from the user now.
    await this.#history.saveFields({ turnFailure, ...(brokenReply && { brokenReply }) }).catch(() => {});
  }

  /** Takes the turn back, or notes in the history where it stopped; answers whether it was taken back. */
  async #settleFailedTurn(message: string, retryable: boolean): Promise<boolean> {
    const { retry = false, side, edit } = this.#options;
    await this.#completeToolHistory().catch(() => {});
    const done = {
      committedToolHistory: this.#hasCommittedToolHistory,
      fileEdit: this.#tools?.hasEditedFile ?? false,
    };
    try {
      const mustRollBack = shouldRollbackPendingTurn({ ...done, retry, editedTurn: this.#isEdited });
      if (mustRollBack && !side) await keepUnsentMessage(this.#host, this.#runId);
      const rolledBack = mustRollBack && (await this.#history.rollbackPendingTurn());
      if (rolledBack && edit) edit.rolledBack = true;
      if (shouldAppendErrorBoundary({ ...done, rolledBack, retryable })) {
        await this.#history.appendCanonicalMessage(buildBackendErrorBoundaryMessage(message));
      }
      return rolledBack;
    } catch {
      // Already logged; the user has to hear of the failure that came first.
      return false;
    }
  }

  /** A reply that is not on disk is no success, even when the service has sent all of it. */
  #reportWriteFailure() {
    const isReported = this.#outcome === 'limit' || this.#outcome === 'failed';
    if (!isReported) this.#outcome = 'failed';
    if (isReported || this.#isCancelled) return;
    this.#publish({
      type: 'error',
      sessionId: this.#runId,
      message: describeFailure(this.#history.writeFailure),
      retryable: false,
      rollback: false,
    });
  }

  // ------------------------------------------------------------ the end

  async #finish() {
    const { state, sessions } = this.#host;
    const sessionId = this.#runId;
    await this.#history.latest();
    const wasCancelled = state.cancelledRuns.delete(sessionId);
    await this.#keepStoppedWords(wasCancelled);
    if (wasCancelled || this.#outcome === 'limit') this.#notifications?.cancel();
    if (!this.#options.side) {
      const outcome: HistoryTurnStatus = this.#outcome === 'completed' ? 'completed' : 'error';
      const status = wasCancelled ? 'cancelled' : outcome;
      await sessions
        .serializeSessionTurnStartWrite(sessionId, () => sessions.finishSessionTurn(sessionId, status))
        .catch(error => console.warn('[Desktop] Failed to finish session history turn:', error));
    }
    await state.browserRunManagers
      .get(sessionId)
      ?.dispose()
      .catch(() => {});
    state.browserRunManagers.delete(sessionId);
    // Its history is read anew for each question.
    if (this.#options.side) state.sentHistories.forget(sessionId);
    await this.#activeSessionNoted;
  }

  /** The next message may be about what the user has read before the reply was stopped, or ended with the application. */
  async #keepStoppedWords(wasCancelled: boolean) {
    const text = this.#stream.words.leftByStop;
    const isStopped = wasCancelled || this.#client.stopSignal.aborted;
    if (!isStopped || this.#outcome || !text.trim()) return;
    // The service answers only what ends with something else than its own words, and a message may still be tried again:
    // the end of a background command had come behind one that failed, or the application ends.
    const mayGoOn = this.#history.session.turnFailure || !(wasCancelled || this.#options.side);
    const keeping = mayGoOn
      ? this.#history.saveFields({ brokenReply: text.trim() })
      : this.#history.appendCanonicalMessage({ role: 'assistant', text });
    // A failed write is logged already.
    await keeping.catch(() => {});
  }

  /** Beside the stream, and even after it: a new conversation keeps its fallback title until then. */
  async #requestTitle(expectedTitle: string) {
    const { id: sessionId, workspaceRoot } = this.#history.session;
    let title = '';
    try {
      const messages = [{ role: 'user', text: this.#turn.typedText }];
      title = await generateTitle(this.#client, messages, { workspaceRoot, clientSessionId: sessionId });
    } catch (error) {
      console.warn('[Desktop] Background title generation failed:', error);
    }
    await this.#history
      .applyGeneratedTitle(title, () =>
        applyGeneratedSessionTitle(this.#host, sessionId, expectedTitle, title),
      )
      .catch(error => console.warn('[Desktop] Failed to queue generated session title:', error));
  }

  get #isCancelled() {
    return this.#host.state.cancelledRuns.has(this.#runId);
  }

  get #mustStop() {
    return this.#isCancelled || this.#client.stopSignal.aborted;
  }

  #publish(event: ChatEvent) {
    const { side } = this.#options;
    if (!side) return emitChat(this.#host, event);
    side.emit(event);
    // The window keeps the prompts of all runs alike, and with them how far a sign-in has come.
    if (EVENT_USES[event.type].ofPrompt) this.#host.push('desktop:chat-event', event);
  }
}

/** Never overwrites a title that the user has chosen meanwhile. Never fails. */
async function applyGeneratedSessionTitle(
  host: Pick<ChatHost, 'state' | 'remote' | 'push' | 'sessions'>,
  sessionId: string,
  expectedTitle: string,
  title: string,
): Promise<boolean> {
  if (!title || title === expectedTitle) return false;
  try {
    if (!(await host.sessions.updateSessionTitleIfExpected(sessionId, expectedTitle, title))) return false;
    emitChat(host, { type: 'session_meta', sessionId, expectedTitle, meta: { title } });
    return true;
  } catch (error) {
    console.warn('[Desktop] Failed to apply generated session title:', error);
    return false;
  }
}

/** Takes a failure as a warning, and goes on with nothing. */
function logged<Nothing>(message: string, nothing: Nothing) {
  return (error: unknown) => {
    console.warn(message, error);
    return nothing;
  };
}

export function describeFailure(error: unknown): string {
  return (error instanceof Error && error.message) || 'Desktop chat failed.';
}

export function isRetryable(error: unknown): boolean {
  return Object(error).retryable === true || mayTryAgain(error);
}
