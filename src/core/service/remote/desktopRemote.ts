import { randomUUID } from 'node:crypto';
import type { ModelDescriptor } from '../../../protocol/settings/backend.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import {
  isChatMode,
  type ChatMode,
  type DesktopSession,
} from '../../../protocol/conversation/conversation.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE, type PlanArtifact } from '../../../protocol/conversation/plans.ts';
import {
  isAnsweredOnlyInApp,
  type ApprovalPrompt,
  type QuestionAnswers,
  type QuestionPrompt,
} from '../../../protocol/conversation/prompts.ts';
import type { RemoteState } from '../../../protocol/bridge/remote.ts';
import { getBaseModelValue } from '../../../protocol/settings/modelValues.ts';
import { describeForDashboard, describePlan, describePrompt } from './dashboardEvents.ts';
import type { DashboardConfigChange, DashboardMessage, DashboardPromptResponse } from './dashboardFrames.ts';
import { normalizeRemoteQuestionAnswers } from './remoteAnswers.ts';
import {
  RemoteControlClient,
  type RemoteControlOptions,
  type RemotePresence,
} from './remoteControlClient.ts';

/** So many messages are known again when the dashboard delivers them twice. */
const REMEMBERED_MESSAGE_IDS = 256;

type Prompt = ApprovalPrompt | QuestionPrompt;
export type PromptAnswer = { approved: boolean } | QuestionAnswers;
type RunSettings = Partial<Pick<DesktopSession, 'mode' | 'model'>>;
type MirroredSession = Pick<DesktopSession, 'workspaceRoot' | 'model' | 'mode' | 'title'>;

export interface PreparedRemote {
  session: MirroredSession;
  /** Those that the conversation may use. */
  availableModels: ModelDescriptor[];
  options: Pick<RemoteControlOptions, 'backendUrl' | 'authToken' | 'getAuthToken' | 'renewAuthToken'>;
}

/** What remote control does with the rest of the application; everything is by conversation id. */
export interface RemoteHost {
  /** Null when there is no window to control. */
  prepare(sessionId: string): Promise<PreparedRemote | null>;
  /** Makes the conversation busy before it returns, or throws. */
  start(input: StartChatInput): void;
  stop(sessionId: string): void;
  busy(sessionId: string): boolean;
  /** What else keeps a turn from beginning now, such as a summary; it settles when it is out of the way. */
  obstacle(sessionId: string): Promise<unknown> | undefined;
  /** The conversation's `RemoteState` is another one now. */
  changed(sessionId: string): void;
  /** The prompts that are still to be answered. */
  prompts(sessionId: string): Prompt[];
  answer(sessionId: string, approvalId: string, answer: PromptAnswer): void;
  decidePlan(sessionId: string, planId: string, approved: boolean): void;
  /** Saves the settings, then tells everybody in a `session_meta` event. */
  configure(sessionId: string, settings: RunSettings): Promise<unknown>;
}

type QueuedMessage =
  | { text: string; images?: InlineImage[]; model?: string }
  | { text: string; mode: ChatMode; approvesPlan: true; approvedPlan: PlanArtifact };

/** A conversation under remote control. It is live as long as the map of entries holds it. */
class RemoteEntry {
  readonly sessionId: string;
  readonly state: RemoteState = { status: 'connecting', link: '' };
  /** Waiting to become turns. */
  messages: QueuedMessage[] = [];
  /** The end of the last change of settings. */
  saving: Promise<unknown> = Promise.resolve();
  readonly answers = new Map<string, PromptAnswer>();
  readonly seenMessageIds = new Set<unknown>();
  session: MirroredSession | undefined;
  /** What has changed while the session was being loaded. */
  readonly earlyMeta: Partial<MirroredSession> = {};
  models: ModelDescriptor[] = [];
  /** Sends nothing until the conversation is registered. */
  client: RemoteControlClient | undefined;
  /** Waits for the user's decision; offered on the dashboard once its run has ended. */
  plan: { id: string; artifact: PlanArtifact; offered: boolean } | undefined;
  delivering = false;
  /** Its turn is to end as soon as it has begun: the user has stopped it before. */
  stoppedMessage: QueuedMessage | undefined;

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }
}

/** Shows conversations on the service's dashboard, and does here what their user asks for there. */
export class DesktopRemote {
  readonly #host: RemoteHost;
  readonly #entryBySessionId = new Map<string, RemoteEntry>();
  /** Clients that still have to tell the service that their conversation has left the dashboard. */
  readonly #ends = new Set<Promise<void>>();

