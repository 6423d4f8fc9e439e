/*
 * Surrounds an empty middle with the application's sidebar, account box, title bar and overviews,
 * and keeps in local state what they would otherwise get from the application. Actions on
 * conversations go through change, which rebuilds the repository list, so that the sidebar shows
 * their effect. Actions that have no effect here go to report, which lists them in the middle. The
 * word in the address decides the starting data and whether someone is signed in.
 */
import { useMemo, useState } from 'react';
import type { RepositoryGroup } from '../../src/protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../src/protocol/conversation/conversation.ts';
import type { SideChatListEntry } from '../../src/protocol/conversation/sideChats.ts';
import { AccountBox } from '../../src/page/app/account/AccountBox.tsx';
import { OverviewToggle } from '../../src/page/app/overview/OverviewToggle.tsx';
import { useBackgroundTasks } from '../../src/page/chat/cards/useBackgroundTasks.ts';
import { WorkspaceChoice } from '../../src/page/app/overview/WorkspaceChoice.tsx';
import { WorkspaceOverview } from '../../src/page/app/overview/WorkspaceOverview.tsx';
import { Sidebar } from '../../src/page/app/sidebar/Sidebar.tsx';
import type { SessionTarget } from '../../src/page/state/store/conversationList.ts';
import { WindowsTitleBar } from '../../src/page/app/titleBar/WindowsTitleBar.tsx';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { manyProjects, sampleProjects } from './projects.ts';
import './Surfaces.css';

const sideChats: SideChatListEntry[] = [
  { id: 'side-chat', title: 'What does the offset mean?', activity: 2 },
  {
    id: 'side-chat-2',
    title: 'How do other clients resume an upload that was cut off half way?',
    activity: 1,
  },
];

/** The sidebar, the overview and the title bar around an empty middle. After "surfaces/" the address says how much
 *  there is to show: "empty", "many" or, without a word, a usual day's work. */
