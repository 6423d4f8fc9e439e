import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type {
  ChatMode,
  ContextUsage,
  DesktopSessionSummary,
  SentMessage,
} from '../../../protocol/conversation/conversation.ts';
import type { AskRow, ModelValue, TranscriptRow } from '../../rows/types.ts';
import type { WorkbenchTabs } from './workbenchTabs.ts';

export interface ModelMode {
  model: ModelValue;
  mode: ChatMode;
}

/** A message that has been sent, as long as it may have to go back where the user wrote it. */
export interface RestorablePayload extends SentMessage {
  id: string;
  model: ModelValue;
  mode: ChatMode;
}

export type EditDraft = Pick<RestorablePayload, 'text' | 'images' | 'tabs' | 'references'>;

/** Why a conversation's last run failed. */
export interface ConversationError {
  message: string;
  retryable: boolean;
  statusCode?: number;
  /** What "Retry" does: send the message anew, or let the service answer the stored one. */
  retry?: { kind: 'submission'; payload: RestorablePayload } | { kind: 'turn' };
}

type UserMessageEvent = Extract<ChatEvent, { type: 'user_message' }>;

/** A turn that this page begins, as long as the main process hasn't taken it. */
export interface PendingStart {
  payload?: RestorablePayload;
}

/** What is remembered of a run until it has stopped. */
export interface RunFacts {
  /** Another run may be quicker; then this one begins after it. */
  start?: PendingStart;
  /** Of a run that this page has started. */
  requestId?: string;
  /** The user has chosen another model since; the context meter isn't about this run's. */
  isOfEarlierModel?: boolean;
  /** The message that comes back to the user if nothing comes of the run. */
  payload?: RestorablePayload;
  /** That message in the transcript, until the main process has taken it. */
  optimisticAsk?: AskRow;
  /** The transcript as it was before an earlier message was sent anew. */
  rowsBeforeEdit?: TranscriptRow[];
  /** What the live rows go back to when the service begins a step anew. */
  checkpoint?: TranscriptRow[];
  /** The reply is whole, but the run hasn't stopped yet. */
  isComplete?: boolean;
}

/** What the main process has told of a run, whoever has started it. */
interface BegunRun {
  /** A finished background task has begun it. */
  isContinuation: boolean;
  /** Milliseconds. What the history has got since then belongs to it. */
  startedAt: number;
  /** A conversation that is loaded now may have been read before this message. */
  userMessage?: UserMessageEvent;
  /** It has stopped, and the transcript that it belongs to is on its way. */
  awaitsTranscript?: boolean;
}

export type ActiveRun = RunFacts &
  (
    | { kind: 'starting'; begun?: undefined }
    | { kind: 'running'; begun: BegunRun }
    // The user has stopped it. It ends once the tool that it waits for has answered.
    | { kind: 'stopping'; begun?: BegunRun }
  );

export interface RunChanges extends RunFacts {
  kind?: ActiveRun['kind'];
  begun?: BegunRun;
}

export type Run = { kind: 'idle' } | ActiveRun;

/** What a submission has changed in the sidebar, for the case that it fails. */
type SubmissionRecord = Pick<
  DesktopSessionSummary,
  'title' | 'lastSubmittedAt' | 'messageCount' | 'draft' | 'draftPreview'
> & {
  acceptedSubmittedAt: string;
  previousSubmittedAt?: string;
  previousTitle?: string;
};

/** A turn has failed or was cut off, a message could not even be sent, or nobody was signed in. */
export type QueueHold = 'failedTurn' | 'unsentMessage' | 'signedOut';

/** All that the page knows of a conversation beside what is stored of it, whether it is shown or not. */
export interface ConversationRecord {
  run: Run;
  /** The transcript without what the running turn adds, once this page has loaded it. */
  committedRows?: TranscriptRow[];
  /** The rows of the running turn and open prompts. */
  liveRows: TranscriptRow[];
  /** Newer than the stored reading. */
  contextUsage?: ContextUsage;
  /** Why its last run failed. */
  error?: ConversationError;
  /** What else has failed in it. */
  errorText?: string;
  /** Why its last summary failed. What waited for that goes on by itself, so this stays until the user does something. */
  summaryError?: string;
  /** A message has been sent since the page began, even if it was refused. */
  hasStarted: boolean;
  /** In a new fork: the message before which the fork is pointed out; null for the end. */
  forkBanner?: string | null;
  /** What was last chosen or loaded. */
  modelMode?: ModelMode;
  /** Why the next message in the queue isn't tried before the user has done something. */
  queueHold?: QueueHold;
  /** The service is making a summary of it; no turn can begin meanwhile. */
  isSummarizing?: boolean;
  /** A message that came back while the conversation wasn't shown. */
  unsentMessage?: RestorablePayload;
  /** The panel beside it, once its tabs are restored. */
  workbench?: WorkbenchTabs;
  // What this page knows better than an older list of conversations.
  title?: string;
  submittedAt?: string;
  submission?: SubmissionRecord;
}

export const IDLE: Run = { kind: 'idle' };

/** Undefined while nothing runs. */
export const activeRun = ({ run }: ConversationRecord): ActiveRun | undefined =>
  run.kind === 'idle' ? undefined : run;

/** Of a conversation that nothing is known of. */
export const EMPTY_RECORD: ConversationRecord = {
  run: IDLE,
  liveRows: [],
  hasStarted: false,
};
