/*
 * Keeps the user's lasting choices in the page state and in browser storage at once. A table
 * describes for each stored field its key, how its text is read and how its value is written;
 * readStoredState runs the table in one direction, and the reactions set up by the Preferences
 * constructor run it in the other. Choices of model and mode take a second path: they change the
 * conversation's record and the shown conversation first, and are then saved through the saver.
 * Methods that change the conversation do nothing to it when none is open.
 */
import type { ChatMode } from '../../../protocol/conversation/conversation.ts';
import { normalizeMode } from '../../../protocol/conversation/conversation.ts';
import { getBaseModelValue } from '../../../protocol/settings/modelValues.ts';
import { isFilledText, isObject } from '../../../protocol/values/values.ts';
import { remember } from '../../kit/storage/remember.ts';
import { hasTexts, storedItems, storedJson } from '../../kit/storage/storedJson.ts';
import type { ModelValue } from '../../rows/types.ts';
import type {
  AppShellState,
  Conversation,
  MessageEdit,
  TextSize,
  ThemePreference,
} from '../data/appState.ts';
import type { ModelMode } from '../data/conversationRecord.ts';
import { isEditDraft } from './messageDraft.ts';
import type { PageState } from '../store/pageState.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { PageWindow } from '../store/pageWindow.ts';
import { effectiveTheme } from '../data/selectors.ts';

interface StoredField<Value> {
  key: string;
  /** The user has written it. */
  isText?: true;
  read(stored: string | null, storage: PageWindow['storage']): Value;
  /** Null when nothing is to be stored. */
  write(value: Value): string | null;
}

const storedText = (key: string): StoredField<string> => ({
  key,
  read: stored => stored ?? '',
  write: text => text || null,
});

/** The part of the state that the browser keeps from one start to the next. */
const STORED_FIELDS = {
  selectedRepositoryId: storedText('orvanteel.selectedRepoId'),
  selectedConversationId: storedText('orvanteel.selectedSessionId'),
  expandedRepositoryIds: {
    key: 'orvanteel.expandedRepoIds',
    // Entries that aren't filled text are dropped one by one, so a bad one doesn't cost the rest.
    read: stored => new Set(itemsOf(stored).filter(isFilledText)),
    // JSON has no sets: stringifying one directly gives {}, which itemsOf would read back as an
    // empty list.
    write: ids => JSON.stringify([...ids]),
  },
  preferredModel: storedText('orvanteel.preferredModel'),
  modelConfigsByBase: {
    key: 'orvanteel.modelConfigsByBase',
    read: stored => {
      const value = storedJson(stored);
      const entries = Object.entries(isObject(value) ? value : {});
      return Object.fromEntries(entries.filter(([base, model]) => isFilledText(base) && isFilledText(model)));
    },
    write: configs => JSON.stringify(configs),
  },
  overviewWanted: {
    key: 'orvanteel.overviewVisible',
    // Anything but the exact text 'true' counts as false, also when nothing is stored yet.
    read: stored => stored === 'true',
    write: String,
  },
  messageEdits: {
    key: 'orvanteel.messageEdits',
    isText: true,
    // This reader takes the storage itself instead of the text passed in, so the key stands here a
    // second time and must stay the same as the one above.
    read: (_stored, storage) => storedItems(storage, 'orvanteel.messageEdits', isMessageEdit),
    write: edits => {
      // A change without a draft holds nothing worth restoring. Of two changes, one with a draft,
      // one is written; if neither has a draft, the answer is null.
      const written = edits.filter(({ draft }) => draft);
      return written.length > 0 ? JSON.stringify(written) : null;
    },
  },
  themePreference: { key: 'orvanteel.theme', read: themeOf, write: String },
  textSize: { key: 'orvanteel.textSize', read: textSizeOf, write: String },
} satisfies { [Field in keyof AppShellState]?: StoredField<AppShellState[Field]> };

type StoredFieldName = keyof typeof STORED_FIELDS;

/**
 * Object.entries widens the names to string, and the value type differs from field to field, hence
 * the cast.
 */
const storedFields = Object.entries(STORED_FIELDS) as [StoredFieldName, StoredField<any>][];

export function readStoredState(window: PageWindow): Pick<AppShellState, StoredFieldName> {
  const fields = storedFields.map(([name, field]) => {
    const storage = storageOf(field, window);
    return [name, field.read(storage.getItem(field.key), storage)];
  });
  return Object.fromEntries(fields);
}

/**
 * Reading and writing both choose their storage here; if they differed, a field would be saved
 * where the next start doesn't look.
 */
const storageOf = ({ isText }: StoredField<any>, { storage, texts }: PageWindow) =>
  isText ? texts : storage;

interface Page extends PageState {
  readonly saver: UiStateSaver;
}

