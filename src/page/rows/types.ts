import type { ModelDescriptor } from '../../protocol/settings/backend.ts';
import type { LimitPayload, McpAuthPhase } from '../../protocol/conversation/chatEvent.ts';
import type { ChatMode } from '../../protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference, TabMention } from '../../protocol/conversation/messages.ts';
import type { ApprovedPlan, PlanArtifact } from '../../protocol/conversation/plans.ts';
import type { PluginCard, Question, QuestionAnswers } from '../../protocol/conversation/prompts.ts';
import type { FileEditLine, FileEditPreview } from '../../protocol/conversation/toolCalls.ts';

// Transcript rows are stored with their conversation, so their fields are also a file format.
// They are type aliases and not interfaces, because only these pass for a `StoredTranscriptRow`.

/** One row of the transcript that a conversation shows. */
export type TranscriptRow =
  | AskRow
  | ReplyRow
  | SummaryRow
  | ReasoningRow
  | PlanDraftRow
  | ToolActivityRow
  | FileEditProgressRow
  | DiffRow
  | TerminalCommandRow
  | TodoCardRow
  | McpToolRow
  | QuestionRow
  | PlanRow
  | StatusRow
  | NoticeRow
  | LimitCardRow
  | AuthCardRow;

/** The tool call that a row shows. */
export type CallMarks = {
  /** Names it for good. Rows that were stored long ago have none. */
  callKey?: string;
  /** The id that the model gave to it, like the next. Another call may have had it before. */
  toolId?: string;
  toolCallId?: string;
};

type Row<Type extends string> = CallMarks & {
  type: Type;
  /** Unique within the conversation. */
  id?: string;
  /** Stands for the id in rows that have lost theirs, because a summary has moved the messages. */
  key?: string;
};

/** What the user has sent. */
export type AskRow = Row<'ask'> & {
  text: string;
  mentions: TabMention[];
  images: InlineImage[];
  references?: MessageReference[];
  /** "desktop-turn:<conversation id>:<uuid>" */
  turnId?: string;
  /** ISO 8601. A changed message has another time, but the id of the same turn. */
  sentAt?: string;
  /** In a side chat, the position of the question among its messages. */
  sideIndex?: number;
};

/** A reply of the agent, in Markdown. */
export type ReplyRow = Row<'llm_message'> & {
  text: string;
  streaming: boolean;
  /** ISO 8601. */
  messageAt?: string;
  /** These two are added for display and never stored. */
  turnFooter?: TurnFooter;
  sideFooter?: { at: string };
};

export type TurnFooter = {
  /** The id of the ask that the reply answers. */
  forkFromId: string;
  fork: 'hidden' | 'waiting' | 'ready';
  /** ISO 8601, or empty. */
  at: string;
  /** The whole reply. The row has only its end when there was a thought between. */
  text: string;
};

type SummaryRow = Row<'summary'> & {
  text: string;
  streaming: false;
  messageAt?: string;
  reason?: string;
};

export type ReasoningRow = Row<'reasoning'> & Timing & { text: string; streaming: boolean };

/** Milliseconds; there is no duration while the text is still arriving. */
export type Timing = { startedAt?: number; durationMs?: number };

/** A plan that the agent is writing. */
export type PlanDraftRow = Row<'plan_stream'> & { text: string; streaming: boolean };

/** Small steps of the agent, one line each. */
export type ToolActivityRow = Row<'tool_activity'> & {
  status: 'in_progress' | 'completed' | 'failed';
  group: ActivityGroup;
  items: ActivityItem[];
  /** An exploration step that stands alone until enough others follow it. */
  pendingExplore?: boolean;
  error?: string;
  /** The row was a file edit that failed. */
  fileEditFailure?: boolean;
};

export type ActivityGroup = 'explore' | null;

export type ActivityItem = Timing & {
  /** Unique within its row; "tool:<call key>" for a known tool call. */
  key?: string;
  /** The tool's name, or "reasoning". */
  kind: string;
  /** The file, folder, command, address or question that the step is about; may be empty. */
  target?: string;
  /** What it searches for; may be empty. */
  pattern?: string;
  label: string;
  group: ActivityGroup;
  streaming: boolean;
  status?: 'failed';
  error?: string;
  /** A thought's text. */
  text?: string;
};

export type FileEditKind = 'search_replace' | 'write_file';

/** A file edit that the agent is writing. */
export type FileEditProgressRow = Row<'file_edit_progress'> & {
  kind: FileEditKind;
  status: 'in_progress' | 'completed';
  /** Not yet known which tool call it belongs to. */
  provisional: boolean;
  /** The service has announced this edit. */
  receptionStarted: boolean;
  /** May be empty. */
  filePath: string;
  label: string;
  receivedChars?: number;
  lines: FileEditLine[];
  preview?: FileEditPreview;
};

/** A file edit that has been carried out. */
export type DiffRow = Row<'diff'> & {
  status: 'completed';
  kind: FileEditKind;
  filePath: string;
  /** The path again: the diff's file name. */
  language: string;
  code: '';
  applyDisabled: true;
  diffContent: DiffContent;
};

export type DiffContent = {
  filename: string;
  isNewFile: boolean;
  diffLines: DiffLine[];
  /** Null when the lines could not be counted. */
  added: number | null;
  removed: number | null;
  truncated: boolean;
  omittedRows?: number;
  shortenedRows?: number;
  diffUnavailable: boolean;
  noChanges: boolean;
};

export type DiffLine = { type: 'add' | 'del' | 'context' | 'gap'; content: string; lineNumber?: number };

