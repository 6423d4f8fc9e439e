/*
 * Closes tabs or the whole window, but stops first when files concerned have unsaved changes. Each
 * request goes through #begin: with unsaved files it stores them in the state's closing field and
 * waits for cancel, closeUnsaved or save; without any it goes straight on to #close. In that
 * field, tabs says what is to close, and null there means the window.
 */
import type { SideChatUpdate } from '../../protocol/sideChats.ts';
import type { Closing, UnsavedFile } from './appState.ts';
import type { OpenFiles } from './openFiles.ts';
import type { PageState } from './pageState.ts';
import { allUnsavedFiles, workbenchId } from './selectors.ts';
import type { UnsavedText } from './unsavedText.ts';
import type { Workbench } from './workbench.ts';
import { closeTab } from './workbenchTabs.ts';

interface Page extends PageState {
  readonly files: OpenFiles;
  readonly unsavedText: UnsavedText;
  readonly workbench: Workbench;
}

/** Tabs and the window close at once, unless something in them isn't saved: then their user decides. */
export class ClosingWithCare {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [allUnsavedFiles(state).length > 0],
      () => void app.window.noteUnsavedFiles(allUnsavedFiles(app.get()).length > 0),
    );
  }

  readonly closeTabs = (ids: string[]) => {
    this.#app.workbench.noteAsked();
    this.#closeShown(ids);
  };

  #closeShown(ids: string[]) {
    const id = workbenchId(this.#app.get());
    this.#begin({ workbenchId: id, ids }, file => file.workbenchId === id && ids.includes(file.tabId));
  }

  readonly onSideUpdate = async ({ id, child, deleted }: SideChatUpdate) => {
    if (!deleted) return;
    // The deleted chat's tab can be found only once the tabs are restored. The current
    // conversation is compared after the wait, as the user may have switched meanwhile.
    await this.#app.workbench.restored;
    if (id === this.#app.get().currentConversation?.id) this.#closeShown([child]);
  };

  /** The window, or the whole application, is about to close. */
  readonly leave = () => this.#begin(null, () => true);

  readonly cancel = () => this.#app.set({ closing: null });

  readonly closeUnsaved = () => {
    const { closing } = this.#app.get();
    if (!closing) return;
    this.#app.set({ closing: null });
    this.#close(closing.tabs);
  };

  /** Closes nothing unless all can be saved. */
  readonly save = async () => {
    const { closing } = this.#app.get();
    if (!closing || closing.saving) return;
    this.#app.set({ closing: { ...closing, saving: true, error: undefined } });
    // Files are saved one after the other. The first that fails ends the attempt, while those
    // before it stay saved; its error replaces the saving mark, so save can be called again.
    for (const { workbenchId, tabId, title } of closing.unsavedFiles) {
      const reason = await this.#app.files.save(tabId, workbenchId);
      if (!reason) continue;
      this.#app.set({ closing: { ...closing, error: `Couldn’t save “${title}”: ${reason}` } });
      return;
    }
    // Closes nothing if the request was cancelled while the files were being saved.
    this.closeUnsaved();
  };

  #begin(tabs: Closing['tabs'], isClosing: (file: UnsavedFile) => boolean) {
    const unsavedFiles = allUnsavedFiles(this.#app.get()).filter(isClosing);
    if (unsavedFiles.length > 0) this.#app.set({ closing: { tabs, unsavedFiles } });
    else this.#close(tabs);
  }

  #close(tabs: Closing['tabs']) {
    if (tabs) return void this.#closeTabs(tabs);
    this.#app.unsavedText.giveUp();
    void this.#app.window.leave();
  }

  async #closeTabs({ workbenchId: id, ids }: NonNullable<Closing['tabs']>) {
    const { workbench, desktop } = this.#app;
    const tabs = this.#app.recordOf(id).workbench?.tabs.filter(tab => ids.includes(tab.id)) ?? [];
    for (const tab of tabs) {
      try {
        // The terminal ends before its tab goes. If that fails, the tab stays and the loop goes on
        // with the next.
        if (tab.kind === 'terminal') await desktop.killTerminal({ id: tab.terminal.id });
        workbench.change(current => closeTab(current, tab.id), id);
      } catch (error) {
        workbench.fail(error, 'Failed to close terminal.', id);
      }
    }
    const isEmpty = this.#app.recordOf(id).workbench?.tabs.length === 0;
    // The pane is hidden only if there were tabs to close, none are left, and the same workbench
    // is still shown, which may have changed while terminals were ending.
    if (tabs.length > 0 && isEmpty && id === workbenchId(this.#app.get())) {
      workbench.setRightPaneVisible(false);
    }
  }
}
