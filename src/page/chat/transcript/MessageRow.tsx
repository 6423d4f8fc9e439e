/*
 * Turns one transcript row into its card, bubble or line by a switch over the row's type. Replies,
 * plan drafts, statuses, commands, tool calls and questions go through small components of their
 * own below. The memo around the row asks a comparison function, backed by a table of props per
 * type, whether anything the row shows has changed. Answers of the user leave in two ways: through
 * the callbacks of the list, with the row's id, or directly as page requests through carryOut.
 */
import { memo, type ReactNode } from 'react';
import { Info } from 'lucide-react';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';
import { useCommandStatus } from '../cards/backgroundTasks.ts';
import { FileEditProgressCard } from '../cards/FileEditProgressCard.tsx';
import { McpConnectCard } from '../cards/McpConnectCard.tsx';
import { McpToolCard } from '../cards/McpToolCard.tsx';
import { PlanCard } from '../cards/PlanCard.tsx';
import { QuestionsCard } from '../cards/QuestionsCard.tsx';
import { ReasoningBlock } from '../cards/ReasoningBlock.tsx';
import { SignInCard } from '../cards/SignInCard.tsx';
import { TerminalCommandCard } from '../cards/TerminalCommandCard.tsx';
import { ThinkingText } from '../cards/ThinkingText.tsx';
import { TodoListCard } from '../cards/TodoListCard.tsx';
import { ToolActivityGroup } from '../cards/ToolActivityGroup.tsx';
import { UsageLimitCard } from '../cards/UsageLimitCard.tsx';
import { DiffView, linesToFirstChange } from '../code/DiffView.tsx';
import type { EditDraft } from '../../state/data/conversationRecord.ts';
import type { FindMentions } from '../composer/useMentionHits.ts';
import { UserMessageBubble } from '../composer/UserMessageBubble.tsx';
import { LongText } from '../markdown/LongText.tsx';
import { RichText } from '../markdown/RichText.tsx';
import type {
  AnswersByQuestion,
  McpToolRow,
  PlanDecision,
  PlanDraftRow,
  QuestionRow,
  ReplyRow,
  StatusRow,
  TerminalCommandRow,
  TranscriptRow,
} from '../../rows/types.ts';
import './MessageRow.css';

/** What all rows of a list get alike. A changed function draws hardly any row again, so each must do for good. */
export interface SharedRowProps {
  /** The project's files, relative to its folder; folders end in "/". */
  fileList?: readonly string[];
  /**
   * Not among the compared props, and neither is editDraft. A new value reaches a row only when
   * something else draws it again, such as a change of editingMessageId.
   */
  findMentions?: FindMentions;
  /**
   * The list passes it only to the row that is open for editing; the others get undefined.
   */
  slashCatalog?: SlashCatalog | null;
  /** The user's message that is open for editing. */
  editingMessageId?: string | null;
  /** What the user had written there before the message went out of view. */
  editDraft?: EditDraft;
  /** Why the user's messages can't be changed now. */
  changeObstacle?: string;
  /** The user has been sent to the browser to sign in. */
  signingIn?: boolean;
  /** What the model takes. */
  imageSupport?: boolean;
  maxImages?: number;

  /**
   * The functions for the user's messages, from here to onForkFromAsk, are not compared either. A
   * row goes on calling the ones it was last drawn with, so they must not depend on values of a
   * single draw.
   */
  onCopyAsk?: (text: string) => Promise<boolean>;
  onStartEditAsk?: (id: string) => void;
  onCancelEditAsk?: () => void;
  onSaveEditAsk?: (id: string, message: EditDraft) => void;
  onLeaveEditAsk?: (id: string, message: EditDraft | undefined) => void;
  onForkFromAsk?: (id: string) => void;
  /**
   * Called only for replies that have stopped streaming. Its result is drawn with the row, so a
   * footer changes only when the row object or the file list does.
   */
  renderReplyFooter?: (row: ReplyRow) => ReactNode;
  /**
   * This function and the next are compared for their row types, so a new one does redraw those
   * cards.
   */
  onPlanQuestionAnswered?: (id: string, answers: AnswersByQuestion) => void;
  onPlanApprovalDecision?: (id: string, decision: PlanDecision) => void;
  onDismissLimitCard?: (id: string) => void;
  onSwitchToAuto?: (id: string) => void;
  onDismissAuthCard?: (id: string) => void;
}

interface MessageRowProps extends SharedRowProps {
  /**
   * Compared by identity. A row that is changed in place would keep its old look, so a change
   * needs a new object.
   */
  message: TranscriptRow;
  /** Which of the user's messages it is; -1 for other rows. */
  askIndex?: number;
  /** The user's message is a heading for screen readers, unless one stands before it. */
  isHeading?: boolean;
  /** A summary has taken the message's place in the history. */
  sessionSummarized?: boolean;
}

/**
 * One array for all draws. A literal as the default value would be a different array each time,
 * and would look like a changed list to whatever compares it.
 */
const NO_FILES: string[] = [];

