/*
 * Draws the items of a context menu, for an entry of the workspace or for the workspace itself
 * when there is no entry. It holds no state and changes nothing but the clipboard: the other
 * choices go to its owner through callbacks, after the menu has been dismissed. Open appears for
 * files alone, while renaming, deleting and the relative path need an entry.
 */
import { Copy, FilePlus, FileText, FolderOpen, FolderPlus, Pencil, Trash2 } from 'lucide-react';
import type { WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { MenuItem, MenuSeparator } from '../../kit/overlays/PopupMenu.tsx';
import { copyText } from '../../kit/text/useCopy.ts';

/**
 * An entry and `baseDir` have to fit together, as nothing here derives one from the other.
 */
interface FileActionsMenuProps {
  /** None for the workspace itself. */
  entry?: WorkspaceEntry;
  /**
   * Copied as it is for the workspace, else joined with "/": "/work/app" and "src/a.ts" give
   * "/work/app/src/a.ts".
   */
  workspaceRoot: string;
  /** Where new files and folders go. */
  baseDir: string;
  onCreate(kind: 'file' | 'directory', baseDir: string): void;
  onRename(entry: WorkspaceEntry): void;
  onDelete(entry: WorkspaceEntry): void;
  onOpen(entry: WorkspaceEntry): void;
  /**
   * Gets an empty path when the menu is about the workspace.
   */
  onReveal(relativePath: string): void;
  onDismiss(): void;
}

export function FileActionsMenu(props: FileActionsMenuProps) {
  const { entry, workspaceRoot, baseDir, onDismiss } = props;
  const relativePath = entry?.relativePath ?? '';
  // Wraps each action so that the menu is closed first. What the action opens, such as a dialog,
  // then comes after the dismissal and isn't closed by it.
  const then = (action: () => unknown) => () => {
    onDismiss();
    action();
  };
  return (
    <>
      {entry?.type === 'file' && (
        <>
          <MenuItem icon={<Icon of={FileText} />} label="Open" onClick={then(() => props.onOpen(entry))} />
          <MenuSeparator />
        </>
      )}
      <MenuItem
        icon={<Icon of={FilePlus} />}
        label="New file"
        onClick={then(() => props.onCreate('file', baseDir))}
      />
      <MenuItem
        icon={<Icon of={FolderPlus} />}
        label="New folder"
        onClick={then(() => props.onCreate('directory', baseDir))}
      />
      <MenuSeparator />
      <MenuItem
        icon={<Icon of={Copy} />}
        label="Copy path"
        onClick={then(() => copyText(entry ? `${workspaceRoot}/${relativePath}` : workspaceRoot))}
      />
      {entry && (
        <MenuItem
          icon={<Icon of={Copy} />}
          label="Copy relative path"
          onClick={then(() => copyText(relativePath))}
        />
      )}
      <MenuItem
        icon={<Icon of={FolderOpen} />}
        label="Reveal in Finder"
        onClick={then(() => props.onReveal(relativePath))}
      />
      {entry && (
        <>
          <MenuSeparator />
          <MenuItem icon={<Icon of={Pencil} />} label="Rename" onClick={then(() => props.onRename(entry))} />
          <MenuItem
            danger
            icon={<Icon of={Trash2} />}
            label="Delete"
            onClick={then(() => props.onDelete(entry))}
          />
        </>
      )}
    </>
  );
}
