/*
 * Checks that a second store lists a project's conversations without reading the unchanged ones
 * again. One store creates and lists four conversations; a new one, with nothing in memory, then
 * meets one untouched, one renamed, one cleared and one with a cut-off state file.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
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
    listed.find(summary => summary.title === title)!,
  );

  const store = new DesktopSessionStore();
  const { store: files } = await store.storeForWorkspace(project);
  await store.updateSession(renamed.id, { title: 'Plans' });
  await store.clearSession(deleted.id);
  await writeFile(join(files.getSessionDirectory(damaged.id), 'desktop.json'), '{"storageVersion":1,"sess');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Set on the prototype, since the store makes its file stores itself, and only after the
  // changes, so that their own reads don't count.
  const read = vi.spyOn(ProjectSessionFileStore.prototype, 'readListedSession');
  onTestFinished(() => void vi.restoreAllMocks());

  const summaries = await store.listSessionSummaries(project);
  expect(summaries).toHaveLength(2);
  expect(summaries).toEqual(expect.arrayContaining([kept, { ...renamed, title: 'Plans' }]));
  // The damaged one is read but gives no entry; the order of reads is left open.
  expect(read.mock.calls.flat().sort()).toEqual([renamed.id, damaged.id].sort());
});
