import { expect, test } from 'vitest';
import { createSessionLoader } from './sessionLoader.ts';

test('brings a conversation over again only when it has changed', async () => {
  const stored = new Map(['a', 'b', 'c', 'd', 'e', 'f'].map(id => [id, { version: '1', title: id }]));
  const sent: string[] = [];
  const load = createSessionLoader(async (id, heldVersion) => {
    const session = stored.get(id);
    if (!session) return null;
    const { version, title } = session;
    if (version && version === heldVersion) return { version };
    sent.push(id);
    return { version, text: JSON.stringify({ id, title }) };
  });

  const first = await load('a');
  first!.title = 'Altered by the page';
  expect(await load('a')).toEqual({ id: 'a', title: 'a' });
  expect(sent).toEqual(['a']);

  stored.set('a', { version: '2', title: 'New' });
  expect(await load('a')).toMatchObject({ title: 'New' });
  stored.set('a', { version: '', title: 'Running' });
  expect(await load('a')).toMatchObject({ title: 'Running' });
  expect(await load('a')).toMatchObject({ title: 'Running' });
  expect(sent).toEqual(['a', 'a', 'a', 'a']);

  for (const id of ['b', 'c', 'd', 'e', 'f']) await load(id);
  stored.set('a', { version: '3', title: 'Back' });
  await load('a');
  sent.length = 0;
  for (const id of ['c', 'b']) expect(await load(id)).toMatchObject({ title: id });
  expect(sent).toEqual(['b']);

  stored.delete('c');
  expect(await load('c')).toBeNull();
});
