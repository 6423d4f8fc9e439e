/*
 * Exercises the list of opened project folders against real files: `scratchHome` gives a test its
 * own home, and the list lies there at `.orvanteel/desktop/repositories.json`. The store keeps
 * nothing in memory, so a test can change that file behind its back, or use two stores at once,
 * and the next call sees it. Changes go through the store's methods, and the outcome is checked
 * through `list()` or in the raw JSON. The later tests put something unreadable, damaged or
 * missing in the file's place, and tell apart when the list is left alone and when it is rebuilt.
 */
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { DesktopSessionStore } from './desktopSessionStore.ts';
import { DesktopRepositoryStore, slugWorkspace, threadId } from './repositories.ts';

test('changes that overlap all end up in the list', async () => {
  await scratchHome();
  const [store, other] = [new DesktopRepositoryStore(), new DesktopRepositoryStore()];
  // Each change reads, alters and writes the whole file, so without the shared order of
  // `changeInOrder` the last writer would drop the others' records. Two stores show that the order
  // hangs on the file and not on the instance.
  await Promise.all([
    store.upsert('/work/a'),
    other.upsert('/work/b'),
    store.setActiveSession('conversation'),
    other.ensure('/work/a/'),
  ]);
  const list = await store.list();
  // Sorted because both folders may be opened within one millisecond, which leaves their order
  // open. `/work/a/` resolves to `/work/a` and adds no third record.
  expect(list.repositories.map(record => record.workspaceRoot).sort()).toEqual(['/work/a', '/work/b']);
  expect(list.activeSessionId).toBe('conversation');
});

test('opening a folder again moves its record to the front and keeps the rest of it', async () => {
  await scratchHome();
  // Only the clock is faked, since file operations still need real timers. The steps of a second
  // keep the opening times apart, as the list is sorted by them.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const store = new DesktopRepositoryStore();
  const first = await store.upsert('/work/app');
  vi.advanceTimersByTime(1000);
  const second = await store.upsert('/work/lib');
  expect((await store.list()).repositories).toEqual([second, first]);

  vi.advanceTimersByTime(1000);
  const again = await store.upsert('/work/app/');
  const now = new Date().toISOString();
  // Id, slug and `createdAt` survive the second opening, and the trailing slash doesn't get into
  // `workspaceRoot`.
  expect(again).toEqual({ ...first, updatedAt: now, lastOpenedAt: now });
  expect((await store.list()).repositories).toEqual([again, second]);

  await store.remove(second.id);
  expect(await store.list()).toEqual({ repositories: [again] });
});

test('a folder is one project, whatever link leads there, and keeps the name that its user knows', async () => {
  const home = await scratchHome();
  const [real, link] = [join(home, 'real'), join(home, 'link')];
  await mkdir(real);
  await symlink(real, link);
  const store = new DesktopRepositoryStore();
  const opened = await store.upsert(link);
  // As a new conversation does it, which works in the real folder.
  expect(await store.ensure(real)).toEqual(opened);
  expect((await store.list()).repositories).toEqual([opened]);
  // The user opens it by its other name, and back.
  expect(await store.upsert(real)).toMatchObject({ id: opened.id, workspaceRoot: real, name: 'link' });
  // Folders are compared by their real place, so the record is found under either spelling. The
  // path follows the latest opening, while a name once given stays.
  expect(await store.upsert(link)).toMatchObject({ id: opened.id, workspaceRoot: link, name: 'link' });

  // The link leads elsewhere by now.
  await store.upsert(real);
  await rm(link);
  await symlink(home, link);
  // The record now at `real` still has the id hashed from the path of `link`. The new project at
  // `link` would hash to the same id, so it gets a random one.
  await store.upsert(link);
  const { repositories } = await store.list();
  expect(repositories.map(({ workspaceRoot }) => workspaceRoot)).toEqual([link, real]);
  expect(new Set(repositories.map(({ id }) => id)).size).toBe(2);
  await rm(link);
  await symlink(real, link);

  // Both were stored before.
  const doubled = { ...opened, id: 'other', workspaceRoot: real, name: 'real' };
  // `write` stores the list as it is, and the doubles fall away on reading. The record spelled as
  // a link wins over the one with the real path, although it comes second.
  await store.write({ repositories: [doubled, opened] });
  expect((await store.list()).repositories).toEqual([opened]);
});