  constructor(host: RemoteHost) {
    this.#host = host;
  }

  /** Whether there is anything that `closeAll` would have to wait for. */
  get isOpen(): boolean {
    return this.#entryBySessionId.size > 0 || this.#ends.size > 0;
  }

  state(sessionId: string): RemoteState | null {
    return this.#entryBySessionId.get(sessionId)?.state ?? null;
  }

  async enable(sessionId: string): Promise<void> {
    if (this.#entryBySessionId.has(sessionId)) return;
    const entry = new RemoteEntry(sessionId);
    this.#entryBySessionId.set(sessionId, entry);
    this.#host.changed(sessionId);
    try {
      const prepared = await this.#host.prepare(sessionId);
      if (!this.#isLive(entry)) return;
      if (prepared) await this.#open(entry, prepared);
      else this.disable(sessionId);
    } catch (error) {
      if (this.#isLive(entry)) this.disable(sessionId);
      throw error;
    }
  }

  /** Remote control is off at once; the dashboard learns of it in its own time. */
  disable(sessionId: string): void {
    const entry = this.#entryBySessionId.get(sessionId);
    if (!entry) return;
    this.#entryBySessionId.delete(sessionId);
    this.#host.changed(sessionId);
    if (entry.client) this.#end(entry.client);
  }

  /** Resolves when the dashboard shows none of the conversations any more, or can't be told. Never fails. */
  async closeAll(): Promise<void> {
    for (const sessionId of this.#entryBySessionId.keys()) this.disable(sessionId);
    await Promise.all(this.#ends);
  }

  #end(client: RemoteControlClient) {
    const end = client.dispose().finally(() => this.#ends.delete(end));
    this.#ends.add(end);
  }

  async #open(entry: RemoteEntry, { session, availableModels, options }: PreparedRemote) {
    const { workspaceRoot, model, mode, title } = session;
    entry.session = { workspaceRoot, model, mode, title };
    this.#applySessionMeta(entry, entry.earlyMeta);
    entry.models = availableModels;
    const client = new RemoteControlClient({
      ...options,
      remoteId: randomUUID(),
      onConnectionChange: connected => this.#onConnectionChange(entry, connected),
    });
    entry.client = client;
    await client.register({ ...this.#presence(entry, entry.session), availableModels });
    if (!this.#isLive(entry)) return;
    entry.state.link = client.getShareableUrl();
    const whileLive =
      <Value extends unknown[]>(act: (...value: Value) => void) =>
      (...value: Value) => {
        if (this.#isLive(entry)) act(...value);
      };
    client.startHeartbeatLoop({
      getPresence: () =>
        this.#isLive(entry) && entry.session ? this.#presence(entry, entry.session) : undefined,
      onMessage: whileLive(message => this.#onMessage(entry, message)),
      onCancel: whileLive(() => this.#stop(entry)),
      onPromptResponse: whileLive(response => this.#respond(entry, response)),
      onConfigChange: whileLive(change => {
        this.#configure(entry, change).catch(error =>
          this.#sendFailure(entry, error, 'Could not change the settings.'),
        );
      }),
    });
    this.#host.changed(entry.sessionId);
  }

  #onConnectionChange(entry: RemoteEntry, connected: boolean) {
    if (!this.#isLive(entry)) return;
    entry.state.status = connected ? 'connected' : 'reconnecting';
    this.#host.changed(entry.sessionId);
    if (!connected) return;
    // What was sent while there was no connection is lost; these still need an answer.
    for (const prompt of this.#host.prompts(entry.sessionId)) this.#sendPrompt(entry, prompt);
    if (entry.plan?.offered) this.#sendPlan(entry, entry.plan);
  }

  #isLive(entry: RemoteEntry) {
    return this.#entryBySessionId.get(entry.sessionId) === entry;
  }

  // ---------------------------------------------------------- to the dashboard

  /** A run has told the window this; the dashboard gets its share. */
  event(event: ChatEvent): void {
    const entry = this.#entryBySessionId.get(event.sessionId);
    if (!entry) return;
    if (event.type === 'session_meta') return this.#applySessionMeta(entry, event.meta);
    if (event.type === 'tool_result' && event.tool === 'CreatePlan' && event.error === undefined) {
      this.#closePlan(entry, false);
      const { result: artifact } = event.result as { result: PlanArtifact };
      entry.plan = { id: event.callKey, artifact, offered: false };
      return;
    }
    const described = describeForDashboard(event);
    if (described) this.#send(entry, described.kind, described.data);
    if (event.type === 'run_stopped') this.#onRunStopped(entry);
  }

  /** A run begins: not necessarily one that the dashboard has asked for. A retry has no text. */
  turnStarted({
    sessionId,
    text,
    model,
    mode,
  }: Pick<StartChatInput, 'sessionId' | 'text' | 'model' | 'mode'>) {
    const entry = this.#entryBySessionId.get(sessionId);
    if (!entry) return;
    entry.messages = entry.messages.filter(message => !('approvesPlan' in message));
    this.#closePlan(entry, text === PLAN_APPROVED_MESSAGE);
    this.#applySessionMeta(entry, { ...(model && { model }), ...(mode && { mode }) });
  }

  promptOpened(prompt: Prompt): void {
    const entry = this.#entryBySessionId.get(prompt.sessionId);
    if (entry) this.#sendPrompt(entry, prompt);
  }

  promptClosed(prompt: Prompt, answer: PromptAnswer): void {
    const entry = this.#entryBySessionId.get(prompt.sessionId);
    if (!entry) return;
    if (!isAnsweredOnlyInApp(prompt)) entry.answers.set(prompt.approvalId, answer);
    this.#resolve(entry, prompt.approvalId);
  }

  /** The user has sent the plan back in the window. */
  planRevised(sessionId: string, planId: string): void {
    const entry = this.#entryBySessionId.get(sessionId);
    if (entry?.plan?.id === planId) this.#closePlan(entry, false);
  }

  #onRunStopped(entry: RemoteEntry) {
    this.#sendStatus(entry);
    if (entry.plan && !entry.plan.offered) {
      entry.plan.offered = true;
      this.#sendPlan(entry, entry.plan);
      // The turn that comes next takes its place.
      if (entry.messages.length > 0) this.#closePlan(entry, false);
    }
    void this.#deliver(entry);
  }

  #applySessionMeta(entry: RemoteEntry, meta: Record<string, unknown>) {
    if (!entry.session) return void Object.assign(entry.earlyMeta, meta);
    const before = entry.session;
    // Other fields may be told as well; the presence, made of the session, must not carry them.
    const {
      model = before.model,
      mode = before.mode,
      title = before.title,
    } = meta as Partial<MirroredSession>;
    entry.session = { ...before, model, mode, title };
    if (model !== before.model || mode !== before.mode) this.#send(entry, 'session_config', { model, mode });
    if (title !== before.title) entry.client?.refreshPresence();
  }

  #closePlan(entry: RemoteEntry, approved: boolean) {
    const { plan } = entry;
    entry.plan = undefined;
    if (!plan?.offered) return;
    entry.answers.set(plan.id, { approved });
    this.#resolve(entry, plan.id);
  }

  #resolve(entry: RemoteEntry, promptId: string) {
    this.#send(entry, 'prompt_resolved', { promptId, response: entry.answers.get(promptId) });
    this.#sendStatus(entry);
  }

  #sendPrompt(entry: RemoteEntry, prompt: Prompt) {
    this.#send(entry, 'prompt_opened', { ...describePrompt(prompt) });
  }

  #sendPlan(entry: RemoteEntry, { id, artifact }: { id: string; artifact: PlanArtifact }) {
    this.#send(entry, 'prompt_opened', { ...describePlan(id, artifact) });
  }

  #sendStatus(entry: RemoteEntry) {
    this.#send(entry, 'status', { status: this.#status(entry) });
  }

  #sendFailure(entry: RemoteEntry, error: unknown, fallback: string) {
    this.#send(entry, 'error', { message: error instanceof Error ? error.message : fallback });
  }

  /** What can't be sent is lost: a run never waits for the dashboard, nor fails because of it. */
  #send(entry: RemoteEntry, kind: string, data: Record<string, unknown>) {
    entry.client?.emitEvent(kind, data).catch(() => {});
  }

  #presence(entry: RemoteEntry, session: MirroredSession): RemotePresence {
    return { ...session, status: this.#status(entry) };
  }

  #status({ sessionId, plan }: RemoteEntry): RemotePresence['status'] {
    if (this.#host.prompts(sessionId).length > 0) return 'waiting_approval';
    if (this.#host.busy(sessionId)) return 'processing';
    return plan?.offered ? 'waiting_approval' : 'idle';
  }

  // ---------------------------------------------------------- from the dashboard

  #onMessage(entry: RemoteEntry, { id, text, images, modelOverride }: DashboardMessage) {
    if (id != null && id !== '') {
      const { seenMessageIds } = entry;
      if (seenMessageIds.has(id)) return;
      seenMessageIds.add(id);
      if (seenMessageIds.size > REMEMBERED_MESSAGE_IDS) {
        const [oldest] = seenMessageIds;
        seenMessageIds.delete(oldest);
      }
    }
    entry.messages.push({ text, images, model: modelOverride });
    void this.#deliver(entry);
  }

  #stop(entry: RemoteEntry) {
    const [next] = entry.messages;
    if (next && !this.#host.busy(entry.sessionId)) entry.stoppedMessage = next;
    else this.#host.stop(entry.sessionId);
  }

  #respond(entry: RemoteEntry, { promptId, response }: DashboardPromptResponse) {
    const { sessionId } = entry;
    const approved = response?.approved === true;
    if (entry.plan?.offered && entry.plan.id === promptId) {
      const { artifact: approvedPlan } = entry.plan;
      this.#closePlan(entry, approved);
      this.#host.decidePlan(sessionId, promptId, approved);
      if (!approved) return;
      entry.messages.push({ text: PLAN_APPROVED_MESSAGE, mode: 'agent', approvesPlan: true, approvedPlan });
      return void this.#deliver(entry);
    }
    const prompt = this.#host.prompts(sessionId).find(({ approvalId }) => approvalId === promptId);
    if (!prompt) this.#resolve(entry, promptId);
    else if (isAnsweredOnlyInApp(prompt)) this.#sendPrompt(entry, prompt);
    else if ('request' in prompt) this.#host.answer(sessionId, promptId, { approved });
    else {
      const answers = normalizeRemoteQuestionAnswers(prompt, response);
      this.#host.answer(sessionId, promptId, { answers });
    }
  }

