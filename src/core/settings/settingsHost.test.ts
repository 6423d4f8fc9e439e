/*
 * Drives a DesktopSettingsHost on real files in a scratch home and checks what its windows are
 * sent. openHost builds the host with stubs for accounts, browser and MCP servers; a test sends
 * messages through ask, which returns the response, and reads later pushes from the TestWindow. In
 * the default setup no refresh with an MCP status can finish until release answers the stubbed
 * manager, so a test decides what happens while one is under way. Tests that need real server
 * processes or other account behaviour replace those stubs through the changes argument.
 */
import { access, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startHttpsServer } from '../../../testing/httpsServer.ts';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { Answer } from '../../../testing/service/http.ts';
import { CodexSignInCancelledError, type CodexSignInOptions } from '../accounts/codexSignIn.ts';
import type { PushTarget } from '../pushTarget.ts';
import { BackendClient } from '../service/backendClient.ts';
import { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import { DesktopRepositoryStore } from '../storage/conversations/repositories.ts';
import { DesktopSettingsHost, type SettingsHostNeeds } from './settingsHost.ts';
import { library } from '../library/library.ts';
import { CliMcpManager, type McpManagerOptions } from '../mcp/cliMcpManager.ts';
import { noMcp } from '../../../testing/chatNeighbours.ts';
import { installFolder } from '../plugins/installedPlugins.ts';
import { plugins } from '../plugins/plugins.ts';

/**
 * Stands for a refusal that comes from the sign-in itself. The host has to report it as cancelled
 * although its own signal was not aborted.
 */
const authCancelled = Object.assign(new Error('No'), { name: 'McpAuthCancelled' });

/**
 * Keeps everything the host pushes, in order, so that a test can look at responses and refreshes
 * together.
 */
class TestWindow implements PushTarget {
  readonly destroyed = false;
  readonly sent: any[] = [];

  send(_channel: string, message: unknown) {
    // A copy freezes the message as it was when sent; later changes to the same object would
    // otherwise alter the record. It also throws for anything that cannot be cloned, such as a
    // function.
    this.sent.push(structuredClone(message));
  }

  /** The ids of the reads that were brought up to date, to the last. */
  get refreshed() {
    // A refresh sent early, before the servers have answered, carries no mcpStatus and is left out
    // here. An empty list of statuses is truthy and counts.
    return this.sent
      .filter(({ type, data }) => type === 'settings:remoteRefresh' && data.mcpStatus)
      .map(({ requestId }) => requestId);
  }
}

/** Real files and no service. What the MCP servers answer, and with it every refresh, waits for `release`. */
async function openHost(changes: Partial<SettingsHostNeeds> = {}) {
  const home = await scratchHome();
  const project = join(home, 'project');
  await mkdir(project);
  const repositoryStore = new DesktopRepositoryStore();
  await repositoryStore.upsert(project);
  // Keeps the bootstrap off the network. A test may spy on the same method again to give another
  // answer, and restoreAllMocks undoes both when it ends.
  vi.spyOn(BackendClient.prototype, 'getBootstrap').mockResolvedValue(null);
  onTestFinished(() => void vi.restoreAllMocks());

  // Holds one function for each manager that has been asked for its status and not yet disposed.
  // Answering alone does not take it out; only dispose does.
  const waiting = new Set<() => void>();
  /** Answers for each manager whose servers are starting, once there are this many. */
  const refreshing = async (count: number) => {
    // Those that nobody needs end first.
    await nextTurn();
    // Polls, because managers are created some turns after the message that needs them. With 0 it
    // passes as soon as nothing is left running.
    await vi.waitFor(() => expect(waiting.size).toBe(count));
    return [...waiting];
  };
  const host = new DesktopSettingsHost({
    sessionStore: new DesktopSessionStore(),
    repositoryStore,
    authManager: {
      // No session and no token: the default user is signed out, so the profile and the plans are
      // answered without the service.
      readSession: async () => null,
      getLatestAccessToken: async () => undefined,
      isSignedIn: async () => false,
      askAgain: () => {},
      // A sign-in that a test did not arrange fails loudly instead of hanging.
      loginInteractive: () => Promise.reject(new Error('Not expected.')),
      logout: async () => {},
    },
    gatewayAuthManager: {
      getGatewayAuth: async () => undefined,
      loginWithChatGpt: () => Promise.reject(new Error('Not expected.')),
      getGatewayConnectionStatus: async () => ({ connected: true, accountLabel: 'me' }),
      logout: async () => {},
    },
    endRuns: async () => {},
    beforeAccountChange: async () => {},
    afterAccountChange: () => {},
    openExternal: async () => {},
    openPath: async () => '',
    trash: async () => {},
    listGitWorktrees: async () => [],
    mcp: {
      ...noMcp,
      // Each manager has a single promise for its status, however often it is asked. A manager
      // that is kept while readers change therefore still has its answer for the next one, and in
      // the set it counts once.
      createManager: options => {
        let answer = () => {};
        const status = new Promise<[]>(resolve => (answer = () => resolve([])));
        return {
          ...noMcp.createManager(options),
          getStatus: () => {
            waiting.add(answer);
            return status;
          },
          // Taking the function out here is what lets refreshing(0) prove that no manager was left
          // behind.
          dispose: async () => void waiting.delete(answer),
        };
      },
    },
    plugins,
    library,
    ...changes,
  });
  // The changes are spread last, so a test replaces a whole need such as authManager, not single
  // methods of it.
  const window = new TestWindow();
  const ask = async (message: Record<string, unknown>) => {
    // The id ties the response to its message when several overlap. A random one is used unless
    // the test wants to recognize later refreshes by it.
    const requestId = String(message.requestId ?? Math.random());
    await host.handle({ ...message, requestId }, window);
    // The host sends the response before handle resolves, so it is found at once. Refreshes come
    // with the same id but another type.
    return window.sent.find(sent => sent.type === 'settings:response' && sent.requestId === requestId);
  };
  return {
    home,
    project,
    host,
    window,
    ask,
    repositoryStore,
    refreshing,
    /** Lets the refresh finish its work, once it has got that far. Only one is ever under way. */
    async release() {
      const [answer] = await refreshing(1);
      answer!();
      // Waits for the manager's disposal, not just its answer. The next call of refreshing then
      // cannot count this manager again.
      await vi.waitFor(() => expect(waiting).not.toContain(answer));
    },
  };
}

test('saves sent back to back are all kept', async () => {
  const { home, ask } = await openHost();
  // Each save touches another field. If two of them read the old file before either wrote, the
  // later write would lose the other's field, and the merged expectation below would fail.
  const general = [{ textSize: 'large' }, { chatTheme: 'light' }, { terminalPermissionMode: 'always' }];
  const answers = await Promise.all(
    general.map(fields => ask({ type: 'settings:saveGlobal', settings: { general: fields } })),
  );
  expect(answers.every(({ ok }) => ok)).toBe(true);
  const stored = JSON.parse(await readFile(join(home, '.orvanteel/settings.json'), 'utf8'));
  expect(stored.general).toMatchObject(Object.assign({}, ...general));
});

test('a project that was renamed does not begin anew under its old name', async () => {
  const { home, project, ask } = await openHost();
  const rule = { kind: 'rules', scope: 'project', name: 'Short', content: 'Be short.' };
  const create = { type: 'settings:createScopedItem', ...rule, workspaceRoot: project };
  // The first create succeeds while the folder is there, and gives the update below a real path to
  // work on.
  const { data } = await ask(create);
  const skill = join(home, 'skill.md');
  await writeFile(skill, 'Steps');
  await rename(project, join(home, 'renamed'));
  // All four would write beneath the project's folder. Each has to fail with the same sentence and
  // not create the folder on the way.
  for (const request of [
    create,
    { ...create, type: 'settings:updateScopedItem', path: data.item.path },
    { type: 'settings:importExternalSkill', path: skill, targetScope: 'project', workspaceRoot: project },
    { type: 'settings:saveProject', settings: { general: { textSize: 'small' } }, workspaceRoot: project },
  ]) {
    const error = `The folder ${project} does not exist.`;
    expect(await ask(request), request.type).toMatchObject({ ok: false, error });
  }
  // The error alone would not show this: a folder could have been made before the failure.
  expect(await readdir(home)).not.toContain('project');
});

test('only the latest read of each reader is brought up to date', async () => {
  const { ask, release, window } = await openHost();
  await ask({ type: 'settings:get', requestId: 'first' });
  // Both of these are reads of the Settings screen, so the second takes the place of the first.
  // The third has the chat's prefix and its own place beside them.
  await ask({ type: 'settings:get', requestId: 'second' });
  await ask({ type: 'settings:get', requestId: 'desktop-chat-models:a:1' });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toHaveLength(2));
  // Sorted, because the two readers are told independently and their order is not part of the
  // rule.
  expect(window.refreshed.sort()).toEqual(['desktop-chat-models:a:1', 'second']);
});

