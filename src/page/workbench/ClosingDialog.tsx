import { ConfirmDialog } from '../kit/overlays/ConfirmDialog.tsx';
import { useApp, useAppStore } from '../state/app/useApp.ts';
import { nameOfUnsaved, workbenchId } from '../state/data/selectors.ts';

/** Asks about text that would be lost with its tab, its conversation or the window. */
export function ClosingDialog() {
  const app = useAppStore();
  const closing = useApp(state => state.closing);
  const names = useApp(state =>
    state.closing?.unsavedFiles.map(file => nameOfUnsaved(state, file)).join('\n'),
  );
  const here = useApp(workbenchId);
  if (!closing) return null;
  const { isForTabs, unsavedFiles, saving, error } = closing;
  const count = unsavedFiles.length;
  const loss =
    isForTabs && count > 1
      ? 'Closing these tabs without saving will discard your changes.'
      : 'Your changes will be lost if you don’t save them.';
  // The title names a single one, but not where else that is open.
  const isNamed = count === 1 && unsavedFiles[0]!.workbenchId === here;
  return (
    <ConfirmDialog
      title={count > 1 ? `Save changes to ${count} files?` : `Save changes to “${unsavedFiles[0]!.title}”?`}
      description={error ?? (isNamed ? loss : `${names}\n\n${loss}`)}
      confirmLabel={count > 1 ? 'Save All' : 'Save'}
      alternateLabel="Don’t Save"
      alternateDanger
      pending={saving}
      onAlternate={app.closing.closeUnsaved}
      onCancel={app.closing.cancel}
      onConfirm={() => void app.closing.save()}
    />
  );
}
