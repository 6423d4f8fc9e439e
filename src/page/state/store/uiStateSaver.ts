import type { TranscriptRow } from '../../rows/types.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import {
  fieldsOwnedBy,
  type SessionUiStatePatch,
  type WatchedFields,
} from '../../../protocol/conversation/conversationFields.ts';
import type { KeptRows } from '../../../protocol/bridge/desktopApi.ts';
import { isSummaryMessage } from '../../../protocol/conversation/messages.ts';
import type { Off } from '../../../protocol/values/off.ts';
import type { WorkbenchState } from '../../../protocol/workspace/workbench.ts';
import { conversationOf, type AppShellState, type Conversation } from '../data/appState.ts';
import type { PageState } from './pageState.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { isSameData } from '../data/isSameData.ts';
import { isCurrentRunning, runningConversations } from '../data/selectors.ts';
import { settledRows } from '../data/shownRows.ts';

interface UiStateSave {
  sessionId: string;
  patch: SessionUiStatePatch;
}

const SAVE_DELAY = 300;
/** Somebody may write for minutes without a pause, and a crash would take it all. */
const LONGEST_DELAY = 3000;
/** For the addresses and titles of web pages, which some change all the time. */
const WEB_PAGES_DELAY = 10_000;
/** After a failure, until one has succeeded: a full disk may have room again, and nobody may touch the conversation. */
const FIRST_RETRY_DELAY = 5000;
const LONGEST_RETRY_DELAY = 60_000;

/** What nobody else knows: what the user has written, and the rows, which alone hold the words of a stopped reply. */
const KEPT_UNTIL_STORED = [...fieldsOwnedBy('writing', 'sending'), 'chat' as const];

interface Page extends PageState {
  readonly events: { interruptedRows(id: string): TranscriptRow[] | null };
}

/**
 * Keeps the page's own part of conversations stored: drafts, queues, panels and the rows of the transcript. All writes
 * go out one after another, in the order in which they were made. What the main process holds already isn't sent.
 */
