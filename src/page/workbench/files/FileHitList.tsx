import { useEffect, useRef } from 'react';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { FolderPath } from './FolderPath.tsx';
import type { FileHits } from './useFileHits.ts';
import './FileHitList.css';

interface FileHitListProps {
  label: string;
  found: FileHits;
  /** For a narrow list, where much is cut off. */
  hasTooltips?: boolean;
}

/** Files in a list that is worked from a search field, which keeps the focus. */
export function FileHitList({ label, found, hasTooltips = false }: FileHitListProps) {
  const { id, hits, selectedIndex, select, open } = found;
  const listRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    listRef.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [hits, selectedIndex]);
  if (hits.length === 0) return null;
  return (
    <div
      ref={listRef}
      id={id}
      role="listbox"
      aria-label={label}
      onMouseDown={event => event.preventDefault()}
    >
      {hits.map((hit, index) => (
        <div
          key={hit.relativePath}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === selectedIndex}
          className="file-hit"
          title={hasTooltips ? hit.relativePath : undefined}
          // A list that changes or scrolls under a resting mouse must not move the selection.
          onPointerMove={({ movementX, movementY }) => {
            if ((movementX || movementY) && index !== selectedIndex) select(index);
          }}
          onClick={() => open(hit)}
        >
          <FileTypeIcon name={hit.name} />
          <span className="file-hit-name">
            <RevealedName name={hit.name} />
          </span>
          {hit.directory && <FolderPath path={hit.directory} />}
        </div>
      ))}
    </div>
  );
}
