/*
 * Checks that the sidebar's entries stay right while they are kept in `desktop-summaries.json`
 * apart from the conversations they describe. A new `DesktopSessionStore` over the same folders
 * plays the part of a restart, since it begins with what is on disk. Between the listings the
 * tests change, damage or remove either the conversations' `desktop.json` files or the stored
 * entries, and then compare what `listSessionSummaries` answers.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { DesktopSessionStore } from './desktopSessionStore.ts';
import { ProjectSessionFileStore } from './projectSessionFileStore.ts';

test('after a restart only the conversations that have changed are read for the sidebar', async () => {
  const project = join(await scratchHome(), 'project');
  await mkdir(project);
  const before = new DesktopSessionStore();
  for (const title of ['kept', 'renamed', 'deleted', 'damaged']) {
    await before.saveSession(await before.createSession({ workspaceRoot: project, title }));
  }
  const listed = await before.listSessionSummaries(project);
  const [kept, renamed, deleted, damaged] = ['kept', 'renamed', 'deleted', 'damaged'].map(title =>
    listed.find(entry => entry.title === title)!,
  );

  const store = new DesktopSessionStore();
  const { store: files } = await store.storeForWorkspace(project);
  await store.updateSession(renamed.id, { title: 'Plans' });
  await store.clearSession(deleted.id);
  // JSON that breaks off in the middle, as after an interrupted write. The conversation must still
  // be listed with its former entry.
  await writeFile(join(files.getSessionDirectory(damaged.id), 'desktop.json'), '{"storageVersion":1,"sess');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Set on the prototype, as the store makes its own file stores. It still calls through, and it
  // starts only after the changes above, so it counts the reads of the listing alone.
  const read = vi.spyOn(ProjectSessionFileStore.prototype, 'readListedSession');
  onTestFinished(() => void vi.restoreAllMocks());

  const entries = await store.listSessionSummaries(project);
  expect(entries).toHaveLength(3);
  expect(entries).toEqual(expect.arrayContaining([kept, { ...renamed, title: 'Plans' }, damaged]));
  // The arguments of all calls in one list: the unchanged conversation must not be among them,
  // while the others may be.
  expect(read.mock.calls.flat()).not.toContain(kept.id);
});

test('the sidebar shows a change that is still being written, whatever became of the stored entries', async () => {
  const project = join(await scratchHome(), 'project');
  await mkdir(project);
  const store = new DesktopSessionStore();
  const { id } = await store.saveSession(await store.createSession({ workspaceRoot: project }));
  // The index lies beside the `sessions` folder, one level above the folders of the conversations.
  const index = join(
    dirname((await store.storeForWorkspace(project)).store.getSessionDirectory(id)),
    '..',
    'desktop-summaries.json',
  );
  const titles = async (from: DesktopSessionStore) =>
    (await from.listSessionSummaries(project)).map(({ title }) => title);
  await titles(store);

  const started = (await store.loadSession(id))!;
  await store.startSessionTurn({ ...started, messages: [{ role: 'user', text: 'Hi' }] });
  // The turn is still running here, so the listing has to show the new title before
  // `finishSessionTurn`.
  expect(await store.updateSessionTitleIfExpected(id, started.title, 'Greeting')).toBe(true);
  expect(await titles(store)).toEqual(['Greeting']);
  await store.finishSessionTurn(id, 'completed');

  // Deliberately not awaited: the listing must already answer with the title that is being
  // written.
  const renaming = store.updateSession(id, { title: 'Plans' });
  expect(await titles(store)).toEqual(['Plans']);
  await renaming;
  const { version, entries } = JSON.parse(await readFile(index, 'utf8'));
  entries[0][1].summary = { id };
  // The version stays valid, so only the shape is wrong: first a summary that has lost all but its
  // id, then an entry that isn't even a pair. Either way a new store has to come back to the title
  // in the conversation's own file.
  for (const damaged of [entries, [1]]) {
    await writeFile(index, JSON.stringify({ version, entries: damaged }));
    expect(await titles(new DesktopSessionStore())).toEqual(['Plans']);
  }
});

test('entries that an earlier version has stored are made anew, and still tell of a conversation whose file is lost', async () => {
  const project = join(await scratchHome(), 'project');
  await mkdir(project);
  const before = new DesktopSessionStore();
  const fields = { messages: [{ role: 'user' as const, text: 'Hi' }], pinned: true, unread: true };
  for (const title of ['kept', 'lost'])
    await before.saveSession({
      ...(await before.createSession({ workspaceRoot: project, title })),
      ...fields,
    });
  const listed = await before.listSessionSummaries(project);
  const lost = listed.find(({ title }) => title === 'lost')!;
  const folder = (await before.storeForWorkspace(project)).store.getSessionDirectory(lost.id);
  // Only the record goes; the rest of the conversation's folder stays.
  await rm(join(folder, 'desktop.json'));
  const index = join(dirname(folder), '..', 'desktop-summaries.json');
  const { entries } = JSON.parse(await readFile(index, 'utf8'));
  // It didn't know this field yet.
  for (const [, { summary }] of entries) delete summary.unread;
  await writeFile(index, JSON.stringify({ version: 1, entries }));

  const now = await new DesktopSessionStore().listSessionSummaries(project);
  const flags = now.map(({ title, pinned, unread }) => [title, pinned, unread]);
  // `kept` gets `unread` back from its own file. For `lost` the old entry is what remains: it
  // still has the pin, but `unread` was taken out of it above, so that reads as false.
  expect(flags.sort()).toEqual([
    ['kept', true, true],
    ['lost', true, false],
  ]);
});

test('a conversation whose file the system does not let anybody read keeps its entry, and says why as it is opened', async () => {
  const project = join(await scratchHome(), 'project');
  await mkdir(project);
  const before = new DesktopSessionStore();
  const { id } = await before.saveSession(
    await before.createSession({ workspaceRoot: project, title: 'Tides' }),
  );
  const listed = await before.listSessionSummaries(project);
  const { store: files } = await before.storeForWorkspace(project);
  const file = join(files.getSessionDirectory(id), 'desktop.json');
  await rename(file, `${file}.away`);
  // A named pipe exists but is no regular file, so the conversation is neither missing nor
  // damaged. Opening one to read would normally wait for a writer, so the store has to notice it
  // rather than hang.
  execFileSync('mkfifo', [file]);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());

  const store = new DesktopSessionStore();
  expect(await store.listSessionSummaries(project)).toEqual(listed);
  await expect(store.loadSession(id)).rejects.toThrow('not a regular file');
  await rename(`${file}.away`, file);
  // With the file back in place everything is as before, so the failed attempts have neither
  // dropped the entry nor written over the conversation.
  expect(await store.listSessionSummaries(project)).toEqual(listed);
  expect(await store.loadSession(id)).toMatchObject({ title: 'Tides' });
});
