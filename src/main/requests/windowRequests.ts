import type { WindowRequests } from '../../protocol/bridge/desktopApi.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import type { MainChannels, Platform } from '../../platform/platform.ts';
import type { Leaving } from '../leaving.ts';
import type { MainWindow } from '../mainWindow.ts';
import type { Services } from '../services.ts';
import type { DesktopUpdater } from '../updater.ts';
import { isWebAddress } from '../webAddress.ts';
import { trackChanges, type HandlersOf } from './requests.ts';

const TOP_MENU_COUNT = 5;

export function windowRequests(
  { changesUnderWay, texts }: Services,
  { menu, system }: Platform,
  mainWindow: MainWindow,
  updater: DesktopUpdater,
  leaving: Leaving,
): HandlersOf<WindowRequests> {
  const change = trackChanges(changesUnderWay);
  // Only on Windows does the page draw the title bar with the menu's titles.
  const onWindows = (refusal: string) => {
    if (process.platform !== 'win32' || !mainWindow.current) throw new Error(refusal);
    return mainWindow.current;
  };

  return {
    noteUnsavedFiles: hasAny => leaving.noteUnsavedFiles(hasAny === true),
    leave: () => leaving.leave(),
    editCommand: command => {
      if (!['cut', 'copy', 'paste'].includes(command)) return { ok: false };
      mainWindow.page?.edit(command);
      return { ok: true };
    },
    isReadAloud: () => mainWindow.page?.isReadAloud() ?? false,
    fetchPicture: async address => {
      if (typeof address !== 'string' || !isWebAddress(address)) throw new Error('Invalid address.');
      const { fetchPicture } = await import('../../core/service/fetchPicture.ts');
      const { type, bytes } = await fetchPicture(address, new URL(address).host);
      return `data:${type};base64,${bytes.toString('base64')}`;
    },
    openExternal: async address => {
      const url = trimmedText(address);
      if (!isWebAddress(url)) {
        return { ok: false, error: 'Only http and https URLs can be opened externally.' };
      }
      return system.openExternal(new URL(url).href).then(
        () => ({ ok: true }),
        error => ({ ok: false, error: error instanceof Error ? error.message : String(error) }),
      );
    },

    keepText: change(async ({ key, text }) => {
      if (typeof key !== 'string' || (text !== null && typeof text !== 'string')) {
        throw new Error('Invalid text.');
      }
      await texts.keep(key, text);
    }),

    getUpdateState: () => updater.getState(),
    installUpdate: () => updater.install(),

    showWindowMenu: async ({ index, x, y }) => {
      const window = onWindows('Invalid window menu sender');
      const isTopMenu = Number.isInteger(index) && index >= 0 && index < TOP_MENU_COUNT;
      if (!isTopMenu || !Number.isFinite(x) || !Number.isFinite(y)) {
        throw new Error('Invalid window menu request');
      }
      const zoom = window.page.zoomFactor();
      const { width, height } = window.contentSize();
      await menu.popup(index, window, within(x * zoom, width), within(y * zoom, height));
    },
    setWindowChrome: ({ color, symbolColor }) => {
      onWindows('Invalid window chrome sender');
      if (![color, symbolColor].every(isHexColor)) throw new Error('Invalid window chrome colors');
      // The browser draws the window's frame, in the system's colours.
    },
  };
}

/** One-way messages; those from elsewhere are ignored. */
export function receiveMessages(
  channels: MainChannels,
  { authNotices, settings }: Services,
  mainWindow: MainWindow,
) {
  channels.on('desktop:auth-notices-ready', authNotices.replay);
  channels.on('desktop:host-message', async (from, message) => {
    if (from.window !== mainWindow.current) return;
    try {
      const isAnswered = await settings.handle(message, from.page);
      // The page's own parts talk to each other this way.
      if (!isAnswered) from.page.send('desktop:host-message', message);
    } catch (error) {
      console.error('[Desktop] Failed to handle host message:', error);
    }
  });
}

function within(value: number, max: number) {
  return Math.min(Math.max(Math.round(value), 0), max);
}

function isHexColor(value: unknown) {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);
}
