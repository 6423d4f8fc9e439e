import { ConfirmDialog } from '../kit/ConfirmDialog.tsx';
import type { AppShellState } from '../state/appState.ts';
import { allUnsavedFiles } from '../state/selectors.ts';
import { useApp, useAppStore } from '../state/useApp.ts';

/** Asks about text that would be lost with the tabs or the window. */
export function ClosingDialog() {
  const app = useAppStore();
  const closing = useApp(state => state.closing);
  // Some may have been saved before one failed.
  const countToSave = useApp(unsavedFileCount);
  if (!closing || closing.unsavedFiles.length === 0) return null;
  const { tabs, unsavedFiles, saving, error } = closing;
  const count = unsavedFiles.length;
  const loss =
    tabs && count > 1
      ? 'Closing these tabs without saving will discard your changes.'
      : 'Your changes will be lost if you don’t save them.';
  return (
    <ConfirmDialog
      title={count > 1 ? `Save changes to ${count} files?` : `Save changes to “${unsavedFiles[0]!.title}”?`}
      description={error ?? loss}
      confirmLabel={countToSave > 1 ? 'Save All' : 'Save'}
      alternateLabel="Don’t Save"
      alternateDanger
      pending={saving}
      onAlternate={app.closing.closeUnsaved}
      onCancel={app.closing.cancel}
      onConfirm={() => void app.closing.save()}
    />
  );
}

function unsavedFileCount(state: AppShellState): number {
  if (!state.closing) return 0;
  const unsaved = new Set(allUnsavedFiles(state).map(({ workbenchId, tabId }) => `${workbenchId} ${tabId}`));
  return state.closing.unsavedFiles.filter(({ workbenchId, tabId }) => unsaved.has(`${workbenchId} ${tabId}`))
    .length;
}
