// The page's controls in a window of their own, for looking at them and for tests.
//   npm run build && node dist/testing/gallery.js
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createPlatform } from '../../src/platform/index.ts';
import { useOwnTemporaryFolder } from '../temporaryFolder.ts';
import { answerForBrowser, lookAfterPages } from './browserAnswers.ts';
import { answerForFiles } from './fileAnswers.ts';
import { answerForPlugins } from './pluginAnswers.ts';
import { answerForRepositories } from './repositoryAnswers.ts';
import { answerForWorkspaces } from './workspaceAnswers.ts';

const platform = createPlatform();
const { app, channels, openWindow } = platform;
app.setName('Gallery');
app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR ?? useOwnTemporaryFolder();
app.onAllWindowsClosed(() => app.quit());

channels.handle('desktop:edit-command', ({ page }, command: 'cut' | 'copy' | 'paste') => {
  page.edit(command);
  return { ok: true };
});
channels.handle('desktop:open-external', () => ({ ok: false, error: 'Nothing is opened from here.' }));
const showPlugins = answerForPlugins(channels);
channels.on('desktop:host-message', ({ page }, message) => {
  if (message.type === 'gallery:plugins') return showPlugins(message.amount);
  // As in the application, what the page posts comes back to it.
  page.send('desktop:host-message', message);
});
answerForWorkspaces(channels);
answerForRepositories(channels);
answerForFiles(platform);
answerForBrowser(channels);

await app.whenReady();
const window = openWindow({
  width: 1440,
  height: 940,
  minWidth: 480,
  minHeight: 320,
  title: 'Gallery',
  backgroundColor: '#16191f',
  // Nothing is kept for this page.
  bridge: `const keptTexts = [];\n${readFileSync(join(app.appDir, 'dist', 'scripts', 'bridge.js'), 'utf8')}`,
});
lookAfterPages(window);
await window.load({ file: join(app.appDir, 'dist', 'testing', 'gallery', 'index.html') });
