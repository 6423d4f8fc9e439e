/*
 * Checks how the path of a link turns into a request to open a file: relative to the workspace
 * where it lies inside, as an external path where it doesn't, and no request at all for the folder
 * itself. Each test opens a page of its own and reads the outcome from its state.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../testing/pageStore.ts';
import { parseResponseFileLink } from '../../protocol/responseFileLink.ts';

test.each([
  ['docs/My%20Notes.md#L12', { relativePath: 'docs/My Notes.md', line: 12 }],
  ['/project/notes/x.txt', { relativePath: 'notes/x.txt' }],
  ['./a.py', { relativePath: 'a.py' }],
  ['../other/x.txt', { relativePath: '', externalPath: '/project/../other/x.txt' }],
  ['~/x.md', { relativePath: '', externalPath: '~/x.md' }],
  ['/projects/x.txt', { relativePath: '', externalPath: '/projects/x.txt' }],
  // The project's folder itself is no file.
  ['/project', null],
])('a link to %s asks the workbench for that file', async (href, request) => {
  const { app } = await openPage([{ id: 'a' }]);
  const link = parseResponseFileLink(href)!;
  app.workbench.openFileInWorkbench(link.path, link);
  const { openRequest, currentConversation } = app.get();
  // A conversation in which nothing was opened may have no workbench yet, hence the comparison
  // with true.
  expect(currentConversation!.workbench?.visible === true).toBe(request !== null);
  if (request) expect(openRequest).toMatchObject({ sessionId: 'a', workspaceRoot: '/project', ...request });
  else expect(openRequest).toBeNull();
});

test('a Windows path is found in its workspace, and outside it by its drive', async () => {
  // The root ends in a backslash, which must not end up in the relative path.
  const { app } = await openPage([{ id: 'a', workspaceRoot: 'C:\\work\\repo\\' }]);
  app.workbench.openFileInWorkbench('C:\\work\\repo\\src\\a.py');
  expect(app.get().openRequest).toMatchObject({ relativePath: 'src/a.py' });
  app.workbench.openFileInWorkbench('D:\\b.py');
  expect(app.get().openRequest).toMatchObject({ relativePath: '', externalPath: 'D:/b.py' });
});
