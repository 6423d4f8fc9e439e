/*
 * Lists the projects with their conversations beneath them, and offers the buttons for a new agent
 * and for opening a folder. It keeps no state of its own: the snapshot it is given decides what is
 * marked, and each click is passed to the workspace.
 */
import { Folder, FolderOpen, FolderPlus, SquarePen } from 'lucide-react';
import { Icon } from '../kit/Icon.tsx';
import type { Workspace, WorkspaceState } from './workspace.ts';
import './Sidebar.css';

export function Sidebar({ state, workspace }: { state: WorkspaceState; workspace: Workspace }) {
  // New Agent selects the current project once more and is disabled while there is none. The note
  // about missing projects waits for `ready`, so it doesn't appear while the list is merely not
  // loaded.
  return (
    <nav className="sidebar" aria-label="Projects and conversations">
      <button
        type="button"
        disabled={!state.projectId}
        onClick={() => state.projectId && workspace.selectProject(state.projectId)}
      >
        <Icon of={SquarePen} />
        <span>New Agent</span>
      </button>
      <button type="button" onClick={() => void workspace.openFolder()}>
        <Icon of={FolderPlus} />
        <span>Open Folder</span>
      </button>
      <h2>Projects</h2>
      {state.ready && !state.projects.length && <p>No projects yet</p>}
      {state.projects.map(project => {
        // Conversations keep the order they have in the state. One whose project is not in the
        // list appears nowhere.
        const conversations = state.conversations.filter(({ projectId }) => projectId === project.id);
        // The project of an open conversation still gets the open folder, but `aria-current` goes
        // to the conversation alone. The project's button has it only when no conversation is
        // selected, so the two are not marked together.
        const shown = project.id === state.projectId;
        return (
          <section key={project.id} aria-label={project.name}>
            <button
              type="button"
              className="project"
              title={project.workspaceRoot}
              aria-current={shown && !state.conversationId ? 'page' : undefined}
              onClick={() => workspace.selectProject(project.id)}
            >
              <Icon of={shown ? FolderOpen : Folder} />
              <span>{project.name}</span>
            </button>
            {conversations.map(conversation => (
              <button
                type="button"
                key={conversation.id}
                className="conversation"
                aria-current={conversation.id === state.conversationId ? 'page' : undefined}
                onClick={() => workspace.selectConversation(conversation)}
              >
                <span>{conversation.title}</span>
                {conversation.running && <b className="spinner" role="img" aria-label="Running" />}
              </button>
            ))}
          </section>
        );
      })}
    </nav>
  );
}
