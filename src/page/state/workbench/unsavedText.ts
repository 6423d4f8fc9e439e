import { remember } from '../../kit/storage/remember.ts';
import { hasTexts, storedItems } from '../../kit/storage/storedJson.ts';
import { EMPTY_RECORD, type ConversationRecord } from '../data/conversationRecord.ts';
import type { PageState } from '../store/pageState.ts';
import type { PageWindow } from '../store/pageWindow.ts';
import { derive } from '../data/selectors.ts';
import { unsavedFiles, type FileTab } from '../data/workbenchTabs.ts';

const KEY = 'orvanteel.unsavedFiles';
const STORE_EVERY_MS = 500;
/** Handing on more takes so long that whoever types would notice, so that it waits for a pause; but not for long. */
const MOST_WHILE_WRITING = 2_000_000;
const LONGEST_WAIT_MS = 10_000;

/**
 * What the user has typed into files without saving it is known to the page alone. So that it outlives a page that crashes
 * and a computer that goes off, it is stored elsewhere too, until it is saved or given up.
 */
export class UnsavedText {
  readonly #app: PageState;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isGivenUp = false;

  constructor(app: PageState) {
    this.#app = app;
    app.react(
      state => [filesByWorkbench(state).length, ...filesByWorkbench(state).map(([, file]) => file)],
      () => {
        this.#isGivenUp = false;
        if (filesByWorkbench(app.get()).length === 0) this.#storeNow();
        else this.#timer ??= setTimeout(() => void this.#storeWhenItFits(), STORE_EVERY_MS);
      },
    );
    app.window.onPageHide(this.#storeNow);
  }

  /** The window closes, and its user doesn't want it saved. */
  giveUp() {
    this.#isGivenUp = true;
    this.#storeNow();
  }

  async #storeWhenItFits() {
    const { window } = this.#app;
    const length = filesByWorkbench(this.#app.get()).reduce((sum, [, file]) => sum + file.content.length, 0);
    if (length > MOST_WHILE_WRITING) {
      const isLate = new Promise(resolve => setTimeout(resolve, LONGEST_WAIT_MS));
      await Promise.race([window.untilWritingPauses(), isLate]);
    }
    this.#storeNow();
  }

  readonly #storeNow = () => {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const files = this.#isGivenUp ? [] : filesByWorkbench(this.#app.get());
    // What stood on the disk is there twice, and the editor's key means nothing to another page.
    const stored = files.map(([id, { editorKey, preview, ...file }]) => [
      id,
      { ...file, saving: false, preview: { ...preview, content: '' } },
    ]);
    remember(this.#app.window.texts, KEY, stored.length > 0 ? JSON.stringify(stored) : null);
  };
}

const filesByWorkbench = derive([state => state.conversations], conversations =>
  [...conversations].flatMap(([id, { workbench }]) =>
    unsavedFiles(workbench?.tabs).map(file => [id, file] as const),
  ),
);

/** As if their panels had just been left: the files are there again as soon as these are shown. */
export function readUnsavedText(texts: PageWindow['texts']): Map<string, ConversationRecord> {
  const records = new Map<string, ConversationRecord>();
  for (const [id, file] of storedItems(texts, KEY, isStoredFile)) {
    const tab = { ...file, preview: { ...file.preview, content: file.savedContent }, editorKey: {} };
    const tabs = [...(records.get(id)?.workbench?.tabs ?? []), tab];
    const workbench = { tabs, activeTabId: '', explorerVisible: true, isLeft: true };
    records.set(id, { ...EMPTY_RECORD, workbench });
  }
  return records;
}

function isStoredFile(item: unknown): item is [id: string, file: FileTab] {
  if (!Array.isArray(item) || typeof item[0] !== 'string') return false;
  const file: unknown = item[1];
  return (
    hasTexts(file, 'id', 'title', 'workspaceRoot', 'workspaceName', 'content', 'savedContent') &&
    file.kind === 'file' &&
    hasTexts(file.preview, 'path', 'relativePath')
  );
}