  /** Changes the settings after those changes that were asked for before. */
  #configure(entry: RemoteEntry, change: DashboardConfigChange): Promise<void> {
    const saved = entry.saving.then(() => this.#saveSettings(entry, change));
    entry.saving = saved.catch(() => {});
    return saved;
  }

  async #saveSettings(entry: RemoteEntry, { mode, model }: DashboardConfigChange) {
    const { session, models } = entry;
    if (!this.#isLive(entry) || !session) return;
    const settings: RunSettings = {};
    if (isChatMode(mode) && mode !== session.mode) settings.mode = mode;
    if (model && model !== session.model) {
      const base = getBaseModelValue(model);
      if (!models.some(({ value }) => getBaseModelValue(value) === base)) {
        throw new Error('This model is not available in this conversation.');
      }
      settings.model = model;
    }
    if (settings.mode || settings.model) await this.#host.configure(entry.sessionId, settings);
  }

  /** Makes turns of the waiting messages, one after another, as long as no other run is in the way. */
  async #deliver(entry: RemoteEntry) {
    if (entry.delivering) return;
    entry.delivering = true;
    const { sessionId } = entry;
    const mayDeliver = () => this.#isLive(entry) && !this.#host.busy(sessionId);
    while (entry.messages.length > 0 && mayDeliver()) {
      const message = entry.messages[0];
      const obstacle = this.#host.obstacle(sessionId);
      if (obstacle) {
        await obstacle.catch(() => {});
        continue;
      }
      try {
        await this.#configure(entry, message);
        if (!mayDeliver() || this.#host.obstacle(sessionId)) continue;
        if (entry.messages[0] !== message || !entry.session) continue;
        entry.messages.shift();
        this.#host.start({
          sessionId,
          requestId: randomUUID(),
          turnId: randomUUID(),
          submittedAt: new Date().toISOString(),
          text: message.text,
          images: 'images' in message ? message.images : undefined,
          approvedPlan: 'approvedPlan' in message ? message.approvedPlan : undefined,
          // Not those of what is being written in the window.
          tabs: [],
          model: entry.session.model,
          mode: entry.session.mode,
        });
        if (entry.stoppedMessage === message) this.#host.stop(sessionId);
      } catch (error) {
        if (entry.messages[0] === message) entry.messages.shift();
        this.#sendFailure(entry, error, 'Could not start the turn.');
      }
    }
    entry.delivering = false;
  }
}
