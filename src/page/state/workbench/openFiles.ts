import {
  OVERTAKEN_FILE,
  type FilePreview,
  type WorkspaceChangeEvent,
} from '../../../protocol/workspace/workspaceFiles.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { watchWorkspace } from '../../kit/requests/watchWorkspace.ts';
import type { PageState } from '../store/pageState.ts';
import { workbenchId, workspaceRoot } from '../data/selectors.ts';
import {
  changeTab,
  DISCARDED_WARNING,
  externalFileTabId,
  fileTabId,
  followMovedFiles,
  hasUnsavedChanges,
  takeDiskText,
  takeFileRead,
  takeSavedFile,
  takeTyped,
  unsavableReason,
  type FileTab,
  type WorkbenchTabs,
} from '../data/workbenchTabs.ts';
import { movedPath } from '../data/workspacePaths.ts';

interface FilePlace extends Pick<FileTab, 'workspaceRoot' | 'externalPath' | 'isEdited'> {
  relativePath: string;
}

const placeOf = (tab: FileTab): FilePlace => ({ ...tab, relativePath: tab.preview.relativePath });

/** Files of a workspace have changed on the disk. */
export interface DiskChange {
  workspaceRoot: string;
  /** Whether this file may be another one now. */
  concerns(relativePath: string): boolean;
  /** It is still under way, so a file that is missing may be about to come back. */
  keepsMissing?: boolean;
}

interface Page extends PageState {
  readonly workbench: {
    change(change: (workbench: WorkbenchTabs) => WorkbenchTabs, id?: string): void;
    fail(error: unknown, fallback: string): void;
  };
}

