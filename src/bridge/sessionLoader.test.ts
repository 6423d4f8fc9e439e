/*
 * Tests the session loader against a small imitation of the main process, which answers from a map
 * of conversations. Each test changes that map between calls and then looks at which conversations
 * had to be sent, because a loaded value alone doesn't show whether it came from what the loader
 * holds.
 */
import { expect, test } from 'vitest';
import type { LoadedSession } from '../protocol/bridge/desktopApi.ts';
import { SessionLoader } from './sessionLoader.ts';

/** The main process with its conversations; `sent` names each one that it had to send. */
function loaderOf(ids: string[], room?: number) {
  const stored = new Map(ids.map(id => [id, { version: '1', title: id }]));
  const sent: string[] = [];
  const opened: string[] = [];
  // The order of the checks matters. A version that the loader already holds is answered without
  // text, whatever the purpose. A conversation without a version is refused for preparing and sent
  // in full on each opening. One titled "Long" gives only its version when prepared.
  const loader = new SessionLoader(async (id, heldVersion, purpose): Promise<LoadedSession | null> => {
    const session = stored.get(id);
    if (!session) return null;
    if (purpose === 'open') opened.push(id);
    const { version, title } = session;
    if (version && version === heldVersion) return { version };
    if (!version && purpose === 'prepare') return null;
    if (purpose === 'prepare' && title === 'Long') return { version };
    sent.push(id);
    return { version, text: JSON.stringify({ id, title }) };
  }, room);
  return { loader, stored, sent, opened };
}

test('brings a conversation over again only when it has changed', async () => {
  const others = ['b', 'c', 'd', 'e', 'f', 'g', 'h', 'i', 'j', 'k'];
  const { loader, stored, sent } = loaderOf(['a', ...others]);

  const first = await loader.load('a');
  // The loader holds text and parses it anew for each load, so a change to this object must not
  // show in the next one.
  first!.title = 'Altered by the page';
  expect(await loader.load('a')).toEqual({ id: 'a', title: 'a' });
  expect(sent).toEqual(['a']);

  stored.set('a', { version: '2', title: 'New' });
  expect(await loader.load('a')).toMatchObject({ title: 'New' });
  stored.set('a', { version: '', title: 'Running' });
  expect(await loader.load('a')).toMatchObject({ title: 'Running' });
  expect(await loader.load('a')).toMatchObject({ title: 'Running' });
  // One for the first load, one for version 2, and two for the running conversation, which has no
  // version and is therefore not held.
  expect(sent).toEqual(['a', 'a', 'a', 'a']);

  // Ten others fill the loader, and loading "a" again makes eleven, so "b", the one used longest
  // ago, is dropped. "c" is then still held, and only "b" has to be sent.
  for (const id of others) await loader.load(id);
  stored.set('a', { version: '3', title: 'Back' });
  await loader.load('a');
  sent.length = 0;
  for (const id of ['c', 'b']) expect(await loader.load(id)).toMatchObject({ title: id });
  expect(sent).toEqual(['b']);

  stored.delete('c');
  expect(await loader.load('c')).toBeNull();
});

test('a prepared conversation opens as it is stored by then', async () => {
  const { loader, stored, sent, opened } = loaderOf(['a', 'b', 'running']);
  await loader.prepare('a');
  expect([sent, opened]).toEqual([['a'], []]);
  expect(await loader.load('a')).toMatchObject({ title: 'a' });
  // Opened while it is still on its way.
  void loader.prepare('b');
  // Opening waits for the preparation and then asks with the version it brought. That request is
  // recorded as an opening, but no text is sent a second time.
  expect(await loader.load('b')).toMatchObject({ title: 'b' });
  expect([sent, opened]).toEqual([['a', 'b'], ['a', 'b']]); // prettier-ignore

  stored.set('a', { version: '2', title: 'Renamed' });
  expect(await loader.load('a')).toMatchObject({ title: 'Renamed' });

  // Nor twice when the mouse rests on what is being opened.
  sent.length = 0;
  stored.set('a', { version: '3', title: 'Clicked' });
  const loading = loader.load('a');
  // load registers its request before it first waits, so prepare finds it under way and joins it.
  await Promise.all([loading, loader.prepare('a')]);
  expect(sent).toEqual(['a']);

  stored.set('a', { version: '4', title: 'Long' });
  await loader.prepare('a');
  await loader.prepare('a');
  // Preparing left only a version without text. Opening must not name that version, or the answer
  // would bring no text either.
  expect(await loader.load('a')).toMatchObject({ title: 'Long' });
  expect(sent).toEqual(['a', 'a']);

  stored.set('running', { version: '', title: 'Running' });
  await loader.prepare('running');
  expect(await loader.load('running')).toMatchObject({ title: 'Running' });
});

test('keeps the one opened last, and others only while they take little room', async () => {
  const { loader, sent } = loaderOf(['a', 'b'], 10);
  // Each text has 22 characters, more than the room of 10, so only the latest stays: "b" pushes
  // out "a", is found once, and is pushed out in turn.
  for (const id of ['a', 'b', 'b', 'a']) await loader.load(id);
  expect(sent).toEqual(['a', 'b', 'a']);
});

test('when preparing fails, only opening tells of it', async () => {
  const loader = new SessionLoader(() => Promise.reject(new Error('Damaged')));
  await loader.prepare('a');
  await expect(loader.load('a')).rejects.toThrow('Damaged');
});
