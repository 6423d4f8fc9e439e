/*
 * Shows the version of the application and copies it together with the platform and the user
 * agent. The outcome of the copy goes into a status line, which is empty until then and which
 * screen readers announce when it changes.
 */
import { useState } from 'react';
import { version } from '../../../../package.json';
import { Button } from '../../kit/controls/Button.tsx';
import { ModalActions, ModalDialog } from '../../kit/overlays/ModalDialog.tsx';
import { copyText } from '../../kit/text/useCopy.ts';

export function AboutDialog({ onClose }: { onClose: () => void }) {
  const [status, setStatus] = useState('');
  const copy = async () => {
    const isCopied = await copyText(`Orvanteel ${version}\nWindows\n${navigator.userAgent}`);
    // The same line serves both outcomes, so a later attempt replaces the earlier message.
    setStatus(isCopied ? 'Version info copied.' : 'Could not copy version info.');
  };
  return (
    <ModalDialog title="Orvanteel" aria-label="About Orvanteel" className="about-dialog" onCancel={onClose}>
      <p>Version {version}</p>
      <p role="status">{status}</p>
      <ModalActions>
        <Button onClick={() => void copy()}>Copy version info</Button>
        <Button primary data-autofocus onClick={onClose}>
          Close
        </Button>
      </ModalActions>
    </ModalDialog>
  );
}
