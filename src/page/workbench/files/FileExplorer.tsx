/*
 * Shows a workspace as a tree with a search above it, and lets the user create, rename and delete
 * entries through a context menu and dialogs. The tree model lives outside of the components, so
 * it outlasts an unmount, while the active folder, the dialog and the requests to reveal something
 * are state of one mounted panel. Clicks in the tree go through a stable set of actions to the
 * newest props. A change to the disk goes from the menu or header into a dialog, from there to the
 * desktop bridge, and only after its success to the tree and the owner.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { ChevronsDownUp, FilePlus, FolderPlus, RefreshCw } from 'lucide-react';
import type { WorkspaceEntryChange } from '../../../protocol/bridge/desktopApi.ts';
import type { WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import { untilWordEnds } from '../../keyboard/lastInput.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { ConfirmDialog } from '../../kit/overlays/ConfirmDialog.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { plainErrorText } from '../../kit/text/plainErrorText.ts';
import { PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import type { FileSearchRequest } from '../../state/data/workbenchTabs.ts';
import { isInside, movedPath } from '../../state/data/workspacePaths.ts';
import { loadCodeEditor } from '../editor/FilePreviewPane.tsx';
import { FileActionsMenu } from './FileActionsMenu.tsx';
import { FileSearch } from './FileSearch.tsx';
import { FileTree, type FileTreeActions } from './FileTree.tsx';
import { NameDialog } from './NameDialog.tsx';
import { WorkspaceTree } from './WorkspaceTree.ts';
import './FileExplorer.css';

export interface FileExplorerProps {
  /** Absolute; empty without a project. */
  workspaceRoot: string;
  workspaceName: string;
  /** Of the file in view; empty when it is none of the workspace's. */
  selectedPath: string;
  /** Another number brings that file into view again. */
  revealToken: number;
  /** Each object opens that folder once. */
  folderToShow?: { path: string };
  /** Another number whenever the workspace may have changed. */
  refreshToken: number;
  searchRequest?: FileSearchRequest;
  onSelectFile: FileTreeActions['onSelectFile'];
  /**
   * Called for files alone; a new folder becomes the active one instead.
   */
  onOpenCreatedFile(relativePath: string): void;
  /**
   * Either path may be that of a folder, so whatever is open below it has moved too.
   */
  onEntryRenamed(oldPath: string, newPath: string): void;
  onEntryDeleted(relativePath: string): void;
  /**
   * Without a line when the file was found by its name.
   */
  onOpenMatch(relativePath: string, line?: number): void;
  /** In the system's file manager; empty for the workspace itself. */
  onReveal(relativePath: string): void;
  /** A folder could not be opened; null once the user tries again or goes on. */
  onFailed(error: unknown): void;
}

/** The files of a workspace: to find, to open, and to put in order. */
export function FileExplorer(props: FileExplorerProps) {
  // The key makes another workspace start with fresh state. Without it the tree from the first
  // `useState` would stay, and so would an active folder or a dialog of the workspace before.
  return <WorkspaceFiles key={props.workspaceRoot} {...props} />;
}

/**
 * The error is part of the dialog's state, so closing the dialog or opening another one drops it.
 */
type DialogState = { error?: string } & (
  | { kind: 'create'; entryKind: 'file' | 'directory'; baseDir: string }
  | { kind: 'rename' | 'delete'; entry: WorkspaceEntry }
);

/** The tree that was shown last. Whoever looks at a terminal in between finds it as they left it. */
let latestTree: WorkspaceTree | undefined;
/** Folders that were shown as asked. By the time the tree comes back, the user has gone on. */
const shownFolders = new WeakSet<object>();

