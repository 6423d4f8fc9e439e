import { useContext, useEffect, useMemo, useState, type RefObject } from 'react';
import { finalRepliesByTurn, attachReplyFooters, type FooterCache } from '../../rows/replyFooters.ts';
import { PictureFolder } from '../../chat/markdown/TextPicture.tsx';
import { ChatPane } from '../../chat/transcript/ChatPane.tsx';
import { ReplyFooter } from '../../chat/transcript/ReplyFooter.tsx';
import type { TranscriptListProps } from '../../chat/transcript/TranscriptList.tsx';
import { useImagePreviews, useRowsWithPreviews } from '../../chat/transcript/useMcpImagePreviews.ts';
import type { ReplyRow, TranscriptRow } from '../../rows/types.ts';
import { isSummaryMessage } from '../../../protocol/conversation/messages.ts';
import { useScrollFollow } from '../../kit/scrolling/useScrollFollow.ts';
import type { Conversation } from '../../state/data/appState.ts';
import type { AppStore } from '../../state/app/appStore.ts';
import { openEdit } from '../../state/messages/messageEdits.ts';
import {
  currentRecord,
  fileList,
  isCurrentRunning,
  maxImages,
  obstacleToChanges,
  shownError,
  takesImages,
  workspaceRoot,
} from '../../state/data/selectors.ts';
import { runningRows, settledRows } from '../../state/data/shownRows.ts';
import { HeldContext, useApp, useAppStore } from '../../state/app/useApp.ts';
import { ErrorBanner } from './ErrorBanner.tsx';
import { useComposerProps } from './useComposerProps.ts';
import { useShellView } from './useShellView.ts';
import { focusComposer } from '../../keyboard/typeToComposer.ts';

/** The open conversation: its transcript, and the composer below. */
export function ConversationView({ transcriptRef }: { transcriptRef: RefObject<HTMLElement | null> }) {
  const app = useAppStore();
  const conversation = useApp(state => state.currentConversation)!;
  const { id } = conversation;
  const isRunning = useApp(isCurrentRunning);
  const messages = useShownRows(conversation, isRunning);
  const lastRow = messages.at(-1);

  const { awayFromBottom, scrollToBottom, captureReadingPosition } = useScrollFollow({
    scrollContainerRef: transcriptRef,
    sessionId: id,
    content: messages,
    enabled: messages.length > 0,
    instant: isRunning || (lastRow !== undefined && 'streaming' in lastRow && lastRow.streaming === true),
    restorePosition: useApp(state => state.readingPositions.get(id) ?? null),
  });
  useShellView(useMemo(() => ({ captureReadingPosition }), [captureReadingPosition]));

  // The first message has been sent from another composer, which has taken the focus with it.
  useEffect(() => {
    if (document.activeElement === document.body) focusComposer();
  }, [id]);

  const [handlers] = useState(() => transcriptHandlers(app, scrollToBottom));
  const composerProps = useComposerProps();
  const summarized = useMemo(() => conversation.messages.some(isSummaryMessage), [conversation.messages]);
  const forkBanner = useApp(state => currentRecord(state).forkBanner);
  return (
    <PictureFolder value={useApp(workspaceRoot)}>
      <ChatPane
        isRunning={isRunning}
        inert={useContext(HeldContext)}
        chatViewKey={id}
        chatViewProps={{
          ...handlers,
          messages,
          changeObstacle: useApp(obstacleToChanges),
          signingIn: useApp(state => state.signingIn),
          sessionSummarized: summarized,
          editingMessageId: useApp(state => openEdit(state)?.messageId ?? null),
          editDraft: useApp(state => openEdit(state)?.draft),
          begunEdits: useApp(state => state.messageEdits),
          fileList: useApp(fileList),
          findMentions: app.composer.findMentions,
          imageSupport: useApp(takesImages),
          maxImages: useApp(maxImages),
          slashCatalog: useApp(state => state.slashCatalog),
          showForkBanner: forkBanner !== undefined,
          forkBannerBeforeMessageId: forkBanner ?? null,
        }}
        chatBoxKey={id}
        chatBoxProps={{
          ...composerProps,
          onSend(text, message) {
            const isSent = composerProps.onSend(text, message);
            if (isSent !== false) scrollToBottom();
            return isSent;
          },
          onQueueSendNow(id) {
            composerProps.onQueueSendNow?.(id);
            scrollToBottom();
          },
        }}
        scrollContainerRef={transcriptRef}
        jumpToBottom={{ visible: awayFromBottom, onClick: scrollToBottom, working: isRunning }}
        error={useApp(shownError) && <ErrorBanner onRetried={scrollToBottom} />}
      />
    </PictureFolder>
  );
}

/** While a turn runs, only its own rows are made anew with every word. */
function useShownRows({ id, messages }: Conversation, isRunning: boolean): TranscriptRow[] {
  const [footers] = useState((): FooterCache => new WeakMap());
  const previews = useImagePreviews(id);
  const settled = useRowsWithPreviews(useApp(settledRows), previews);
  const running = useRowsWithPreviews(useApp(runningRows), previews);
  const replies = useMemo(() => finalRepliesByTurn(messages), [messages]);
  const withFooters = useMemo(
    () =>
      attachReplyFooters(
        settled,
        replies,
        id,
        { lastTurnRunning: isRunning, forkBlocked: isRunning },
        footers,
      ),
    [settled, replies, id, isRunning, footers],
  );
  return useMemo(
    () => (running.length > 0 ? [...withFooters, ...running] : withFooters),
    [withFooters, running],
  );
}

/** The same functions for good, so that no row is drawn again for them. */
function transcriptHandlers(app: AppStore, scrollToBottom: () => void) {
  const { runs, edits, actions, prompts, references } = app;
  return {
    renderReplyFooter: ({ turnFooter }: ReplyRow) =>
      turnFooter && (
        <ReplyFooter
          footer={turnFooter}
          onCopy={references.handleCopyAskMessage}
          onFork={actions.forkFromMessage}
        />
      ),
    onCopyAsk: references.handleCopyAskMessage,
    onStartEditAsk: edits.start,
    onCancelEditAsk: edits.end,
    onSaveEditAsk(rowId, edit) {
      if (runs.editAndResend(rowId, edit)) scrollToBottom();
    },
    onLeaveEditAsk: edits.keepDraft,
    onForkFromAsk: actions.forkFromMessage,
    onDismissForkBanner: actions.dismissForkBanner,
    onDismissAuthCard: runs.dismissAuthCard,
    onDismissLimitCard: runs.dismissLimitCard,
    onSwitchToAuto: runs.switchToAuto,
    onPlanApprovalDecision(rowId, decision) {
      prompts.handlePlanDecision(rowId, decision);
      if (decision === 'implement') scrollToBottom();
    },
    onPlanQuestionAnswered: prompts.answerPlanQuestion,
  } satisfies Partial<TranscriptListProps>;
}
