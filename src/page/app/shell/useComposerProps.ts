/*
 * Gathers what the composer needs from the store into one props object: handlers that act on the
 * app, and values read through useApp. The handlers are tied to the id of the conversation shown
 * at render, because some of them may be called after another one has been opened. The rest is
 * read anew with each render.
 */
import { useMemo } from 'react';
import type { ChatComposerProps } from '../../chat/composer/ChatComposer.tsx';
import type { AppShellState } from '../../state/data/appState.ts';
import { composerActions } from '../../state/app/panels.ts';
import {
  activeMode,
  activeModel,
  activeModelEntry,
  activeModelProfile,
  contextUsage,
  currentRecord,
  enabledModels,
  isCurrentRunning,
  maxImages,
  newWorktreeBaseBranch,
  offeredModelProfiles,
  takesImages,
} from '../../state/data/selectors.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';

/** The composer of the open conversation, the same on the welcome screen and below a transcript. */
export function useComposerProps(): ChatComposerProps {
  const app = useAppStore();
  const conversation = useApp(state => state.currentConversation);
  // Null while no conversation is open, as on a fresh welcome screen.
  const id = conversation?.id ?? null;
  // The handlers keep their identity until the app or the conversation changes, so typing or a
  // running reply doesn't replace them.
  const handlers = useMemo(() => {
    // Asks the store at the time of the call, not at render. With no conversation it is false,
    // since undefined is not null.
    const isCurrent = () => app.get().currentConversation?.id === id;
    // Methods are handed over without their object, so they have to work without being called on
    // it.
    return {
      onSend: app.runs.sendFromComposer,
      // Goes to the conversation named by the caller, which need not be the open one any more.
      onLateError: (errorText: string, sessionId: string) => app.changeRecord(sessionId, { errorText }),
      onStop: () => {
        // A stop that comes after a switch would otherwise end the run of the wrong conversation.
        if (isCurrent()) app.runs.stopRun();
      },
      // Passes the id from render, so the action stays with the conversation it was chosen in.
      onAction: (actionId: string, text = '') => app.panels.runComposerAction(actionId, text, id),
      onDraftChange: app.composer.onDraftChange,
      onAddMention: app.composer.onAddMention,
      onRemoveMention: app.composer.onRemoveMention,
      onAddImage: app.composer.onAddImage,
      onRemoveImage: app.composer.onRemoveImage,
      onComposerRestoreHandled: app.composer.onComposerRestoreHandled,
      onComposerInsertHandled: app.composer.onComposerInsertHandled,
      onAgentChange: app.preferences.onAgentChange,
      onModelChange: app.preferences.onModelChange,
      onQueueEdit: app.queue.editQueuedMessage,
      onQueueRemove: app.queue.removeQueuedMessage,
      onQueueReorder: app.queue.reorderQueuedMessage,
      onQueueSendNow: app.queue.sendQueuedMessageNow,
    };
  }, [app, id]);
  // Read once for two props, the model's details and its context limit, so both come from the same
  // entry.
  const modelEntry = useApp(activeModelEntry);
  const slashCatalog = useApp(state => state.slashCatalog);
  // Many values below are hook calls. They have to run in the same order at each render, so none
  // may be moved behind a condition or an early return.
  return {
    ...handlers,
    // The choice of a new worktree goes with the welcome screen. Without it the agent would work in the wrong folder.
    onSendLater: useApp(newWorktreeBaseBranch) ? undefined : app.leftComposer.send,
    loading: useApp(isCurrentRunning),
    stopping: useApp(state => currentRecord(state).run.kind === 'stopping'),
    draftSessionId: id,
    draftText: conversation?.composerDraftText ?? '',
    draftReferences: conversation?.composerDraftReferences,
    tabs: conversation?.tabs,
    messageQueue: conversation?.messageQueue,
    queueSendNowPendingId: useApp(state => state.queueSendNowPendingId),
    images: useApp(state => state.composerImages),
    imageSupport: useApp(takesImages),
    maxImages: useApp(maxImages),
    composerRestoreRequest: useApp(state => state.composerRestoreRequest),
    composerInsertRequest: useApp(({ composerInsertRequests }) =>
      composerInsertRequests.find(({ sessionId }) => sessionId === id),
    ),
    findMentions: app.composer.findMentions,
    agent: useApp(activeMode),
    model: useApp(activeModel),
    models: useApp(enabledModels),
    modelProfiles: useApp(offeredModelProfiles),
    activeModelMeta: modelEntry,
    activeModelProfile: useApp(activeModelProfile),
    modelConfigsByBase: useApp((state: AppShellState) => state.modelConfigsByBase),
    contextUsage: useApp(contextUsage),
    maxContextTokens: modelEntry?.maxContextTokens,
    slashCommands: slashCatalog.commands,
    slashSkills: slashCatalog.skills,
    additionalActions: useApp(composerActions),
  };
}
