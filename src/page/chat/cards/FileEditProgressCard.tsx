/*
 * Shows a file's path and the last few lines written to it, with a running mark until the status
 * is completed. Only a sign of "-" makes a line a deletion; any other, even a missing one, shows
 * it as added.
 */
import type { FileEditLine } from '../../../protocol/conversation/toolCalls.ts';
import type { FileEditProgressRow } from '../../rows/types.ts';
import { StatusDot } from '../../kit/controls/StatusDot.tsx';
import { FileHeader } from '../code/FileHeader.tsx';
import './Card.css';
import './FileEditProgressCard.css';

const SHOWN_LINES = 4;

/** A file while the agent writes it. */
export function FileEditProgressCard({ message }: { message: FileEditProgressRow }) {
  const { kind, status, filePath, lines } = message;
  const shown = lastWrittenLines(lines);
  return (
    <div className="chat-card">
      <FileHeader path={filePath} placeholder={kind === 'search_replace' ? 'Editing' : 'Writing'}>
        {status !== 'completed' && <StatusDot status="running" label="In progress" />}
      </FileHeader>
      {shown.length > 0 && (
        <div className="written-lines" data-growing={status !== 'completed' || undefined}>
          {shown.map(({ sign, text }, index) => (
            <pre key={index} className={`diff-row diff-row-${sign === '-' ? 'del' : 'add'}`}>
              {text}
            </pre>
          ))}
        </div>
      )}
    </div>
  );
}

/** Text from a model that is still writing, so anything may be missing. */
function lastWrittenLines(lines: FileEditLine[] | undefined): FileEditLine[] {
  if (!Array.isArray(lines)) return [];
  const written: FileEditLine[] = [];
  // Goes from the end and stops at four lines, so a long file costs no more than a short one
  // unless it ends in many blank lines.
  for (let index = lines.length - 1; index >= 0 && written.length < SHOWN_LINES; index--) {
    const { sign, text } = lines[index]!;
    const trimmed = String(text ?? '').trim();
    // Blank lines don't count, and unshift keeps the order: "a", "b", "", "c", "d" gives a, b, c,
    // d.
    if (trimmed) written.unshift({ sign, text: trimmed });
  }
  return written;
}
