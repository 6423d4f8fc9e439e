/*
 * Builds the one platform object that the rest of the program works with, and wires its parts to
 * each other. Parts that need windows get functions that look up the browser's hosts when called,
 * so they see windows opened later. Each opened window runs through one subscription, which
 * connects it to channels, menu, dialogs and guests and keeps track of the focus. The variable for
 * the focused window is shared by that subscription, the dialogs, the copying of text and the
 * returned object.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Application } from './application.ts';
import { CannotStartError } from './browser/cannotStartError.ts';
import { Channels } from './window/channels.ts';
import { DrawnDialogs } from './window/dialogs.ts';
import { relayToDriver } from './window/driverRelay.ts';
import { Guests } from './guests/guests.ts';
import { ApplicationMenu } from './window/menu.ts';
import { decodePicture } from './pictures.ts';
import type { AppWindow, Platform, WindowOptions } from './platform.ts';
import { tellStartFailure } from './browser/startFailure.ts';
import { DesktopShell } from './system/system.ts';
import { installerFor } from './updates/updateInstallers.ts';
import { Updater } from './updates/updater.ts';
import { WindowBrowser } from './window/windowBrowser.ts';
import type { WindowHost } from './window/windowHost.ts';

/** Once per process. */
export function createPlatform(): Platform {
  // Comes before all else, as cacheRoot below may call homedir, which throws for a user without a
  // home.
  endWithoutHome();
  const browser = new WindowBrowser();
  const channels = new Channels();
  const app = new Application(browser, channels);
  browser.server.version = app.version;
  let focused: AppWindow | null = null;

  const hosts = () => browser.hosts;
  const system = new DesktopShell(async text => {
    // Prefers the page of the focused window, else takes the first open one. With no open window,
    // or when the call fails, the answer is false rather than an exception.
    const host =
      browser.hosts.find(one => one.isOpen && one.window === focused) ??
      browser.hosts.find(one => one.isOpen);
    return host ? host.link.call('drawn:copy', text).catch(() => false) : false;
  });
  const menu = new ApplicationMenu({
    platform: process.platform,
    name: () => app.name,
    hosts,
    quit: () => app.quit(),
    openExternal: url => system.openExternal(url),
  });
  const dialogs: DrawnDialogs = new DrawnDialogs({
    hosts,
    focusedWindow: () => focused,
    // connectDrawn is declared further down, so it may be read only inside this function; passed
    // directly, it would throw for lack of a value.
    openOwnWindow: () => browser.openOwnWindow(connectDrawn),
  });
  /** What the drawn parts of every page talk to. */
  const connectDrawn = (host: WindowHost) => {
    menu.connect(host);
    dialogs.connect(host);
  };

  if (process.env.ORVANTEEL_DRIVER === '1') relayToDriver(browser);
  browser.windowOpened.on(host => {
    channels.connect(host);
    connectDrawn(host);
    new Guests(host, key => void menu.handleAccelerator(host, key));
    host.window.focused.on(() => (focused = host.window));
    host.gone.on(() => {
      // Another window may have got the focus before this one went, and its entry must survive.
      if (focused === host.window) focused = null;
    });
  });

  return {
    app,
    channels,
    dialogs,
    menu,
    system,
    updater: new Updater({
      version: app.version,
      cacheFolder: join(cacheRoot(), 'orvanteel-desktop-updater'),
      feedSuffixes: process.platform === 'darwin' ? ['-mac', ''] : [''],
      installer: installerFor(process.platform, process.execPath),
      restart: () => app.quit({ startsAgain: true }),
      beforeExit: step => app.lastSteps.push(step),
    }),
    decode: decodePicture,
    openWindow: (options: WindowOptions) => browser.openWindow(options).window,
    windows: () => browser.hosts.map(host => host.window),
    focusedWindow: () => focused,
  };
}

/** In a container, the user may be a mere number that the system knows nothing of. */
function endWithoutHome() {
  // The result is dropped; the call is made for its exception alone.
  try {
    homedir();
  } catch {
    tellStartFailure(
      new CannotStartError('Orvanteel needs a home folder, and this user has none: let HOME name one.'),
    );
    process.exit(1);
  }
}

function cacheRoot() {
  // An empty variable counts as unset here and below: with ?? it would pass, and join would make
  // the updater's folder relative to the working directory.
  if (process.platform === 'win32') return process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Caches');
  return process.env.XDG_CACHE_HOME || join(homedir(), '.cache');
}