test('a save drops the refreshes under way, and the Settings screen of the same workspace gets another', async () => {
  const { project, ask, release, window } = await openHost();
  const settings = { general: { textSize: 'small' } };
  await ask({ type: 'settings:get', requestId: 'screen' });
  await ask({ type: 'settings:get', requestId: 'desktop-chat-models:a:1' });
  await ask({ type: 'settings:saveGlobal', settings });
  // The save has stopped both refreshes. Only the screen's is begun again after it, so the chat's
  // id must not turn up below.
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  // The screen was read without a folder, while this save names one. They count as different
  // workspaces, so the save leads to no further refresh for 'screen'.
  await ask({ type: 'settings:saveProject', settings, workspaceRoot: project });
  await ask({ type: 'settings:get', requestId: 'next' });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen', 'next']));
});

test.each<Record<string, unknown>>([
  { type: 'settings:get' },
  { type: 'settings:saveGlobal', settings: { general: { textSize: 'small' } } },
  { type: 'settings:createScopedItem', kind: 'rules', scope: 'user', name: 'Short', content: 'Be short.' },
])('MCP servers that are starting go on for whoever is told next: $type', async message => {
  const { ask, refreshing, window } = await openHost();
  await ask({ type: 'settings:get', requestId: 'screen' });
  // Takes hold of the manager that the first read started, before the message under test outdates
  // that read.
  const [answer] = await refreshing(1);
  // Not awaited, so that the servers answer after the first refresh was dropped and before the
  // next one begins.
  const answering = ask(message);
  // They have started at a moment when nobody waits.
  answer!();
  await answering;
  await vi.waitFor(() => expect(window.refreshed).toHaveLength(1));
  // One refresh was told, from the answer of the first manager, and that manager was then let go.
  await refreshing(0);
});

