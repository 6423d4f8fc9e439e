import { useContext } from 'react';
import { ChevronDown, Folder } from 'lucide-react';
import { ChatComposer } from '../../chat/composer/ChatComposer.tsx';
import { Button } from '../../kit/Button.tsx';
import { Icon } from '../../kit/Icon.tsx';
import { Logo } from '../Logo.tsx';
import { WorkspaceStatus } from '../overview/WorkspaceStatus.tsx';
import {
  hasUnsavedFiles,
  newWorktreeBaseBranch,
  repositoriesOf,
  selectedRepository,
  workspaceRoot,
} from '../../state/selectors.ts';
import { HeldContext, useApp, useAppStore } from '../../state/useApp.ts';
import { isBusy } from './centreContent.ts';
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
    busy: useApp(isBusy),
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
            <WorkspaceStatus welcome workspaceRoot={root} {...statusProps} {...workspaceActions} />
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
  const choose = (id: string) =>
    void app.actions.createConversation(repositories.find(repository => repository.id === id));
  return (
    <label className="project-selector picker">
      <Icon of={Folder} size={14} />
      <span className="picker-label">{selected.name}</span>
      <Icon of={ChevronDown} size={14} />
      <select
        aria-label="Project"
        value={selected.id}
        disabled={useApp(isBusy)}
        onChange={({ target }) => choose(target.value)}
      >
        {repositories.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}
