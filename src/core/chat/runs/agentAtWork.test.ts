import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { serviceForTest } from '../../../../testing/service/forTests.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';

test('an agent works on the files of a project, and every step is shown and kept', async () => {
  const service = await serviceForTest();
  vi.stubEnv('ORVANTEEL_BACKEND_URL', service.url);
  // The address of the service is settled when the configuration's module is loaded.
  vi.resetModules();
  const { chatHostForTest } = await import('../../../../testing/chatHost.ts');
  const { ChatEngine } = await import('./chatEngine.ts');
  const { agentTools } = await import('../../tools/calls/agentTools.ts');
  const { host, workspaceRoot, events, storedSession, reload } = await chatHostForTest({
    tools: agentTools,
    signIn: { getAccessToken: async () => service.accessToken, refreshAccessToken: async () => undefined },
  });
  const engine = new ChatEngine(host);
  const { id: sessionId } = await storedSession();
  const send = async (text: string) => {
    events.length = 0;
    engine.startDetachedChatRun({ sessionId, requestId: 'request', text }, false);
    await host.state.activeRunTasks.get(sessionId);
    const ofType = <Type extends ChatEvent['type']>(type: Type) =>
      events.filter(event => event.type === type) as Extract<ChatEvent, { type: Type }>[];
    return {
      tools: ofType('tool_result').map(({ tool, error }) => (error ? `${tool}: ${error}` : tool)),
      edits: ofType('file_edit').map(({ preview }) => preview),
      reply: ofType('assistant_message').at(-1)?.message.text,
    };
  };

  const created = await send('Create a file `notes.md` with "Boats sail"');
  expect(created.tools).toEqual(['write_file']);
  expect(created.edits).toMatchObject([{ title: 'Created file', added: 1, rows: [{ text: '+Boats sail' }] }]);
  const replaced = await send('Replace `sail` with `$& float` in notes.md');
  expect(replaced.edits).toMatchObject([{ title: 'Edited file', added: 1, removed: 1 }]);
  expect(await readFile(join(workspaceRoot, 'notes.md'), 'utf8')).toBe('Boats $& float\n');

  const found = await send('Search for `float`');
  expect(found).toMatchObject({ tools: ['grep'], reply: expect.stringContaining('Boats $& float') });
  expect((await send('Run `git --version`')).tools).toEqual([
    'run_terminal_cmd: User rejected terminal command',
  ]);
  expect((await send('Run `ls`')).reply).toContain('notes.md');
  expect((await send('Delete notes.md')).tools).toEqual(['delete_file: User rejected file delete']);
  expect(await readdir(workspaceRoot)).toEqual(['notes.md']);

  const { messages } = (await reload(sessionId))!;
  expect(messages.filter(message => message.role === 'tool').map(message => message.toolName)).toEqual([
    'write_file',
    'search_replace',
    'grep',
    'run_terminal_cmd',
    'run_terminal_cmd',
    'delete_file',
  ]);
  expect(messages.find(message => message.toolName === 'write_file')?.localMeta).toMatchObject({
    fileEdit: { title: 'Created file' },
  });
});