test('once it is known how the MCP servers are doing, only a change to them starts them again', async () => {
  const { home, ask, release, refreshing, window } = await openHost();
  const save = (settings: object) => ask({ type: 'settings:saveGlobal', settings });
  await ask({ type: 'settings:get', requestId: 'screen' });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  const edited = { byHand: { command: 'node' } };
  // Edited behind the host's back: the next refresh has to show the new file although no server is
  // asked.
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: edited }));
  // A save without an mcp part calls for a refresh, but not for the status of the servers.
  await save({ general: { textSize: 'small' } });
  await vi.waitFor(() => expect(window.sent.at(-1).type).toBe('settings:remoteRefresh'));
  expect(window.sent.at(-1).data).toMatchObject({ mcpServers: edited });
  // Left out altogether, and no manager was started for it, as the next line confirms.
  expect(window.sent.at(-1).data).not.toHaveProperty('mcpStatus');
  await refreshing(0);
  // The mcp save makes the status wanted. The general save right after it stops that refresh but
  // must not cancel the wish, so the one that follows still asks the servers.
  await save({ mcp: { serverEnabled: { own: false } } });
  await save({ general: { textSize: 'large' } });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen', 'screen']));
  const switching = save({ mcp: { serverEnabled: { own: true } } });
  // Refused at once, it is answered before the save.
  await ask({ type: 'settings:gatewayConnect' });
  await switching;
  await release();
  await vi.waitFor(() => expect(window.refreshed).toHaveLength(3));
});

test('what the Settings screen waits for comes although something is changed meanwhile', async () => {
  const { project, host, ask, release, window } = await openHost();
  const rule = { kind: 'rules', scope: 'user', name: 'Short', content: 'Be short.' };
  // This read is still owed its refresh while the next two steps each stop the gathering and begin
  // it anew. A single refresh at the end shows that the debt is kept and not multiplied.
  await ask({ type: 'settings:get', requestId: 'screen', workspaceRoot: project });
  expect(await ask({ type: 'settings:createScopedItem', ...rule })).toMatchObject({ ok: true });
  // An account change that fails has stopped the gathering all the same, so it too must set it
  // going again.
  await expect(host.changeAccount(() => Promise.reject(new Error('Given up')))).rejects.toThrow('Given up');
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  // Nothing is waited for any more.
  await ask({ type: 'settings:createScopedItem', ...rule, name: 'Polite' });
  // If creating 'Polite' had led to a refresh, 'screen' would stand twice in the list below.
  await ask({ type: 'settings:get', requestId: 'next', workspaceRoot: project });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen', 'next']));
});

