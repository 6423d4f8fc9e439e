/*
 * Shows a command with its status, output and error, and asks for approval while it is pending.
 * The status steers the fold: a pending card can't be closed, a running one starts open, and
 * settling closes it until the user opens it again. Output comes from the props, unless there is
 * an ended background task: then BackgroundOutput reads and shows that task's output instead. The
 * decisions go to the parent, and the card waits for the new status to show them.
 */
import { useState } from 'react';
import { Check, ChevronDown, ChevronRight, CircleX, Copy, SquareTerminal } from 'lucide-react';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { lineOf } from '../../kit/text/lineOf.ts';
import { RevealedNames } from '../../kit/text/RevealedName.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { useCopy } from '../../kit/text/useCopy.ts';
import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import { readEndOfOutput, useEndOfOutput, type CommandStatus } from './backgroundTasks.ts';
import { CardActions } from './CardActions.tsx';
import { LongText } from '../markdown/LongText.tsx';
import { FileLink } from './FileLink.tsx';
import { ConsentText, RevealedText } from './ConsentText.tsx';
import './Card.css';
import './TerminalCommandCard.css';

const ALLOW_LIST = 'Run it, and don’t ask again for exactly this command in this conversation.';

interface TerminalCommandCardProps {
  command: string;
  /**
   * Takes the title's place if there is one. The command itself is then seen only in the open
   * body, which a pending card always shows.
   */
  explanation?: string;
  status: CommandStatus;
  output?: string;
  /** Where the whole of a long output lies. */
  fullOutputPath?: string;
  /** What has become of it in the background. */
  endedTask?: BackgroundTaskSummary;
  error?: string;
  onAllow: () => void;
  onAllowList: () => void;
  onReject: () => void;
}

/** A shell command or the deletion of a file, with what came of it. */
export function TerminalCommandCard(props: TerminalCommandCardProps) {
  const { command, explanation, status, output = '', fullOutputPath, endedTask, error } = props;
  const { onAllow, onAllowList, onReject } = props;
  // Folding goes by this and not by the status itself, so a step from background to ended leaves
  // the card as the user has it.
  const settled = isSettled(status);
  const [folded, setFolded] = useState(settled);
  const [wasSettled, setWasSettled] = useState(settled);
  // Setting state during rendering makes React start over before anything is painted. Recording
  // the new value first keeps that to one extra pass for each change.
  if (settled !== wasSettled) {
    setWasSettled(settled);
    setFolded(settled);
  }
  const { copied, copy } = useCopy(1200);
  const pending = status === 'pending';
  // Pending overrules folded, so approval is never asked for with the command out of sight.
  const open = pending || !folded;
  // Called by the whole head as well as by the arrow. The group of tools stops its clicks from
  // reaching the head, or pressing Copy would fold the card too.
  const toggle = () => !pending && setFolded(!folded);
  const hasOutput = hasMeaningfulOutput(output);
  const copyAll = async () => {
    // Read when the user copies, so that an ended task gives the output BackgroundOutput stands
    // for and not what was known when the command moved to the background.
    const printed = endedTask ? await readEndOfOutput(endedTask) : output;
    // Empty parts drop out: the command "ls" with no output and the error "E" is copied as "ls", a
    // blank line and "E".
    await copy([command, printed, error].filter(Boolean).join('\n\n'));
  };

  return (
    <div className="chat-card terminal-card" data-state={status}>
      <div className="chat-card-head" data-clickable={!pending || undefined} onClick={toggle}>
        <Icon of={SquareTerminal} />
        {explanation ? (
          <span className="chat-card-title">
            <RevealedNames text={lineOf(explanation)} />
          </span>
        ) : (
          <span className="chat-card-title is-code">
            <RevealedText text={lineOf(command)} />
          </span>
        )}
        <StatusMark status={status} />
        <span className="chat-card-tools" onClick={event => event.stopPropagation()}>
          <IconButton
            name="Copy"
            aria-description={lineOf(explanation || command)}
            onClick={() => void copyAll()}
          >
            <Icon of={Copy} size={14} />
          </IconButton>
          {!pending && (
            <IconButton
              name={open ? 'Collapse' : 'Expand'}
              aria-description={lineOf(explanation || command)}
              aria-expanded={open}
              onClick={toggle}
            >
              <Icon of={open ? ChevronDown : ChevronRight} />
            </IconButton>
          )}
        </span>
        <span className="copied-note" role="status">
          {copied && 'Copied.'}
        </span>
      </div>
      {open && (
        <div className="chat-card-body">
          <ConsentText className="terminal-command" prompt="$ " text={command} />
          {hasOutput && !endedTask && (
            <pre className="terminal-output" tabIndex={0}>
              <LongText text={output} />
            </pre>
          )}
          {fullOutputPath && !endedTask && <WholeOutput path={fullOutputPath} />}
          {endedTask && <BackgroundOutput task={endedTask} />}
          {status === 'running' && !hasOutput && <p className="quiet">Running…</p>}
          {error && (
            <p className="chat-card-error">
              <LongText text={error} />
            </p>
          )}
        </div>
      )}
      {pending && (
        <CardActions>
          <span className="waiting">Waiting for approval</span>
          <Button onClick={onReject}>Skip</Button>
          <Button title={ALLOW_LIST} onClick={onAllowList}>
            Allow list
          </Button>
          <Button primary onClick={onAllow}>
            Run
          </Button>
        </CardActions>
      )}
    </div>
  );
}

