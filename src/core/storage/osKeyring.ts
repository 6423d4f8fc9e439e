import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { promisify } from 'node:util';
import type { AsyncEntry, EntryOptions } from '@napi-rs/keyring';

/** One secret text. A failure to reach it rejects: only a secret that does not exist reads as null. */
export interface SecretEntry {
  get(): Promise<string | null>;
  set(text: string): Promise<void>;
}

// By default, Linux systems without a Secret Service would get the kernel's keyring, which a restart empties.
const options: EntryOptions = { linux: { store: 'secret-service' } };

/** The service itself is given up after 2 s; this is for a session bus that doesn't answer, or a very busy computer. */
const PATIENCE_MS = 10_000;

/** An entry of the operating system's keyring. Nothing is loaded or opened before it is used. */
export function osKeyringEntry(service: string, account: string, patienceMs = PATIENCE_MS): SecretEntry {
  let opened: Promise<AsyncEntry> | undefined;
  const open = async () => {
    if (process.platform === 'linux') await waitForSecretService(patienceMs);
    const { AsyncEntry } = await import('@napi-rs/keyring');
    return new AsyncEntry(service, account, options);
  };
  const use = async <T>(step: (entry: AsyncEntry) => Promise<T>) => {
    const entry = (opened ??= open());
    try {
      return await step(await entry);
    } catch (error) {
      if (opened === entry) opened = undefined;
      throw error;
    }
  };
  return { get: () => use(entry => entry.getPassword()), set: text => use(entry => entry.setPassword(text)) };
}

/**
 * Making an entry connects to the service, and this process could do nothing else until that answers. So another one
 * tries it first, which can be ended. What an entry does later holds up nobody.
 */
async function waitForSecretService(patienceMs: number) {
  const script = `new (require(process.argv[1]).AsyncEntry)('', '', ${JSON.stringify(options)}); process.exit()`;
  try {
    const keyring = createRequire(import.meta.url).resolve('@napi-rs/keyring');
    await promisify(execFile)(process.execPath, ['-e', script, keyring], {
      timeout: patienceMs,
      killSignal: 'SIGKILL',
    });
  } catch (error) {
    // Of an application that was removed while it runs, only what is loaded is left, and nothing to try it with.
    const isRemoved = ['ENOENT', 'MODULE_NOT_FOUND'].includes((error as NodeJS.ErrnoException).code!);
    if (!isRemoved) throw error;
  }
}

export function osStoreName(): string {
  if (process.platform === 'darwin') return 'the macOS Keychain';
  if (process.platform === 'win32') return 'Windows Credential Manager';
  return 'the Secret Service keyring (GNOME Keyring or KWallet)';
}
