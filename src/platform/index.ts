import { Application } from './application.ts';
import { Channels } from './channels.ts';
import { relayToDriver } from './driverRelay.ts';
import type { AppWindow, Platform, WindowOptions } from './platform.ts';
import { WindowBrowser } from './windowBrowser.ts';

/** Once per process. */
export function createPlatform(): Platform {
  const browser = new WindowBrowser();
  const channels = new Channels();
  const app = new Application(browser, channels);
  let focused: AppWindow | null = null;

  relayToDriver(browser);
  browser.windowOpened.on(host => {
    channels.connect(host);
    host.window.focused.on(() => (focused = host.window));
    host.gone.on(() => {
      if (focused === host.window) focused = null;
    });
  });

  return {
    app,
    channels,
    openWindow: (options: WindowOptions) => browser.openWindow(options).window,
    windows: () => browser.hosts.map(host => host.window),
    focusedWindow: () => focused,
  } as unknown as Platform;
}
