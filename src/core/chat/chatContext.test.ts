import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWith } from '../../../testing/gitRepository.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { CanonicalMessage, InlineImage } from '../../protocol/conversation/messages.ts';
import { collectUserInfo, sanitizeMessagesForBackend } from './chatContext.ts';

const picture: InlineImage = { data: 'data:', mimeType: 'image/png' };

test('the service gets no message and no field that belongs to this machine', () => {
  const sent: CanonicalMessage = {
    role: 'tool',
    text: '',
    displayText: 'd',
    toolCallId: 'c',
    toolName: 'grep',
    toolCalls: [],
    reasoningItems: [{ id: 'r' }],
    images: [picture],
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

test('in the place of a lost picture the service gets a line of text', () => {
  const lost: InlineImage = { data: '', mimeType: 'image/png', name: 'plan.png', missing: true };
  const note = '[A picture (plan.png) is missing here: its file was lost.]';
  expect(
    sanitizeMessagesForBackend([
      { role: 'user', text: 'Look', images: [lost, picture] },
      { role: 'user', images: [lost] },
      { role: 'tool', text: '{"path":"plan.png"}', images: [lost] },
    ]),
  ).toStrictEqual([
    { role: 'user', text: `Look\n\n${note}`, images: [picture] },
    { role: 'user', text: note },
    { role: 'tool', text: JSON.stringify({ path: 'plan.png', note }) },
  ]);
});

test('a picture of a kind that models don’t read keeps no conversation from going on', () => {
  const drawing: InlineImage = { data: 'data:image/svg+xml;base64,PHN2Zz4=', mimeType: 'image/svg+xml' };
  const photo: InlineImage = { data: 'data:image/jpg;base64,AAAA', mimeType: 'image/jpg' };
  expect(sanitizeMessagesForBackend([{ role: 'user', text: 'Look', images: [drawing, photo] }])).toEqual([
    {
      role: 'user',
      text: "Look\n\n[A picture is missing here: models don't read image/svg+xml.]",
      images: [photo],
    },
  ]);
});

test('a picture of the service that names no kind goes back as it came', () => {
  const unnamed = { data: 'data:image/png;base64,AAAA' } as InlineImage;
  const message: CanonicalMessage = { role: 'tool', text: '{}', images: [unnamed] };
  expect(sanitizeMessagesForBackend([message])).toEqual([message]);
});

test('a git worktree counts as a repository, and so does a folder in one', async () => {
  const folder = await scratchHome();
  expect(await collectUserInfo(folder)).toMatchObject({ workspacePath: folder, isGitRepo: false });
  await writeFile(join(folder, '.git'), 'gitdir: elsewhere');
  expect(await collectUserInfo(folder)).toMatchObject({ isGitRepo: true });

  const { root } = await repositoryWith({ 'sub/a.txt': '' });
  expect(await collectUserInfo(join(root, 'sub'))).toMatchObject({ isGitRepo: true });
});
