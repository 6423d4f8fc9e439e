/*
 * A check runs from the feed to a file ready for installing: the feed is read, its version is
 * compared with the running one, and a newer version is downloaded in the background. The transfer
 * is written under a temporary name and gets its final one only after its digest and signature
 * have passed. What is ready is noted in `#downloaded`, and a step registered to run before the
 * process ends installs it. `configure` must come before `check`, and `quitAndInstall` works only
 * once a download is ready. Failures of a check reach both its promise and the listeners of
 * `error`.
 */
import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, readFile, readdir, rename, rm, writeFile, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Emitter } from '../emitter.ts';
import type { UpdateFacility } from '../platform.ts';
import { compareVersions, isPrerelease, parseFeed, type Release, type UpdateFile } from './updateFeed.ts';

type Settings = Parameters<UpdateFacility['configure']>[0];
type UpdateEvent = Parameters<UpdateFacility['on']>[0];
type EventDetail = { version?: string; error?: unknown };

/** What differs between systems. */
export interface UpdateInstaller {
  /** Ending of the files that it takes. */
  ending: string;
  /** Rejects unless the file is signed by whoever signed the running application. */
  checkSignature(file: string): Promise<void>;
  install(file: string, options: { silent: boolean; relaunch: boolean }): Promise<void>;
}

interface UpdaterNeeds {
  version: string;
  /** Holds the downloads; made when needed. */
  cacheFolder: string;
  /** Tried in turn: a feed may have a name of its own for each system. */
  feedSuffixes: string[];
  /**
   * With null, `check` fails before it asks for any feed.
   */
  installer: UpdateInstaller | null;
  /** Asks the application to quit and to be started again. */
  restart(): void;
  /** Runs when all has closed, right before the process ends. */
  beforeExit(step: (startsAgain: boolean) => Promise<void>): void;
  /** Pause before an interrupted download goes on. */
  retryMs?: number;
}

const ATTEMPTS = 4;
/**
 * For the feed this limits the whole request, for a download only the gap between two chunks, so a
 * slow but steady transfer may take longer.
 */
const SILENCE_MS = 60_000;
const LONGEST_FEED = 1_000_000;

/** Finds, downloads and checks new versions in a folder on the web, and installs them when the application ends. */
export class Updater implements UpdateFacility {
  readonly #needs: UpdaterNeeds;
  readonly #events = new Map<UpdateEvent, Emitter<[EventDetail]>>();
  readonly #pendingFolder: string;
  #settings: Settings | null = null;
  /**
   * Set only when the file has passed its checks, and null again while another one replaces it.
   * `#install` does nothing while it is null.
   */
  #downloaded: { path: string; sha512: string } | null = null;
  #installsAtExit = false;

  constructor(needs: UpdaterNeeds) {
    this.#needs = needs;
    this.#pendingFolder = join(needs.cacheFolder, 'pending');
  }

  configure(settings: Settings) {
    this.#settings = settings;
  }

  on(event: UpdateEvent, fn: (detail: EventDetail) => void) {
    return this.#emitter(event).on(fn);
  }

