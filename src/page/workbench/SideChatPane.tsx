import { useMemo, useState } from 'react';
import { sideRunId } from '../../protocol/conversation/sideChats.ts';
import { BackgroundTasksContext } from '../chat/cards/backgroundTasks.ts';
import { useBackgroundTasks } from '../chat/cards/useBackgroundTasks.ts';
import { PictureFolder } from '../chat/markdown/TextPicture.tsx';
import { MemoSideChatView } from '../chat/sideChat/SideChatView.tsx';
import type { TranscriptRow } from '../rows/types.ts';
import {
  activeMode,
  activeModel,
  enabledModels,
  fileList,
  modelCatalog,
  offeredModelProfiles,
  workspaceName,
  workspaceRoot,
} from '../state/data/selectors.ts';
import { useApp, useAppStore } from '../state/app/useApp.ts';

const NO_ROWS: TranscriptRow[] = [];

/** A side chat of the open conversation. */
export function SideChatPane({ sessionId, child }: { sessionId: string; child: string }) {
  const app = useAppStore();
  const runId = sideRunId(sessionId, child);
  const allApprovals = useApp(state => state.openApprovals);
  const openApprovals = useMemo(
    () => [...allApprovals.values()].filter(prompt => prompt.sessionId === runId),
    [allApprovals, runId],
  );
  const slashCatalog = useApp(state => state.slashCatalog);
  const [takesFocus] = useState(app.workbench.takesFocus);
  const [onWorkspaceEdit] = useState(() => () => void app.files.reload({ skipsImages: true }));
  const [onSignedOut] = useState(() => () => app.signOut());
  const root = useApp(workspaceRoot);
  const { tasks } = useBackgroundTasks(sessionId, false);
  return (
    <PictureFolder value={root}>
      <BackgroundTasksContext value={tasks}>
        <MemoSideChatView
          sessionId={sessionId}
          child={child}
          takesFocus={takesFocus}
          initialMode={useApp(activeMode)}
          initialModel={useApp(activeModel)}
          approvalRows={useApp(state => state.conversations.get(runId)?.liveRows ?? NO_ROWS)}
          openApprovals={openApprovals}
          onPlanQuestionAnswered={app.prompts.answerPlanQuestion}
          models={useApp(enabledModels)}
          modelCatalog={useApp(modelCatalog)}
          modelProfiles={useApp(offeredModelProfiles)}
          workspaceRoot={root}
          workspaceName={useApp(workspaceName)}
          workspaceVersion={useApp(state => state.workspaceVersion)}
          fileList={useApp(fileList)}
          findMentions={app.composer.findMentions}
          slashCommands={slashCatalog.commands}
          slashSkills={slashCatalog.skills}
          slashCatalog={slashCatalog}
          onWorkspaceEdit={onWorkspaceEdit}
          onSignedOut={onSignedOut}
          onCopy={app.references.handleCopyAskMessage}
        />
      </BackgroundTasksContext>
    </PictureFolder>
  );
}
