import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import { collectUserInfo, sanitizeMessagesForBackend } from './chatContext.ts';

test('the service gets no message and no field that belongs to this machine', () => {
  const sent: CanonicalMessage = {
    role: 'tool',
    text: '',
    displayText: 'd',
    toolCallId: 'c',
    toolName: 'grep',
    toolCalls: [],
    reasoningItems: [{ id: 'r' }],
    images: [{ data: 'data:', mimeType: 'image/png' }],
    meta: { kind: 'k' },
  };
  const kept: CanonicalMessage[] = [
    { ...sent, input: true, localMeta: { at: 'now' } },
    { role: 'tool', localMeta: { renderStyle: 'terminal' } },
    { role: 'user', text: 'hidden', localMeta: { excludeFromBackend: true } },
    { role: 'assistant', text: 'Hi', localMeta: { renderStyle: 'terminal' } },
  ];
  expect(sanitizeMessagesForBackend(kept)).toStrictEqual([sent, { role: 'assistant', text: 'Hi' }]);
});

test('a git worktree counts as a repository', async () => {
  const folder = await scratchHome();
  expect(await collectUserInfo(folder)).toMatchObject({ workspacePath: folder, isGitRepo: false });
  await writeFile(join(folder, '.git'), 'gitdir: elsewhere');
  expect(await collectUserInfo(folder)).toMatchObject({ isGitRepo: true });
});