/** The files that are open in the panel beside the chat: what the user types into them, and what happens on the disk. */
export class OpenFiles {
  readonly #app: Page;
  /** By tab, each resolves when the write has ended. */
  readonly #writes = new Map<string, Promise<unknown>>();
  /** The tabs whose user is going to be asked which text stays. */
  readonly #questions = new Set<string>();
  /** By tab, also once that is closed or shows another file: what has become long by typing can be typed into again. */
  readonly #edited = new Set<string>();
  readonly #renames: { workspaceRoot: string; path: string; newPath: string }[] = [];
  readonly #diskListeners = new Set<(change: DiskChange) => void>();
  #stopWatching = () => {};
  readonly #stopListening: Off;
  #isUnwatched = false;
  #hasToldOfUnwatched = false;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [workspaceRoot(state)],
      () => this.watchWorkspace(),
    );
    this.#stopListening = app.window.onFocus(() => {
      if (!this.#isUnwatched) return;
      this.watchWorkspace();
      void this.reload();
    });
  }

  dispose() {
    this.#stopListening();
    this.#stopWatching();
  }

  // ------------------------------------------------------------ the user's changes

  /** `before` is what stood in the editor until then. */
  readonly edit = (tabId: string, content: string, before?: string) =>
    this.#app.afterFrame(() => {
      this.#edited.add(tabId);
      this.#app.workbench.change(workbench => takeTyped(workbench, tabId, content, before));
      const id = workbenchId(this.#app.get());
      const tab = this.#tab(id, tabId);
      // All that was typed is undone, and nothing stands against what others have written.
      if (tab?.isOvertaken && !hasUnsavedChanges(tab)) void this.showDiskText(id, tab);
    });

  wasEdited(tabId: string): boolean {
    return this.#edited.has(tabId);
  }

  /** Never over what is typed. Answers why it can't be read. One that was read just now isn't read again: a press on its link lets
   *  the page do that only once. */
  async showDiskText(id: string, tab: FileTab, justRead?: FilePreview): Promise<string> {
    try {
      const preview = justRead ?? (await this.#readWritten(id, placeOf(tab)));
      this.#app.workbench.change(workbench => takeFileRead(workbench, tab, preview), id);
      return '';
    } catch (error) {
      return invokeErrorMessage(error, 'Failed to read the file.');
    }
  }

  /** The user wants it saved. Where others have changed the file meanwhile, they decide which text stays. */
  readonly saveOrAsk = async (tabId: string, id = workbenchId(this.#app.get()), replaces?: string) => {
    if ((await this.save(tabId, id, replaces)) === undefined) return;
    const question = `${id} ${tabId}`;
    if (this.#questions.has(question)) return;
    this.#questions.add(question);
    await this.#askWhenItFits(tabId, id, replaces);
    this.#questions.delete(question);
  };

  /** Whoever writes on would answer without having read anything. Until they pause, all may have changed. */
  async #askWhenItFits(tabId: string, id: string, replaces?: string) {
    const { window, get, set } = this.#app;
    do {
      const before = this.#tab(id, tabId);
      if (!before || unsavableReason(before)) return;
      const onDisk = await this.#readNow(id, placeOf(before)).catch(() => undefined);
      // It has failed for another reason.
      if (!onDisk || onDisk.content === (replaces ?? before.savedContent)) return;
      const hasWaited = await window.untilQuestionFits();
      const tab = this.#tab(id, tabId);
      if (!tab || !hasUnsavedChanges(tab) || id !== workbenchId(get())) return;
      if (!hasWaited && !get().overtakenFile) {
        return set({ overtakenFile: { workbenchId: id, tabId, title: tab.title, onDisk } });
      }
    } while ((await this.save(tabId, id, replaces)) !== undefined);
  }

  /** The answer to that question: the user's own text, or the one on the disk; undefined for neither. */
  readonly decide = (keeps?: 'typed' | 'onDisk') => {
    const { overtakenFile: file } = this.#app.get();
    this.#app.set({ overtakenFile: null });
    if (!file || !keeps) return;
    const { workbenchId, tabId, onDisk } = file;
    if (keeps === 'typed') void this.saveOrAsk(tabId, workbenchId, onDisk.content);
    else this.#app.workbench.change(workbench => takeDiskText(workbench, tabId, onDisk), workbenchId);
  };

  /** Answers why it could not be saved; nothing when all is well. Only the text that it replaces may be lost. */
  readonly save = async (
    tabId: string,
    id = workbenchId(this.#app.get()),
    replaces?: string,
  ): Promise<string | undefined> => {
    // The text may have changed since that write began.
    while (this.#writes.has(tabId)) await this.#writes.get(tabId);
    const tab = this.#tab(id, tabId);
    if (!tab) return 'The file is no longer open.';
    if (!hasUnsavedChanges(tab)) return undefined;
    const reason = unsavableReason(tab);
    if (reason) return reason;
    // Nobody has looked at this text for a while. The file may have been changed since, and saved elsewhere.
    if (this.#app.recordOf(id).workbench?.isLeft) {
      const onDisk = await this.read(id, placeOf(tab));
      if (onDisk && onDisk.content !== tab.savedContent) return OVERTAKEN_FILE;
    }
    const writing = this.#write(id, tab, replaces);
    this.#writes.set(tabId, writing);
    const failure = await writing;
    this.#writes.delete(tabId);
    return failure;
  };

  async #write(id: string, tab: FileTab, replaces = tab.savedContent): Promise<string | undefined> {
    const { workbench, desktop } = this.#app;
    const { content, externalPath: path, workspaceRoot } = tab;
    const { relativePath } = tab.preview;
    workbench.change(current => changeTab(current, 'file', tab.id, { saving: true, error: undefined }), id);
    try {
      const preview = path
        ? await desktop.writeReferenceFile({ sessionId: id, path, content, replaces })
        : await desktop.writeWorkspaceFile({ workspaceRoot, relativePath, content, replaces });
      workbench.change(current => takeSavedFile(current, tab.id, { text: content, preview }), id);
      this.noteChanges();
      return undefined;
    } catch (failure) {
      const error = invokeErrorMessage(failure, 'Failed to save file.');
      workbench.change(current => changeTab(current, 'file', tab.id, { saving: false, error }), id);
      return error;
    }
  }

  /** The user has renamed the file or folder, or, without a new path, deleted it. */
  readonly follow = (workspaceRoot: string, path: string, newPath?: string) => {
    const { workbench, get } = this.#app;
    const follow = (current: WorkbenchTabs) => followMovedFiles(current, workspaceRoot, path, newPath);
    workbench.change(follow);
    // What was typed in other conversations isn't lost with the file.
    if (newPath === undefined) return;
    this.#renames.push({ workspaceRoot, path, newPath });
    const shown = workbenchId(get());
    for (const [id, record] of get().conversations) {
      if (record.workbench && id !== shown) workbench.change(follow, id);
    }
  };

  /** In the application that the system has for it, or selected in the file manager. */
  readonly openOutside = async (workspaceRoot: string, relativePath: string, { reveal = false } = {}) => {
    const { desktop, workbench } = this.#app;
    try {
      const answer = await desktop.openPath({ workspaceRoot, relativePath, ...(reveal && { reveal }) });
      if (!answer.ok) throw new Error(answer.error);
    } catch (error) {
      workbench.fail(error, `Failed to open ${relativePath || workspaceRoot}.`);
    }
  };

  // ------------------------------------------------------------ changes on the disk

  /** Git, the agent or somebody else may have written to the files of the workspace. */
  readonly reload = async ({ skipsImages = false, root = workspaceRoot(this.#app.get()) } = {}) => {
    await this.#readAgain({ workspaceRoot: root, concerns: () => true }, { skipsImages });
    this.noteChanges();
  };

  readonly reloadDiscarded = async (root: string, relativePaths: string[]) => {
    this.noteChanges();
    const discarded = new Set(relativePaths);
    const change = { workspaceRoot: root, concerns: (path: string) => discarded.has(path) };
    await this.#readAgain(change, { warning: DISCARDED_WARNING });
  };

  /** For whoever shows files that are in no tab. */
  readonly onDiskChange = (listener: (change: DiskChange) => void): Off => {
    this.#diskListeners.add(listener);
    return () => void this.#diskListeners.delete(listener);
  };

  /** Whoever shows the workspace reads it anew. */
  noteChanges({ isForFilesOnly = false } = {}) {
    const { workspaceVersion, changesVersion } = this.#app.get();
    this.#app.set({
      workspaceVersion: workspaceVersion + 1,
      ...(!isForFilesOnly && { changesVersion: changesVersion + 1 }),
    });
  }

  /** Begins anew when the workspace has become a repository, whose own files are watched too. */
  readonly watchWorkspace = () => {
    this.#stopWatching();
    const { desktop, get } = this.#app;
    const root = workspaceRoot(get());
    this.#isUnwatched = false;
    this.#stopWatching = root
      ? watchWorkspace(desktop, root, this.#onWorkspaceChanged, this.#onUnwatched)
      : () => {};
  };

  readonly #onUnwatched = (error: unknown) => {
    this.#isUnwatched = true;
    // There are limits for all programs of a user together.
    if (this.#hasToldOfUnwatched || !/ENOSPC|EMFILE/.test(String(error))) return;
    this.#hasToldOfUnwatched = true;
    this.#app.workbench.fail(
      '',
      'The system can’t watch more files. What other programs change shows once you come back to this window.',
    );
  };

  readonly #onWorkspaceChanged = ({ changedPaths, isUnderWay, isForFilesOnly }: WorkspaceChangeEvent) => {
    if (isUnderWay || !isForFilesOnly) this.noteChanges({ isForFilesOnly });
    const paths = changedPaths.map(path => path.replaceAll('\\', '/'));
    const concerns = (relativePath: string) => {
      // Of a folder that was moved, nobody tells what was in it.
      const places = [...relativePath.matchAll(/\/|$/g)].map(
        ({ index }) => `/${relativePath.slice(0, index)}`,
      );
      return paths.length === 0 || paths.some(path => places.some(place => path.endsWith(place)));
    };
    const root = workspaceRoot(this.#app.get());
    void this.#readAgain({ workspaceRoot: root, concerns, keepsMissing: isUnderWay });
  };

  /** As `read`, also when the file was renamed while another conversation was shown. */
  async readStored(sessionId: string, file: FilePlace) {
    const preview = await this.read(sessionId, file);
    if (preview || file.externalPath) return preview;
    const relativePath = this.#renames
      .filter(({ workspaceRoot }) => workspaceRoot === file.workspaceRoot)
      .reduce((place, { path, newPath }) => movedPath(place, path, newPath), file.relativePath);
    return relativePath === file.relativePath ? undefined : this.read(sessionId, { ...file, relativePath });
  }

  /** Undefined when it has gone, or isn't to be read any more. */
  read(sessionId: string, file: FilePlace) {
    return this.#readWritten(sessionId, file).catch(() => undefined);
  }

  async #readWritten(sessionId: string, file: FilePlace) {
    const { externalPath: path, workspaceRoot, relativePath } = file;
    // What is being written is what the user wants to see, not what stood there before.
    await this.#writes.get(path ? externalFileTabId(path) : fileTabId(workspaceRoot, relativePath));
    return this.#readNow(sessionId, file);
  }

  #readNow(sessionId: string, { externalPath: path, workspaceRoot, relativePath, isEdited }: FilePlace) {
    const { desktop } = this.#app;
    return path
      ? desktop.readReferenceFile({ sessionId, path, isEdited })
      : desktop.readWorkspaceFile({ workspaceRoot, relativePath, isEdited });
  }

  /** The open files of the workspace that have changed. */
  async #readAgain(
    change: DiskChange,
    { warning, skipsImages = false }: { warning?: string; skipsImages?: boolean } = {},
  ) {
    if (!skipsImages) for (const listener of this.#diskListeners) listener(change);
    const id = workbenchId(this.#app.get());
    const files = (this.#app.recordOf(id).workbench?.tabs ?? []).filter(
      (tab): tab is FileTab =>
        tab.kind === 'file' &&
        !tab.externalPath &&
        tab.workspaceRoot === change.workspaceRoot &&
        // A drawing is text, and may have been edited.
        !(skipsImages && tab.preview.image && tab.preview.binary) &&
        change.concerns(tab.preview.relativePath),
    );
    const previews = await Promise.all(files.map(file => this.read(id, placeOf(file))));
    if (files.length === 0) return;
    this.#app.workbench.change(
      workbench =>
        files.reduce(
          (changed, file, index) =>
            previews[index] || !change.keepsMissing
              ? takeFileRead(changed, file, previews[index], warning)
              : changed,
          workbench,
        ),
      id,
    );
  }

  #tab(id: string, tabId: string) {
    const tab = this.#app.recordOf(id).workbench?.tabs.find(tab => tab.id === tabId);
    return tab?.kind === 'file' ? tab : undefined;
  }
}