/** Draws one row of the transcript. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message: row, fileList = NO_FILES } = props;
  // Only the plan callbacks use this. The user's message takes row.id itself, because there a
  // missing id must stay undefined: without that check, a row without an id would count as being
  // edited whenever editingMessageId is undefined too.
  const { id = '' } = row;
  switch (row.type) {
    case 'ask':
      return (
        <UserMessageBubble
          messageId={row.id}
          isHeading={props.isHeading}
          text={row.text}
          mentions={row.mentions}
          references={row.references}
          images={row.images}
          findMentions={props.findMentions}
          slashCatalog={props.slashCatalog}
          isEditing={row.id !== undefined && row.id === props.editingMessageId}
          editDraft={props.editDraft}
          changeObstacle={props.changeObstacle}
          sessionSummarized={props.sessionSummarized}
          imageSupport={props.imageSupport}
          maxImages={props.maxImages}
          onCopy={props.onCopyAsk}
          onStartEdit={props.onStartEditAsk}
          onCancelEdit={props.onCancelEditAsk}
          onSaveEdit={props.onSaveEditAsk}
          onLeaveEdit={props.onLeaveEditAsk}
          onFork={props.onForkFromAsk}
        />
      );
    // The footer is a sibling of the reply, not part of it, so a finished reply with blank text
    // draws nothing itself but still gets its footer.
    case 'llm_message':
      return (
        <>
          <Reply row={row} fileList={fileList} />
          {!row.streaming && props.renderReplyFooter?.(row)}
        </>
      );
    case 'plan_stream':
      return <PlanDraft row={row} fileList={fileList} />;
    case 'reasoning': {
      const { text, streaming, startedAt, durationMs } = row;
      // Blank reasoning takes no room, even while it is streaming.
      if (!text.trim()) return null;
      return <ReasoningBlock {...{ text, streaming, startedAt, durationMs }} />;
    }
    case 'tool_activity':
      return <ToolActivityGroup message={row} />;
    case 'file_edit_progress':
      return <FileEditProgressCard message={row} />;
    // An empty language falls back to the default name as well, because of || instead of ??. The
    // diff is opened as far as linesToFirstChange says, worked out from the same content that is
    // drawn.
    case 'diff':
      return (
        <DiffView
          filename={row.language || 'patch.diff'}
          diffContent={row.diffContent}
          initialLines={linesToFirstChange(row.diffContent)}
        />
      );
    case 'terminal_command':
      return <Command row={row} />;
    case 'tool_card':
      if (row.tool === 'todo_write') return <TodoListCard todos={row.todos} error={row.error} />;
      if (row.tool === 'mcp_tool') return <McpTool row={row} />;
      // Checked by the compiler only: a further tool in the row types fails to compile here until
      // it gets a card. While running, an unknown tool draws nothing.
      row satisfies never;
      return null;
    // The card knows nothing of the row's id; the closure adds it to the answers.
    case 'plan_question':
      return <Questions row={row} onAnswered={answers => props.onPlanQuestionAnswered?.(id, answers)} />;
    // A stored plan may lack its artifact or its status. It then gets an empty artifact and counts
    // as pending.
    case 'plan_created':
      return (
        <PlanCard
          artifact={row.artifact ?? {}}
          approvalStatus={row.approvalStatus ?? 'pending'}
          approvalError={row.approvalError}
          fileList={fileList}
          onOpen={openFile}
          onDecide={decision => props.onPlanApprovalDecision?.(id, decision)}
        />
      );
    case 'status':
      return <Status row={row} />;
    case 'notice':
      return (
        <p className="notice">
          <Icon of={Info} size={14} />
          <span>{row.text}</span>
        </p>
      );
    // Only the reason 'manual' gives the plain heading. Any other, or none, reads as an automatic
    // summary.
    case 'summary':
      return (
        <section className="summary">
          <h3>{row.reason === 'manual' ? 'Summary' : 'Auto summary'}</h3>
          <LongText text={row.text} />
        </section>
      );
    case 'limit_card':
      return (
        <UsageLimitCard
          message={row}
          onDismissLimitCard={props.onDismissLimitCard}
          onSwitchToAuto={props.onSwitchToAuto}
        />
      );
    case 'auth_card':
      return (
        <SignInCard message={row} signingIn={props.signingIn} onDismissAuthCard={props.onDismissAuthCard} />
      );
    default:
      // Stored lists may hold anything.
      row satisfies never;
      // A type that the compiler doesn't know leaves an empty place instead of making the list
      // fail.
      return null;
  }
}, looksTheSame);

/** What a row of each type looks at besides itself and the list of files. */
const fieldsByType: Record<TranscriptRow['type'], (keyof MessageRowProps)[]> = {
  ask: [
    'askIndex',
    'isHeading',
    'slashCatalog',
    'editingMessageId',
    'changeObstacle',
    'sessionSummarized',
    'imageSupport',
    'maxImages',
  ],
  auth_card: ['signingIn'],
  plan_question: ['onPlanQuestionAnswered'],
  plan_created: ['onPlanApprovalDecision'],
  llm_message: [],
  summary: [],
  reasoning: [],
  plan_stream: [],
  tool_activity: [],
  file_edit_progress: [],
  diff: [],
  terminal_command: [],
  tool_card: [],
  status: [],
  notice: [],
  limit_card: [],
};