/** In the place of what was known as the command went to the background: that it still runs, for example. */
function BackgroundOutput({ task }: { task: BackgroundTaskSummary }) {
  // A hook can't be called under a condition, so this lives in a component of its own that is
  // mounted only when there is a task.
  const text = useEndOfOutput(task);
  return (
    <>
      {text && (
        <pre className="terminal-output" tabIndex={0}>
          <LongText text={text} />
        </pre>
      )}
      {task.signal && <p className="chat-card-error">{`The command was ended by ${task.signal}.`}</p>}
      <WholeOutput path={task.outputFilePath} />
    </>
  );
}

/**
 * Serves both a long output in the foreground and that of a background task, which always gets the
 * link, even if no text could be shown above it.
 */
function WholeOutput({ path }: { path: string }) {
  return (
    <p className="whole-output">
      <FileLink path={path}>Show the whole output</FileLink>
    </p>
  );
}

/**
 * Some states are told by words and others by an icon alone, which then carries a label for screen
 * readers.
 */
function StatusMark({ status }: { status: CommandStatus }) {
  switch (status) {
    case 'approved':
      return (
        <span className="mark-good" role="img" aria-label="Succeeded">
          <Icon of={Check} />
        </span>
      );
    case 'failed':
      return (
        <span className="mark-bad">
          <Icon of={CircleX} size={14} />
          Failed
        </span>
      );
    case 'skipped':
      return <span className="mark-quiet">Skipped</span>;
    case 'stopped':
      return <span className="mark-quiet">Stopped</span>;
    case 'ended':
      return <span className="mark-quiet">Ended</span>;
    case 'background':
      return <span className="mark-accent">Moved to background</span>;
    case 'running':
      return <Spinner label="Running" />;
    // Pending gets no mark here, as the row of buttons already says that the command waits for
    // approval.
    default:
      return null;
  }
}

/**
 * Names the two open states, so any status added later counts as settled and folds the card.
 * Moving to the background counts too, although the command may still run.
 */
function isSettled(status: CommandStatus) {
  return status !== 'running' && status !== 'pending';
}

function hasMeaningfulOutput(output: string) {
  // A placeholder counts as nothing: "No output", "no output." and "NoOutput" are all left out,
  // while "no output files found" is shown. As long as this is false, a running command shows
  // "Running…" instead.
  return output.trim() !== '' && !/^no\s*output\.?$/i.test(output.trim());
}
