import type { DrawnItem, DrawnMenu } from '../line/drawn.ts';
import { acceleratorLabel, isPressed, parseAccelerator } from '../line/keys.ts';
import type { EditingCommand } from './appPage.ts';
import type { AppWindow, KeyInput, Menu, MenuItem, Role, TopMenu } from '../platform.ts';
import type { WindowHost } from './windowHost.ts';

type Choice = Exclude<MenuItem, { separator: true }>;

/** Virtual key codes, on a Mac beside the system's own: without a native code the browser does not act on a key. */
const ZOOM_KEYS = { in: [187, 24], out: [189, 27], reset: [48, 29] } as const;

interface StandardItem {
  label: string;
  accelerators?: string[];
  /** Shown only: the browser itself acts on these keys wherever text is edited. */
  shownAccelerator?: string;
  act(host: WindowHost): void | Promise<void>;
}

interface MenuNeeds {
  platform: NodeJS.Platform;
  name(): string;
  hosts(): WindowHost[];
  quit(): void;
  openExternal(url: string): Promise<void>;
}

/** The application menu: drawn in each window's page, with its accelerators and actions here. */
export class ApplicationMenu implements Menu {
  readonly #needs: MenuNeeds;
  readonly #mac: boolean;
  readonly #standardItems: Record<Role, StandardItem>;
  #tops: TopMenu[] = [];
  #drawn: DrawnMenu | null = null;
  #about = { name: '', version: '', website: '' };

  constructor(needs: MenuNeeds) {
    this.#needs = needs;
    this.#mac = needs.platform === 'darwin';
    this.#standardItems = this.#makeStandardItems();
  }

