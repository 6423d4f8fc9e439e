/*
 * Shows one call of an MCP tool from the request for approval to its result. The status decides
 * what is visible: while it is pending the parameters stand open above the approval buttons, and
 * results, images and files are held back. Afterwards the two header buttons fold parameters and
 * result by hand, until the next change of status sets the folds again. What the panels show is
 * derived from args and result by the helpers of mcpResult and memoized, and presses are handed to
 * the parent through the callbacks.
 */
import { useMemo, useState, type ReactNode } from 'react';
import { Braces, CircleCheck, CircleX, Clock, File, ScrollText, ShieldCheck } from 'lucide-react';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import type { McpToolRow } from '../../rows/types.ts';
import { CardActions } from './CardActions.tsx';
import { LongText } from '../markdown/LongText.tsx';
import { ConsentText, RevealedText } from './ConsentText.tsx';
import { formatPreviewText, mcpResultFiles, mcpResultImages } from './mcpResult.ts';
import './Card.css';
import './McpToolCard.css';

/**
 * Picked from the row, so that the card's props follow when the types of these fields change
 * there.
 */
interface McpToolCardProps extends Pick<
  McpToolRow,
  'server' | 'toolName' | 'args' | 'status' | 'result' | 'error'
> {
  onAllow: () => void;
  /**
   * Differs from onAllow only in which callback the parent gets. The card shows the outcome when
   * the status comes back, as it keeps no decision of its own.
   */
  onAllowSession: () => void;
  onReject: () => void;
  onOpenFile: (path: string) => void;
}

export function McpToolCard(props: McpToolCardProps) {
  const { server, toolName, args, status, result, error } = props;
  const { onAllow, onAllowSession, onReject, onOpenFile } = props;
  const pending = status === 'pending';
  // Nobody can agree to what they don't see.
  const [showsArgs, setShowsArgs] = useState(pending);
  // A call that is already completed when the card mounts starts with its result folded. In the
  // other states a result would stand open as soon as there is one and the call isn't pending.
  const [showsResult, setShowsResult] = useState(status !== 'completed');
  const [lastStatus, setLastStatus] = useState(status);
  // State is set during rendering here, which makes React render again at once, before the old
  // folds reach the screen. The comparison with lastStatus is what ends this: without it each
  // render would ask for another.
  if (status !== lastStatus) {
    setLastStatus(status);
    // Overrides what the user has folded or opened: the parameters close when the call leaves
    // pending, and open again if it comes back to it. The result is only closed on completion, and
    // other changes leave it as it is.
    setShowsArgs(pending);
    if (status === 'completed') setShowsResult(false);
  }
  // Infinity asks for the parameters at full length while approval is sought. Later undefined
  // leaves the length to formatPreviewText. As pending changes the text, it belongs to the
  // dependencies.
  const argsText = useMemo(() => formatPreviewText(args, pending ? Infinity : undefined), [args, pending]);
  const resultText = useMemo(() => formatPreviewText(result), [result]);
  const images = useMemo(() => mcpResultImages(result), [result]);
  // Files are looked for only if the result has no images, so the two panels never stand together.
  // A result with two images and a file shows just the images.
  const files = useMemo(() => (images.length > 0 ? [] : mcpResultFiles(result)), [images, result]);

  return (
    <div className="chat-card mcp-card" data-state={status}>
      <div className="chat-card-head">
        <StatusIcon status={status} />
        <span className="chat-card-title">
          <RevealedText text={`Calling MCP ${server || 'server'}:${toolName || 'tool'}`} />
        </span>
        {!argsText && <span className="quiet">No parameters</span>}
        {argsText && (
          <IconButton
            name={showsArgs ? 'Hide parameters' : 'Show parameters'}
            aria-expanded={showsArgs}
            onClick={() => setShowsArgs(!showsArgs)}
          >
            <Icon of={Braces} size={14} />
          </IconButton>
        )}
        {resultText && !pending && (
          <IconButton
            name={showsResult ? 'Hide result' : 'Show result'}
            aria-expanded={showsResult}
            onClick={() => setShowsResult(!showsResult)}
          >
            <Icon of={ScrollText} size={14} />
          </IconButton>
        )}
      </div>
      {showsArgs && argsText && (
        <Panel title="Parameters">
          <ConsentText text={argsText} />
        </Panel>
      )}
      {!pending && showsResult && resultText && (
        <Panel title="Result">
          <pre tabIndex={0}>
            <LongText text={resultText} />
          </pre>
        </Panel>
      )}
      {!pending && images.length > 0 && (
        <Panel title="Images">
          <div className="mcp-images">
            {images.map(({ path, source }, index) => (
              <button key={path || source} type="button" title={path} onClick={() => onOpenFile(path)}>
                <ForeignPicture
                  src={source}
                  alt={path || `mcp-image-${index}`}
                  instead={lastPathSegment(path) || 'Picture'}
                />
              </button>
            ))}
          </div>
        </Panel>
      )}
      {!pending && files.length > 0 && (
        <Panel title="Files">
          {files.map(path => (
            <button key={path} type="button" className="mcp-file" onClick={() => onOpenFile(path)}>
              <Icon of={File} size={14} />
              <RevealedName name={path} />
            </button>
          ))}
        </Panel>
      )}
      {error && (
        <p className="chat-card-error">
          <LongText text={`Error: ${error}`} />
        </p>
      )}
      {pending && (
        <CardActions>
          <span className="waiting">Waiting for approval</span>
          <Button onClick={onReject}>Cancel</Button>
          <Button onClick={onAllowSession}>Allow session</Button>
          <Button primary onClick={onAllow}>
            Run tool
          </Button>
        </CardActions>
      )}
    </div>
  );
}

/**
 * The common frame of parameters, result, images and files. Whether a panel is shown is up to the
 * caller, and it has no fold of its own.
 */
function Panel({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="chat-card-panel">
      <h4>{title}</h4>
      {children}
    </section>
  );
}

function StatusIcon({ status }: { status: McpToolRow['status'] }) {
  // Has to come before the lookup, as the table below has no entry for running. Past this line the
  // type no longer includes it.
  if (status === 'running') return <Spinner label="Running" />;
  // The icons say nothing to a screen reader, so each status brings a name for the label. A status
  // added to the row's type needs an entry here, or the lookup doesn't compile.
  const { icon, className, name } = {
    completed: { icon: CircleCheck, className: 'mark-good', name: 'Completed' },
    rejected: { icon: CircleX, className: 'mark-bad', name: 'Rejected' },
    session_allowed: { icon: ShieldCheck, className: 'mark-accent', name: 'Allowed for this session' },
    pending: { icon: Clock, className: 'mark-warn', name: 'Waiting for approval' },
  }[status];
  return (
    <span className={className} role="img" aria-label={name}>
      <Icon of={icon} />
    </span>
  );
}