/** What the user has chosen for all conversations, and the model and mode of each. */
export class Preferences {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
    for (const [name, field] of storedFields) {
      app.react(
        state => [state[name]],
        () => remember(storageOf(field, app.window), field.key, field.write(app.get()[name])),
      );
    }
    app.react(
      state => [effectiveTheme(state)],
      () => app.window.showTheme(effectiveTheme(app.get())),
    );
    app.react(
      state => [state.textSize],
      () => app.window.showTextSize(app.get().textSize),
    );
  }

  /** The settings screens' own choices; what is none leaves things as they are. */
  applyAppearance(theme: unknown, textSize: unknown) {
    const change: Partial<AppShellState> = {};
    // 'editor' is let through although themeOf doesn't know it, and so becomes 'auto'. Any other
    // unknown value, such as 'pink', also maps to 'auto', but differs from it and is ignored.
    if (theme === 'editor' || theme === themeOf(theme)) change.themePreference = themeOf(theme);
    if (textSize === textSizeOf(textSize)) change.textSize = textSizeOf(textSize);
    this.#app.set(change);
  }

  /**
   * One choice is kept per base value, so a later variant of the same base replaces the earlier
   * one.
   */
  rememberModelChoice(value: ModelValue) {
    const base = getBaseModelValue(value).trim();
    if (!base) return;
    const { modelConfigsByBase } = this.#app.get();
    this.#app.set({ preferredModel: value, modelConfigsByBase: { ...modelConfigsByBase, [base]: value } });
  }

  readonly onModelChange = (value: ModelValue) =>
    this.#changeModel(value, 'Failed to save the selected model.');

  readonly switchToAuto = () => this.#changeModel('auto', 'Failed to switch to Auto.');

  /**
   * The page changes before the save is awaited, and a failed save doesn't take the change back.
   * The id is read once at the start, so an error is shown for the conversation that was changed,
   * even if another is open by then.
   */
  readonly onAgentChange = async (value: string) => {
    const mode = normalizeMode(value);
    const id = this.#app.get().currentConversation?.id;
    if (!id) return;
    this.mergeModelMode(id, { mode });
    this.#app.changeConversation(id, () => ({ mode }));
    await this.#save(id, { mode }, 'Failed to save the selected mode.');
  };

  rememberModelMode({ id, model, mode }: Conversation) {
    this.#app.changeRecord(id, { modelMode: { model, mode } });
  }

  /**
   * What wasn't chosen comes from the record, or else from the conversation if it is the open one.
   * Given only a mode for a conversation that has no record and isn't open, the model stays
   * unknown and nothing is stored, since a record needs both.
   */
  mergeModelMode(id: string, chosen: Partial<ModelMode>) {
    const conversation = this.#app.get().currentConversation;
    const known = this.#app.recordOf(id).modelMode ?? (conversation?.id === id ? conversation : undefined);
    const model = chosen.model ?? known?.model;
    const mode = chosen.mode ?? known?.mode;
    if (model && mode) this.#app.changeRecord(id, { modelMode: { model, mode } });
  }

  /** The reading of the context meter was another model's, and so is all that the present run still tells of it. */
  forgetContextUsage(id: string) {
    this.#app.changeRun(id, { isOfEarlierModel: true });
    this.#app.changeRecord(id, { contextUsage: undefined });
  }

  /**
   * The choice is remembered even when no conversation is open. With one open, its old context
   * reading is cleared in the record, the conversation and the saved state alike.
   */
  async #changeModel(value: ModelValue, failure: string) {
    this.rememberModelChoice(value);
    const id = this.#app.get().currentConversation?.id;
    if (!id) return;
    this.mergeModelMode(id, { model: value });
    this.forgetContextUsage(id);
    this.#app.changeConversation(id, () => ({ model: value, contextUsage: null }));
    await this.#save(id, { model: value, contextUsage: null }, failure);
  }

  async #save(
    id: string,
    patch: { model?: ModelValue; mode?: ChatMode; contextUsage?: null },
    failure: string,
  ) {
    try {
      await this.#app.saver.saveUiState({ sessionId: id, patch });
    } catch (error) {
      this.#app.showError(error, failure, id);
    }
  }
}

function isMessageEdit(value: unknown): value is MessageEdit {
  return hasTexts(value, 'sessionId', 'messageId', 'turnId') && isEditDraft(value.draft);
}

/**
 * Every listed theme maps to itself and all else to 'auto', null included. applyAppearance relies
 * on this: a value that comes back unchanged is a valid one.
 */
function themeOf(value: unknown): ThemePreference {
  return value === 'slate' || value === 'ocean' || value === 'light' ? value : 'auto';
}

function textSizeOf(value: unknown): TextSize {
  return value === 'small' || value === 'large' ? value : 'medium';
}

const itemsOf = (stored: string | null): unknown[] => {
  const value = storedJson(stored);
  return Array.isArray(value) ? value : [];
};
