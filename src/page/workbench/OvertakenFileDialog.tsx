import { ConfirmDialog } from '../kit/overlays/ConfirmDialog.tsx';
import { useApp, useAppStore } from '../state/app/useApp.ts';

/** Asks which text stays, where a file was changed on the disk while its user was writing in it. */
export function OvertakenFileDialog() {
  const { files } = useAppStore();
  const file = useApp(state => state.overtakenFile);
  if (!file) return null;
  return (
    <ConfirmDialog
      title={`“${file.title}” was changed on disk`}
      description="The file and your text are now different. Which of the two do you want to keep?"
      confirmLabel="Keep my text"
      alternateLabel="Keep file on disk"
      danger
      onAlternate={() => files.decide('onDisk')}
      onCancel={() => files.decide()}
      onConfirm={() => files.decide('typed')}
    />
  );
}
