/*
 * Answers questions in side chats, at most one at a time for each pair of parent and side chat id.
 * `send` checks the question, registers a run and hands it to `#answer`, which loads the history
 * and builds a `SideTurn`. `#carryOut` then drives that turn through the chat engine, and a first
 * reply may start a title in the background. The maps by key are the shared state: `stop`,
 * `delete` and `endSideChatsOf` find work in them and wait for its promise. Failures stay in
 * memory, where `load` adds them to the stored history.
 */
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import {
  isChatMode,
  type ChatMode,
  type DesktopSession,
} from '../../../protocol/conversation/conversation.ts';
import type { ApprovedPlan } from '../../../protocol/conversation/plans.ts';
import {
  sideRunId,
  type SideChatAttachments,
  type SideChatEdit,
  type SideChatListEntry,
  type SideChatUpdate,
  type SideTurnView,
} from '../../../protocol/conversation/sideChats.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { isSideChatId } from '../../../protocol/workspace/workbench.ts';
import { openSignedInClient } from '../signedInClient.ts';
import type { BackendClient } from '../../service/backendClient.ts';
import { untilAborted } from '../../service/requests.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import type { SideChatFile } from '../../storage/conversations/projectSessionFileStore.ts';
import { deleteRunFolders } from '../../storage/conversations/runFolders.ts';
import type { ChatEngine } from '../runs/chatEngine.ts';
import type { ChatHost, SideChatsOwner } from '../chatHost.ts';
import { requireSession } from '../sessionWrites.ts';
import { generateTitle, truncateTitle } from '../conversations/titles.ts';
import {
  deleteSideHistory,
  listSavedSideChats,
  readSideHistory,
  saveSideTitle,
  type SideHistory,
} from './sideHistory.ts';
import { SideTurn } from './sideTurn.ts';
import {
  prepareSideEdit,
  prepareSideTurn,
  sideTranscript,
  snapshotForSideChat,
} from './sideTurnPreparation.ts';

/**
 * Caps live updates at about 41 a second for each run, since changes within one interval share a
 * single push.
 */
const LIVE_UPDATE_INTERVAL_MS = 24;
const MAX_QUESTION_LENGTH = 64_000;

/** One question that is being answered. */
interface SideRun {
  readonly parentId: string;
  readonly sideChatId: string;
  readonly runId: string;
  /**
   * Holds no messages until the `SideTurn` exists, then refers to the view of that turn.
   */
  view: SideTurnView;
  /**
   * Set before the engine is told, so that `#carryOut` can tell a stop from a failure and skip an
   * engine call that has not begun.
   */
  isStopped: boolean;
  /** Settles when nothing of it is written any more; rejects with its failure. */
  done: Promise<void>;
}

/** A question as the page sends it. */
export interface AskedSideQuestion {
  parentId: unknown;
  sideChatId: unknown;
  text: unknown;
  model: unknown;
  mode: unknown;
  retry?: unknown;
  edit?: SideChatEdit | null;
  attachments?: unknown;
}

/** What a question is asked with, once it has been checked. */
interface SideQuestion {
  question: string;
  model: string;
  mode: ChatMode;
  /** The question is stored already, and is answered again. */
  retry: boolean;
  edit: SideChatEdit | undefined;
  attachments: SideChatAttachments;
}

type SideRunEngine = Pick<ChatEngine, 'runChat' | 'cancelRun' | 'interruptRun'>;

/** Conversations beside a conversation: each begins with what that one had said, and never changes it. */
export class SideChats implements SideChatsOwner {
  readonly #host: ChatHost;
  readonly #engine: SideRunEngine;
  // All by `sideKey`.
  readonly #sideRuns = new Map<string, SideRun>();
  /**
   * Titles outlive the run that started them, so whoever deletes a side chat has to end these as
   * well.
   */
  readonly #sideTitlesPending = new Map<string, { stop: AbortController; done: Promise<void> }>();
  /**
   * A key stays here for the whole deletion, and `send` refuses it meanwhile, so no new run can
   * begin between ending the old one and removing its file.
   */
  readonly #sideDeleting = new Set<string>();
  readonly #sideErrors = new Map<string, string>();
  /** Questions that can be answered again after a failure. */
  readonly #sideRetries = new Map<string, string>();

  constructor(host: ChatHost, engine: SideRunEngine) {
    this.#host = host;
    this.#engine = engine;
  }