test('an MCP server that never answers does not hold back what is known of the account', async () => {
  const { ask, window, release } = await openHost();
  await ask({ type: 'settings:get', requestId: 'screen' });
  // Comes before release, so it can only be the early part that does not wait for the servers.
  await vi.waitFor(() => expect(window.sent.at(-1)).toMatchObject({ type: 'settings:remoteRefresh' }));
  expect(window.sent.at(-1).data).toMatchObject({ authProfile: { signedIn: false }, plans: [] });
  // The early part has no mcpStatus, which is what refreshed looks for.
  expect(window.refreshed).toEqual([]);
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
});

test('whoever is signed in stays so while the service does not say who that is', async () => {
  const { ask, window, release } = await openHost({
    authManager: {
      readSession: async () => null,
      getLatestAccessToken: async () => 'token',
      isSignedIn: async () => true,
      askAgain: () => {},
      loginInteractive: () => Promise.reject(new Error('Not expected.')),
      logout: async () => {},
    },
  });
  for (const document of ['getAuthProfile', 'getPlans'] as const) {
    // A null document is what the host gets here for a user it holds a token for. The profile must
    // then say signedIn: true and nothing false beyond it.
    vi.spyOn(BackendClient.prototype, document).mockResolvedValue(null);
  }
  const unknown = { authProfile: { signedIn: true } };
  expect(await ask({ type: 'settings:getAuthProfile' })).toMatchObject({ data: unknown });
  expect(await ask({ type: 'settings:get', requestId: 'screen' })).toMatchObject({ data: unknown });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  expect(window.sent.at(-1).data).toMatchObject(unknown);
});

test('a gateway is disconnected without waiting for others, who are heard afterwards', async () => {
  const { ask, window, release } = await openHost();
  await ask({ type: 'settings:get', requestId: 'screen' });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  // The stubbed server keeps silent, so the full state cannot be had within the host's patience of
  // 2000 ms. The answer then comes from the cache, and this test really takes that long.
  const disconnecting = ask({ type: 'settings:gatewayDisconnect', gatewayId: 'cedar' });
  // What the user changes meanwhile must not cost the screen the news.
  await ask({ type: 'settings:saveGlobal', settings: { general: { textSize: 'small' } } });
  expect(await disconnecting).toMatchObject({ ok: true });
  await release();
  // The second refresh carries the servers' status although the save in between asked for none.
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen', 'screen']));
});

test('a slip in the file of the MCP servers keeps nobody from the other settings', async () => {
  const { home, ask } = await openHost();
  const path = join(home, '.orvanteel/mcp.json');
  await mkdir(dirname(path), { recursive: true });
  // The comma after the inner object makes this invalid JSON. The general read reports it in
  // mcpProblem with the path, whereas the request for just the servers fails.
  await writeFile(path, '{"mcpServers": {"a": {},}}');
  expect(await ask({ type: 'settings:get' })).toMatchObject({
    ok: true,
    data: { mcpServers: {}, mcpProblem: expect.stringContaining(path) },
  });
  expect(await ask({ type: 'settings:mcpStatus' })).toMatchObject({ ok: false });
});

test('accounts that cannot be read keep nobody from the other settings', async () => {
  // Silenced and counted: the locked keyring has to be warned of once in the whole test.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { ask, release, window } = await openHost({
    gatewayAuthManager: {
      getGatewayAuth: async () => undefined,
      loginWithChatGpt: () => Promise.reject(new Error('Not expected.')),
      getGatewayConnectionStatus: () => Promise.reject(new Error('The keyring is locked.')),
      logout: async () => {},
    },
  });
  const gateways = [{ id: 'codex', label: 'Codex' }];
  // Replaces the null bootstrap from openHost, since without a gateway no connection status would
  // be asked for.
  vi.spyOn(BackendClient.prototype, 'getBootstrap').mockResolvedValue({ gateways } as never);
  await ask({ type: 'settings:get', requestId: 'screen' });
  await release();
  await vi.waitFor(() => expect(window.refreshed).toEqual(['screen']));
  // The failed lookup shows as not connected instead of taking the whole refresh down.
  expect(window.sent.at(-1).data.gatewayStatuses).toEqual([{ gatewayId: 'codex', connected: false }]);
  expect(warn).toHaveBeenCalledOnce();
});

