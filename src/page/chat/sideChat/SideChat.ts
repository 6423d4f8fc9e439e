import { isAuthFailure, isChatMode, type ChatMode } from '../../../protocol/conversation/conversation.ts';
import type { OrvanteelDesktop } from '../../../protocol/bridge/desktopApi.ts';
import type { InlineImage, MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { PLAN_APPROVED_MESSAGE } from '../../../protocol/conversation/plans.ts';
import type {
  SideChatAttachments,
  SideChatEdit,
  SideChatUpdate,
  SideMessage,
  SideTurnLiveUpdate,
  SideTurnView,
} from '../../../protocol/conversation/sideChats.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { remember } from '../../kit/storage/remember.ts';
import { sideKeyOf } from '../../kit/storage/sideKeyOf.ts';
import { storedItems, storedJson } from '../../kit/storage/storedJson.ts';
import { approvedPlanOf, findPlan } from '../../rows/liveTranscript.ts';
import { STOP_RESPONSE_FIRST } from '../../state/data/failures.ts';
import { isSameData } from '../../state/data/isSameData.ts';
import type { ChangedMessage, MessageEdits } from '../../state/messages/messageEdits.ts';
import {
  isEditDraft,
  mentionOf,
  restoreRequestFor,
  withImages,
  withMention,
  withoutMention,
} from '../../state/messages/messageDraft.ts';
import { shareUnchanged } from '../../state/data/shareUnchanged.ts';
import { Store } from '../../state/store/store.ts';
import type { AppShellState, MessageEdit } from '../../state/data/appState.ts';
import type { EditDraft } from '../../state/data/conversationRecord.ts';
import type {
  AskRow,
  ComposerRestoreRequest,
  ModelValue,
  PlanDecision,
  TranscriptRow,
} from '../../rows/types.ts';
import { continueTurn, NO_TURN, type RunningTurn } from './runningTurn.ts';
import { pendingAskId, sideChatRows } from './sideChatRows.ts';

export interface SideChatState {
  /** False until the side chat is known; until then nothing can be sent. */
  loaded: boolean;
  view: Omit<SideTurnView, 'events'>;
  /** All but what the running turn has done so far. */
  committedRows: TranscriptRow[];
  turn: RunningTurn;
  /** The running turn has been stopped, but hasn't ended yet. */
  stopping: boolean;
  /** What went wrong last on the way to the main process. */
  error: string;
  mode: ChatMode;
  model: ModelValue;
  mentions: TabMention[];
  images: InlineImage[];
  restoreRequest: ComposerRestoreRequest | null;
  /** By the id of the plan's row. */
  planDecisions: ReadonlyMap<string, PlanDecision>;
}

/** Whoever shows a side chat. */
interface SideChatHost {
  workspaceName: string;
  onWorkspaceEdit(): void;
  /** The service no longer knows the user. */
  onSignedOut(): void;
}

interface SideChatServices {
  desktop: Pick<OrvanteelDesktop, 'loadSideChat' | 'sendSideChat' | 'stopSideChat'>;
  localStorage: KeyValueStorage;
  /** For what the user has written. */
  texts: KeyValueStorage;
  sessionStorage: KeyValueStorage;
  edits: Pick<MessageEdits, 'open' | 'keepDraft' | 'forget'>;
  obstacleToPlan(path?: string): string | undefined;
}

type KeyValueStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** A message on its way. */
type SideQuestion = EditDraft & Pick<SideChatAttachments, 'approvedPlan'>;

interface UnsentQuestion {
  question: SideQuestion;
  /** The turn that was the last one before it. Missing once it is known that the question has not arrived. */
  previousTurn?: { id: string | undefined };
}

/** What the user has written: the text in the composer, all else there, and questions that may not have arrived. */
export const KEPT_TEXTS = ['draft', 'attachments', 'unsent'] as const;

const NO_VIEW: SideChatState['view'] = { messages: [], running: false, transcript: [] };
const NOTHING: SideQuestion = { text: '', tabs: [], images: [], references: [] };

/**
 * A side chat as the page has it. It follows the side chat while it is shown; what the user has written stays while it
 * isn't.
 */
export class SideChat extends Store<SideChatState> {
  readonly key: string;
  /** What the composer holds. It tells of every key press, and nobody else has to know. */
  draft: { text: string; references: MessageReference[] };
  readonly #ids: [parentId: string, child: string];
  readonly #services: SideChatServices;
  #host: SideChatHost | null = null;
  #loading: Promise<void> | null = null;
  /** Something has happened since the last load was asked for. */
  #isStale = false;
  /** Moves with every question that is sent from here. */
  #questionCount = 0;
  /** The question whose turn isn't in the transcript yet; the service's list has only its text. */
  #asked: SideQuestion | null = null;
  /** They couldn't be sent, and go back into the composer, each once that is free. */
  #unsent: UnsentQuestion[];
  /** On its way. If the page ends meanwhile, the next one finds it among the unsent. */
  #sending: UnsentQuestion | null = null;

  constructor(parentId: string, child: string, services: SideChatServices) {
    super({
      loaded: false,
      view: NO_VIEW,
      committedRows: [],
      turn: NO_TURN,
      stopping: false,
      error: '',
      mode: 'agent',
      model: '',
      mentions: [],
      images: [],
      restoreRequest: null,
      planDecisions: new Map(),
    });
    this.key = sideKeyOf(parentId, child);
    this.#ids = [parentId, child];
    this.#services = services;
    const { texts } = services;
    const text = texts.getItem(`${this.key}:draft`) ?? '';
    const attachments: unknown = storedJson(texts.getItem(`${this.key}:attachments`));
    const written = { ...NOTHING, ...Object(attachments), text };
    const { tabs, images, references } = isEditDraft(written) ? written : NOTHING;
    this.draft = { text, references };
    this.set({ mentions: tabs, images });
    this.#unsent = storedItems(texts, `${this.key}:unsent`, isUnsentQuestion);
  }

  /** Called before it is shown: mode and model for as long as the user hasn't chosen others here. */
  begin(mode: ChatMode, model: ModelValue) {
    const { localStorage, sessionStorage } = this.#services;
    const storedMode = localStorage.getItem(`${this.key}:mode`);
    this.set({
      mode: isChatMode(storedMode) ? storedMode : mode,
      model: sessionStorage.getItem(`${this.key}:model`) || model,
    });
  }

  /** Follows the side chat until the returned function is called. */
  show(host: SideChatHost): Off {
    this.#host = host;
    void this.#load();
    return () => {
      this.#host = null;
      // By the time it is shown again, anything may have happened.
      this.set({ loaded: false });
    };
  }

  // ------------------------------------------------------------ following the side chat

  /** For the updates of this side chat that don't say it is deleted. */
  onUpdate({ live }: SideChatUpdate) {
    if (!this.#host) return;
    if (!live || !this.#apply(live, this.#host)) void this.#load();
  }

  /** False when the page lacks something that came before. */
  #apply(update: SideTurnLiveUpdate, host: SideChatHost): boolean {
    const { count, from, text, state, events, eventsFrom } = update;
    const { view, turn } = this.get();
    const known = turn.eventCount - eventsFrom;
    if (known < 0) return false;
    const newEvents = events.slice(known);
    if (newEvents.length > 0) this.set({ turn: continueTurn(turn, newEvents, host.workspaceName) });
    if (newEvents.some(({ type }) => type === 'file_edit')) host.onWorkspaceEdit();

    const reply = view.messages.at(-1);
    const isNext = state.running && view.running && count === view.messages.length;
    if (!isNext || reply?.role !== 'assistant' || from > reply.text.length) return false;
    const replyText = reply.text.slice(0, from) + text;
    const messages =
      replyText === reply.text ? view.messages : view.messages.with(-1, { ...reply, text: replyText });
    const { meter, error } = state;
    this.set({ view: { ...view, messages, meter, error } });
    return true;
  }

  /** One at a time. Whoever asks meanwhile waits for another one. */
  async #load() {
    // It is loaded when it is shown again.
    if (!this.#host) return;
    this.#isStale = true;
    await (this.#loading ??= this.#loadUntilCurrent());
  }

  async #loadUntilCurrent() {
    while (this.#isStale && this.#host) {
      this.#isStale = false;
      await this.#loadOnce();
    }
    this.#loading = null;
  }

  async #loadOnce() {
    const questionCount = this.#questionCount;
    // An answer from before the latest question doesn't know of it.
    const isOutdated = () => questionCount !== this.#questionCount;
    try {
      const answer = await this.#services.desktop.loadSideChat(...this.#ids);
      if (!this.#host) return;
      if (answer.running || !isOutdated()) this.#take(answer, this.#host);
    } catch (error) {
      if (!this.#host) return;
      // A running turn is always there to be loaded.
      if (!isOutdated()) this.set({ view: { ...this.get().view, running: false } });
      this.#fail(error);
    }
    this.set({ loaded: true });
  }

  #take({ events = [], ...view }: SideTurnView, { workspaceName }: SideChatHost) {
    // The turn is still being set up.
    if (view.running && view.messages.length === 0) return;
    if (view.running) return this.#showView(view, continueTurn(NO_TURN, events, workspaceName));
    this.#asked = null;
    this.#showView(view, NO_TURN);
    // A question that was asked anew takes the later ones away, but not what was being written for them.
    const lost = this.#services.edits.forget(edit => edit.sessionId === this.key && !this.#isThere(edit));
    for (const { draft, turnId } of lost) {
      if (draft) this.#unsent.push({ question: draft, previousTurn: { id: turnId } });
    }
    if (this.#unsent.length === 0) return;
    // The same words may stand there from before.
    const isThere = ({ question, previousTurn }: UnsentQuestion) =>
      previousTurn &&
      previousTurn.id !== lastTurnId(view) &&
      view.messages.findLast(({ role }) => role === 'user')?.text === question.text.trim();
    this.#unsent = this.#unsent.filter(unsent => !isThere(unsent)).map(({ question }) => ({ question }));
    this.#giveBack();
  }

  #showView(view: SideChatState['view'], turn: RunningTurn) {
    const { committedRows, view: before } = this.get();
    const transcript = shareUnchanged(before.transcript, view.transcript);
    const name = this.#host?.workspaceName ?? '';
    const approvedPlan = view.running ? this.#asked?.approvedPlan?.path : undefined;
    const rows = sideChatRows(transcript, view.messages, this.key, name, view.running, approvedPlan).map(
      row => (row.type === 'ask' ? this.#withAttachments(row, view.messages) : row),
    );
    this.set({
      view: { ...view, transcript },
      committedRows: shareUnchanged(committedRows, rows),
      turn,
    });
  }

  #withAttachments(row: AskRow, messages: SideMessage[]): AskRow {
    const index = messages.findLastIndex(({ role }) => role === 'user');
    if (!this.#asked || row.id !== pendingAskId(this.key, index) || row.text !== this.#asked.text) return row;
    const { tabs: mentions, images, references } = this.#asked;
    return { ...row, mentions, images, references };
  }

  // ------------------------------------------------------------ asking

  /** False when it can't be sent. `imageProblem` says why the model doesn't take the pictures. */
  readonly send = (
    text: string,
    { references }: { references: MessageReference[] },
    imageProblem = '',
  ): boolean => {
    const { mentions: tabs, images, mode, loaded } = this.get();
    // Whoever has just opened it sends at once what they have written.
    const isComing = !loaded && this.#loading !== null && !this.#sending;
    const isBehindAnother = this.#sending !== null && !this.#sending.previousTurn;
    if (isBehindAnother || (this.#isBusy && !isComing)) return false;
    if (!text.trim() && images.length === 0) return false;
    const problem = imageProblem || (text.trim() ? '' : 'Write something to go with the picture.');
    if (problem) {
      this.set({ error: problem });
      return false;
    }
    const question = { text, tabs, images, references };
    this.set({ mentions: [], images: [] });
    this.#keepAttachments();
    void this.#sendOnceLoaded(question, mode);
    return true;
  };

  async #sendOnceLoaded(question: SideQuestion, mode: ChatMode) {
    this.#sending = { question };
    this.#keepUnsent();
    if (!this.get().loaded) await this.#loading;
    if (this.#isBusy) {
      // Its agent is at work, or its user has left before it was there.
      this.#unsent.push(this.#sending);
      this.#sending = null;
      return this.#giveBack();
    }
    const unsent = { question, previousTurn: { id: lastTurnId(this.get().view) } };
    this.#sending = unsent;
    this.#keepUnsent();
    void this.#ask(question, mode, null, isSent => {
      this.#sending = null;
      // It may stand in the transcript all the same, and can be tried again there; the next load tells.
      if (!isSent) this.#unsent.push(unsent);
      this.#keepUnsent();
    });
  }

  /** False when nothing can be sent now; the editor stays open. */
  readonly saveEdit = (rowId: string, edit: EditDraft): boolean => {
    if (this.get().view.running) {
      this.set({ error: STOP_RESPONSE_FIRST });
      return false;
    }
    const index = this.#askRow(rowId)?.sideIndex;
    const text = edit.text.trim();
    const original = index === undefined ? undefined : this.get().view.messages[index];
    if (!text || index === undefined || original?.role !== 'user' || this.#isBusy) return false;
    const { edits } = this.#services;
    const { turnId } = this.#changedMessage(rowId);
    // Should it be refused, the question is there again, and its editor with it.
    edits.keepDraft(rowId, edit);
    this.set({ planDecisions: this.#planDecisionsBefore(rowId) });
    void this.#ask({ ...edit, text }, this.get().mode, { index, original: original.text }, isSent => {
      if (isSent) edits.forget(other => other.messageId === rowId && other.turnId === turnId);
    });
    return true;
  };

  readonly retry = () => {
    const { view, committedRows, mode, model } = this.get();
    const { retryQuestion: text, messages } = view;
    if (text === undefined || this.#isBusy) return;
    const index = messages.findLastIndex(({ role }) => role === 'user');
    const row = committedRows.find(row => row.type === 'ask' && row.sideIndex === index) as
      AskRow | undefined;
    const { mentions: tabs = [], images = [], references = [] } = row ?? {};
    this.#beginTurn({ text, tabs, images, references }, index);
    const sent = this.#services.desktop.sendSideChat(...this.#ids, text, model, mode, true);
    void sent.catch(error => this.#fail(error)).then(() => this.#load());
  };

  readonly stop = async () => {
    this.set({ stopping: true });
    await this.#services.desktop.stopSideChat(...this.#ids).catch(error => this.#fail(error));
    // The turn has ended, or it couldn't be stopped.
    await this.#load();
    this.set({ stopping: false });
  };

  readonly decidePlan = (planId: string, decision: PlanDecision) => {
    if (this.#isBusy) return;
    const { planDecisions, committedRows } = this.get();
    const plan = findPlan(committedRows, planId);
    const error = decision === 'implement' && this.#services.obstacleToPlan(plan?.artifact.path);
    if (error) return this.set({ error });
    this.set({ planDecisions: new Map([...planDecisions, [planId, decision]]) });
    if (decision !== 'implement') return;
    this.setMode('agent');
    // What the user is writing is another message.
    const question = { ...NOTHING, text: PLAN_APPROVED_MESSAGE, approvedPlan: plan && approvedPlanOf(plan) };
    void this.#ask(question, 'agent', null, isSent => {
      if (isSent) return;
      // If the message has arrived all the same, the transcript shows the plan as approved.
      const decisions = new Map(this.get().planDecisions);
      decisions.delete(planId);
      this.set({ planDecisions: decisions });
    });
  };

  get #isBusy() {
    return this.get().view.running || !this.get().loaded;
  }

  async #ask(
    question: SideQuestion,
    mode: ChatMode,
    edit: SideChatEdit | null,
    onAnswered: (isSent: boolean) => void,
  ) {
    const { text, ...attachments } = question;
    const { view, model } = this.get();
    this.#beginTurn(question, edit?.index ?? view.messages.length);
    const isSent = await this.#services.desktop
      .sendSideChat(...this.#ids, text, model, mode, false, edit, attachments)
      .then(() => true)
      .catch(error => {
        this.#fail(error);
        return false;
      });
    onAnswered(isSent);
    // A question that was refused has no turn whose end would be told.
    await this.#load();
  }

  /** Shows the question at this place among the messages, before anything is known of its turn. */
  #beginTurn(question: SideQuestion, index: number) {
    const { view } = this.get();
    const messages = view.messages.slice(0, index);
    const turnNumber = messages.filter(({ role }) => role === 'user').length;
    const questions = [...view.transcript.keys()].filter(
      position => view.transcript[position]!.role === 'user',
    );
    this.#questionCount++;
    this.#asked = question;
    this.set({ error: '' });
    this.#showView(
      {
        messages: [...messages, { role: 'user', text: question.text }],
        transcript: view.transcript.slice(0, questions[turnNumber]),
        meter: view.meter,
        running: true,
      },
      NO_TURN,
    );
  }

  #fail(error: unknown) {
    const message = invokeErrorMessage(error, String(error));
    this.set({ error: message });
    if (isAuthFailure({ message })) this.#host?.onSignedOut();
  }

  /** Those about plans that stay when the question is sent anew. Later ones may get the ids of those that go. */
  #planDecisionsBefore(rowId: string) {
    const { committedRows, planDecisions } = this.get();
    const kept = committedRows.slice(
      0,
      committedRows.findIndex(({ id }) => id === rowId),
    );
    return new Map([...planDecisions].filter(([planId]) => kept.some(({ id }) => id === planId)));
  }

  // ------------------------------------------------------------ the composer

  readonly onDraftChange = (text: string, references: MessageReference[]) => {
    this.#keepDraft(text, references);
    if (!text.trim()) this.#giveBack();
  };

  readonly setMode = (mode: ChatMode) => {
    remember(this.#services.localStorage, `${this.key}:mode`, mode);
    this.set({ mode });
  };

  readonly setModel = (model: ModelValue) => {
    remember(this.#services.sessionStorage, `${this.key}:model`, model);
    this.set({ model });
  };

  /** Answers the name that the mention is shown by. */
  readonly addMention = (path: string): string => {
    const mention = mentionOf(path);
    this.set({ mentions: withMention(this.get().mentions, mention) });
    this.#keepAttachments();
    return mention.fileName;
  };

  readonly removeMention = (fileName: string, _sideKey: string | null, fullPath?: string) => {
    this.set({ mentions: withoutMention(this.get().mentions, fileName, fullPath) });
    this.#keepAttachments();
  };

  readonly addImage = (image: InlineImage) => {
    this.set({ images: withImages(this.get().images, [image]) });
    this.#keepAttachments();
  };

  readonly removeImage = (index: number) => {
    this.set({ images: this.get().images.filter((_image, position) => position !== index) });
    this.#keepAttachments();
  };

  readonly onRestoreHandled = (requestId: string) => {
    if (this.get().restoreRequest?.id === requestId) this.set({ restoreRequest: null });
  };

  // ------------------------------------------------------------ changing a question

  readonly startEdit = (rowId: string) =>
    this.#services.edits.open(this.#changedMessage(rowId), this.#isThere);

  readonly cancelEdit = () =>
    this.#services.edits.forget(({ sessionId, isOpen }) => isOpen && sessionId === this.key);

  /** The change whose editor stands in the transcript. */
  readonly openEdit = ({ messageEdits }: Pick<AppShellState, 'messageEdits'>): MessageEdit | undefined =>
    messageEdits.find(edit => edit.isOpen && edit.sessionId === this.key && this.#isThere(edit));

  #changedMessage(rowId: string): ChangedMessage {
    return { sessionId: this.key, messageId: rowId, turnId: this.#askRow(rowId)?.turnId ?? '' };
  }

  /** Another question may have taken the place of the one that was to be changed. */
  readonly #isThere = ({ messageId, turnId }: ChangedMessage) => {
    const row = this.#askRow(messageId);
    return row !== undefined && (row.turnId ?? '') === turnId;
  };

  #askRow(rowId: string): AskRow | undefined {
    const row = this.get().committedRows.find(({ id }) => id === rowId);
    return row?.type === 'ask' ? row : undefined;
  }

  // ------------------------------------------------------------ questions that were not sent

  /** Into the composer, if that is free: the first question that is known not to have arrived, unless told of one. */
  #giveBack(unsent = this.#unsent.find(({ previousTurn }) => !previousTurn)) {
    const isFree = !this.draft.text.trim() && this.draft.references.length === 0;
    if (unsent && isFree) {
      const { question } = unsent;
      this.#unsent = this.#unsent.filter(other => other !== unsent);
      this.#fillComposer({ ...question, images: withImages(question.images, this.get().images) });
    }
    this.#keepUnsent();
  }

  #fillComposer({ text, tabs, references, images }: SideQuestion) {
    this.#keepDraft(text, references);
    const request = restoreRequestFor(this.key, { text, tabs, references });
    // Whoever writes elsewhere meanwhile keeps the focus.
    this.set({ mentions: tabs, images, restoreRequest: { ...request, isAddition: true } });
    this.#keepAttachments();
  }

  #keepDraft(text: string, references: MessageReference[]) {
    const isSame = isSameData(references, this.draft.references);
    this.draft = { text, references };
    this.#keep('draft', text || null);
    if (!isSame) this.#keepAttachments();
  }

  #keepAttachments() {
    const { mentions: tabs, images } = this.get();
    const { references } = this.draft;
    const hasAny = tabs.length + images.length + references.length > 0;
    this.#keep('attachments', hasAny ? JSON.stringify({ tabs, images, references }) : null);
  }

  #keepUnsent() {
    const unsent = [...this.#unsent, ...(this.#sending ? [this.#sending] : [])];
    this.#keep('unsent', unsent.length > 0 ? JSON.stringify(unsent) : null);
  }

  #keep(name: (typeof KEPT_TEXTS)[number], text: string | null) {
    remember(this.#services.texts, `${this.key}:${name}`, text);
  }
}

const lastTurnId = ({ transcript }: SideChatState['view']) =>
  transcript.findLast(({ role }) => role === 'user')?.localMeta?.turnId;

const isUnsentQuestion = (value: unknown): value is UnsentQuestion =>
  isObject(value) && isEditDraft(value.question) && (!value.previousTurn || isObject(value.previousTurn));