  // ------------------------------------------------------------ requests of the page

  async list(parentId: unknown): Promise<SideChatListEntry[]> {
    checkParentId(parentId);
    // Only the folder of the path counts here, as the saved side chats of this parent are listed
    // from it.
    const entries = await listSavedSideChats(
      dirname((await this.#host.sessions.sideChatFile(parentId)).path),
    );
    for (const run of this.#sideRuns.values()) {
      // Still undefined while the run is loading its history; such a run is left out until
      // `#answer` sets the view and notifies again.
      const question = run.view.messages.at(0)?.text;
      if (run.parentId !== parentId || !question) continue;
      // From the second question on, the side chat is usually saved already, and its stored entry
      // with the stored title wins.
      if (entries.some(({ id }) => id === run.sideChatId)) continue;
      entries.unshift({ id: run.sideChatId, title: truncateTitle(question), activity: Date.now() });
    }
    return entries;
  }

  async load(parentId: unknown, sideChatId: unknown): Promise<SideTurnView> {
    const { key, ...ids } = checkIds(parentId, sideChatId);
    const running = this.#sideRuns.get(key);
    // While a run exists, its view is newer than the file. An error left from an earlier question
    // is not shown then either.
    if (running) return running.view;
    const history = await readSideHistory(
      await this.#host.sessions.sideChatFile(ids.parentId, ids.sideChatId),
    );
    return {
      messages: history?.messages ?? [],
      transcript: history ? sideTranscript(history) : [],
      meter: history?.meter,
      running: false,
      error: this.#sideErrors.get(key),
      retryQuestion: this.#sideRetries.get(key),
    };
  }

  /** Answers when the turn is over, and fails when it did. */
  async send(asked: AskedSideQuestion): Promise<void> {
    const { parentId, sideChatId, text, model, mode, retry = false, edit, attachments } = asked;
    const { key, ...ids } = checkIds(parentId, sideChatId);
    if (!isChatMode(mode)) throw new Error('Invalid side chat mode.');
    if (typeof model !== 'string' || !/^\S{1,256}$/.test(model)) throw new Error('Invalid side chat model.');
    // The length is measured before trimming, so surrounding blanks count towards the limit.
    if (typeof text !== 'string' || !text.trim() || text.length > MAX_QUESTION_LENGTH) {
      throw new Error('Enter a question under 64,000 characters.');
    }
    if (this.#sideRuns.has(key)) throw new Error('Side chat is already responding.');
    if (this.#sideDeleting.has(key) || this.#host.state.deletingSessions.has(ids.parentId)) {
      throw new Error('Side chat is being deleted.');
    }
    const question = text.trim();
    // Any truthy value other than `true` is refused, while `null` or `false` means no retry. The
    // text must equal the question remembered by `#carryOut`; both are trimmed, so " Why? "
    // matches a stored "Why?".
    if (retry && (retry !== true || this.#sideRetries.get(key) !== question)) {
      throw new Error('No matching turn to retry.');
    }
    const { state } = this.#host;
    // Has to come before the run is registered: from then on only the `finally` of `#answer` takes
    // the entry out again, and a throw in between would leave the side chat busy.
    state.refuseDuringWorkspaceMutation();

    const run: SideRun = {
      ...ids,
      runId: sideRunId(ids.parentId, ids.sideChatId),
      view: { messages: [], running: true, transcript: [] },
      isStopped: false,
      done: Promise.resolve(),
    };
    // Before anything is waited for, so that a second question finds the first.
    this.#sideRuns.set(key, run);
    // Shared with the rest of the host, by run id rather than by key. `#answer` removes it
    // together with the entry above.
    state.sideRuns.set(run.runId, run.parentId);
    this.#pushUpdate({ id: run.parentId, child: run.sideChatId, begun: true });
    // `#answer` runs up to its first wait at once, so the placeholder in `done` is replaced before
    // control returns to the event loop, and a later `stop` waits for the real work.
    run.done = this.#answer(key, run, {
      question,
      model,
      mode,
      retry: retry === true,
      edit: edit ?? undefined,
      attachments: sideAttachments(attachments),
    });
    await run.done;
  }

  async stop(parentId: unknown, sideChatId: unknown): Promise<void> {
    const run = this.#sideRuns.get(checkIds(parentId, sideChatId).key);
    if (!run) return;
    this.#cancel(run);
    // Rejects if the run fails in spite of the stop, for example because its history cannot be
    // read.
    await run.done;
  }

  /** False when it is being deleted already. */
  async delete(parentId: unknown, sideChatId: unknown): Promise<boolean> {
    const { key, ...ids } = checkIds(parentId, sideChatId);
    if (this.#sideDeleting.has(key)) return false;
    this.#sideDeleting.add(key);
    try {
      const file = await this.#host.sessions.sideChatFile(ids.parentId, ids.sideChatId);
      // Must be over before the file goes, because a turn or a title that is still at work could
      // write it anew.
      await this.#end(key);
      await deleteSideHistory(file);
      // The run id is derived from the two ids alone, so the same id covers every question asked
      // in this side chat.
      await deleteRunFolders(runId => runId === sideRunId(ids.parentId, ids.sideChatId));
      this.#forgetFailure(key);
      this.#pushUpdate({ id: ids.parentId, child: ids.sideChatId, deleted: true });
      this.#notifySideChats(ids.parentId);
      return true;
    } finally {
      // Also after a failure, so that the deletion can be tried again.
      this.#sideDeleting.delete(key);
    }
  }

  // ------------------------------------------------------------ requests of the main process

  get isRunning(): boolean {
    return this.#sideRuns.size > 0;
  }

  /** Tells a window that was opened or reloaded meanwhile where the agent works. */
  retell() {
    for (const { parentId: id, sideChatId: child } of this.#sideRuns.values())
      this.#pushUpdate({ id, child, begun: true });
  }

  /** Ends all that is being answered, because the application ends. What was said so far is kept. */
  interruptAll(): Promise<void> {
    return this.#endAll(runId => this.#engine.interruptRun(runId));
  }

  /** The same for their user. */
  stopAll(): Promise<void> {
    return this.#endAll(runId => this.#engine.cancelRun(runId));
  }

  async #endAll(end: (runId: string) => void) {
    // A copy, since each run takes itself out of the map as it ends. All are told to end before
    // any is waited for.
    const runs = [...this.#sideRuns.values()];
    for (const run of runs) {
      run.isStopped = true;
      end(run.runId);
    }
    await Promise.allSettled(runs.map(({ done }) => done));
  }

  async endSideChatsOf(parentId: string): Promise<void> {
    // The colon keeps similar ids apart: the prefix "a1:" matches "a1:x" but not "a12:x", and a
    // parent id itself cannot contain a colon.
    const isOfParent = (key: string) => key.startsWith(`${parentId}:`);
    // A key can have a run and a pending title at once; the set makes `#end` run only once for it.
    const busyKeys = new Set(
      [...this.#sideRuns.keys(), ...this.#sideTitlesPending.keys()].filter(isOfParent),
    );
    await Promise.all([...busyKeys].map(key => this.#end(key)));
    // Read after the runs have ended, because a run that fails on its way out still records its
    // error.
    const failedKeys = [...this.#sideErrors.keys(), ...this.#sideRetries.keys()];
    for (const key of failedKeys.filter(isOfParent)) this.#forgetFailure(key);
  }

  // ------------------------------------------------------------ one question

  async #answer(key: string, run: SideRun, asked: SideQuestion) {
    const { parentId, sideChatId: child } = run;
    // Now, as somebody else may be signed in when the title is asked for.
    const asker = loadConfig().then(({ backendUrl }) => openSignedInClient(this.#host.signIn, backendUrl));
    // Without one, the question fails by itself.
    asker.catch(() => {});
    let turn: SideTurn;
    let pendingUpdate: NodeJS.Timeout | undefined;
    const changed = () => {
      // The first change starts the timer and later ones join it: changes after 0, 5 and 20 ms
      // give one push at about 24 ms. The update is taken when the timer fires, by which time
      // `turn` is assigned.
      pendingUpdate ??= setTimeout(() => {
        pendingUpdate = undefined;
        this.#pushUpdate({ id: parentId, child, live: turn.takeLiveUpdate() });
      }, LIVE_UPDATE_INTERVAL_MS);
    };
    try {
      const parent = await requireSession(this.#host, parentId);
      const file = await this.#host.sessions.sideChatFile(parentId, child);
      // Only a side chat without a stored history takes a snapshot of its parent. Later questions
      // build on what was stored, whatever the parent has said since.
      const stored = (await readSideHistory(file)) ?? this.#beginSideChat(parent);
      if (asked.edit && asked.retry) throw new Error('Cannot edit a retry.');
      // For an edit, `previous` is what the new turn continues from, while `stored` goes along as
      // the history to roll back to.
      const previous = asked.edit ? prepareSideEdit(stored, asked.edit) : stored;
      turn = new SideTurn({
        file,
        session: sideSession(run.runId, parent, stored, previous, asked),
        previous,
        rollbackHistory: stored,
        question: asked.question,
        replay: asked.retry,
        edited: asked.edit !== undefined,
        promptCacheKey: parentId,
        changed,
      });
      // Set before the notification, as `list` reads the title of an unsaved side chat from this
      // view.
      run.view = turn.view;
      this.#notifySideChats(parentId);
      changed();
      await this.#carryOut(key, run, turn, asked);
      // Reached for a stopped turn too, so a stop also clears the error and the retry of an
      // earlier question.
      this.#forgetFailure(key);
      // Judged by `previous`, so an edit that leaves no earlier messages gets a new title as well.
      const isFirst = previous.messages.length === 0;
      if (isFirst && !run.isStopped && turn.reply.text) this.#startTitle(key, run, asker, parent, file);
    } catch (error) {
      // Kept for a later `load`, while the rethrown error reaches the caller of `send`.
      this.#sideErrors.set(key, error instanceof Error ? error.message : String(error));
      throw error;
    } finally {
      // Otherwise a live update could arrive after the closing one below.
      clearTimeout(pendingUpdate);
      this.#sideRuns.delete(key);
      this.#host.state.sideRuns.delete(run.runId);
      // The next question uses the same run id, so a cancel mark left behind would apply to it
      // too.
      this.#host.state.cancelledRuns.delete(run.runId);
      // Sent after the run has left the map, so that a `load` in response reads the stored history
      // and any error instead of the running view.
      this.#pushUpdate({ id: parentId, child });
      this.#notifySideChats(parentId);
    }
  }

  /** Resolves for a turn that was stopped, and fails for one that did. */
  async #carryOut(key: string, run: SideRun, turn: SideTurn, asked: SideQuestion) {
    const { question, model, mode, retry, attachments } = asked;
    try {
      // A stop may have come while the history was being read; the engine is then never started.
      if (!run.isStopped) {
        // Spreading `false` adds nothing, so a retry is sent without the attachments of this call.
        const input = {
          sessionId: run.runId,
          requestId: randomUUID(),
          text: question,
          model,
          mode,
          turnId: turn.turnId,
          submittedAt: new Date().toISOString(),
          ...(!retry && attachments),
        };
        await this.#engine.runChat(input, { retry, side: turn });
      }
      // The engine call can return normally although the turn failed, so the outcome is read from
      // the turn.
      if (turn.failed && !run.isStopped) {
        // A turn that was taken back leaves the question before it, which may have failed as well.
        // Any other can be tried again: its user may have waited since, or paid.
        if (!turn.rolledBack) this.#sideRetries.set(key, question);
        throw new Error(turn.view.error || 'Side chat ended without a reply.');
      }
    } finally {
      // Runs before `done` settles, on success and failure alike, which lets those who wait for
      // `done` rely on the turn having been finished. A turn that was neither stopped nor saved is
      // left alone.
      if (run.isStopped || turn.wasSaved) await turn.finish(run.isStopped);
    }
  }

  #beginSideChat({ id, messages, orvanteelGoogle }: DesktopSession): SideHistory {
    const { activeRuns, activeRunTasks } = this.#host.state;
    // Either sign is enough for the snapshot to treat the parent as still running.
    const parentIsRunning = activeRuns.has(id) || activeRunTasks.has(id);
    return { inherited: snapshotForSideChat(messages, parentIsRunning), messages: [], orvanteelGoogle };
  }

  #cancel(run: SideRun) {
    run.isStopped = true;
    this.#engine.cancelRun(run.runId);
  }

  /** Resolves when nothing of the side chat is written any more. */
  async #end(key: string) {
    const run = this.#sideRuns.get(key);
    if (run) {
      this.#cancel(run);
      // The failure has already gone to the caller of `send`, and must not keep a deletion from
      // going on.
      await run.done.catch(() => {});
    }
    // Looked up only after the run is over, because a run that was just completing may have
    // started a title before its `done` settled.
    const title = this.#sideTitlesPending.get(key);
    title?.stop.abort();
    await title?.done;
  }

  // ------------------------------------------------------------ titles

  #startTitle(
    key: string,
    run: SideRun,
    asker: Promise<BackendClient>,
    parent: DesktopSession,
    file: SideChatFile,
  ) {
    // Happens when the first question is edited while its title is still being written. The older
    // attempt is aborted, and the new one waits for it, so an old title cannot be saved over the
    // new one.
    const earlier = this.#sideTitlesPending.get(key);
    earlier?.stop.abort();
    const stop = new AbortController();
    const write = async () => {
      await earlier?.done;
      const title = await untilAborted(this.#askForTitle(run, asker, parent), stop.signal);
      if (!title) return;
      await saveSideTitle(file, title);
      this.#notifySideChats(parent.id);
    };
    // Never rejects, which is why `#end` and a following title can await it without a catch.
    const done = write()
      // Then the first question stays the title.
      .catch(() => {})
      .then(() => {
        // A newer title may have taken the place under this key by now, and its entry has to stay.
        if (this.#sideTitlesPending.get(key)?.stop === stop) this.#sideTitlesPending.delete(key);
      });
    this.#sideTitlesPending.set(key, { stop, done });
  }

  async #askForTitle(
    { runId, view }: SideRun,
    asker: Promise<BackendClient>,
    { workspaceRoot }: DesktopSession,
  ) {
    return generateTitle(await asker, view.messages, { workspaceRoot, clientSessionId: runId });
  }

  // ------------------------------------------------------------ small helpers

  #forgetFailure(key: string) {
    this.#sideErrors.delete(key);
    this.#sideRetries.delete(key);
  }

  #pushUpdate(update: SideChatUpdate) {
    this.#host.push('desktop:side-update', update);
  }

  #notifySideChats(parentId: string) {
    this.#host.push('desktop:side-chats-changed', parentId);
  }
}

function checkParentId(parentId: unknown): asserts parentId is string {
  // Letters, digits, underscores and hyphens only. Without a colon in the parent id, two different
  // pairs cannot give the same key.
  if (typeof parentId !== 'string' || !/^[\w-]{1,150}$/.test(parentId)) throw new Error('Invalid side chat.');
}

function checkIds(parentId: unknown, sideChatId: unknown) {
  checkParentId(parentId);
  if (!isSideChatId(sideChatId)) throw new Error('Invalid side chat.');
  // For parent "a1" and side chat "x" the key is "a1:x".
  return { key: `${parentId}:${sideChatId}`, parentId, sideChatId };
}

function sideAttachments(attachments: unknown): SideChatAttachments {
  if (!isObject(attachments)) return {};
  // Cuts a list rather than refusing it: of 300 tabs the first 200 are kept, and anything but an
  // array becomes undefined.
  const firstOf = (list: unknown, count: number) => (Array.isArray(list) ? list.slice(0, count) : undefined);
  return {
    tabs: firstOf(attachments.tabs, 200),
    references: firstOf(attachments.references, 50),
    images: firstOf(attachments.images, 20),
    approvedPlan: attachments.approvedPlan as ApprovedPlan | undefined,
  };
}

/** The conversation that the run works on. It is never stored as one. */
function sideSession(
  id: string,
  parent: DesktopSession,
  stored: SideHistory,
  previous: SideHistory,
  { model, mode }: SideQuestion,
): DesktopSession {
  const now = new Date().toISOString();
  // Messages and the broken reply come from `previous`, which an edit may have shortened. The
  // context usage carries over only if it was measured with the same model, and is null after a
  // switch or without a meter. `yolo` is off whatever the parent has set.
  return {
    id,
    workspaceRoot: parent.workspaceRoot,
    projectRoot: parent.projectRoot,
    workspaceKind: parent.workspaceKind,
    title: 'Side chat',
    model,
    mode,
    codexConnection: parent.codexConnection || stored.codexConnection,
    orvanteelGoogle: stored.orvanteelGoogle,
    yolo: false,
    createdAt: now,
    updatedAt: now,
    messages: prepareSideTurn(previous),
    brokenReply: previous.brokenReply,
    contextUsage: previous.meter?.requestedModel === model ? previous.meter.usage : null,
    chat: [],
    tabs: [],
    images: [],
    composerDraftText: '',
    composerDraftReferences: [],
    messageQueue: [],
    editBatches: [],
    archived: false,
    unread: false,
    persisted: false,
    interrupted: false,
  };
}
