// A small application on the window layer whose page opens guest pages, and which does with them what tests ask.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createPlatform } from '../../src/platform/index.ts';
import type { GuestPage } from '../../src/platform/platform.ts';

const platform = createPlatform();
const { app, channels } = platform;
app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR!;
await app.lock();
app.onAllWindowsClosed(() => app.quit());
platform.menu.install([
  {
    label: 'File',
    items: [
      { label: 'New', accelerator: 'Ctrl+N', click: () => log('menu New') },
      { label: 'Close Tab', accelerator: 'CmdOrCtrl+W', click: () => log('menu Close Tab') },
    ],
  },
]);

const events: string[] = [];
const log = (...parts: unknown[]) => void events.push(parts.join(' '));
const guestById = new Map<number, GuestPage>();

/** Everything that was logged since the last time. */
channels.handle('events', () => events.splice(0));
/** Calls a method of a guest page or, as "debugger.send", of its debugger. */
channels.handle('guest', async (_from, id: number, path: string, ...args: unknown[]) => {
  const guest = guestById.get(id)!;
  const [target, method] = path.startsWith('debugger.') ? [guest.debugger, path.slice(9)] : [guest, path];
  const result = await (target as any)[method](...args);
  return result && typeof result === 'object' && 'png' in result ? result.size() : result;
});

await app.whenReady();
const window = platform.openWindow({
  width: 1000,
  height: 800,
  minWidth: 600,
  minHeight: 500,
  title: 'Guest pages',
  backgroundColor: '#ffffff',
  // Nothing is kept for this page.
  bridge: `const keptTexts = [];\n${readFileSync(join(app.appDir, 'dist', 'scripts', 'bridge.js'), 'utf8')}`,
});
window.page.onGuestAttaching(event => {
  if (/^(https?:|about:blank$)/.test(event.url)) return;
  log('refused', event.url);
  event.cancel();
});
window.page.onGuestAttached(guest => {
  const { id } = guest;
  guestById.set(id, guest);
  log('attached', guest.url());
  guest.takeKeys(
    ({ code, ctrlKey, altKey, isComposing }) => ctrlKey && !altKey && !isComposing && /^Key[LR]$/.test(code),
    ({ code, repeat }) => {
      log('taken', code, repeat ? 'again' : '');
      if (code === 'KeyR' && !repeat) guest.reload();
    },
  );
  guest.onWillNavigate(event => {
    if (event.url.includes('forbidden')) event.cancel();
  });
  guest.onWindowRequest(url => log('window', url));
  guest.onDownloadRefused(url => log('download refused', url));
  guest.onUserInput(kind => log('input', kind));
  guest.onLoadFailed(({ code, description, mainFrame }) => log('failed', code, description, mainFrame));
  guest.onConsole(({ level, message }) => log('console', level, message));
  guest.onNavigationStart(({ mainFrame }) => log('start', mainFrame));
  guest.onDestroyed(() => log('destroyed', id));
  guest.debugger.onDetach(() => log('detached'));
});
await window.load({ file: join(app.appDir, 'page', 'index.html') });
