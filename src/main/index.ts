import { readFileSync } from 'node:fs';
import { join } from 'node:path';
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
const window = platform.openWindow({
  width: 1440,
  height: 940,
  minWidth: 480,
  minHeight: 720,
  title: 'Orvanteel',
  backgroundColor: '#191c22',
  titleBar: 'system',
  bridge: readFileSync(join(app.appDir, 'dist', 'scripts', 'bridge.js'), 'utf8'),
});
window.page.onConsole(({ level, message }) => {
  if (level === 'error' || level === 'warning') console.error(`[renderer] ${message}`);
});
await window.load({ file: join(app.appDir, 'dist', 'renderer', 'index.html') });