export class UiStateSaver {
  readonly #app: Page;
  readonly #stops: Off[];
  /** By conversation. */
  readonly #unstored = new Map<string, SessionUiStatePatch>();
  #retryTimer: ReturnType<typeof setTimeout> | undefined;
  #retryDelay = FIRST_RETRY_DELAY;
  #failures = 0;
  /** What the window says of the last failure. */
  #toldFailure = '';
  /** For each conversation with saves under way, what settles after the last of them. */
  readonly #lastSaves = new Map<string, Promise<unknown>>();
  /** Their worktrees are being taken away or restored, which can take many seconds. */
  readonly #archiving = new Set<string>();
  /** They are being deleted, or are gone. What changes in them then can't be stored, and needn't be. */
  readonly #deleted = new Set<string>();
  #pending: UiStateSave | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** When the first of the pending changes was made, apart from those by web pages. */
  #pendingSince: number | undefined;
  /** The titles of web pages have been saved since anything else changed. */
  #hasSavedTitles = false;
  /** What the main process holds of the shown conversation, as far as known. */
  #held: UiStateSave = { sessionId: '', patch: {} };

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [
        state.currentConversation,
        state.composerImages,
        isCurrentRunning(state) || settledRows(state),
      ],
      () => {
        this.#queueChanges();
        // For the user these messages are sent, or taken back. Neither may be undone when the application ends now.
        if (this.#pending?.patch.messageQueue) void this.#savePending();
      },
    );
    this.#stops = [
      app.window.onBlur(() => void this.flushUiState()),
      app.window.onPageHide(() => this.#sendAtOnce()),
    ];
  }

  dispose() {
    for (const stop of this.#stops) stop();
    clearTimeout(this.#retryTimer);
    void this.flushUiState();
  }

  readonly saveUiState = (save: UiStateSave): Promise<void> => {
    if (this.#deleted.has(save.sessionId)) return Promise.resolve();
    const kept = KEPT_UNTIL_STORED.filter(name => name in save.patch).map(name => [name, save.patch[name]]);
    if (kept.length > 0) {
      const { sessionId } = save;
      this.#unstored.set(sessionId, { ...this.#unstored.get(sessionId), ...Object.fromEntries(kept) });
    }
    // The main process keeps the order; waiting for answers would part what it could store together.
    const saved = this.#send(save);
    const { sessionId, patch } = save;
    const last = Promise.allSettled([this.#lastSaves.get(sessionId), saved]).then(() => {
      if (this.#lastSaves.get(sessionId) !== last) return;
      this.#lastSaves.delete(sessionId);
      this.#archiving.delete(sessionId);
    });
    this.#lastSaves.set(sessionId, last);
    if (patch.archived !== undefined) this.#archiving.add(sessionId);
    return saved;
  };

  /** Saved together with what else changes shortly. */
  readonly queueUiState = (sessionId: string, patch: SessionUiStatePatch) => {
    this.#addPending(sessionId, patch);
    const now = performance.now();
    this.#pendingSince ??= now;
    this.#hasSavedTitles = false;
    clearTimeout(this.#timer);
    const delay = Math.min(SAVE_DELAY, this.#pendingSince + LONGEST_DELAY - now);
    this.#timer = setTimeout(() => void this.flushUiState(), delay);
  };

  /**
   * Resolves when everything up to now is saved, except in conversations that are being archived or restored: nobody waits
   * for their worktrees. To be awaited before the main process is asked to read or change a conversation, so that it never
   * works on an older state than the user sees.
   */
  readonly flushUiState = async (rethrow = false) => {
    this.#queueChanges();
    await this.#savePending(rethrow);
  };

  /** The same for one conversation alone. */
  readonly flushConversation = async (id: string) => {
    this.#queueChanges();
    void this.#savePending();
    await this.#lastSaves.get(id);
  };

  /** Whether something waits to be stored once more. */
  get hasFailed(): boolean {
    return this.#retryTimer !== undefined;
  }

  /** A loaded conversation with what couldn't be saved of it, or was written while it was on its way. */
  withUnsaved(session: DesktopSession): Conversation {
    return conversationOf({ ...session, ...this.#unstored.get(session.id) });
  }

  /** The main process has just told all that it holds of this conversation, which will be shown. */
  noteLoaded(session: DesktopSession) {
    this.#held = { sessionId: session.id, patch: session };
  }

  /** The main process holds these values. */
  noteHeld(sessionId: string, patch: SessionUiStatePatch) {
    if (this.#held.sessionId === sessionId) this.#held.patch = { ...this.#held.patch, ...patch };
  }

  /** The main process has put these values in place of what it held; where the user has chosen others, they go out again. */
  noteReplaced(sessionId: string, patch: SessionUiStatePatch) {
    this.noteHeld(sessionId, patch);
    this.#queueChanges();
  }

  /** The main process keeps a message that it has been sent where it kept those that were not. */
  noteSubmission(id: string) {
    const { unsentMessages: _replaced, ...left } = this.#unstored.get(id) ?? {};
    this.#setUnstored(id, left);
  }

  /** Answers what `deletion` does; if that fails, all goes on. */
  async whileDeleting<Result>(id: string, deletion: () => Promise<Result>): Promise<Result> {
    this.#deleted.add(id);
    try {
      return await deletion();
    } catch (error) {
      this.#deleted.delete(id);
      this.#queueChanges();
      throw error;
    }
  }

  /** It is deleted; what was written in it meanwhile has no place to go. */
  forgetConversation(id: string) {
    if (this.#pending?.sessionId === id) this.#takePending();
    this.#unstored.delete(id);
  }

  #addPending(sessionId: string, patch: SessionUiStatePatch) {
    if (this.#pending && this.#pending.sessionId !== sessionId) void this.#savePending();
    this.#pending = { sessionId, patch: { ...this.#pending?.patch, ...patch } };
  }

  async #savePending(rethrow = false) {
    const save = this.#takePending();
    const saved =
      save &&
      this.saveUiState(save).catch(error => {
        this.#toldFailure = invokeErrorMessage(error, 'Failed to save chat state.');
        this.#app.set({ errorText: this.#toldFailure });
        if (rethrow) throw error;
      });
    if (save && (rethrow || !this.#archiving.has(save.sessionId))) await saved;
    const others = [...this.#lastSaves].filter(([id]) => !this.#archiving.has(id));
    await Promise.all(others.map(([, last]) => last));
  }

  #takePending() {
    const save = this.#pending;
    this.#pending = null;
    this.#pendingSince = undefined;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return save;
  }

  #queueChanges() {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation?.persisted || this.#deleted.has(conversation.id)) return;
    const { id } = conversation;
    const held: SessionUiStatePatch = this.#held.sessionId === id ? this.#held.patch : {};
    const pending: SessionUiStatePatch = this.#pending?.sessionId === id ? this.#pending.patch : {};
    const changes: SessionUiStatePatch = {};
    const unchanged: SessionUiStatePatch = {};
    for (const [name, value] of Object.entries(pageFieldsOf(conversation, state))) {
      const known = name in pending ? pending : held;
      const isKnown = isSameData(value, known[name as keyof SessionUiStatePatch]);
      if (!isKnown) Object.assign(changes, { [name]: value });
      else if (known === held) Object.assign(unchanged, { [name]: value });
    }
    // So that the next comparison of a long transcript, which comes with the next key press, ends at once.
    this.noteHeld(id, unchanged);
    const names = Object.keys(changes);
    if (names.length === 0) return;
    const { workbench } = { ...held, ...pending };
    const isSameBut = (fields: { title: string; url?: string }) =>
      names.join() === 'workbench' &&
      isSameData(withWebPages(workbench, fields), withWebPages(changes.workbench, fields));
    if (!isSameBut({ title: '', url: '' })) return this.queueUiState(id, changes);
    this.#addPending(id, changes);
    if (!isSameBut({ title: '' })) this.#hasSavedTitles = false;
    // A title may come long after its page. But a clock in it would have the whole conversation written again and again.
    if (this.#hasSavedTitles) return;
    this.#timer ??= setTimeout(() => {
      this.#hasSavedTitles = true;
      void this.flushUiState();
    }, WEB_PAGES_DELAY);
  }

  async #send(save: UiStateSave) {
    const { sessionId, patch } = save;
    const sent = this.#withoutHeldRows(save);
    this.noteHeld(sessionId, patch);
    try {
      await this.#app.desktop.saveSessionUiState(sent).catch(error => {
        if (!sent.keptRows) throw error;
        // A turn may have ended while the conversation was being read, so that other rows are held than the page knows.
        return this.#app.desktop.saveSessionUiState({ sessionId, patch: this.#withoutOutdated(save) });
      });
      this.#forgetStored(save);
    } catch (error) {
      this.#failures++;
      this.#retryTimer ??= setTimeout(this.#retry, this.#retryDelay);
      // Whatever it was, it goes out again with the next save.
      if (this.#held.sessionId === sessionId) {
        const held = Object.entries(this.#held.patch).filter(([name]) => !(name in patch));
        this.#held = { sessionId, patch: Object.fromEntries(held) };
      }
      throw error;
    }
  }

  /** Without the rows at the beginning of the transcript that the main process holds. */
  #withoutHeldRows(save: UiStateSave): UiStateSave & { keptRows?: KeptRows } {
    const { sessionId, patch } = save;
    const held = this.#held.sessionId === sessionId ? this.#held.patch.chat : undefined;
    const { chat } = patch;
    if (!held || !chat) return save;
    const change = chat.findIndex((row, index) => !isSameData(row, held[index]));
    const count = change === -1 ? Math.min(chat.length, held.length) : change;
    if (count === 0) return save;
    return { sessionId, patch: { ...patch, chat: chat.slice(count) }, keptRows: { count, of: held.length } };
  }

  /** Only what no later save has replaced. */
  #withoutOutdated({ sessionId, patch }: UiStateSave): SessionUiStatePatch {
    if (this.#held.sessionId !== sessionId) return patch;
    const held: Record<string, unknown> = this.#held.patch;
    return Object.fromEntries(Object.entries(patch).filter(([name, value]) => isSameData(value, held[name])));
  }

  #forgetStored({ sessionId, patch }: UiStateSave) {
    const left = Object.entries(this.#unstored.get(sessionId) ?? {}).filter(
      ([name, value]) => value !== patch[name as keyof SessionUiStatePatch],
    );
    this.#setUnstored(sessionId, Object.fromEntries(left));
  }

  #setUnstored(sessionId: string, left: SessionUiStatePatch) {
    if (Object.keys(left).length > 0) this.#unstored.set(sessionId, left);
    else this.#unstored.delete(sessionId);
  }

  readonly #retry = async () => {
    this.#retryDelay = Math.min(this.#retryDelay * 2, LONGEST_RETRY_DELAY);
    const failuresBefore = this.#failures;
    this.#queueChanges();
    const saves = this.#unstoredSaves();
    const pending = this.#takePending();
    if (pending) saves.push(pending);
    await Promise.allSettled(saves.map(this.saveUiState));
    this.#retryTimer = undefined;
    // Those of other saves meanwhile count, too.
    if (this.#failures > failuresBefore) {
      this.#retryTimer = setTimeout(this.#retry, this.#retryDelay);
      return;
    }
    this.#retryDelay = FIRST_RETRY_DELAY;
    if (this.#app.get().errorText === this.#toldFailure) this.#app.set({ errorText: '' });
  };

  #unstoredSaves(): UiStateSave[] {
    return [...this.#unstored].map(([sessionId, patch]) => ({ sessionId, patch }));
  }

  /** The page ends before any answer could come. */
  #sendAtOnce() {
    this.#queueChanges();
    const pending = this.#takePending();
    const saves = [...this.#unstoredSaves(), ...(pending ? [pending] : []), ...this.#unfinishedTurns()];
    for (const save of saves) this.#send(save).catch(() => {});
  }

  /** How far the running turns have come: nobody else has it, and whether they go on is open. */
  #unfinishedTurns(): UiStateSave[] {
    return [...runningConversations(this.#app.get())].flatMap(sessionId => {
      const chat = this.#app.events.interruptedRows(sessionId);
      return chat ? [{ sessionId, patch: { chat, empty: false } }] : [];
    });
  }
}

function pageFieldsOf(conversation: Conversation, state: AppShellState): SessionUiStatePatch {
  const { tabs, workbench, model, mode, composerDraftText, composerDraftReferences, messageQueue } =
    conversation;
  const images = state.composerImages;
  const fields = {
    tabs,
    workbench,
    model,
    mode,
    images,
    composerDraftText,
    composerDraftReferences,
    messageQueue,
  };
  // While a turn runs, its rows are unfinished; they are saved when it ends.
  if (isCurrentRunning(state)) return fields;
  const rows = settledRows(state);
  const hasDraft = composerDraftText.trim() !== '' || composerDraftReferences.length > 0 || images.length > 0;
  return {
    ...fields,
    chat: rows,
    hasSummary: conversation.messages.some(isSummaryMessage),
    empty: rows.length === 0 && !hasDraft,
  } satisfies WatchedFields;
}

/** As if all web pages in it had these. */
const withWebPages = (workbench: WorkbenchState | undefined, fields: { title: string; url?: string }) =>
  workbench && {
    ...workbench,
    tabs: workbench.tabs.map(tab => (tab.kind === 'browser' ? { ...tab, ...fields } : tab)),
  };