function WorkspaceFiles(props: FileExplorerProps) {
  const { workspaceRoot, workspaceName, selectedPath, revealToken, refreshToken } = props;
  // The initializer runs at mount, which is enough because the root can't change within one mount.
  // The same root as last time takes up the kept tree; another one replaces it, so no more than
  // one tree is held here.
  const [tree] = useState(() => {
    if (latestTree?.workspaceRoot !== workspaceRoot) {
      latestTree = new WorkspaceTree(workspaceRoot, orvanteelDesktop.listWorkspace);
    }
    return latestTree;
  });
  // Relative to the root, and empty for the workspace itself. New entries from the header go
  // there.
  const [activeDirectory, setActiveDirectory] = useState('');
  // A request and not a lasting state: the tree acts on the object's identity, so asking for the
  // same path again takes a new object.
  const [reveal, setReveal] = useState<{ path: string } | null>(null);
  const [renamed, setRenamed] = useState<{ key: string } | null>(null);
  const [dialog, setDialog] = useState<DialogState | null>(null);
  const menu = useContextMenu<WorkspaceEntry | undefined>();

  // Without a project there is nothing to list. The button in the header calls this as well, and
  // isn't disabled then.
  const refresh = useCallback(() => {
    if (workspaceRoot) tree.refresh();
  }, [tree, workspaceRoot]);
  // Runs at mount too, so a kept tree that comes back is brought up to date.
  useEffect(refresh, [refresh, refreshToken]);
  // A changed `revealToken` makes a new object even for an unchanged path, and so reveals it
  // again. This effect has to stay before the one for `folderToShow`: when both run in one commit,
  // the later `setReveal` wins and the folder is shown.
  useLayoutEffect(() => {
    if (selectedPath) setReveal({ path: selectedPath });
  }, [selectedPath, revealToken]);
  const { folderToShow } = props;
  useLayoutEffect(() => {
    // The set outlives the component. A remount with the same object would otherwise take the user
    // back to that folder.
    if (!folderToShow || shownFolders.has(folderToShow)) return;
    shownFolders.add(folderToShow);
    setReveal(folderToShow);
    setActiveDirectory(folderToShow.path);
  }, [folderToShow]);

  const latest = useLatest(props);
  // What `onRefusal` returns is the cleanup of the effect. Reading `latest` when a refusal comes
  // spares a new subscription for each new `onFailed`.
  useEffect(() => tree.onRefusal(error => latest.current.onFailed(error)), [tree, latest]);
  const { open: openMenu } = menu;
  // The rows of the tree are memoized and get this object, so a new one at each render would draw
  // them all again. That is why `onSelectFile` looks up the newest props when it is called.
  const actions = useMemo<FileTreeActions>(
    () => ({
      onSelectFile: (...selected) => latest.current.onSelectFile(...selected),
      onSelectDirectory: setActiveDirectory,
      onContextMenu: openMenu,
    }),
    [latest, openMenu],
  );
  // Serves the header with the active folder and the menu with the folder of its entry. It only
  // opens the dialog.
  const create = (entryKind: 'file' | 'directory', baseDir: string) => {
    // The first words come right behind the name, and would go into the message until the text is there.
    if (entryKind === 'file') void loadCodeEditor();
    setDialog({ kind: 'create', entryKind, baseDir });
  };
  // Either empty or with a leading space: "src" gives "New file in src", the workspace just "New
  // file".
  const inActive = activeDirectory && ` in ${activeDirectory}`;
  // Undefined both for a closed menu and for one about the workspace, so `menu.state` decides
  // whether it is shown.
  const menuEntry = menu.state?.target;

  return (
    <section className="file-explorer" aria-label="Files">
      <header>
        <h2 title={workspaceRoot}>{workspaceName || 'Workspace'}</h2>
        <IconButton
          name="New file"
          tooltip={`New file${inActive}`}
          disabled={!workspaceRoot}
          onClick={() => create('file', activeDirectory)}
        >
          <Icon of={FilePlus} size={14} />
        </IconButton>
        <IconButton
          name="New folder"
          tooltip={`New folder${inActive}`}
          disabled={!workspaceRoot}
          onClick={() => create('directory', activeDirectory)}
        >
          <Icon of={FolderPlus} size={14} />
        </IconButton>
        <IconButton
          name="Collapse folders"
          onClick={() => {
            // The active folder may be among those that are now out of sight, so new entries go to
            // the top again.
            tree.closeAll();
            setActiveDirectory('');
          }}
        >
          <Icon of={ChevronsDownUp} size={14} />
        </IconButton>
        <IconButton name="Refresh" onClick={refresh}>
          <Icon of={RefreshCw} size={14} />
        </IconButton>
      </header>
      <FileSearch
        workspaceRoot={workspaceRoot}
        refreshToken={refreshToken}
        request={props.searchRequest}
        onOpenMatch={props.onOpenMatch}
      >
        {workspaceRoot ? (
          <FileTree
            tree={tree}
            selectedPath={selectedPath}
            activeDirectory={activeDirectory}
            reveal={reveal}
            renamed={renamed}
            actions={actions}
          />
        ) : (
          <p className="file-explorer-empty">No repository selected.</p>
        )}
      </FileSearch>
      {menu.state && (
        <PopupMenu
          {...menu.state}
          label="File actions"
          estimatedHeight={menuEntry ? 300 : 150}
          onDismiss={menu.close}
        >
          <FileActionsMenu
            entry={menuEntry}
            workspaceRoot={workspaceRoot}
            baseDir={menuEntry ? folderOf(menuEntry) : ''}
            onCreate={create}
            onRename={entry => setDialog({ kind: 'rename', entry })}
            onDelete={entry => setDialog({ kind: 'delete', entry })}
            onOpen={entry => props.onSelectFile(entry, { takesFocus: true })}
            onReveal={props.onReveal}
            onDismiss={menu.close}
          />
        </PopupMenu>
      )}
      {dialog && (
        <EntryDialog
          dialog={dialog}
          workspaceRoot={workspaceRoot}
          workspaceName={workspaceName}
          onFailed={error => setDialog({ ...dialog, error })}
          onClose={() => setDialog(null)}
          onCreated={path => {
            // The new entry may not be among the rows yet. The tree remembers the path that it was
            // asked to reveal and scrolls once a row for it appears.
            tree.refresh();
            setReveal({ path });
            if (dialog.kind === 'create' && dialog.entryKind === 'directory') setActiveDirectory(path);
            else props.onOpenCreatedFile(path);
          }}
          onRenamed={(oldPath, newPath) => {
            // The tree, the active folder and the owner each hold paths, so each is told of both.
            // The updater form matters because this runs after a wait, when `activeDirectory` from
            // the render that started it may be out of date.
            tree.noteRenamed(oldPath, newPath);
            setRenamed({ key: newPath });
            setActiveDirectory(active => movedPath(active, oldPath, newPath));
            props.onEntryRenamed(oldPath, newPath);
          }}
          onDeleted={path => {
            tree.refresh();
            // New entries must not go into a folder that was deleted along with this path, so the
            // workspace takes its place.
            setActiveDirectory(active => (isInside(active, path) ? '' : active));
            props.onEntryDeleted(path);
          }}
        />
      )}
    </section>
  );
}

