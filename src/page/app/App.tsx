/*
 * Lays out the whole window: the sidebar, and beside it either the open conversation or a welcome
 * screen. Everything shown is derived from one snapshot of the workspace, which React reads again
 * when the workspace reports a change. What the user does goes back as calls on the workspace, so
 * the only way to a new picture is a new snapshot.
 */
import { useSyncExternalStore } from 'react';
import { X } from 'lucide-react';
import { Composer } from '../chat/Composer.tsx';
import { Transcript } from '../chat/Transcript.tsx';
import { Button, IconButton } from '../kit/Button.tsx';
import { Icon } from '../kit/Icon.tsx';
import { Logo } from './Logo.tsx';
import { Sidebar } from './Sidebar.tsx';
import type { Workspace } from './workspace.ts';
import './App.css';

export function App({ workspace }: { workspace: Workspace }) {
  // Both functions are handed over without their object, so they must work without `this`. React
  // also needs `get` to return the same object until something has changed, or it would render
  // without end.
  const state = useSyncExternalStore(workspace.subscribe, workspace.get);
  const project = state.projects.find(({ id }) => id === state.projectId);
  const conversation = state.conversations.find(({ id }) => id === state.conversationId);
  // The conversation's own error goes first; an empty one gives way to the general error.
  const error = conversation?.error || state.error;

  const banner = error && (
    <div className="error-banner" role="alert">
      <span>{error}</span>
      <IconButton name="Dismiss error" onClick={() => workspace.dismissError()}>
        <Icon of={X} />
      </IconButton>
    </div>
  );
  // The key gives each conversation a fresh composer, so nothing held in its state moves to
  // another one. Without a conversation the project's id takes that part. Without a project there
  // is no composer, and the welcome screen offers Open Folder instead.
  const composer = project && (
    <Composer
      key={conversation?.id ?? project.id}
      running={conversation?.running ?? false}
      onSend={text => workspace.send(text)}
      onStop={() => conversation && workspace.stop(conversation.id)}
    />
  );

  // With no conversation, the main area stays empty until the state is ready, so the invitation to
  // add a repository doesn't flash up before the projects are known.
  return (
    <div className="app">
      <Sidebar state={state} workspace={workspace} />
      <main>
        {conversation ? (
          <>
            <header className="thread-header">
              <h1>{conversation.title}</h1>
              <small>{project?.name}</small>
            </header>
            <Transcript
              messages={conversation.messages}
              status={conversation.running ? conversation.status || 'Working' : ''}
            />
            <div className="column">
              {banner}
              {composer}
            </div>
          </>
        ) : (
          state.ready && (
            <div className="welcome column">
              <Logo />
              <h1>
                {project ? `What should we work on in ${project.name}?` : 'Add a repository to get started.'}
              </h1>
              <p>
                {project
                  ? 'Ask a question, or describe the change you want.'
                  : 'Choose a folder of yours. Nothing in it changes until you ask for it.'}
              </p>
              {banner}
              {composer ?? (
                <Button primary onClick={() => void workspace.openFolder()}>
                  Open Folder
                </Button>
              )}
            </div>
          )
        )}
      </main>
    </div>
  );
}
