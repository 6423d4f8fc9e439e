import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Square } from 'lucide-react';
import {
  taskFailure,
  taskOutcome,
  type BackgroundTaskState,
} from '../../../protocol/workspace/backgroundTasks.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { StatusDot, type DotStatus } from '../../kit/controls/StatusDot.tsx';
import { formatTaskElapsed } from '../../kit/text/taskElapsed.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { addOutput, NO_OUTPUT, readUpToNow } from './taskOutput.ts';
import './TaskOutputView.css';

const TASK_OUTPUT_POLL_MS = 1000;
/** Whoever is so near to the end wants to see what comes. */
const TASK_OUTPUT_FOLLOW_PX = 24;

interface TaskOutputViewProps {
  sessionId: string;
  taskId: string;
  command: string;
  /** The user sees it. */
  active: boolean;
}

/** What a background command prints, as it comes. It shows one command for good: give it the task's id as key. */
export function TaskOutputView({ sessionId, taskId, command, active }: TaskOutputViewProps) {
  const { output, unfinishedLine, info, missing, stopping, stop } = useTaskOutput(sessionId, taskId, active);
  const isRunning = info?.status === 'running';
  const now = useRunningTime(active && isRunning);
  const areaRef = useRef<HTMLPreElement>(null);
  const isFollowing = useRef(true);

  useLayoutEffect(() => {
    const area = areaRef.current!;
    if (isFollowing.current) area.scrollTop = area.scrollHeight;
  }, [output, unfinishedLine]);

  const status = taskOutputStatus(missing, info, now);
  return (
    <div className="task-output">
      <div className="task-output-bar">
        <StatusDot status={status.tone} />
        <code title={command}>{command}</code>
        <span className={`task-output-status is-${status.tone}`}>{status.label}</span>
        {isRunning && !missing && (
          <IconButton name={`Stop ${command}`} tooltip="Stop command" disabled={stopping} onClick={stop}>
            <Icon of={Square} size={14} />
          </IconButton>
        )}
      </div>
      <pre
        ref={areaRef}
        tabIndex={0}
        role="region"
        aria-label={`Output of ${command}`}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          isFollowing.current = scrollHeight - scrollTop - clientHeight <= TASK_OUTPUT_FOLLOW_PX;
        }}
      >
        {output.trimmed && <span className="task-output-note">{'Earlier output is not shown.\n'}</span>}
        {output.text}
        {unfinishedLine}
        {!output.text && !unfinishedLine && info && (
          <span className="task-output-note">
            {isRunning ? 'No output yet.' : 'The command printed nothing.'}
          </span>
        )}
      </pre>
    </div>
  );
}

export function taskOutputStatus(
  missing: boolean,
  info: BackgroundTaskState | null,
  now: number,
): { label: string; tone: DotStatus } {
  if (missing) return { label: 'No longer available', tone: 'gone' };
  if (!info) return { label: 'Loading', tone: 'gone' };
  const { status, startedAt, endedAt, exitCode } = info;
  const started = Date.parse(startedAt);
  if (status === 'running')
    return { label: `Running · ${formatTaskElapsed(now - started)}`, tone: 'running' };
  const outcome = taskOutcome(exitCode);
  if (outcome === 'stopped') return { label: 'Stopped', tone: outcome };
  if (outcome === 'failed') return { label: `Failed · ${taskFailure(info)}`, tone: outcome };
  if (outcome === 'ended') return { label: 'Ended', tone: 'gone' };
  const time = endedAt ? ` · ${formatTaskElapsed(Date.parse(endedAt) - started)}` : '';
  return { label: `Done${time}`, tone: outcome };
}

/** Reads on while the command runs and somebody looks, one piece after the other. */
function useTaskOutput(sessionId: string, taskId: string, active: boolean) {
  const [output, setOutput] = useState(NO_OUTPUT);
  const [unfinishedLine, setUnfinishedLine] = useState('');
  const [info, setInfo] = useState<BackgroundTaskState | null>(null);
  const [missing, setMissing] = useState(false);
  const [stopping, setStopping] = useState(false);
  const nextOffset = useRef(0);
  const isReading = useRef(false);

  const read = useLatest(async () => {
    if (isReading.current) return;
    isReading.current = true;
    try {
      await readUpToNow(
        nextOffset.current,
        offset => orvanteelDesktop.readBackgroundTaskOutput({ sessionId, taskId, offset }),
        (part, startsAnew) => {
          setMissing(!part);
          if (!part) return;
          nextOffset.current = part.nextOffset;
          setInfo(part);
          setUnfinishedLine(part.unfinishedLine ?? '');
          setOutput(before => addOutput(startsAnew ? NO_OUTPUT : before, part));
        },
      );
    } catch (error) {
      // The next time it goes on where it was.
      console.warn('The output could not be read:', error);
    } finally {
      isReading.current = false;
    }
  });

  const isRunning = info?.status === 'running';
  useEffect(() => {
    if (active) void read.current();
  }, [active, read]);
  useEffect(() => {
    if (!active || !isRunning) return;
    const timer = setInterval(() => void read.current(), TASK_OUTPUT_POLL_MS);
    return () => clearInterval(timer);
  }, [active, isRunning, read]);

  const stop = async () => {
    setStopping(true);
    await orvanteelDesktop
      .stopBackgroundTask({ sessionId, taskId })
      .catch(error => console.warn('The command could not be stopped:', error));
    await read.current();
    setStopping(false);
  };
  return { output, unfinishedLine, info, missing, stopping, stop: () => void stop() };
}

function useRunningTime(isRunning: boolean) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    const update = () => setNow(Date.now());
    // It may have run on for long while nobody looked.
    update();
    const timer = setInterval(update, 1000);
    return () => clearInterval(timer);
  }, [isRunning]);
  return now;
}
