import { memo } from 'react';
import { Check, ChevronDown, ChevronRight, FileText, Minus, Plus, Undo2 } from 'lucide-react';
import { CONFLICT_WITHOUT_CHANGE, type GitFileDiff } from '../../../protocol/workspace/git.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Badge } from '../../kit/controls/Badge.tsx';
import { DiffStats } from '../../kit/controls/DiffStats.tsx';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PathText } from '../../kit/text/PathText.tsx';
import { fileNameOf } from './buildChangeTree.ts';
import { GitDiffBody } from './GitDiffBody.tsx';
import type { ReviewedFile } from './reviewedFiles.ts';
import './ReviewFile.css';

/** What can be done with a file wherever it is listed. */
export interface FileActions {
  onSelect(key: string | null): void;
  onOpen(path: string): void;
  onDiscard(file: ReviewedFile): void;
  onUpdateIndex(file: ReviewedFile): void;
}

interface ReviewFileProps {
  file: ReviewedFile;
  isSelected: boolean;
  /** Its changes, once it is selected and they have been read. */
  diff: GitFileDiff | null;
  /** Something else is changing the files. */
  disabled: boolean;
  /** Drawing them takes as long as all the rest, so the first files are there before them. */
  hasButtons: boolean;
  actions: FileActions;
}

/** A changed file, which opens to its changes. */
export const ReviewFile = memo(function ReviewFile(props: ReviewFileProps) {
  const { file, isSelected, diff, disabled, hasButtons, actions } = props;
  const { path, conflictNote } = file;
  const { previousPath } = file.entry;
  const isAllSaid = conflictNote && diff?.diff === CONFLICT_WITHOUT_CHANGE;
  return (
    <section
      className="review-file"
      aria-label={path}
      data-key={file.key}
      data-open={isSelected || undefined}
    >
      <header>
        <button
          type="button"
          className="review-file-toggle"
          title={titleOf(file)}
          aria-label={path}
          aria-expanded={isSelected}
          onClick={() => actions.onSelect(isSelected ? null : file.key)}
        >
          <Icon of={isSelected ? ChevronDown : ChevronRight} size={14} />
          <FileTypeIcon name={fileNameOf(path)} />
          <strong>
            <PathText path={path} />
          </strong>
          {previousPath && <span className="review-file-source">from {previousPath}</span>}
        </button>
        <FileMarks file={file} />
        <div className="review-file-actions">
          {hasButtons && (
            <>
              <IconButton name="Open file" onClick={() => actions.onOpen(path)}>
                <Icon of={FileText} />
              </IconButton>
              <FileButtons file={file} disabled={disabled} actions={actions} />
            </>
          )}
        </div>
      </header>
      {isSelected && conflictNote && <p className="review-file-note">{conflictNote}</p>}
      {isSelected && !isAllSaid && <GitDiffBody result={diff} relativePath={path} />}
    </section>
  );
});

export function titleOf({ path, entry }: ReviewedFile): string {
  return entry.previousPath ? `${path}\nfrom ${entry.previousPath}` : path;
}

/** How much has changed, or what there is to know otherwise. */
export function FileMarks({ file, compact }: { file: ReviewedFile; compact?: boolean }) {
  const { isConflict, isNew, stats } = file;
  return (
    <>
      {isConflict && <Badge isWarning>Conflict</Badge>}
      {isNew && <Badge>New</Badge>}
      {!isNew && !(isConflict && compact) && <DiffStats stats={stats} compact={compact} />}
    </>
  );
}

interface FileButtonsProps {
  file: ReviewedFile;
  disabled: boolean;
  actions: FileActions;
}

/** While they can't be used they keep their look and the focus: it takes only a moment. */
export function FileButtons({ file, disabled, actions }: FileButtonsProps) {
  const indexIcon = file.indexAction === 'unstage' ? Minus : file.isConflict ? Check : Plus;
  return (
    <>
      <IconButton
        name={`Discard all changes to ${file.path}`}
        aria-disabled={disabled || undefined}
        onClick={() => !disabled && actions.onDiscard(file)}
      >
        <Icon of={Undo2} />
      </IconButton>
      <IconButton
        name={file.indexLabel}
        aria-disabled={disabled || undefined}
        onClick={() => !disabled && actions.onUpdateIndex(file)}
      >
        <Icon of={indexIcon} />
      </IconButton>
    </>
  );
}
