/*
 * Draws one side chat: its transcript, its composer and its last error. A SideChat store, opened
 * once for each mounted view, owns the state; the view subscribes to it and follows it through an
 * effect, and what the user does goes back as calls to the store's methods. Rows pass through
 * several steps on their way to the pane: committed rows, what the running turn adds, plan
 * decisions, the text of open plans, then image previews. Approvals, models and workspace data
 * come in as props, because the store doesn't hold them.
 */
import { memo, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { ModelDescriptor } from '../../../protocol/settings/backend.ts';
import { resolveDesktopContextUsageMetadata } from '../../../protocol/settings/contextWindow.ts';
import type { ChatMode } from '../../../protocol/conversation/conversation.ts';
import type { ApprovalPrompt } from '../../../protocol/conversation/prompts.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { sideKeyOf } from '../../kit/storage/sideKeyOf.ts';
import { plainErrorText } from '../../kit/text/plainErrorText.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import { useElementRef } from '../../kit/react/useElementRef.ts';
import { useScrollFollow } from '../../kit/scrolling/useScrollFollow.ts';
import type { MessageEdits } from '../../state/messages/messageEdits.ts';
import { findModelEntry, imageLimitMessage } from '../../state/data/modelValues.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';
import { applyPlanDecision } from '../../rows/liveTranscript.ts';
import { STOP_RESPONSE_FIRST } from '../../state/data/failures.ts';
import type { FindMentions } from '../composer/useMentionHits.ts';
import { ChatPane } from '../transcript/ChatPane.tsx';
import { ReplyFooter } from '../transcript/ReplyFooter.tsx';
import type { TranscriptListProps } from '../transcript/TranscriptList.tsx';
import { useMcpImagePreviews } from '../transcript/useMcpImagePreviews.ts';
import type {
  AnswersByQuestion,
  ModelProfile,
  ModelValue,
  ReplyRow,
  TranscriptRow,
} from '../../rows/types.ts';
import { openSideChat } from './openSideChats.ts';
import { TurnPrompts } from './runningTurn.ts';
import type { SideChat, SideChatState } from './SideChat.ts';
import { useOpenPlanText } from './useOpenPlanText.ts';
import './SideChatView.css';

interface SideChatViewProps {
  /** The conversation that the side chat belongs to. */
  sessionId: string;
  /** The side chat's own id. */
  child: string;
  /** Its user begins to write as soon as it is there. */
  takesFocus: boolean;
  /** What it starts with. */
  initialMode: ChatMode;
  initialModel: ModelValue;

  /** The questions that its run has asked, answered or not. */
  approvalRows: TranscriptRow[];
  /** What its run waits for consent to. */
  openApprovals: ApprovalPrompt[];
  onPlanQuestionAnswered(rowId: string, answers: AnswersByQuestion): void;

  /** Those that are enabled. */
  models: ModelDescriptor[];
  /**
   * Searched along with `models` for the chosen model's entry, and the source of the context size
   * shown in the composer.
   */
  modelCatalog: ModelDescriptor[];
  modelProfiles: ModelProfile[];
  workspaceRoot: string;
  /**
   * Goes into the rows that the store builds, so a new name makes the view follow the side chat
   * anew.
   */
  workspaceName: string;
  /** Moves when files of the workspace have changed. */
  workspaceVersion: number;
  fileList: readonly string[];
  findMentions: FindMentions;
  slashCommands: SlashCatalog['commands'];
  slashSkills: SlashCatalog['skills'];
  slashCatalog: SlashCatalog;
  /** It has edited a file. */
  onWorkspaceEdit(): void;
  /**
   * Called when a failed request reads as an authentication failure.
   */
  onSignedOut(): void;
  /** Whether the text has reached the clipboard. */
  onCopy(text: string): Promise<boolean>;
}

/** A small conversation beside another one, drawn again only when it is given something new. */
export const MemoSideChatView = memo(function SideChatView(props: SideChatViewProps) {
  // The key mounts a new view for another side chat. Without it, the store and the handlers kept
  // in `useState` would still belong to the one before.
  return <OpenSideChat key={sideKeyOf(props.sessionId, props.child)} {...props} />;
});

function OpenSideChat(props: SideChatViewProps) {
  const { sessionId, child, models, modelCatalog, workspaceName, onWorkspaceEdit, onSignedOut, onCopy } =
    props;
  const app = useAppStore();
  // Runs on the first render only, so later changes of the initial mode or model have no effect
  // here. `begin` prefers what was stored for this side chat: with 'agent' stored, an
  // `initialMode` of another kind is passed over.
  const [sideChat] = useState(() => {
    const opened = openSideChat(app, sessionId, child);
    opened.begin(props.initialMode, props.initialModel);
    return opened;
  });
  const state = useSyncExternalStore(sideChat.subscribe, sideChat.get);
  // The edit whose editor is open in this transcript. It is left out once its row is gone or
  // belongs to another turn, so the editor doesn't open on a different question.
  const edit = useApp(sideChat.openEdit);
  // `show` returns its own cleanup. Each change of a dependency ends the following, which sets
  // `loaded` to false, and loads the side chat again, so the parent should pass callbacks that
  // keep their identity between renders.
  useEffect(
    () => sideChat.show({ workspaceName, onWorkspaceEdit, onSignedOut }),
    [sideChat, workspaceName, onWorkspaceEdit, onSignedOut],
  );
  const { view, model, mode } = state;
  const { running, meter } = view;
  // A failure to reach the main process, or a refused send, goes before the error that came with
  // the view. The store clears its own when a new turn begins.
  const error = plainErrorText(state.error || view.error || '');
  const canRetry = view.retryQuestion !== undefined && !running;

  const shownRows = useOpenPlanText(useShownRows(state, props), props.workspaceRoot, props.workspaceVersion);
  const rows = useMcpImagePreviews(shownRows, sessionId);
  const transcriptRef = useElementRef();
  const { scrollToBottom } = useScrollFollow({
    scrollContainerRef: transcriptRef,
    sessionId: sideChat.key,
    content: rows,
    enabled: rows.length > 0,
    instant: running,
    restorePosition: null,
    // Its view is small.
    threshold: 60,
  });

  const modelEntry = useMemo(
    () => findModelEntry(models, modelCatalog, model),
    [models, modelCatalog, model],
  );
  // A model without an entry counts as one that takes no images, with a limit of 0.
  const imageSupport = modelEntry?.supportsImages === true;
  const maxImages = modelEntry?.maxImages ?? 0;
  // Built once, from the `onCopy` and `scrollToBottom` of the first render; later ones aren't
  // taken up.
  const [handlers] = useState(() => transcriptHandlers(sideChat, app.edits, onCopy, scrollToBottom));
  // Blocks changes to questions, also before the first load. The composer gets only `running` as
  // its `loading`, since the store accepts a message during that load and sends it afterwards.
  const isBusy = running || !state.loaded;
  return (
    <section className="side-chat center-pane" data-preview-session={sessionId} aria-label="Side chat">
      <ChatPane
        isRunning={running}
        chatViewKey={sideChat.key}
        chatViewProps={{
          ...handlers,
          messages: rows,
          changeObstacle: isBusy ? STOP_RESPONSE_FIRST : undefined,
          editingMessageId: edit?.messageId,
          editDraft: edit?.draft,
          fileList: props.fileList,
          findMentions: props.findMentions,
          slashCatalog: props.slashCatalog,
          imageSupport,
          maxImages,
          onPlanQuestionAnswered: props.onPlanQuestionAnswered,
        }}
        chatBoxKey={sideChat.key}
        chatBoxProps={{
          // True means that the store has taken the message, not that it has arrived. A message
          // that fails later goes back into the composer once that is free.
          onSend(text, message) {
            const imageProblem = imageLimitMessage(state.images.length, imageSupport, maxImages);
            const isSent = sideChat.send(text, message, imageProblem);
            if (isSent) scrollToBottom();
            return isSent;
          },
          onStop: sideChat.stop,
          takesFocus: props.takesFocus,
          loading: running,
          stopping: state.stopping,
          queueEnabled: false,
          draftSessionId: sideChat.key,
          draftText: sideChat.draft.text,
          draftReferences: sideChat.draft.references,
          onDraftChange: sideChat.onDraftChange,
          composerRestoreRequest: state.restoreRequest,
          onComposerRestoreHandled: sideChat.onRestoreHandled,
          tabs: state.mentions,
          findMentions: props.findMentions,
          onAddMention: sideChat.addMention,
          onRemoveMention: sideChat.removeMention,
          images: state.images,
          onAddImage: sideChat.addImage,
          onRemoveImage: sideChat.removeImage,
          imageSupport,
          maxImages,
          agent: mode,
          onAgentChange: sideChat.setMode,
          model,
          models,
          modelProfiles: props.modelProfiles,
          activeModelMeta: modelEntry,
          onModelChange: sideChat.setModel,
          contextUsage: meter?.requestedModel === model ? meter.usage : undefined,
          maxContextTokens: resolveDesktopContextUsageMetadata({
            requestedModel: model,
            models: modelCatalog,
          }).maxTokens,
          slashCommands: props.slashCommands,
          slashSkills: props.slashSkills,
        }}
        scrollContainerRef={transcriptRef}
        note={
          state.loaded && (
            <PanelNote>
              <p>This side chat knows your conversation so far. What is said here stays out of it.</p>
            </PanelNote>
          )
        }
        error={error && <SideChatError text={error} onRetry={canRetry ? sideChat.retry : undefined} />}
      />
    </section>
  );
}

/** The whole transcript as it is now. */
function useShownRows(
  { view, committedRows, turn, planDecisions }: SideChatState,
  { approvalRows, openApprovals }: SideChatViewProps,
): TranscriptRow[] {
  // One instance for the life of the view, so what it holds lasts across the updates of a turn; it
  // is cleared when no turn is running.
  const [prompts] = useState(() => new TurnPrompts());
  const { running } = view;
  // With 4 committed rows and 2 from `addTo`, 6 are shown. Between turns the committed array
  // itself is returned, so its identity changes only when the store's does.
  const rows = useMemo(() => {
    if (running) return [...committedRows, ...prompts.addTo(turn, approvalRows, openApprovals)];
    prompts.clear();
    return committedRows;
  }, [running, committedRows, prompts, turn, approvalRows, openApprovals]);
  // Each decision is applied to the result of the one before. With none, `rows` comes back as it
  // is.
  return useMemo(
    () =>
      [...planDecisions].reduce(
        (marked, [planId, decision]) => applyPlanDecision(marked, planId, decision),
        rows,
      ),
    [rows, planDecisions],
  );
}

/** The same functions for good, so that no row is drawn again for them. */
function transcriptHandlers(
  sideChat: SideChat,
  edits: MessageEdits,
  onCopy: SideChatViewProps['onCopy'],
  scrollToBottom: () => void,
) {
  return {
    // A reply without `sideFooter` gets no footer.
    renderReplyFooter: ({ text, sideFooter }: ReplyRow) =>
      sideFooter && (
        <ReplyFooter footer={{ fork: 'hidden', forkFromId: '', at: sideFooter.at, text }} onCopy={onCopy} />
      ),
    onCopyAsk: onCopy,
    onStartEditAsk: sideChat.startEdit,
    onCancelEditAsk: sideChat.cancelEdit,
    // On false the editor stays open, so the view stays where the user is writing.
    onSaveEditAsk(rowId, edit) {
      if (sideChat.saveEdit(rowId, edit)) scrollToBottom();
    },
    onLeaveEditAsk: edits.keepDraft,
    // Only 'implement' sends a message, which stands at the end of the transcript; other decisions
    // just mark the plan.
    onPlanApprovalDecision(planId, decision) {
      sideChat.decidePlan(planId, decision);
      if (decision === 'implement') scrollToBottom();
    },
  } satisfies Partial<TranscriptListProps>;
}

/**
 * The button is missing while a turn runs, or when the view names no question to retry.
 */
function SideChatError({ text, onRetry }: { text: string; onRetry?: () => void }) {
  return (
    <div className="side-chat-error" role="alert">
      {text} {onRetry && <Button onClick={onRetry}>Retry</Button>}
    </div>
  );
}
