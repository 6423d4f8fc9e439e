import { copyFile, mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import { type Connection, unlessGone } from './connection.ts';
import { Emitter } from '../emitter.ts';

/** Of a name without its ending; file systems take 255 bytes. */
const LONGEST_NAME_BYTES = 200;

/** The files that pages have the browser save. For many kinds it would wait until its user has agreed, in a window that is
 *  not there. So it puts them into a folder of the profile, from where they go to the user's downloads. */
export class Downloads {
  readonly #ended = new Emitter();
  readonly #pathById = new Map<string, string | null>();
  readonly #nameById = new Map<string, string>();

  /** `folder` is for these alone; what an earlier browser has left there is gone. */
  constructor(connection: Connection, folder: string) {
    const { browser } = connection;
    browser.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
      this.#nameById.set(guid, suggestedFilename);
    });
    browser.on('Browser.downloadProgress', ({ guid, state }) => {
      const name = this.#nameById.get(guid);
      if (state === 'inProgress' || name === undefined) return;
      this.#nameById.delete(guid);
      void this.#end(guid, state === 'completed' ? { path: join(folder, guid), name } : null);
    });
    connection.onClose(() => {
      for (const guid of this.#nameById.keys()) void this.#end(guid, null);
    });
    unlessGone(
      rm(folder, { recursive: true, force: true }).then(() =>
        browser.send('Browser.setDownloadBehavior', {
          behavior: 'allowAndName',
          downloadPath: folder,
          eventsEnabled: true,
        }),
      ),
    );
  }

  /** Where it lies once all of it is there; null when it could not be had or kept. */
  async ended(id: string): Promise<string | null> {
    while (!this.#pathById.has(id)) {
      await new Promise<void>(resolve => {
        const off = this.#ended.on(() => {
          off();
          resolve();
        });
      });
    }
    return this.#pathById.get(id)!;
  }

  async #end(id: string, file: { path: string; name: string } | null) {
    const path =
      file &&
      (await moveToNewName(file.path, await downloadsFolder(), file.name).catch(async error => {
        console.error('A download could not be kept:', error);
        // Nobody would look for it there.
        await rm(file.path, { force: true }).catch(() => {});
        return null;
      }));
    this.#pathById.set(id, path);
    this.#ended.emit();
  }
}

/** Never takes the place of another file. */
export async function moveToNewName(path: string, folder: string, name: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const [, whole = '', ending = ''] = /^(.+?)((?:\.tar)?\.[^.]{1,20})?$/s.exec(basename(name)) ?? [];
  let stem = whole || 'download';
  while (Buffer.byteLength(stem) > LONGEST_NAME_BYTES) stem = stem.slice(0, -1);
  for (let n = 0; ; n++) {
    const target = join(folder, `${stem}${n ? ` (${n})` : ''}${ending}`);
    try {
      // Holds the name until the file comes.
      await (await open(target, 'wx')).close();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      throw error;
    }
    try {
      await rename(path, target).catch(async error => {
        if (error.code !== 'EXDEV') throw error;
        await copyFile(path, target);
        await rm(path);
      });
      return target;
    } catch (error) {
      await rm(target, { force: true });
      throw error;
    }
  }
}

async function downloadsFolder(): Promise<string> {
  const usual = join(homedir(), 'Downloads');
  if (process.platform === 'darwin' || process.platform === 'win32') return usual;
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  const text = await readFile(settings, 'utf8').catch(() => '');
  const named = /^\s*XDG_DOWNLOAD_DIR="(.*)"/m.exec(text)?.[1]?.replace(/^\$HOME(?=\/|$)/, () => homedir());
  return named && isAbsolute(named) ? named.replace(/\\(.)/g, '$1') : usual;
}
