import type { SideChatUpdate } from '../../../protocol/conversation/sideChats.ts';
import type { Closing, UnsavedFile } from '../data/appState.ts';
import type { OpenFiles } from './openFiles.ts';
import type { PageState } from '../store/pageState.ts';
import { allUnsavedFiles, nameOfUnsaved, workbenchId } from '../data/selectors.ts';
import type { UnsavedText } from './unsavedText.ts';
import type { Workbench } from './workbench.ts';
import { closeTab } from '../data/workbenchTabs.ts';

interface Page extends PageState {
  readonly files: OpenFiles;
  readonly unsavedText: UnsavedText;
  readonly workbench: Workbench;
}

/** Whoever ends the application from outside often kills it after some more seconds. */
const ANSWER_PATIENCE_MS = 10_000;

/** Tabs and the window close at once, unless something in them isn't saved: then their user decides. */
export class ClosingWithCare {
  readonly #app: Page;
  /** What waits for the answer to the question that is shown. */
  #waiting: { goOn(): void; cancel?(): void } | undefined;
  #patience: ReturnType<typeof setTimeout> | undefined;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [allUnsavedFiles(state).length > 0],
      () => void app.window.noteUnsavedFiles(allUnsavedFiles(app.get()).length > 0),
    );
  }

  readonly closeTabs = (ids: string[]) => {
    const id = workbenchId(this.#app.get());
    this.#begin(file => file.workbenchId === id && ids.includes(file.tabId), {
      isForTabs: true,
      goOn: () => void this.#closeTabs(id, ids),
    });
  };

  readonly onSideUpdate = async ({ id, child, deleted }: SideChatUpdate) => {
    if (!deleted) return;
    await this.#app.workbench.restored;
    if (id === this.#app.get().currentConversation?.id) this.closeTabs([child]);
  };

  /** The window, or the whole application, is about to close. */
  readonly leave = (endsAlone = false) => {
    this.#begin(() => true, {
      goOn: () => {
        this.#app.unsavedText.giveUp();
        void this.#app.window.leave();
      },
    });
    // What isn't saved is kept for the next start.
    if (endsAlone && this.#waiting) {
      this.#patience = setTimeout(() => void this.#app.window.leave(), ANSWER_PATIENCE_MS);
    }
  };

  /** The conversation is about to be deleted, and its panel with it. Answers whether its user still wants that. */
  readonly mayDelete = (id: string) =>
    new Promise<boolean>(answer =>
      this.#begin(file => file.workbenchId === id, {
        goOn: () => answer(true),
        cancel: () => answer(false),
      }),
    );

  readonly cancel = () => this.#end()?.cancel?.();

  readonly closeUnsaved = () => this.#end()?.goOn();

  /** Closes nothing unless all can be saved; those that can't keep no other from it. */
  readonly save = async () => {
    const { closing } = this.#app.get();
    if (!closing || closing.saving) return;
    this.#app.set({ closing: { ...closing, saving: true, error: undefined } });
    clearTimeout(this.#patience);
    const waiting = this.#waiting;
    const unsavedFiles: UnsavedFile[] = [];
    const problems: string[] = [];
    for (const file of closing.unsavedFiles) {
      const reason = await this.#app.files.save(file.tabId, file.workbenchId);
      if (!reason) continue;
      unsavedFiles.push(file);
      problems.push(`Couldn’t save ${nameOfUnsaved(this.#app.get(), file)}: ${reason}`);
    }
    // Something else is being asked by now.
    if (waiting !== this.#waiting) return;
    if (problems.length === 0) this.closeUnsaved();
    else this.#app.set({ closing: { ...closing, unsavedFiles, error: problems.join('\n') } });
  };

  #begin(
    isClosing: (file: UnsavedFile) => boolean,
    { isForTabs, ...waiting }: Pick<Closing, 'isForTabs'> & { goOn(): void; cancel?(): void },
  ) {
    const unsavedFiles = allUnsavedFiles(this.#app.get()).filter(isClosing);
    if (unsavedFiles.length === 0) return waiting.goOn();
    // Only one question is shown, and the last one counts.
    this.cancel();
    this.#waiting = waiting;
    this.#app.set({ closing: { isForTabs, unsavedFiles } });
  }

  #end() {
    clearTimeout(this.#patience);
    const waiting = this.#waiting;
    this.#waiting = undefined;
    this.#app.set({ closing: null });
    return waiting;
  }

  async #closeTabs(id: string, ids: string[]) {
    const { workbench, desktop } = this.#app;
    const tabs = this.#app.recordOf(id).workbench?.tabs.filter(tab => ids.includes(tab.id)) ?? [];
    for (const tab of tabs) {
      try {
        if (tab.kind === 'terminal') await desktop.killTerminal({ id: tab.terminal.id });
        workbench.change(current => closeTab(current, tab.id), id);
      } catch (error) {
        workbench.fail(error, 'Failed to close terminal.', id);
      }
    }
    const isEmpty = this.#app.recordOf(id).workbench?.tabs.length === 0;
    if (tabs.length > 0 && isEmpty && id === workbenchId(this.#app.get())) {
      workbench.setRightPaneVisible(false);
    }
  }
}