  async check(): Promise<{ download?: Promise<unknown> } | null> {
    try {
      if (!this.#settings) throw new Error('The updater has not been told where to look.');
      if (!this.#needs.installer) throw new Error('This system installs no updates of the application.');
      this.#emitter('checking').emit({});
      const { channel, prerelease } = this.#settings;
      // However many slashes end the folder, exactly one is left. Without it, resolving the feed's
      // name would replace the last part of the path instead of adding to it.
      const release = await this.#readFeed(new URL(`${this.#settings.folder.replace(/\/*$/, '')}/`), channel);
      const { version } = release;
      if (compareVersions(version, this.#needs.version) <= 0 || (isPrerelease(version) && !prerelease)) {
        this.#emitter('none').emit({ version });
        return null;
      }
      const file = release.files.find(one => one.name.endsWith(this.#needs.installer!.ending));
      if (!file) throw new Error(`Version ${version} has no file for this system.`);
      this.#emitter('available').emit({ version });
      // The promise is not awaited, so `check` answers as soon as the version is known. `#fail`
      // throws again after its event, so whoever awaits the download sees the rejection too.
      const download = this.#download(file).then(
        () => this.#emitter('downloaded').emit({ version }),
        (error: unknown) => this.#fail(error),
      );
      // Whoever only listens to the events need not wait for it.
      download.catch(() => {});
      // Wrapped in an object, because an async function that returned the bare promise would not
      // settle before the download did.
      return { download };
    } catch (error) {
      return this.#fail(error);
    }
  }

  /**
   * Installs nothing itself: it asks for a restart, and the step that `#download` registered does
   * the work on the way out.
   */
  quitAndInstall() {
    if (!this.#downloaded) throw new Error('No update has been downloaded.');
    this.#needs.restart();
  }

  #fail(error: unknown): never {
    this.#emitter('error').emit({ error });
    throw error;
  }

  /**
   * Made at first use, by a listener or by an event, so either may come first and both get the
   * same emitter.
   */
  #emitter(event: UpdateEvent) {
    let emitter = this.#events.get(event);
    if (!emitter) this.#events.set(event, (emitter = new Emitter()));
    return emitter;
  }

  async #readFeed(folder: URL, channel: string): Promise<Release> {
    for (const suffix of this.#needs.feedSuffixes) {
      const url = new URL(`${channel}${suffix}.yml`, folder);
      const response = await request(url, {}, AbortSignal.timeout(SILENCE_MS));
      // A missing feed leads to the next suffix. For the last suffix a 404 falls through to the
      // error below, so the caller learns which address failed.
      if (response.status === 404 && suffix !== this.#needs.feedSuffixes.at(-1)) {
        await response.body?.cancel();
        continue;
      }
      if (!response.ok) throw new Error(`${url.href} answers ${response.status}.`);
      const text = await response.text();
      if (text.length > LONGEST_FEED) throw new Error(`${url.href} is no update feed: it is too long.`);
      return parseFeed(text, folder);
    }
    throw new Error('No update feed has a name.');
  }

  async #download(file: UpdateFile) {
    const target = join(this.#pendingFolder, file.name);
    const info = join(this.#pendingFolder, 'update-info.json');
    if (!(await this.#hasAlready(file, target, info))) {
      this.#downloaded = null;
      // The info file goes first and is written last. While it exists, the file it names had
      // passed its checks, even if the process ended halfway through a download.
      await rm(info, { force: true });
      await mkdir(this.#pendingFolder, { recursive: true, mode: 0o700 });
      for (const name of await readdir(this.#pendingFolder)) {
        await rm(join(this.#pendingFolder, name), { recursive: true, force: true });
      }
      const unfinished = join(this.#pendingFolder, `unfinished-${file.name}`);
      try {
        await this.#fetchFile(file, unfinished);
        await this.#needs.installer!.checkSignature(unfinished);
        await rename(unfinished, target);
        await writeFile(info, JSON.stringify({ fileName: file.name, sha512: file.sha512 }));
      } catch (error) {
        // The failure may come before or after the renaming, for instance when the info file
        // cannot be written, so both names are cleared.
        await rm(unfinished, { force: true });
        await rm(target, { force: true });
        throw error;
      }
    }
    this.#downloaded = { path: target, sha512: file.sha512 };
    // Registered once for all downloads. The step reads `#downloaded` when it runs, so it takes
    // the latest file, or none if a later download failed.
    if (!this.#installsAtExit) this.#needs.beforeExit(startsAgain => this.#install(startsAgain));
    this.#installsAtExit = true;
  }

  /** From an earlier run, or an earlier check. */
  async #hasAlready(file: UpdateFile, target: string, info: string) {
    // The info file only says what to expect; the digest is computed from the file itself and the
    // signature checked again. A missing or unreadable file ends in the catch like any other
    // failure.
    try {
      const { fileName, sha512 } = JSON.parse(await readFile(info, 'utf8'));
      if (fileName !== file.name || sha512 !== file.sha512) return false;
      if ((await digestOf(target)) !== file.sha512) return false;
      await this.#needs.installer!.checkSignature(target);
      return true;
    } catch {
      return false; // Then it is downloaded again.
    }
  }

  /** Goes on where an interrupted transfer has ended, if the server can. */
  async #fetchFile(file: UpdateFile, path: string) {
    // One handle serves all attempts. Opening with `w` empties the file, so opening it again for
    // each attempt would lose the bytes already received.
    const handle = await open(path, 'w');
    // `hash` covers exactly the first `length` bytes of the file. `receive` moves both on
    // together, and puts in a new hash when it starts over, which is why they are passed in one
    // object.
    const state = { hash: createHash('sha512'), length: 0 };
    try {
      for (let attempt = 1; ; attempt++) {
        try {
          await receive(file, handle, state);
          break;
        } catch (error) {
          if (attempt === ATTEMPTS || error instanceof RefusedDownloadError) throw error;
          // The pause grows with each attempt: by default 2, 4 and 6 seconds, then the fourth
          // failure is final.
          await sleep((this.#needs.retryMs ?? 2000) * attempt);
        }
      }
      if (file.size !== null && state.length !== file.size) {
        throw new Error(`${file.name} has ${state.length} bytes, not the ${file.size} announced.`);
      }
      // A hash gives its digest only once, so this has to wait until no attempt can follow.
      if (state.hash.digest('base64') !== file.sha512) {
        throw new Error(`${file.name} is not the file that was announced: its SHA-512 digest differs.`);
      }
      // Flushed to the disk before `#download` gives the file its final name.
      await handle.sync();
    } finally {
      await handle.close();
    }
  }

  async #install(startsAgain: boolean) {
    if (!this.#downloaded) return;
    const { path, sha512 } = this.#downloaded;
    // It has lain in a folder that other programs can write to.
    if ((await digestOf(path)) !== sha512) {
      throw new Error(`The update is not installed: ${path} has changed since it was checked.`);
    }
    // When the application starts again, the installer may show itself and relaunches it. On a
    // plain quit it runs silently and leaves the application closed.
    await this.#needs.installer!.install(path, { silent: !startsAgain, relaunch: startsAgain });
  }
}

/** Another attempt would end the same way. */
class RefusedDownloadError extends Error {
  override name = 'RefusedDownloadError';
}

async function receive(file: UpdateFile, handle: FileHandle, state: { hash: Hash; length: number }) {
  const stop = new AbortController();
  // Runs from before the request, so it also covers a server that never answers. Each chunk starts
  // the minute again.
  const silence = setTimeout(
    () => stop.abort(new Error(`${file.url.host} has stopped sending.`)),
    SILENCE_MS,
  );
  try {
    // With 500 bytes on disk this asks for `bytes=500-`, the 501st byte onwards.
    const headers: Record<string, string> = state.length ? { range: `bytes=${state.length}-` } : {};
    const response = await request(file.url, headers, stop.signal);
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      const message = `${file.url.href} answers ${response.status}.`;
      // A busy or failing server may recover, so this plain error allows another attempt; other
      // refusals end the download at once.
      if (response.status >= 500 || response.status === 429) throw new Error(message);
      // Nothing is left to send when all had arrived before the interruption.
      if (response.status === 416 && state.length === file.size) return;
      throw new RefusedDownloadError(message);
    }
    const goesOn = response.headers.get('content-range')?.startsWith(`bytes ${state.length}-`);
    // A server may ignore the range and send the whole file. Adding that to what is there would
    // spoil it, so file, hash and length all go back to zero. The hyphen in the comparison keeps
    // 500 from matching 5000.
    if (state.length && !(response.status === 206 && goesOn)) {
      await handle.truncate(0);
      state.hash = createHash('sha512');
      state.length = 0;
    }
    let received = 0;
    for await (const chunk of response.body) {
      silence.refresh();
      // Tested before writing, so the file never grows beyond the announced size.
      if (file.size !== null && state.length + chunk.length > file.size) {
        throw new RefusedDownloadError(`${file.name} is longer than the ${file.size} bytes announced.`);
      }
      // Written at an explicit position. If writing fails, length and hash have not moved, and the
      // next attempt overwrites the same place.
      const { bytesWritten } = await handle.write(chunk, 0, chunk.length, state.length);
      if (bytesWritten < chunk.length) throw new Error(`Not all of ${file.name} could be written.`);
      state.hash.update(chunk);
      state.length += chunk.length;
      received += chunk.length;
    }
    const promised = response.headers.get('content-length');
    // The length promised for a partial answer counts only the rest, so it is compared with
    // `received` and not with `state.length`.
    if (promised !== null && received < Number(promised)) throw new Error('The transfer broke off.');
  } finally {
    clearTimeout(silence);
  }
}

/** Encrypted, but for a server on this machine. */
async function request(url: URL, headers: Record<string, string>, signal: AbortSignal) {
  const isSafe = (one: URL) =>
    one.protocol === 'https:' || ['127.0.0.1', 'localhost', '[::1]'].includes(one.hostname);
  if (!isSafe(url)) throw new RefusedDownloadError(`Updates only come by HTTPS, not from ${url.href}`);
  const response = await fetch(url, {
    // Compressed on the way, a file would have another length and no ranges.
    headers: { 'accept-encoding': 'identity', 'cache-control': 'no-cache', ...headers },
    signal,
  });
  // `fetch` follows redirects, so the address that answered is tested as well as the one asked
  // for.
  if (response.url && !isSafe(new URL(response.url))) {
    await response.body?.cancel();
    throw new RefusedDownloadError(`Updates only come by HTTPS, not from ${response.url}`);
  }
  return response;
}

/**
 * Reads the file in chunks, so its size does not matter for memory. The base64 form is the one
 * that the feed's `sha512` is compared in.
 */
async function digestOf(path: string) {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
  return hash.digest('base64');
}