interface EntryDialogProps {
  dialog: DialogState;
  workspaceRoot: string;
  workspaceName: string;
  /**
   * Undefined takes away the message of an earlier try.
   */
  onFailed(error: string | undefined): void;
  onClose(): void;
  onCreated(path: string): void;
  onRenamed(oldPath: string, newPath: string): void;
  /**
   * Gets the path that was asked for, while the other two pass on the new path from the answer.
   */
  onDeleted(path: string): void;
}

/** Asks before an entry is made, renamed or deleted, and stays until that has worked. */
function EntryDialog(props: EntryDialogProps) {
  const { dialog, workspaceRoot, workspaceName, onFailed, onClose } = props;
  const [pending, setPending] = useState(false);
  // `pending` changes with the next render only. The ref changes at once, so a second press before
  // that render can't start the change twice.
  const isRunning = useRef(false);
  // Runs one change at a time and sorts its outcome. An answer without `ok` and a thrown error
  // both leave the dialog open with a message, so the user can try again; success closes it and
  // then calls `onDone`.
  const run = async <Answer extends { ok: boolean; error?: string }>(
    change: () => Promise<Answer>,
    failure: string,
    onDone: (answer: Answer) => void,
  ) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setPending(true);
    onFailed(undefined);
    try {
      const answer = await change();
      // With the dialog an input method would lose the word that it is in.
      await untilWordEnds();
      // An answer may carry no readable reason, and an empty message would look as if nothing had
      // happened. `failure` fills in for it.
      if (!answer.ok) return onFailed(plainErrorText(answer.error ?? '') || failure);
      // Closes first, so that what `onDone` opens or selects comes after the dialog has gone.
      onClose();
      onDone(answer);
    } catch (error) {
      onFailed(invokeErrorMessage(error, failure));
    } finally {
      // Reached on the early return for a refused change too; otherwise the dialog could not be
      // confirmed again.
      isRunning.current = false;
      setPending(false);
    }
  };
  const shared = { error: dialog.error, pending, onCancel: onClose };

  if (dialog.kind === 'create') {
    const { entryKind, baseDir } = dialog;
    const isFile = entryKind === 'file';
    // Names the folder, else the workspace, else a general phrase, so the description is never
    // left with a gap.
    const place = baseDir || workspaceName || 'the workspace';
    return (
      <NameDialog
        {...shared}
        title={isFile ? 'New file' : 'New folder'}
        opens={isFile}
        description={`Created in ${place}. Use a path like utils/format to nest it deeper.`}
        placeholder={isFile ? 'notes.md' : 'utils'}
        onConfirm={name => {
          // "src" and "utils/format" give "src/utils/format". At the top the name stands alone, as
          // a template with an empty `baseDir` would begin with a slash.
          const relativePath = baseDir ? `${baseDir}/${name}` : name;
          const create = () =>
            orvanteelDesktop.createWorkspaceEntry({ workspaceRoot, relativePath, kind: entryKind });
          // The answer's path is used from here on, and not the one that was typed.
          void run(create, 'Failed to create.', answer => props.onCreated(answer.relativePath));
        }}
      />
    );
  }
  const { entry } = dialog;
  const { relativePath } = entry;
  const isFolder = entry.type === 'directory';
  if (dialog.kind === 'rename') {
    return (
      <NameDialog
        {...shared}
        title={isFolder ? 'Rename folder' : 'Rename file'}
        description={relativePath}
        initialValue={entry.name}
        confirmLabel="Rename"
        onConfirm={nextName => {
          const rename = (): Promise<WorkspaceEntryChange> =>
            orvanteelDesktop.renameWorkspaceEntry({ workspaceRoot, relativePath, nextName });
          // The old path comes from the entry. The new one comes from the answer, since the dialog
          // knows only the new name.
          void run(rename, 'Failed to rename.', answer => props.onRenamed(relativePath, answer.relativePath));
        }}
      />
    );
  }
  // Part of both descriptions. A failed try shows its error in place of the description, as this
  // dialog is given no `error` of its own.
  const lost = 'Unsaved edits are lost.';
  return (
    <ConfirmDialog
      danger
      title={`Delete ${entry.name || relativePath}?`}
      description={
        dialog.error ??
        (isFolder ? `Moves to the trash with everything inside it. ${lost}` : `Moves to the trash. ${lost}`)
      }
      confirmLabel="Delete"
      pending={pending}
      onCancel={onClose}
      onConfirm={() => {
        const remove = () => orvanteelDesktop.deleteWorkspaceEntry({ workspaceRoot, relativePath });
        void run(remove, 'Failed to delete.', () => props.onDeleted(relativePath));
      }}
    />
  );
}

/** The entry itself if it is a folder. */
function folderOf({ type, relativePath, name }: WorkspaceEntry): string {
  // Cuts off the name and the slash before it: "src/a.ts" loses five characters and gives "src".
  // At the top, "a.ts" has only four to lose and gives the empty path of the workspace.
  return type === 'directory' ? relativePath : relativePath.slice(0, -name.length - 1);
}
