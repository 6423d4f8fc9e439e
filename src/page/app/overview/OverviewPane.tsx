import type { MouseEvent, ReactNode } from 'react';
import { ChevronDown, FileDiff, GitBranch, MessageCircle, Trash2 } from 'lucide-react';
import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import type { GitLineStats } from '../../../protocol/workspace/git.ts';
import type { SideChatListEntry } from '../../../protocol/conversation/sideChats.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { DiffStats } from '../../kit/controls/DiffStats.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { BackgroundTasks } from './BackgroundTasks.tsx';
import { changeCountText } from './gitTexts.ts';
import { RemoteControlRow } from './RemoteControlRow.tsx';
import './OverviewPane.css';

export interface OverviewPaneProps {
  /** The open conversation; empty when there is none. */
  remoteSessionId?: string;
  /** The row for the Codex account, when the conversation's model needs one. */
  codexAccounts?: ReactNode;
  sideChats?: SideChatListEntry[];
  tasks?: BackgroundTaskSummary[];
  /** Only in a worktree beside the project's own folder. */
  worktreeName?: string;
  branchLabel: string;
  branchesDisabled: boolean;
  branchMenuOpen: boolean;
  /** Null until it is known. */
  changeCount: number | null;
  totals: GitLineStats;
  error: string;
  onOpenBranches(event: MouseEvent<HTMLElement>): void;
  onOpenChanges(): void;
  onOpenSideChat?(entry: SideChatListEntry): void;
  onDeleteSideChat?(entry: SideChatListEntry): void;
  onOpenTask?(task: BackgroundTaskSummary): void;
  onStopTask?(taskId: string): void;
}

/** What there is to know of the open conversation's workspace, at a glance. */
export function OverviewPane(props: OverviewPaneProps) {
  const { remoteSessionId, sideChats = [], tasks = [], worktreeName, branchLabel, changeCount } = props;
  return (
    <div className="overview-pane">
      {props.error && (
        <p role="alert" className="overview-error">
          {props.error}
        </p>
      )}
      <button
        type="button"
        className="overview-row"
        title={`${branchLabel} · Switch branch`}
        aria-haspopup="dialog"
        aria-expanded={props.branchMenuOpen}
        disabled={props.branchesDisabled}
        onClick={props.onOpenBranches}
      >
        <Icon of={GitBranch} />
        <span className="overview-text">
          <RevealedName name={branchLabel} />
        </span>
        {worktreeName && <span className="worktree-tag">{worktreeName}</span>}
        <Icon of={ChevronDown} size={14} />
      </button>
      <button
        type="button"
        className="overview-row changes-row"
        title="Open changes"
        onClick={props.onOpenChanges}
      >
        <Icon of={FileDiff} />
        <span className="overview-text">Changes</span>
        <small>{changeCount !== null && changeCountText(changeCount)}</small>
        <DiffStats stats={props.totals} />
      </button>
      {remoteSessionId && <RemoteControlRow key={remoteSessionId} id={remoteSessionId} />}
      {props.codexAccounts}
      {sideChats.length > 0 && (
        <section>
          <h2>Side chats</h2>
          <ul>
            {sideChats.map(chat => (
              <li key={chat.id} className="overview-item">
                <button
                  type="button"
                  className="overview-row"
                  title={chat.title}
                  onClick={() => props.onOpenSideChat?.(chat)}
                >
                  <Icon of={MessageCircle} />
                  <span className="overview-text">{chat.title}</span>
                </button>
                <IconButton name={`Delete ${chat.title}`} onClick={() => props.onDeleteSideChat?.(chat)}>
                  <Icon of={Trash2} size={14} />
                </IconButton>
              </li>
            ))}
          </ul>
        </section>
      )}
      {tasks.length > 0 && (
        <section>
          <h2>Background tasks</h2>
          <BackgroundTasks
            tasks={tasks}
            onOpenTask={task => props.onOpenTask?.(task)}
            onStopTask={taskId => props.onStopTask?.(taskId)}
          />
        </section>
      )}
    </div>
  );
}
