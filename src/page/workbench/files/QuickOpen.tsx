import { useEffect, useId, useRef, useState } from 'react';
import { Search } from 'lucide-react';
import { Icon } from '../../kit/Icon.tsx';
import { ModalDialog } from '../../kit/ModalDialog.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { TextField } from '../../kit/TextField.tsx';
import { FileHit } from './FileHit.tsx';
import { useFileHits } from './useFileHits.ts';
import './QuickOpen.css';

const QUICK_OPEN_LIMIT = 30;
const DELAY_MS = 45;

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
  const id = useId();
  const { hits, selectedIndex, select, open, isSearching, error, onKeyDown } = useFileHits({
    workspaceRoot,
    query,
    delay: query ? DELAY_MS : 0,
    limit: QUICK_OPEN_LIMIT,
    failure: 'Could not search files.',
    onOpen: relativePath => {
      onClose();
      onOpenFile(relativePath);
    },
  });
  const listRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    listRef.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [hits, selectedIndex]);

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
        aria-controls={`${id}-list`}
        aria-activedescendant={hits.length > 0 ? `${id}-${selectedIndex}` : undefined}
        placeholder="Search files by name"
        data-autofocus
        value={query}
        onChange={event => setQuery(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Tab') event.preventDefault();
          else onKeyDown(event);
        }}
      />
      <h3>Files</h3>
      <div
        ref={listRef}
        id={`${id}-list`}
        role="listbox"
        aria-label="Files"
        // The field keeps the focus.
        onMouseDown={event => event.preventDefault()}
      >
        {hits.map((hit, index) => (
          <FileHit
            key={hit.relativePath}
            id={`${id}-${index}`}
            name={hit.name}
            directory={hit.directory}
            isSelected={index === selectedIndex}
            // A list that changes or scrolls under a resting mouse must not move the selection.
            onPointerMove={({ movementX, movementY }) => {
              if ((movementX || movementY) && index !== selectedIndex) select(index);
            }}
            onClick={() => open(hit)}
          />
        ))}
      </div>
      {!isSearching && (error || hits.length === 0) && (
        <p role={error ? 'alert' : 'status'} className="quick-open-notice">
          {error || emptyText}
        </p>
      )}
    </ModalDialog>
  );
}