test('a list that cannot be read at the moment is not replaced by a new one', async () => {
  const path = join(await scratchHome(), '.orvanteel/desktop/repositories.json');
  const store = new DesktopRepositoryStore();
  // A folder in the file's place fails a read like a passing disk error does: it is neither missing nor damaged.
  await mkdir(path, { recursive: true });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  expect(await store.list()).toEqual({ repositories: [] });
  // The read throws before the change runs, so nothing is saved, whereas `list()` turns the same
  // error into an empty answer.
  await expect(store.upsert('/work/app')).rejects.toMatchObject({ code: 'EISDIR' });
  await expect(store.setActiveSession('x')).rejects.toMatchObject({ code: 'EISDIR' });
  // Opening a conversation only to read it goes on.
  await expect(store.noteActiveSession('x')).resolves.toBeUndefined();

  await rm(path, { recursive: true });
  await writeFile(path, 'not JSON');
  // Text that can be read but not parsed counts as damaged, so here the change goes ahead on a
  // rebuilt list. Without `findProjects` that list starts out empty.
  await store.upsert('/work/app');
  expect(JSON.parse(await readFile(path, 'utf8')).repositories).toHaveLength(1);
});

test.each([
  ['damaged', '{"repositories": [{"id": "1", "workspaceRoot": "/work/a"'],
  ['of another shape', '{"repositories": {}}'],
  ['emptied', ''],
  ['missing', null],
])('a list that is %s is made anew from the stored conversations', async (_, text) => {
  const home = await scratchHome();
  const [early, late] = ['early', 'late'].map(name => join(home, name));
  await Promise.all([mkdir(early!), mkdir(late!)]);
  const sessions = new DesktopSessionStore();
  // `early` gets conversations on 1 and 3 January, `late` one on 2 January that was last submitted
  // to in February. The rebuilt list must therefore put `late` first, and take the first creation
  // and the last use of `early`.
  for (const [day, workspaceRoot] of [early!, late!, early!].entries()) {
    const createdAt = `2026-01-0${day + 1}T00:00:00.000Z`;
    const lastSubmittedAt = workspaceRoot === late ? '2026-02-01T00:00:00.000Z' : createdAt;
    const session = await sessions.createSession({ workspaceRoot });
    await sessions.saveSession({ ...session, createdAt, lastSubmittedAt });
  }
  const path = join(home, '.orvanteel/desktop/repositories.json');
  await mkdir(dirname(path), { recursive: true });
  if (text !== null) await writeFile(path, text);

  const report = vi.fn();
  const store = new DesktopRepositoryStore({ findProjects: () => sessions.listProjects(), report });
  const { repositories } = await store.list();
  expect(repositories).toMatchObject([
    { workspaceRoot: late, name: 'late', lastOpenedAt: '2026-02-01T00:00:00.000Z' },
    { workspaceRoot: early, createdAt: '2026-01-01T00:00:00.000Z', lastOpenedAt: '2026-01-03T00:00:00.000Z' },
  ]);
  // Reading alone has stored the rebuilt list, so the second `list()` below finds a whole file and
  // reports nothing more.
  expect(await readFile(path, 'utf8')).toBe(JSON.stringify({ repositories }, null, 2));
  // An emptied file counts as damaged too and is kept; only a missing one leaves nothing to keep.
  if (text !== null) expect(await readFile(`${path}.damaged`, 'utf8')).toBe(text);
  await store.list();
  expect(report.mock.calls).toEqual([[expect.stringContaining('made anew from your conversations')]]);
});

test('damaged entries disappear, unknown fields of the others stay', async () => {
  const path = join(await scratchHome(), '.orvanteel/desktop/repositories.json');
  const store = new DesktopRepositoryStore();
  // Reading makes the `desktop` folder, which the `writeFile` below needs.
  await store.list();
  const kept = { id: '1', workspaceRoot: '/work/old', name: 'old', colour: 'red' };
  await writeFile(path, JSON.stringify({ repositories: [null, { id: '2' }, kept], activeSessionId: 3 }));
  const added = await store.upsert('/work/app');
  // `kept` has no `lastOpenedAt`, which counts as time 0, so it sorts behind the new record. The
  // active session 3 is no string and is dropped.
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({ repositories: [added, kept] });
});

test('the names under which folders and conversations are known elsewhere', () => {
  // These values are fixed because another hash or spelling would give known folders and
  // conversations new names. The ending is the first eight characters of the `repositoryId`; `/`
  // has no parts, so `workspace` stands in.
  expect(slugWorkspace('/Users/me/My Project')).toBe('Users-me-My-Project-1aad139b');
  expect(slugWorkspace('/')).toBe('workspace-8a5edab2');
  expect(threadId('p', 'c')).toBe('81ae6819-b7ac-de2f-d0aa-ec2f93f3a291');
});