  /** The page of a new window asks for the menu, and tells what was chosen. */
  connect(host: WindowHost) {
    host.link.handle('menu:get', () => this.#drawn);
    host.link.handle('menu:choose', (key: string) => this.#choose(host, key));
    host.link.handle('system:openExternal', (url: string) => this.#needs.openExternal(url));
  }

  install(menu: TopMenu[]) {
    this.#tops = menu;
    this.#drawn = {
      mac: this.#mac,
      // On Windows the page shows the titles in a bar of its own.
      bar: this.#needs.platform !== 'win32',
      tops: menu.map(({ label, items }, index) => ({
        label,
        items: items.map(item => ('separator' in item ? item : this.#drawItem(item, index))),
      })),
    };
    for (const host of this.#needs.hosts()) {
      // A page that is not there yet, or any more, asks for the menu when it starts.
      if (host.isOpen) host.link.call('drawn:menu', this.#drawn).catch(() => {});
    }
  }

  setAboutPanel(about: { name: string; version: string; website: string }) {
    this.#about = about;
  }

  async popup(topIndex: number, window: AppWindow, x: number, y: number) {
    const host = this.#needs.hosts().find(one => one.window === window);
    if (!host?.isOpen || !this.#drawn?.tops[topIndex]) return;
    const factor = host.page.zoomFactor();
    // A page that goes away takes its menu with it.
    await host.link.call('drawn:popup', topIndex, x / factor, y / factor).catch(() => {});
  }

  /** For keys pressed in a guest page, which the window's own page never sees. True when the menu has taken the
   *  key. */
  handleAccelerator(host: WindowHost, pressed: KeyInput & { key?: string }): boolean {
    if (pressed.isComposing || !this.#drawn) return false;
    if (
      pressed.code === 'F10' &&
      !pressed.shiftKey &&
      !pressed.ctrlKey &&
      !pressed.altKey &&
      this.#drawn.bar
    ) {
      host.link.call('drawn:openMenu', true).catch(() => {});
      return true;
    }
    for (const item of this.#drawn.tops.flatMap(top => top.items)) {
      if ('separator' in item || !item.accelerators.some(one => isPressed(one, pressed))) continue;
      if (item.enabled && !pressed.repeat) void this.#choose(host, item.key);
      return true;
    }
    return false;
  }

  #drawItem(item: Choice, topIndex: number): DrawnItem {
    const standard = 'role' in item ? this.#standardItems[item.role] : undefined;
    const own = 'accelerator' in item && item.accelerator ? [item.accelerator] : [];
    const accelerators = (standard?.accelerators ?? own).map(text => parseAccelerator(text, this.#mac));
    const shown = standard?.shownAccelerator
      ? parseAccelerator(standard.shownAccelerator, this.#mac)
      : accelerators[0];
    return {
      key: keyOf(item, topIndex),
      label: item.label ?? standard!.label,
      shortcut: shown ? acceleratorLabel(shown, this.#mac) : '',
      enabled: !('enabled' in item) || item.enabled !== false,
      hidden: 'hidden' in item && item.hidden === true,
      accelerators,
    };
  }

  async #choose(host: WindowHost, key: string) {
    // The menu may have been replaced since the page drew it; what is still there under its name is meant.
    const item = this.#tops
      .flatMap((top, index) => top.items.map(one => ({ one, index })))
      .find(({ one, index }) => !('separator' in one) && keyOf(one, index) === key)?.one as
      Choice | undefined;
    if (!item || ('enabled' in item && item.enabled === false)) return;
    try {
      if ('role' in item) await this.#standardItems[item.role].act(host);
      else item.click();
    } catch (error) {
      console.error(`The menu item "${item.label ?? key}" failed:`, error);
    }
  }

  #makeStandardItems(): Record<Role, StandardItem> {
    const { name, quit } = this.#needs;
    const isWindows = this.#needs.platform === 'win32';
    const mac = this.#mac;
    const editing = (label: string, command: EditingCommand, shownAccelerator?: string): StandardItem => ({
      label,
      shownAccelerator,
      act: host => host.page.edit(command),
    });
    // Text that a script edits has an undo of its own. The browser would take back what it has written in another field.
    const asking = (inputType: string, item: StandardItem): StandardItem => ({
      ...item,
      async act(host) {
        const isDone = await host.link.call('page:beforeinput', inputType);
        if (!isDone) await item.act(host);
      },
    });
    // Only the browser's own keys move its zoom. Without a name, the key passes by every script on its way there.
    const zooming = (
      label: string,
      shownAccelerator: string,
      [code, macCode]: readonly [number, number],
    ): StandardItem => ({
      label,
      shownAccelerator,
      async act({ session }) {
        const key = mac
          ? { windowsVirtualKeyCode: code, nativeVirtualKeyCode: macCode, modifiers: 4 }
          : { windowsVirtualKeyCode: code, nativeVirtualKeyCode: code, modifiers: 2 };
        await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
      },
    });
    return {
      about: {
        get label() {
          return `About ${name()}`;
        },
        act: async host => {
          await host.link.call('drawn:about', this.#about);
        },
      },
      quit: {
        get label() {
          return isWindows ? 'Exit' : mac ? `Quit ${name()}` : 'Quit';
        },
        accelerators: isWindows ? [] : ['CmdOrCtrl+Q'],
        act: quit,
      },
      close: {
        label: 'Close Window',
        accelerators: mac ? ['Shift+Cmd+W'] : [],
        act: host => host.askToClose(),
      },
      minimize: {
        label: 'Minimize',
        accelerators: mac ? ['Cmd+M'] : [],
        act: host => setWindowState(host, () => 'minimized'),
      },
      maximize: {
        label: mac ? 'Zoom' : 'Maximize',
        act: host => setWindowState(host, state => (state === 'maximized' ? 'normal' : 'maximized')),
      },
      undo: asking('historyUndo', editing('Undo', 'undo', 'CmdOrCtrl+Z')),
      redo: asking('historyRedo', editing('Redo', 'redo', isWindows ? 'Ctrl+Y' : 'Shift+CmdOrCtrl+Z')),
      cut: editing('Cut', 'cut', 'CmdOrCtrl+X'),
      copy: editing('Copy', 'copy', 'CmdOrCtrl+C'),
      paste: editing('Paste', 'paste', 'CmdOrCtrl+V'),
      delete: editing('Delete', 'delete'),
      selectAll: editing('Select All', 'selectAll', 'CmdOrCtrl+A'),
      zoomIn: zooming('Zoom In', 'CmdOrCtrl+Plus', ZOOM_KEYS.in),
      zoomOut: zooming('Zoom Out', 'CmdOrCtrl+-', ZOOM_KEYS.out),
      resetZoom: zooming('Actual Size', 'CmdOrCtrl+0', ZOOM_KEYS.reset),
    };
  }
}

async function setWindowState({ connection, targetId }: WindowHost, next: (state: string) => string) {
  const { browser } = connection;
  const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
  const set = (windowState: string) =>
    browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  // From the full screen it can only go back to where it was.
  if (bounds.windowState === 'fullscreen') await set('normal');
  await set(next(bounds.windowState));
}

function keyOf(item: Choice, topIndex: number) {
  return `${topIndex}/${'role' in item ? item.role : (item.id ?? item.label)}`;
}
