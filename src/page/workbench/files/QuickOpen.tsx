import { useEffect, useState } from 'react';
import { Search } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { ModalDialog } from '../../kit/overlays/ModalDialog.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import { loadCodeEditor } from '../editor/FilePreviewPane.tsx';
import { useDetachKeys } from '../terminals/useDetachKeys.ts';
import { FileHitList } from './FileHitList.tsx';
import { useFileHits } from './useFileHits.ts';
import './QuickOpen.css';

const QUICK_OPEN_LIMIT = 30;
const DELAY_MS = 45;

const NAME_WITHOUT_FILE = '.quick-open-backdrop:has(.quick-open-notice) input:not(:placeholder-shown)';

/** Whoever has mistyped a name asks anew, and if that closed the dialog, the next name would be sent to the agent. Answers
 *  whether there was one. The dialog stays: a web page behind it would get the keyboard for a moment, and lose keys later. */
export function emptyMistypedName(): boolean {
  const field = document.querySelector<HTMLInputElement>(NAME_WITHOUT_FILE);
  field?.focus();
  field?.select();
  return field !== null && document.execCommand('delete');
}

interface QuickOpenProps {
  open: boolean;
  /** Absolute; empty without a project. */
  workspaceRoot: string;
  workspaceName: string;
  onClose(): void;
  onOpenFile(relativePath: string): void;
}

/** Jumps to a file by its name. */
export function QuickOpen({ open, ...props }: QuickOpenProps) {
  return open && <QuickOpenDialog key={props.workspaceRoot} {...props} />;
}

function QuickOpenDialog({
  workspaceRoot,
  workspaceName,
  onClose,
  onOpenFile,
}: Omit<QuickOpenProps, 'open'>) {
  const [query, setQuery] = useState('');
  const found = useFileHits({
    workspaceRoot,
    query,
    delay: query ? DELAY_MS : 0,
    limit: QUICK_OPEN_LIMIT,
    keepsEarlier: true,
    failure: 'Could not search files.',
    onOpen: relativePath => {
      onClose();
      onOpenFile(relativePath);
    },
  });
  // While the name is typed there is time for it.
  useEffect(() => void loadCodeEditor(), []);
  const onDetachKey = useDetachKeys(onClose);
  const { hits, isSearching, error } = found;
  const emptyText = workspaceRoot ? 'No matching files' : 'Open a project to search files';
  return (
    <ModalDialog
      className="quick-open-backdrop"
      title={`Open a file in ${workspaceName || 'workspace'}`}
      onCancel={onClose}
    >
      <TextField
        icon={<Icon of={Search} />}
        action={<span className="quick-open-busy">{isSearching && <Spinner label="Searching" />}</span>}
        role="combobox"
        aria-label="Search files by name"
        aria-expanded={hits.length > 0}
        {...found.fieldProps}
        placeholder="Search files by name"
        data-autofocus
        value={query}
        onChange={event => setQuery(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Tab') event.preventDefault();
          else found.onKeyDown(event);
          if (!query) onDetachKey(event);
        }}
      />
      <h3>Files</h3>
      <FileHitList label="Files" found={found} />
      {!isSearching && (error || hits.length === 0) && (
        <p role={error ? 'alert' : 'status'} className="quick-open-notice">
          {error || emptyText}
        </p>
      )}
    </ModalDialog>
  );
}
