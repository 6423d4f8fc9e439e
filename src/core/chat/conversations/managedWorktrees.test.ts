/*
 * Archives and reopens conversations that live in real Git worktrees and checks on disk whether
 * the folder goes and comes back. The helper builds a host with the real worktree functions,
 * terminals and command tracking, makes a conversation through createWorktreeSession and returns
 * closures bound to its folder. The tests flip the archived flag through these and then look at
 * the folder, the branch or the error text. The table at the end starts one use of the worktree at
 * a time, expects archiving to spare it, ends the use and expects the folder to go.
 */
import { execFileSync } from 'node:child_process';
import { access, readFile, rename, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { noAgentTools, noWorkspaceServices } from '../../../../testing/chatNeighbours.ts';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { foldersOfRunningCommands, runTerminalCommand } from '../../tools/shell/backgroundShellManager.ts';
import {
  createGeneratedGitWorktree,
  listGitWorktrees,
  removeUnusedManagedGitWorktree,
  restoreManagedGitWorktree,
} from '../../workspace/git/gitWorktrees.ts';
import { TerminalManager } from '../../workspace/terminals/terminalManager.ts';
import { requireWorkspaceFolder } from './managedWorktrees.ts';
import { createWorktreeSession } from './newSessions.ts';
import { saveSessionUiState } from './sessionUiState.ts';

/** A conversation in a worktree of its own. */
async function worktreeConversation(prepare: (root: string) => Promise<void> = async () => {}) {
  const terminals = new TerminalManager();
  // Registered before anything is set up, so that no shell outlives a test whose later steps fail.
  onTestFinished(() => terminals.killAll());
  const { host } = await chatHostForTest({
    tools: { ...noAgentTools, foldersOfRunningCommands },
    workspace: {
      ...noWorkspaceServices,
      createGeneratedGitWorktree,
      listGitWorktrees,
      removeUnusedManagedGitWorktree,
      restoreManagedGitWorktree,
      terminals,
    },
  });
  const { root, sh } = await repositoryWith({ 'a.txt': 'One\n' });
  // This runs before the worktree is made, so createWorktreeSession already resolves the root as
  // the callback left it.
  await prepare(root);
  const session = await createWorktreeSession(host, { projectRoot: root, baseBranch: 'main' });
  const { id, workspaceRoot } = session;
  return {
    host,
    root,
    terminals,
    session,
    sh,
    // Git runs inside the worktree itself, so this throws while the folder is removed.
    git: (...args: string[]) =>
      execFileSync('git', args, { cwd: workspaceRoot, encoding: 'utf8', stdio: 'pipe' }),
    archive: (archived: boolean) => saveSessionUiState(host, id, { archived }),
    isThere: () =>
      access(workspaceRoot).then(
        () => true,
        () => false,
      ),
  };
}

test('a conversation that comes back from the archive has its worktree again, on the branch that it had', async () => {
  const { session, git, archive, isThere, host, sh } = await worktreeConversation();
  // The second round starts from the first one's branch and expects the new name, so the branch
  // must be the one checked out at archiving, not the one the worktree began with.
  for (const branch of ['mine', 'main-2']) {
    git('switch', '-qc', branch);
    // A commit of its own keeps the other branch names off the tip; otherwise %D would list them
    // too.
    git('commit', '-q', '--allow-empty', '-m', `On ${branch}`);
    await archive(true);
    expect(await isThere()).toBe(false);
    await archive(false);
    // The arrow shows that the branch is checked out. A detached HEAD at the same commit would
    // print "HEAD, mine".
    expect(git('log', '-1', '--format=%D %s').trim()).toBe(`HEAD -> ${branch} On ${branch}`);
  }
  expect(await readFile(join(session.workspaceRoot, 'a.txt'), 'utf8')).toBe('One\n');

  // One that is not restored, or could not be, gets it with its next message.
  await archive(true);
  // The conversation is still archived here: requireWorkspaceFolder goes by the kind and paths of
  // the session and tries to restore before it looks for the folder.
  await requireWorkspaceFolder(host, session);
  expect(await isThere()).toBe(true);

  await archive(true);
  // Git lets the branch be deleted because no worktree has it checked out now. Expiring the reflog
  // and pruning also take its commit, so nothing is left to check out.
  sh('git branch -qD main-2; git reflog expire --expire=now --all; git gc -q --prune=now');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Reopening resolves even though the worktree can't be restored; the reason reaches the user
  // with the next requireWorkspaceFolder.
  await archive(false);
  await expect(requireWorkspaceFolder(host, session)).rejects.toThrow(
    `The folder ${session.workspaceRoot} is missing. It could not be checked out again: Its branch main-2 was deleted.`,
  );
});

test('the worktree of an archived conversation is removed also after its project was moved back', async () => {
  // With a link at the root, realpath makes the conversation's project root the ".disk" path,
  // which no longer exists once the folder is moved back.
  const { root, host, archive, isThere } = await worktreeConversation(async root => {
    await rename(root, `${root}.disk`);
    await symlink(`${root}.disk`, root);
  });
  await host.sessions.listSessionSummaries(root);
  // This removes the link and leaves the folder it points to.
  await rm(root);
  await rename(`${root}.disk`, root);
  await archive(true);
  expect(await isThere()).toBe(false);
  await archive(false);
  expect(await isThere()).toBe(true);
});

type WorktreeConversation = Awaited<ReturnType<typeof worktreeConversation>>;

// Each entry begins one use and resolves to the function that ends it.
test.each<[string, (place: WorktreeConversation) => Promise<() => unknown>]>([
  [
    'a side chat of another conversation',
    async ({ host: { state, sessions }, session: { workspaceRoot } }) => {
      const other = await sessions.createSession({ workspaceRoot });
      // Archived, so that the run is what holds the folder and not the conversation as such.
      await sessions.saveSession({ ...other, archived: true });
      state.sideRuns.set('run', other.id);
      return () => state.sideRuns.delete('run');
    },
  ],
  [
    'a background command',
    async ({ session: { workspaceRoot } }) => {
      const args = { command: 'sleep 60', is_background: true };
      const { pid } = (await runTerminalCommand(args, workspaceRoot, {})) as { pid: number };
      // A negative number signals the whole process group, so the sleep ends along with its shell.
      return () => process.kill(-pid);
    },
  ],
  [
    'a program in a terminal',
    async ({ terminals, session: { workspaceRoot } }) => {
      const { id } = terminals.create(workspaceRoot, { ownerSessionId: 'any' });
      // The shell has to come to rest first, or its own startup could pass for the program at
      // work.
      await expect.poll(() => terminals.isAtWork(id)).toBe(false);
      terminals.write(id, 'cat\n');
      await expect.poll(() => terminals.isAtWork(id)).toBe(true);
      // End of input finishes cat but leaves the shell open, and an idle shell does not hold the
      // worktree.
      return () => terminals.write(id, '\x04');
    },
  ],
  [
    'a job in the background of a terminal',
    async ({ terminals, session: { workspaceRoot } }) => {
      const { id } = terminals.create(workspaceRoot, { ownerSessionId: 'any' });
      await expect.poll(() => terminals.isAtWork(id)).toBe(false);
      // The shell drops the inner quotes and prints "started", while the echoed input still has
      // them. The poll below therefore matches the output and not the typed line.
      terminals.write(id, 'sleep 60 & echo sta""rted\n');
      await expect.poll(() => terminals.getBuffer(id)).toContain('started');
      return () => terminals.write(id, 'kill $!\n');
    },
  ],
  [
    "another project's conversation",
    async ({ host: { sessions }, session: { workspaceRoot } }) => {
      const other = await sessions.createSession({ workspaceRoot });
      await sessions.saveSession(other);
      return () => sessions.clearSession(other.id);
    },
  ],
  [
    'a project',
    async ({ host: { repositories }, session: { workspaceRoot } }) => {
      const { id } = await repositories.ensure(join(workspaceRoot, '.'));
      return () => repositories.remove(id);
    },
  ],
])('archiving takes no worktree from under %s', async (_worker, begin) => {
  const conversation = await worktreeConversation();
  const { archive, isThere } = conversation;
  const end = await begin(conversation);
  await archive(true);
  expect(await isThere()).toBe(true);
  await end();
  // A signal or keystroke takes effect a little later, and cleanup runs on archiving, so each
  // attempt archives again.
  await expect
    .poll(async () => {
      await archive(true);
      return isThere();
    })
    .toBe(false);
  // Idle terminals in the folder are killed once the worktree is gone.
  expect(conversation.terminals.list()).toEqual([]);
});