/** A shell command, or the deletion of a file. */
export type TerminalCommandRow = Row<'terminal_command'> & {
  /** The conversation that the command runs for. */
  sessionId: string;
  command: string;
  explanation: string;
  status: 'running' | 'pending' | 'approved' | 'failed' | 'skipped';
  output?: string;
  /** Where the whole of a long output lies. */
  fullOutputPath?: string;
  error?: string;
  /** The command went on in the background, and the history doesn't tell of its end. */
  backgroundTaskId?: string;
  /** Set once the user has been asked; the row's id is then the same. */
  approvalId?: string;
  approvedForSession?: boolean;
};

type TodoCardRow = Row<'tool_card'> & {
  tool: 'todo_write';
  status: 'pending' | 'completed' | 'rejected';
  error?: string;
  todos: TodoItem[];
};

/** As the model wrote it, so any field may be missing. */
export type TodoItem = { id?: string; content?: string; status?: string; [field: string]: unknown };

export type McpToolRow = Row<'tool_card'> & {
  tool: 'mcp_tool';
  toolName: string;
  /** May be empty. */
  server: string;
  args: Record<string, unknown>;
  status: 'running' | 'pending' | 'completed' | 'rejected' | 'session_allowed';
  error?: string;
  result?: Record<string, any>;
  sessionId: string;
  /** Set once the user has been asked; the row's id is then the same. */
  approvalId?: string;
  approvedForSession?: boolean;
};

/** Questions to the user, or the offer to sign in to an MCP server. */
export type QuestionRow = Row<'plan_question'> & {
  /** Missing in a row that comes from the history. */
  approvalId?: string;
  questions: Question[];
  /** Null while nobody has answered. */
  submittedAnswers: AnswersByQuestion | null;
  title?: string;
  fixedChoices?: boolean;
  /** The row offers a sign-in. */
  mcpAuthentication?: boolean;
  plugin?: PluginCard;
  /** "skipped" and "archived" appear only once the turn is over. */
  authPhase?: McpAuthPhase | 'skipped' | 'archived';
};

export type AnswersByQuestion = QuestionAnswers['answers'];

export type PlanRow = Row<'plan_created'> & {
  artifact: PlanArtifact;
  approvalStatus: 'pending' | 'approved' | 'rejected';
  approvalError?: string;
  sessionId?: string;
};

export type PlanDecision = 'implement' | 'revise';

export type StatusRow = Row<'status'> & {
  text: string;
  /** Shown as work going on. */
  loading?: boolean;
  streaming?: false;
};

export type NoticeRow = Row<'notice'> & {
  text: string;
  /** The number of rows that stood before the interrupted run. */
  continuedFrom?: number;
};

/** The service has refused a turn because of the account's limits. */
export type LimitCardRow = Row<'limit_card'> & LimitPayload & { text: string; note: string };

export type AuthCardRow = Row<'auth_card'> & { title: string; text: string; note: '' };

/** The rows of a running turn. */
export type LiveTranscript = {
  rows: TranscriptRow[];
  /** The rows as they were when the latest step began; the service may start that step again. */
  checkpoint?: TranscriptRow[];
};

/** The turn that runs, from the moment its message is sent. */
export type ActiveTurn = {
  /** "desktop-turn:<conversation id>:<uuid>" */
  turnId?: string;
  /** The id that its ask row has, or will have, when it is built from the history. */
  canonicalAskId?: string;
};

/** A message that waits until the running reply is finished. It is stored with its conversation. */
export type QueuedMessage = {
  id: string;
  text: string;
  images: InlineImage[];
  tabs: TabMention[];
  references: MessageReference[];
  approvedPlan?: ApprovedPlan;
  model: ModelValue;
  agent: ChatMode;
  /** ISO 8601. */
  submittedAt: string;
  /** Milliseconds, like the next. */
  createdAt: number;
  updatedAt: number;
};

/** Replaces what stands in the composer. */
export type ComposerRestoreRequest = {
  id: string;
  sessionId?: string;
  text: string;
  tabs: TabMention[];
  references: MessageReference[];
  /** It begins with what stands in the composer, and nobody has asked for it. */
  isAddition?: boolean;
};

/** Adds to what stands in the composer. */
export type ComposerInsertRequest = {
  id: string;
  sessionId?: string;
  reference?: MessageReference;
  text?: string;
};

/** A model's id, with "?thinking=on&effort=high&context=1m" behind it where its options differ from the usual. */
export type ModelValue = string;

export type ModelOptionKey = 'thinking' | 'effort' | 'context';

export type ModelOptions = { [Key in ModelOptionKey]?: string };

/** A model that the service offers; kept as received, so any field may be missing. */
export type ModelEntry = ModelDescriptor & {
  reasoning?: boolean;
  supportsImages?: boolean;
  maxImages?: number;
  maxContextTokens?: number;
  defaultContextTokens?: number;
  /** With "verbosity" the effort can be chosen without thinking. */
  effortControl?: string;
};

/** A model with the options that the user can choose for it. */
export type ModelProfile = {
  id: string;
  label?: string;
  value?: ModelValue;
  defaultModel?: ModelValue;
  description?: string;
  models: ModelEntry[];
  options: ModelProfileOption[];
  maxContextTokens?: number;
  supportsImages?: boolean;
  maxImages?: number;
  reasoning?: boolean;
};

export type ModelProfileOption = {
  key: ModelOptionKey;
  label: string;
  values: { value: string; label: string; default?: boolean }[];
};
