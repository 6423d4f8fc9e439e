import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopBootstrap } from '../protocol/backend.ts';
import { createPlatform } from '../platform/index.ts';

const platform = createPlatform();
const { app } = platform;
app.setName('Orvanteel');
if (process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR)
  app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR;

const mayRun = process.env.ORVANTEEL_DESKTOP_ALLOW_MULTI === '1' || (await app.lock());
if (!mayRun) app.quit();
app.onSecondInstance(() => {
  const window = platform.windows()[0];
  if (window?.minimized) window.restore();
  window?.focus();
});
app.onAllWindowsClosed(() => app.quit());

await app.whenReady();
// Loaded while the browser starts, which takes longer.
const { loadConfig } = await import('../core/settings/config.ts');
const { DesktopSessionStore } = await import('../core/storage/desktopSessionStore.ts');
const { DesktopRepositoryStore } = await import('../core/storage/repositories.ts');
const { Conversations } = await import('./conversations.ts');
const repositories = new DesktopRepositoryStore();
const conversations = new Conversations(new DesktopSessionStore(), event => {
  for (const { page } of platform.windows()) page.send('desktop:chat-event', event);
});
const { channels } = platform;
channels.handle('desktop:bootstrap', async (): Promise<DesktopBootstrap> => {
  const { backendUrl, defaultModel, defaultMode, autoApprove } = await loadConfig();
  const list = await repositories.list();
  return {
    config: {
      backendUrl,
      defaultModel,
      defaultMode: defaultMode === 'plan' || defaultMode === 'ask' ? defaultMode : 'agent',
      autoApprove,
    },
    auth: { signedIn: Boolean(process.env.ORVANTEEL_AUTH_TOKEN) },
    backend: { healthy: false, bootstrap: null, models: [] },
    repositories: list.repositories.map(repository => ({ ...repository, sessions: [] })),
  };
});
channels.handle('desktop:pick-repository', async ({ window }) => {
  const folder = window && (await platform.dialogs.pickFolder({ title: 'Open Folder', parent: window }));
  if (!folder) return null;
  return {
    repository: await repositories.upsert(folder),
    session: await conversations.create({ workspaceRoot: folder }),
  };
});
channels.handle('desktop:create-session', (_from, input) => conversations.create(input));
channels.handle('desktop:start-chat', (_from, input) => conversations.start(input));
channels.handle('desktop:cancel-run', (_from, sessionId) => conversations.cancel(sessionId));

const window = platform.openWindow({
  width: 1440,
  height: 940,
  minWidth: 480,
  minHeight: 720,
  title: 'Orvanteel',
  backgroundColor: '#16191f',
  titleBar: 'system',
  bridge: readFileSync(join(app.appDir, 'dist', 'scripts', 'bridge.js'), 'utf8'),
});
window.page.onConsole(({ level, message }) => {
  if (level === 'error' || level === 'warning') console.error(`[renderer] ${message}`);
});
const devServer = process.env.ORVANTEEL_DESKTOP_DEV_SERVER;
await window.load(
  devServer ? { url: devServer } : { file: join(app.appDir, 'dist', 'renderer', 'index.html') },
);