export function Surfaces() {
  const amount = location.hash.split('/')[1];
  // Built once by the initializer, since later edits to the sample data live in this state and a
  // rebuild would lose them.
  const [repositories, setRepositories] = useState(() =>
    amount === 'empty' ? [] : amount === 'many' ? manyProjects() : sampleProjects(),
  );
  // This id and the session's below name the sample entries that are selected at the start; they
  // are set whatever the amount.
  const [repositoryId, setRepositoryId] = useState('harbour');
  const [sessionId, setSessionId] = useState('retry');
  // With "many" every repository starts open, otherwise the two named ones. The set is replaced
  // and never changed in place, because React compares by identity and would miss a change within
  // the same set.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(
    () => new Set(amount === 'many' ? repositories.map(({ id }) => id) : ['harbour', 'notes']),
  );
  // While this is true the sidebar gets no active session, though sessionId is kept; choosing a
  // repository or a session turns it off again.
  const [pluginsOpen, setPluginsOpen] = useState(false);
  const [signedIn, setSignedIn] = useState(amount !== 'empty');
  const [baseBranch, setBaseBranch] = useState('');
  const [overviewShown, setOverviewShown] = useState(true);
  const [events, setEvents] = useState<string[]>([]);
  // Whether the overview is shown is passed along as well, so the hook knows when its tasks are in
  // view. The tasks feed both the count of running ones on the toggle and the first overview.
  const { tasks, stop } = useBackgroundTasks(amount === 'empty' ? '' : 'busy', overviewShown);
  // Made once, so that the sidebar gets the same set on each render. It serves as both the running
  // and the working sessions.
  const runningSessions = useMemo(() => new Set(['retry', 'import']), []);

  // Puts the newest first and keeps eight, so the ninth report pushes out the oldest.
  const report = (text: string) => setEvents(known => [text, ...known].slice(0, 8));
  // Goes through the sessions of all repositories. One that does not match is kept as the same
  // object, one that matches gets a copy with the fields laid over it, and with null for the
  // fields it is dropped, since flatMap flattens the empty array away. Of sessions a, b and c, a
  // match on b with null leaves a and c. The caller that archives a whole repository matches by
  // object and not by id, so the repository it is given has to come from the current list.
  const change = (
    matches: (session: DesktopSessionSummary) => boolean,
    fields: Partial<DesktopSessionSummary> | null,
  ) =>
    setRepositories(known =>
      known.map(repository => ({
        ...repository,
        sessions: repository.sessions.flatMap(session =>
          !matches(session) ? session : fields ? { ...session, ...fields } : [],
        ),
      })),
    );
  // Matches by id, so it still finds the session if its object has been replaced since the menu
  // was opened, as happens during the wait in renaming. Null deletes it.
  const changeOne = ({ session }: SessionTarget, fields: Partial<DesktopSessionSummary> | null) =>
    change(({ id }) => id === session.id, fields);
  // Without a session the active one stays as it was, and the repository alone is selected. The
  // repository is added to the open ones and never closed here; if it was open already, the set
  // takes no second entry.
  const select = (repository: RepositoryGroup, session?: DesktopSessionSummary) => {
    setRepositoryId(repository.id);
    if (session) setSessionId(session.id);
    setPluginsOpen(false);
    setExpanded(ids => new Set([...ids, repository.id]));
  };

  return (
    <div className="surfaces">
      <WindowsTitleBar />
      <aside className="sidebar">
        <Sidebar
          repositories={repositories}
          selectedRepoId={repositoryId}
          activeSessionId={pluginsOpen ? undefined : sessionId}
          expandedRepoIds={expanded}
          runningSessions={runningSessions}
          workingSessions={runningSessions}
          unsavedSessionIds={[]}
          bootstrapping={false}
          pluginsOpen={pluginsOpen}
          onOpenPlugins={() => setPluginsOpen(true)}
          onToggleRepository={id =>
            setExpanded(ids => new Set(ids.has(id) ? [...ids].filter(each => each !== id) : [...ids, id]))
          }
          onSelectRepository={repository => select(repository)}
          onSelectSession={select}
          onCreateSession={({ name }) => report(`New conversation in ${name}`)}
          onRefresh={() => report('Refresh')}
          onAddRepository={() => report('Add a repository')}
          onSetAllRepositoriesExpanded={all =>
            setExpanded(new Set(all ? repositories.map(({ id }) => id) : []))
          }
          onMarkAllSessionsRead={() => change(() => true, { unread: false })}
          onSetSessionPinned={(target, pinned) => changeOne(target, { pinned })}
          onSetSessionArchived={(target, archived) => changeOne(target, { archived })}
          onSetSessionUnread={(target, unread) => changeOne(target, { unread })}
          onRenameSession={async (target, title) => {
            // The wait makes the time between entering a title and its acceptance visible.
            await new Promise(resolve => setTimeout(resolve, 300));
            // Thrown before the change, so the old title stays in the list and the sidebar gets a
            // rejected promise. Typing "Refused" as a title is the way to see how it deals with
            // that.
            if (title === 'Refused') throw new Error('This title is refused.');
            changeOne(target, { title });
          }}
          onRemote={({ session }) => report(`Remote control of ${session.title}`)}
          onForkSession={({ session }) => report(`Fork ${session.title}`)}
          onDeleteSession={async target => changeOne(target, null)}
          onSetRepositoryArchived={({ sessions }, archived) =>
            change(session => sessions.includes(session), { archived })
          }
          onRevealRepository={({ workspaceRoot }) => report(`Reveal ${workspaceRoot}`)}
          onCopyRepositoryPath={({ workspaceRoot }) => report(`Copy ${workspaceRoot}`)}
          onRemoveRepository={async ({ id }) =>
            setRepositories(known => known.filter(each => each.id !== id))
          }
        />
        <AccountBox
          signedIn={signedIn}
          user={{ email: 'mary-ann.lee@example.test' }}
          onOpenSettings={() => report('Settings')}
          onOpenBilling={() => report('Billing')}
          onOpenDocumentation={() => report('Documentation')}
          onOpenWhatsNew={() => report("What's new")}
          onSignIn={() => setSignedIn(true)}
          onSignOut={() => setSignedIn(false)}
        />
      </aside>
      <main>
        <header>
          <OverviewToggle
            shown={overviewShown}
            runningCount={tasks.filter(({ status }) => status === 'running').length}
            onToggle={() => setOverviewShown(!overviewShown)}
          />
        </header>
        <div className="surfaces-pickers">
          <WorkspaceChoice
            workspaceRoot="/home/me/harbour"
            busy=""
            dirty={false}
            newWorktreeBaseBranch={baseBranch || undefined}
            onOpenWorktree={async (path, label) => {
              // The choice labelled "Local" goes through and clears the base branch. Others fail
              // with their path in the message, before anything is set, so that the base branch
              // chosen so far remains.
              if (label !== 'Local') throw new Error(`error: ${path} is gone`);
              setBaseBranch('');
            }}
            onSelectNewWorktree={setBaseBranch}
            onNewWorktreeBaseBranchChange={setBaseBranch}
            onBranchChanged={() => report('Branch changed')}
          />
        </div>
        <output>
          {events.map((event, index) => (
            <p key={index}>{event}</p>
          ))}
        </output>
      </main>
      {overviewShown && (
        <aside className="surfaces-overviews" aria-label="Overview">
          {amount !== 'empty' && (
            <WorkspaceOverview
              workspaceRoot="/home/me/harbour-worktrees/uploads/harbour"
              busy=""
              dirty={false}
              remoteSessionId="busy"
              sideChats={sideChats}
              tasks={tasks}
              onOpenChanges={() => report('Open changes')}
              onOpenSideChat={({ title }) => report(`Open ${title}`)}
              onDeleteSideChat={({ title }) => report(`Delete ${title}`)}
              onOpenTask={({ taskId }) => report(`Open task ${taskId}`)}
              onStopTask={stop}
              onBranchChanged={() => report('Branch changed')}
            />
          )}
          {['/home/me/harbour', '/home/me/notes'].map(root => (
            <WorkspaceOverview
              key={root}
              workspaceRoot={root}
              busy=""
              dirty={false}
              onOpenChanges={() => report('Open changes')}
              onBranchChanged={() => report('Branch changed')}
            />
          ))}
        </aside>
      )}
      <TooltipLayer />
    </div>
  );
}
