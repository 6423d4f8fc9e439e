import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { normalizeMode, type DesktopSession } from '../../../protocol/conversation/conversation.ts';
import type { CreateSessionInput, CreateWorktreeSessionInput } from '../../../protocol/bridge/desktopApi.ts';
import { isSummaryMessage } from '../../../protocol/conversation/messages.ts';
import { pathOf, trimmedText } from '../../../protocol/values/values.ts';
import { getBootstrapInTime } from '../../service/backendCache.ts';
import { BackendClient } from '../../service/backendClient.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import { forkCompactedTranscript } from '../../storage/conversations/forkCompactedTranscript.ts';
import { forkMessages } from '../../storage/conversations/forkedMessages.ts';
import { sanitizeProtocolHistory } from '../../storage/conversations/historyLog.ts';
import { sameWorkspacePath } from '../../storage/identity.ts';
import { modelsOf, type ChatHost } from '../chatHost.ts';
import { cleanupUnusedManagedWorktree, reporter, whileNoRunIsActive } from './managedWorktrees.ts';
import { persistSession, requireSession } from '../sessionWrites.ts';

/** A conversation can do without the list of models: it then begins with the user's default. */
const MODELS_PATIENCE_MS = 1000;

type NewSessionHost = Pick<
  ChatHost,
  | 'state'
  | 'sessions'
  | 'repositories'
  | 'signIn'
  | 'gatewayAccounts'
  | 'workspace'
  | 'settings'
  | 'tools'
  | 'push'
  | 'isQuitting'
>;

/** Makes a conversation in a project folder or in one of its worktrees, and opens it. */
export async function createSession(
  host: NewSessionHost,
  input: CreateSessionInput,
): Promise<DesktopSession> {
  // Without a folder the application's own would become a project.
  if (!trimmedText(input.workspaceRoot)) throw new Error('Workspace root is required.');
  const config = await loadConfig();
  const workspaceRoot = await canonicalWorkspacePath(input.workspaceRoot);
  const projectRoot = input.projectRoot ? await canonicalWorkspacePath(input.projectRoot) : workspaceRoot;
  if (!sameWorkspacePath(projectRoot, workspaceRoot)) {
    const worktrees = await host.workspace.listGitWorktrees(projectRoot);
    if (!worktrees.some(({ path }) => sameWorkspacePath(path, workspaceRoot))) {
      throw new Error('The selected worktree does not belong to this project.');
    }
  }
  await host.repositories.ensure(projectRoot);

  const models = await loadModels(host, config.backendUrl);
  const session = await host.sessions.createSession({
    workspaceRoot,
    projectRoot,
    workspaceName: trimmedText(input.workspaceName),
    title: trimmedText(input.title) || 'New chat',
    model: await host.settings.resolveNewSessionModel(
      models,
      input.model,
      config.defaultModel,
      workspaceRoot,
    ),
    mode: normalizeMode(input.mode || config.defaultMode),
  });
  // Without readable accounts the conversation chooses one when it first needs it.
  const accounts = await host.gatewayAccounts.accounts().catch(() => []);
  const saved = await host.sessions.serializeSessionTurnStartWrite(session.id, () =>
    persistSession(host, { ...session, codexConnection: accounts.at(0)?.id }),
  );
  await host.repositories.setActiveSession(saved.id);
  return saved;
}

/** In time, and without a network those that were known last. */
async function loadModels({ signIn }: NewSessionHost, backendUrl: string) {
  const getBootstrap = () =>
    signIn.getAccessToken(backendUrl).then(
      token => new BackendClient(backendUrl, token).getBootstrap(),
      () => null,
    );
  return modelsOf(await getBootstrapInTime({ getBootstrap }, backendUrl, MODELS_PATIENCE_MS));
}

/** Makes a conversation in a new worktree of its own. No run may be going on in any project. */
export function createWorktreeSession(
  host: NewSessionHost,
  { title, model, mode, ...input }: CreateWorktreeSessionInput,
): Promise<DesktopSession> {
  return whileNoRunIsActive(host.state, 'creating a worktree', async () => {
    const requestedRoot = pathOf(input.projectRoot);
    const baseBranch = trimmedText(input.baseBranch);
    if (!requestedRoot) throw new Error('Project root is required.');
    if (!baseBranch) throw new Error('Select a starting branch.');
    const projectRoot = await canonicalWorkspacePath(requestedRoot);
    const { workspaceRoot, workspaceName } = await host.workspace.createGeneratedGitWorktree(
      projectRoot,
      baseBranch,
      reporter(host),
    );
    try {
      // Whoever wanted to work in it gets the message back with the next start, and sends it again.
      if (host.isQuitting()) throw new Error('The application is being closed.');
      return await createSession(host, { workspaceRoot, projectRoot, workspaceName, title, model, mode });
    } catch (error) {
      // It may have failed after the conversation was saved; then that one uses the worktree.
      await cleanupUnusedManagedWorktree(host, {
        id: '',
        workspaceKind: 'worktree',
        workspaceRoot,
        projectRoot,
      });
      throw error;
    }
  });
}

/** A new conversation that begins like the source, up to the end of the turn of this user message. */
export async function forkSession(
  host: Pick<ChatHost, 'sessions' | 'repositories'>,
  sourceSessionId: string,
  uptoMessageIndex: number,
): Promise<DesktopSession> {
  const source = await requireSession(host, sourceSessionId);
  const forkPoint = Number.isInteger(uptoMessageIndex) ? source.messages[uptoMessageIndex] : undefined;
  if (!forkPoint) throw new Error('Fork point was not found.');
  if (forkPoint.role !== 'user') throw new Error('Conversations can only be forked from a user message.');

  const nextTurn = source.messages.findIndex(
    ({ role }, index) => index > uptoMessageIndex && role === 'user',
  );
  const isLastTurn = nextTurn === -1;
  // The source may be in the middle of a tool call, whose result the fork will never get.
  const messages = sanitizeProtocolHistory(source.messages.slice(0, isLastTurn ? undefined : nextTurn));
  // In the fork, nothing can be tried again.
  if (isLastTurn && source.brokenReply) messages.push({ role: 'assistant', text: source.brokenReply });
  const hasSummary = messages.some(isSummaryMessage);
  // The page makes the transcript from the messages, but a summary has swallowed the earlier ones.
  const chat = hasSummary ? forkCompactedTranscript(source, uptoMessageIndex, isLastTurn) : [];
  const { workspaceRoot, projectRoot, workspaceName, model, mode, yolo } = source;
  const created = await host.sessions.createSession({
    workspaceRoot,
    projectRoot,
    workspaceName,
    model,
    mode,
    yolo,
    title: `${source.title || 'Conversation'} (fork)`,
  });
  const fork: DesktopSession = {
    ...created,
    codexConnection: source.codexConnection,
    orvanteelGoogle: source.orvanteelGoogle,
    ...(await forkMessages({ messages, chat }, source.id, created.id)),
    hasSummary,
    empty: messages.length === 0,
    persisted: true,
    updatedAt: new Date().toISOString(),
  };
  await host.sessions.serializeSessionTurnStartWrite(fork.id, async () => {
    try {
      await host.sessions.saveForkSession(fork);
    } catch (error) {
      // A fork without its history would look like a conversation that has lost it.
      await host.sessions.clearSession(fork.id).catch(() => {});
      throw error;
    }
  });
  await host.repositories.setActiveSession(fork.id);
  return fork;
}

async function canonicalWorkspacePath(folder: string) {
  const path = resolve(folder);
  return realpath(path).catch(() => path);
}