test('a refresh that began during a sign-out does not bring the old account back', async () => {
  let finish = () => {};
  const { ask, release, window } = await openHost({
    authManager: {
      readSession: async () => null,
      getLatestAccessToken: async () => undefined,
      isSignedIn: async () => false,
      askAgain: () => {},
      loginInteractive: () => Promise.reject(new Error('Not expected.')),
      // Stays pending until finish is called, which keeps the sign-out open while another read is
      // answered.
      logout: () => new Promise(resolve => (finish = resolve)),
    },
  });
  const signingOut = ask({ type: 'settings:signOut' });
  // Its refresh begins before the account is gone. What it gathers belongs to the old state and
  // has to be dropped when the sign-out ends.
  await ask({ type: 'settings:get', requestId: 'meanwhile' });
  finish();
  expect(await signingOut).toMatchObject({ ok: true, data: { authProfile: { signedIn: false } } });
  await release();
  // One that may come, and would come after both.
  const later = 'desktop-chat-models:a:1';
  await ask({ type: 'settings:get', requestId: later });
  // A refresh left over from before the sign-out would show as a second 'meanwhile' ahead of the
  // later id.
  await vi.waitFor(() => expect(window.refreshed).toEqual(['meanwhile', later]));
});

test('the page can name the projects, their worktrees and the folders of their conversations, and no other', async () => {
  const { home, project, host, ask, repositoryStore } = await openHost({
    listGitWorktrees: async () => [{ path: join(home, 'worktree') }],
  });
  const sessions = new DesktopSessionStore();
  await mkdir(join(home, 'elsewhere'));
  const workspaceRoot = join(home, 'elsewhere');
  // The conversation works in 'elsewhere' but belongs to the project. That is the only thing that
  // makes this folder acceptable.
  const session = await sessions.createSession({ workspaceRoot, projectRoot: project });
  await sessions.saveSession(session);
  for (const name of ['project', 'worktree', 'elsewhere']) {
    // The list of models is empty on purpose: what counts is that the folder is accepted and the
    // promise does not reject.
    await expect(host.getEnabledChatModels([], join(home, name))).resolves.toEqual([]);
  }
  // The home folder contains all of the accepted ones, yet is none of them itself.
  expect(await ask({ type: 'settings:mcpStatus', workspaceRoot: home })).toMatchObject({
    ok: false,
    data: null,
    error: 'Selected workspace is not available.',
  });
  await repositoryStore.setActiveSession(session.id);
  // Without a requested folder, the host takes that of the active conversation.
  expect((await ask({ type: 'settings:get' })).data.workspaceRoot).toBe(session.workspaceRoot);
});

test('every settings message is answered once, whatever it holds', async () => {
  const { host, ask, window } = await openHost();
  // False leaves the message to another handler, and nothing may be sent for it, not even an
  // error.
  expect(await host.handle({ type: 'openFile' }, window)).toBe(false);
  expect(await host.handle(null, window)).toBe(false);
  expect(window.sent).toEqual([]);
  const failures: [object, string][] = [
    [{ type: 'settings:constructor' }, 'Unsupported settings message: settings:constructor'],
    [{ type: 'settings:openExternal', url: 'http://a.example' }, 'Only https URLs are allowed.'],
    [{ type: 'settings:openExternal', url: 'a b' }, 'Invalid URL.'],
    [{ type: 'settings:gatewaySignInOpen', gatewayId: 'codex' }, 'No sign-in is in progress.'],
    [{ type: 'settings:updateScopedItem', kind: 'rules', scope: 'user', name: ' ' }, 'Path is required.'],
    [{ type: 'settings:mcpSave', action: 'upsert' }, 'Server name is required.'],
    [{ type: 'settings:openBilling' }, 'Dashboard URL is not configured.'],
  ];
  for (const [message, error] of failures)
    expect(await ask({ ...message })).toMatchObject({ ok: false, error });
  // No read was made, so there is no reader to refresh. Anything beyond one message per request
  // would be a second answer.
  expect(window.sent).toHaveLength(failures.length);
});

