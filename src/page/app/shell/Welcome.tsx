import { useContext, useMemo } from 'react';
import { Folder } from 'lucide-react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { ChatComposer } from '../../chat/composer/ChatComposer.tsx';
import { Button } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { MenuRadioItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { Logo } from '../Logo.tsx';
import { WorkspaceChoice } from '../overview/WorkspaceChoice.tsx';
import { ProjectName } from '../ProjectName.tsx';
import { nameWithPlace, projectPlaces } from '../projectPlaces.ts';
import {
  hasUnsavedFiles,
  newWorktreeBaseBranch,
  repositoriesOf,
  selectedRepository,
  workspaceRoot,
} from '../../state/data/selectors.ts';
import { HeldContext, useApp, useAppStore } from '../../state/app/useApp.ts';
import { isBusy, obstacleToSwitch } from './centreContent.ts';
import { ErrorBanner } from './ErrorBanner.tsx';
import { useComposerProps } from './useComposerProps.ts';
import { useWorkspaceActions } from './useWorkspaceActions.ts';
import './Welcome.css';

/** Where a conversation begins, or the first project. */
export function Welcome() {
  const app = useAppStore();
  const repository = useApp(selectedRepository);
  const hasConversation = useApp(state => state.currentConversation !== null);
  const composerProps = useComposerProps();
  const workspaceActions = useWorkspaceActions();
  const root = useApp(workspaceRoot);
  const statusProps = {
    busy: useApp(obstacleToSwitch),
    dirty: useApp(hasUnsavedFiles),
    newWorktreeBaseBranch: useApp(newWorktreeBaseBranch),
  };
  const question = repository?.name
    ? `What should we work on in ${repository.name}?`
    : 'What should we work on?';
  return (
    <div className="welcome" inert={useContext(HeldContext)}>
      <Logo />
      <h1>{repository ? question : 'Add a repository to get started.'}</h1>
      {hasConversation && <p>Ask a question, or describe the change you want.</p>}
      <ErrorBanner />
      {repository && (
        <div className="welcome-tray">
          <ProjectSelector />
          {hasConversation && root && (
            <WorkspaceChoice
              workspaceRoot={root}
              projectRoot={repository.workspaceRoot}
              {...statusProps}
              {...workspaceActions}
            />
          )}
        </div>
      )}
      {hasConversation ? (
        <div className="welcome-composer">
          <ChatComposer key={composerProps.draftSessionId} {...composerProps} />
        </div>
      ) : repository ? (
        // The last one has been archived or deleted, or couldn't be opened. A message would have nowhere to go.
        <Button primary onClick={() => void app.actions.createConversation(repository)}>
          New conversation
        </Button>
      ) : (
        <Button primary onClick={() => void app.selection.addRepository()}>
          Open Folder
        </Button>
      )}
    </div>
  );
}

function ProjectSelector() {
  const app = useAppStore();
  const repositories = useApp(repositoriesOf);
  const selected = useApp(selectedRepository)!;
  const menu = useContextMenu();
  const places = useMemo(() => projectPlaces(repositories), [repositories]);
  const nameOf = ({ id, name }: RepositoryGroup) => <ProjectName name={name} place={places.get(id)} />;
  return (
    <>
      <PickerButton
        aria-label={`Project: ${nameWithPlace(selected.name, places.get(selected.id))}`}
        aria-expanded={menu.state !== null}
        disabled={useApp(isBusy)}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <Icon of={Folder} size={14} />
        <span className="picker-label">{nameOf(selected)}</span>
      </PickerButton>
      {menu.state && (
        <PopupMenu {...menu.state} label="Project" width={300} onDismiss={menu.close}>
          {repositories.map(repository => (
            <MenuRadioItem
              key={repository.id}
              icon={<Icon of={Folder} />}
              label={nameOf(repository)}
              title={repository.workspaceRoot}
              selected={repository.id === selected.id}
              onClick={() => {
                menu.close();
                if (repository.id !== selected.id) void app.actions.createConversation(repository);
              }}
            />
          ))}
        </PopupMenu>
      )}
    </>
  );
}
