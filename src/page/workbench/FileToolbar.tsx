import { useEffect } from 'react';
import { Folder, FolderTree, Save, SquareArrowOutUpRight } from 'lucide-react';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { FileTypeIcon } from '../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { PathText } from '../kit/text/PathText.tsx';
import { useAppStore } from '../state/app/useApp.ts';
import {
  changeTab,
  hasUnsavedChanges,
  opensInPreview,
  unsavableReason,
  type FileTab,
  type WorkspaceTab,
} from '../state/data/workbenchTabs.ts';
import { loadCodeEditor } from './editor/FilePreviewPane.tsx';
import './FileToolbar.css';

interface FileToolbarProps {
  tab: FileTab | WorkspaceTab;
  isTreeShown: boolean;
}

export function FileToolbar({ tab, isTreeShown }: FileToolbarProps) {
  const app = useAppStore();
  const file = tab.kind === 'file' ? tab : null;
  const path = file ? file.preview.relativePath : tab.title;
  const toggleTree = () =>
    app.workbench.change(workbench => ({ ...workbench, explorerVisible: !workbench.explorerVisible }));
  return (
    <div className="file-toolbar">
      {file ? <FileTypeIcon name={file.title} /> : <Icon of={Folder} />}
      <span className="file-toolbar-path" title={path}>
        <PathText path={path} />
      </span>
      {file && hasUnsavedChanges(file) && (
        <span className="panel-tab-unsaved" role="img" aria-label="Unsaved changes" />
      )}
      <div className="file-toolbar-end">
        {file && opensInPreview(file.externalPath ?? path) && <ModeSwitch file={file} />}
        {file && (
          <Button
            title={saveTooltip(file)}
            disabled={!hasUnsavedChanges(file) || unsavableReason(file) !== ''}
            pending={file.saving}
            onClick={({ currentTarget }) => {
              void app.files.saveOrAsk(file.id);
              // The button can't be pressed a second time, and would lose the keyboard to the message.
              if (currentTarget === document.activeElement)
                document.querySelector<HTMLElement>('.right-pane .file-preview .cm-content')?.focus();
            }}
          >
            <Icon of={Save} />
            Save
          </Button>
        )}
        {file && !file.externalPath && (
          <IconButton
            name="Open in default app"
            onClick={() => void app.files.openOutside(file.workspaceRoot, file.preview.relativePath)}
          >
            <Icon of={SquareArrowOutUpRight} />
          </IconButton>
        )}
        <IconButton
          name={isTreeShown ? 'Hide file tree' : 'Show file tree'}
          aria-pressed={isTreeShown}
          onClick={toggleTree}
        >
          <Icon of={FolderTree} />
        </IconButton>
      </div>
    </div>
  );
}

function ModeSwitch({ file }: { file: FileTab }) {
  const { workbench, window } = useAppStore();
  // Whoever asks for the text, or searches in it, goes on typing at once.
  useEffect(() => {
    const idle = requestIdleCallback(() => void loadCodeEditor());
    return () => cancelIdleCallback(idle);
  }, []);
  const modes = [
    ['preview', 'Preview'],
    ['source', 'Source'],
  ] as const;
  return (
    <div className="file-toolbar-modes" role="group" aria-label="Markdown view">
      {modes.map(([mode, label]) => (
        <button
          key={mode}
          type="button"
          aria-pressed={file.mode === mode}
          onClick={() => {
            // Whoever wants the text means to write there, and whoever has written there reads on in its place.
            const takesFocus = mode === 'source' || window.isWritingIn(file.id);
            workbench.change(current => changeTab(current, 'file', file.id, { mode }));
            if (takesFocus) workbench.chooseTab(file.id, { takesFocus });
          }}
        >
          {label}
        </button>
      ))}
    </div>
  );
}

function saveTooltip({ preview }: FileTab) {
  if (preview.readOnly) return 'This file is read-only';
  if (preview.binary) return 'Binary files cannot be edited';
  return preview.truncated ? 'Truncated files cannot be edited' : 'Save file (⌘S)';
}
