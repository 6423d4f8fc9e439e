import { dirname } from 'node:path';
import type { MessageBox } from '../line/drawn.ts';
import { createFolder, listFolders } from './folderListing.ts';
import type { AppWindow, Dialogs } from '../platform.ts';
import type { WindowHost } from './windowHost.ts';

interface DialogNeeds {
  hosts(): WindowHost[];
  focusedWindow(): AppWindow | null;
  /** A small window with an empty page, for when there is no other. */
  openOwnWindow(): Promise<WindowHost>;
}

/** Message boxes and the folder picker, drawn in the page of a window. */
export class DrawnDialogs implements Dialogs {
  readonly #needs: DialogNeeds;
  /** Where the user found the last folder, most likely near the next one. */
  #lastFolder = '';

  constructor(needs: DialogNeeds) {
    this.#needs = needs;
  }

  connect(host: WindowHost) {
    host.link.handle('folders:list', listFolders);
    host.link.handle('folders:create', createFolder);
  }

  async message({ parent, ...options }: Parameters<Dialogs['message']>[0]): Promise<number> {
    const box = complete(options);
    const host = this.#hostFor(parent);
    if (host) return (await this.#show(host, 'drawn:message', box)) ?? box.cancelId;
    const own = await this.#needs.openOwnWindow();
    try {
      return (await this.#show(own, 'drawn:message', { ...box, isAlone: true })) ?? box.cancelId;
    } finally {
      void own.close();
    }
  }

  async pickFolder({ title, parent }: { title: string; parent: AppWindow }): Promise<string | null> {
    const host = this.#hostFor(parent);
    if (!host) return null;
    const path: string | null = await this.#show(host, 'drawn:folder', title, this.#lastFolder);
    if (path) this.#lastFolder = dirname(path);
    return path;
  }

  #hostFor(window: AppWindow | null | undefined): WindowHost | undefined {
    const hosts = this.#needs.hosts().filter(host => !host.isGone);
    const focused = this.#needs.focusedWindow();
    return (
      hosts.find(host => host.window === window) ?? hosts.find(host => host.window === focused) ?? hosts[0]
    );
  }

  /** Null when the window closes first. A page loaded anew shows the same again: nobody has answered yet. */
  async #show(host: WindowHost, method: string, ...args: unknown[]): Promise<any> {
    while (!host.isGone) {
      let hasEnded = false;
      const off = host.pageEnded.on(() => (hasEnded = true));
      try {
        return await host.link.call(method, ...args);
      } catch (error) {
        if (!hasEnded && !host.isGone) throw error;
      } finally {
        off();
      }
    }
    return null;
  }
}

function complete(o: Omit<Parameters<Dialogs['message']>[0], 'parent'>): MessageBox {
  const buttons = o.buttons?.length ? o.buttons : ['OK'];
  const within = (index: number | undefined) =>
    index !== undefined && index >= 0 && index < buttons.length ? index : undefined;
  const wayOut = buttons.findIndex(label => /^(cancel|no)$/i.test(label));
  return {
    type: o.type,
    message: o.message,
    detail: o.detail ?? '',
    buttons,
    defaultId: within(o.defaultId) ?? 0,
    cancelId: within(o.cancelId) ?? (wayOut >= 0 ? wayOut : buttons.length - 1),
  };
}