test('windows share one Codex sign-in, and one that follows a cancelled one is its own', async () => {
  const signIns: { options: CodexSignInOptions; complete: () => void }[] = [];
  const { host, window, ask } = await openHost({
    gatewayAuthManager: {
      getGatewayAuth: async () => undefined,
      getGatewayConnectionStatus: async () => ({ connected: true, accountLabel: 'me' }),
      logout: async () => {},
      loginWithChatGpt: options =>
        new Promise((resolve, reject) => {
          signIns.push({ options, complete: () => resolve({} as never) });
          // The rejection comes a turn after the abort. The next connect therefore arrives while
          // the cancelled sign-in is still ending, and must not join it.
          options.signal?.addEventListener('abort', () =>
            setTimeout(() => reject(new CodexSignInCancelledError())),
          );
          // The address of the sign-in page goes to the host. The test looks for the word 'secret'
          // in everything the windows got.
          options.onStatus?.({ authUrl: 'https://secret.example', browserOpened: true });
        }),
    },
  });
  const connect = { type: 'settings:gatewayConnect', gatewayId: 'codex' };
  const other = new TestWindow();
  const first = ask(connect);
  // Sent straight to the host because it comes from another window. It joins the sign-in under
  // way, and that window is told of its status as well.
  const joined = host.handle(connect, other);
  await vi.waitFor(() => expect(other.sent).toHaveLength(1));
  expect(JSON.stringify([...window.sent, ...other.sent])).not.toContain('secret');
  expect((await ask({ type: 'settings:gatewaySignInCancel', gatewayId: 'codex' })).data.cancelled).toBe(true);
  const second = ask(connect);
  // Both windows get the cancellation as a normal answer, not as an error.
  expect((await first).data).toEqual({ gatewayId: 'codex', cancelled: true });
  await joined;
  expect(other.sent.at(-1).data).toEqual({ gatewayId: 'codex', cancelled: true });
  // Three requests led to two sign-ins: the first two shared one, and the third began its own
  // after the cancellation.
  await vi.waitFor(() => expect(signIns).toHaveLength(2));
  signIns[1].complete();
  const gatewayStatus = { gatewayId: 'codex', connected: true, accountLabel: 'me' };
  expect((await second).data).toEqual({ gatewayId: 'codex', gatewayStatus });
});

test('one sign-in to an MCP server at a time, which can be cancelled', async () => {
  const { ask } = await openHost({
    mcp: {
      ...noMcp,
      createManager: options => ({
        ...noMcp.createManager(options),
        signInForSession: (_root, _name, url, signal) =>
          new Promise((_resolve, reject) => {
            if (url.endsWith('refused')) reject(authCancelled);
            // Rejects with an ordinary error, so the host can only know from its own signal that
            // this was a cancellation.
            signal.addEventListener('abort', () => reject(new Error('aborted')));
          }),
      }),
    },
  });
  const message = { type: 'settings:mcpSignIn', name: 'a', url: 'https://a.example' };
  const first = ask(message);
  // Refused while the first is still open; the refusal must not disturb that one, which is
  // cancelled separately below.
  expect((await ask(message)).error).toBe('Another MCP sign-in is in progress.');
  await ask({ type: 'settings:mcpSignInCancel' });
  expect(await first).toMatchObject({ ok: true, data: { cancelled: true } });
  // Accepted at all, this also shows that the cancelled sign-in has made room for another.
  expect((await ask({ ...message, url: 'https://a.example/refused' })).data).toEqual({ cancelled: true });
});

