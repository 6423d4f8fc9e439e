import type { ComponentProps } from 'react';
import { FileTypeIcon } from '../../kit/FileTypeIcon.tsx';
import { RevealedName } from '../../kit/RevealedName.tsx';
import { FolderPath } from './FolderPath.tsx';
import './FileHit.css';

interface FileHitProps extends ComponentProps<'div'> {
  name: string;
  /** Empty at the top of the workspace. */
  directory: string;
  isSelected: boolean;
}

/** A file in a list that is worked from a search field, which keeps the focus. */
export function FileHit({ name, directory, isSelected, ...props }: FileHitProps) {
  return (
    <div role="option" aria-selected={isSelected} className="file-hit" {...props}>
      <FileTypeIcon name={name} />
      <span className="file-hit-name">
        <RevealedName name={name} />
      </span>
      {directory && <FolderPath path={directory} />}
    </div>
  );
}