/**
 * Answers true when the old drawing can stay. Looking at the new row's type is enough: a row of
 * another type is another object, so 'message' already differs.
 */
function looksTheSame(before: MessageRowProps, after: MessageRowProps) {
  // The fallback is for types that only stored lists hold. Spreading undefined into the array
  // below would throw.
  const fields = fieldsByType[after.message.type] ?? [];
  // Example: when maxImages goes from 5 to 10, the fields of an 'ask' row include it and the row
  // is drawn again, while a 'diff' row compares only message and fileList and stays as it is.
  return (['message', 'fileList', ...fields] as const).every(field => before[field] === after[field]);
}

function Reply({ row: { text, streaming }, fileList }: { row: ReplyRow; fileList: readonly string[] }) {
  // Blank text means that nothing has arrived yet while streaming, and an empty reply afterwards.
  // The first shows that the model is at work, the second shows nothing.
  if (!text.trim()) {
    return streaming ? (
      <div className="reply">
        <ThinkingText />
      </div>
    ) : null;
  }
  return (
    <div className="reply prose">
      <RichText text={text} streaming={streaming} fileList={fileList} />
    </div>
  );
}

/**
 * While it streams without text, both the head and the body show a thinking line. With the first
 * visible character the one in the body goes, and the one in the head stays until streaming ends.
 */
function PlanDraft({
  row: { text, streaming },
  fileList,
}: {
  row: PlanDraftRow;
  fileList: readonly string[];
}) {
  return (
    <div className="chat-card">
      <div className="chat-card-head">
        <span className="chat-card-title">Plan (draft)</span>
        {streaming && <ThinkingText text="Creating a plan" />}
      </div>
      <div className="plan-draft prose">
        {!text.trim() && streaming && <ThinkingText text="Drafting plan" />}
        <RichText text={text} streaming={streaming} fileList={fileList} />
      </div>
    </div>
  );
}

function Status({ row: { text = '', loading } }: { row: StatusRow }) {
  // Goes by the start of the text, in any case of letters: " Thinking hard" counts, "Still
  // thinking" doesn't unless loading is set.
  const isThinking = loading || /^thinking/i.test(text.trim());
  return <p className="status-line">{isThinking ? <ThinkingText text={text} /> : text}</p>;
}

/**
 * A component of its own because it calls a hook, which must not stand in a branch of the switch
 * above.
 */
function Command({ row }: { row: TerminalCommandRow }) {
  const { id, sessionId, command } = row;
  // The status shown comes from this hook and not straight from row.status, so the card can follow
  // the command's background task.
  const { status, endedTask } = useCommandStatus(row);
  return (
    <TerminalCommandCard
      command={command}
      explanation={row.explanation}
      status={status}
      output={row.output}
      fullOutputPath={row.fullOutputPath}
      endedTask={endedTask}
      error={row.error}
      onAllow={() => carryOut({ type: 'terminalCommandResponse', id, sessionId, decision: 'allow' })}
      onAllowList={() => carryOut({ type: 'terminalCommandAllowList', id, sessionId, command })}
      onReject={() => carryOut({ type: 'terminalCommandResponse', id, sessionId, decision: 'reject' })}
    />
  );
}

/**
 * Each answer carries the row's id and sessionId, which say what call it belongs to. Allowing for
 * the session is a request type of its own, not another decision.
 */
function McpTool({ row }: { row: McpToolRow }) {
  const { id, sessionId } = row;
  return (
    <McpToolCard
      server={row.server}
      toolName={row.toolName}
      args={row.args}
      status={row.status}
      result={row.result}
      error={row.error}
      onAllow={() => carryOut({ type: 'mcpToolResponse', id, sessionId, decision: 'allow' })}
      onAllowSession={() => carryOut({ type: 'mcpToolAllowSession', id, sessionId })}
      onReject={() => carryOut({ type: 'mcpToolResponse', id, sessionId, decision: 'reject' })}
      onOpenFile={openFile}
    />
  );
}

function Questions({
  row,
  onAnswered,
}: {
  row: QuestionRow;
  onAnswered: (answers: AnswersByQuestion) => void;
}) {
  // Comes first, so a question about connecting a server never reaches the general card, whatever
  // its other fields hold. Both cards answer through the same callback.
  if (row.mcpAuthentication) return <McpConnectCard message={row} onSubmit={onAnswered} />;
  // Only a real true counts, so a missing field gives false. The title is passed on only with
  // fixed choices.
  const fixedChoices = row.fixedChoices === true;
  return (
    <QuestionsCard
      id={row.approvalId}
      fixedChoices={fixedChoices}
      title={fixedChoices ? row.title : undefined}
      questions={row.questions}
      submittedAnswers={row.submittedAnswers}
      onSubmit={onAnswered}
    />
  );
}

/**
 * Stands outside the components so that the cards get the same function at each draw. An empty
 * path sends no request.
 */
function openFile(path: string) {
  if (path) carryOut({ type: 'openFile', path });
}