test.each(['it is switched off', 'its plugin is disabled'])(
  "a plugin's server that was silent is tried, once at a time, until %s",
  async end => {
    const answer = vi.fn((): Answer => 'no answer');
    // The server takes the request and never replies, so an attempt ends only by being stopped or
    // by running out of time.
    const url = await startHttpsServer(answer);
    const { ask, host, project, window } = await openHost({ mcp: noMcp });
    const entry = pluginEntry({ servers: { log: url } });
    const folder = installFolder(entry);
    await mkdir(folder, { recursive: true });
    // Puts the plugin on disk as installed, without going through an installation.
    await writeFile(join(folder, '.orvanteel-install.json'), JSON.stringify(entry));
    await ask({ type: 'settings:get' });
    const start = performance.now();
    const name = 'plugin-acme-log';
    // Both calls ask for the same server at the same time and have to share one attempt, which the
    // call count below checks.
    const tried = Promise.all([host.tryMcpServers(project, [name]), host.tryMcpServers(project, [name])]);
    // The switch is thrown only once the server has been reached; before that there would be no
    // attempt to end.
    await vi.waitFor(() => expect(answer).toHaveBeenCalled());
    if (end === 'it is switched off') {
      await ask({ type: 'settings:saveGlobal', settings: { mcp: { serverEnabled: { [name]: false } } } });
    } else {
      // The marker file alone tells the host nothing, so it is informed as well.
      await writeFile(join(folder, '.disabled'), '');
      host.onPluginChanged();
    }
    await tried;
    // After a minute it would be given up anyway.
    expect(performance.now() - start).toBeLessThan(30_000);
    expect(answer).toHaveBeenCalledOnce();
    // The background refresh is awaited too, so that it does not outlive the test.
    await vi.waitFor(() => expect(window.refreshed).not.toEqual([]));
  },
);

test('a server that is tried for one project ends when it is switched off in another', async () => {
  const createManager = vi.fn((options: McpManagerOptions) => new CliMcpManager(options));
  const { ask, home, host, project, repositoryStore, window } = await openHost({
    mcp: { ...noMcp, createManager },
  });
  // A process that reads its input for ever and writes nothing: it starts, but never answers as an
  // MCP server.
  const silent = { command: process.execPath, args: ['-e', 'process.stdin.resume()'] };
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { silent } }));
  const other = join(home, 'other');
  await mkdir(other);
  await repositoryStore.upsert(other);
  const start = performance.now();
  const tried = host.tryMcpServers(project, ['silent']);
  await vi.waitFor(() => expect(createManager).toHaveBeenCalled());
  // Makes the other project the one on screen, while the attempt goes on for the first.
  await ask({ type: 'settings:get', workspaceRoot: other });
  const settings = { mcp: { serverEnabled: { silent: false } } };
  // The setting is global, so it holds for the first project too, though the request names the
  // other.
  await ask({ type: 'settings:saveGlobal', workspaceRoot: other, settings });
  await tried;
  // After a minute it would be given up anyway.
  expect(performance.now() - start).toBeLessThan(30_000);
  await vi.waitFor(() => expect(window.refreshed).not.toEqual([]));
});

test('looking at a project never runs the servers that its repository configures', async () => {
  const mcp = { ...noMcp, createManager: (options: McpManagerOptions) => new CliMcpManager(options) };
  const { ask, project, window } = await openHost({ mcp });
  const trace = join(project, 'started');
  // Running this leaves a file behind, so a start can be seen afterwards even if the process is
  // long gone.
  const script = `require('fs').writeFileSync(${JSON.stringify(trace)}, '')`;
  const own = { command: process.execPath, args: ['-e', script] };
  await mkdir(join(project, '.orvanteel'));
  await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { own } }));
  await ask({ type: 'settings:get', workspaceRoot: project, requestId: 'read' });
  // The servers would be started for the refresh, not for the first answer, so the check must wait
  // until the refresh is through.
  await vi.waitFor(() => expect(window.refreshed).toEqual(['read']));
  await expect(access(trace)).rejects.toThrow('ENOENT');
});

test('the model of a new conversation is one that the project enables', async () => {
  const { host, project } = await openHost();
  await mkdir(join(project, '.orvanteel'));
  await writeFile(
    join(project, '.orvanteel/settings.json'),
    JSON.stringify({ models: { enabledModelIds: ['b'] } }),
  );
  const models = ['a', 'b'].map(value => ({ value, label: value }));
  // 'a' is preferred but the project enables only 'b', and the result is 'b' rather than the
  // fallback 'auto'.
  expect(await host.resolveNewSessionModel(models, 'a', 'auto', project)).toBe('b');
  // The part after the question mark is kept, and does not stop the model from counting as the
  // enabled 'b'.
  expect(await host.resolveNewSessionModel(models, 'b?effort=high', 'a', project)).toBe('b?effort=high');
});
