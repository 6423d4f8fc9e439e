import { expect, onTestFinished, test, vi } from 'vitest';
import { chatHostWithService } from '../../../../testing/chatHost.ts';
import { noAgentTools } from '../../../../testing/chatNeighbours.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { DesktopRemote } from '../../service/remote/desktopRemote.ts';
import { ApprovalBroker } from './approvalBroker.ts';
import { ChatEngine } from './chatEngine.ts';
import type { ToolExecutionOptions } from '../../tools/calls/toolCall.ts';
import { createRemoteHost } from './remoteHost.ts';

// The real one settles the address of the service when it is loaded, before a test has a service.
vi.mock(import('../../storage/settings/config.ts'), async importOriginal => {
  const config = await importOriginal();
  const loadConfig = async () => ({
    ...(await config.loadConfig()),
    backendUrl: process.env.ORVANTEEL_BACKEND_URL!,
  });
  return { ...config, loadConfig };
});

/** A stored conversation that the dashboard's user can act on, with the real engine behind it. */
async function remoteForTest() {
  const getAccessToken = vi.fn(async (): Promise<string | undefined> => service.accessToken);
  const pushed: ChatEvent[] = [];
  const remote: DesktopRemote = new DesktopRemote(
    createRemoteHost(() => ({
      chat,
      engine,
      approvals,
      getEnabledChatModels: async models => models.filter(({ value }) => value !== 'auto'),
    })),
  );
  const approvals = new ApprovalBroker({ send() {} }, remote);
  const {
    service,
    workspaceRoot,
    host: chat,
  } = await chatHostWithService({
    signIn: { getAccessToken, refreshAccessToken: async () => undefined },
    approvals,
    remote,
    tools: {
      ...noAgentTools,
      async executeToolRequest(
        { toolId }: ToolRequest,
        _workspaceRoot: string,
        { onConfirm }: ToolExecutionOptions,
      ) {
        const request = { kind: 'delete_file' as const, title: 'Delete file a.ts', body: '' };
        return { toolId, result: { deleted: await onConfirm(request) } };
      },
    },
    push: (channel, event) => void (channel === 'desktop:chat-event' && pushed.push(event as ChatEvent)),
  });
  const engine = new ChatEngine(chat);
  onTestFinished(() => remote.closeAll());

  const session = await chat.sessions.createSession({ workspaceRoot, title: 'Boats', model: 'auto' });
  await chat.sessions.saveSession({ ...session, contextUsage: { usedTokens: 5 } as never });
  return { service, remote, chat, pushed, getAccessToken, session };
}

test('a message from the dashboard changes the model and becomes a turn, whose prompt is answered there as well', async () => {
  const { service, remote, chat, pushed, session } = await remoteForTest();
  service.turn(async turn => {
    const { deleted } = await turn.tool('delete_file', { target_file: 'a.ts' });
    turn.reply(deleted ? 'Gone' : 'Kept');
  });
  await remote.enable(session.id);
  const dashboard = await service.remote.session();
  const models = dashboard.registration.availableModels.map(({ value }) => value!);
  expect(models).not.toContain('auto');
  await dashboard.message('Ahoy', { modelOverride: models[0] });
  const { promptId } = await dashboard.event('prompt_opened');
  await dashboard.respond(promptId, { approved: true });
  await dashboard.event('complete');
  await chat.state.activeRunTasks.get(session.id);
  await remote.closeAll();

  const events = dashboard.events.map(({ event, data }) => data.status ?? event);
  expect(events).toEqual([
    ...['session_config', 'processing', 'message', 'tool_request', 'prompt_opened', 'prompt_resolved'],
    ...['processing', 'tool_result', 'token', 'assistant_message', 'complete', 'idle'],
  ]);
  expect(pushed[0]).toEqual({ type: 'session_meta', sessionId: session.id, meta: { model: models[0] } });
  const stored = await chat.sessions.loadSession(session.id);
  expect(stored).toMatchObject({
    model: models[0],
    contextUsage: expect.objectContaining({ model: models[0] }),
  });
  expect(stored?.messages.at(-1)?.text).toBe('Gone');
  expect(pushed).toContainEqual(
    expect.objectContaining({ type: 'prompt_answered', answer: { approved: true } }),
  );
});

test('remote control needs a sign-in', async () => {
  const { remote, getAccessToken, session } = await remoteForTest();
  getAccessToken.mockResolvedValue(undefined);
  await expect(remote.enable(session.id)).rejects.toThrow(
    'Sign in to Orvanteel before enabling remote control.',
  );
  await expect(remote.enable('desktop-session-gone')).rejects.toThrow(
    'Session not found: desktop-session-gone',
  );
  expect(remote.isOpen).toBe(false);
});
