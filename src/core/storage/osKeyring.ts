import type { EntryOptions } from '@napi-rs/keyring';

/** One secret text. A failure to reach it rejects: only a secret that does not exist reads as null. */
export interface SecretEntry {
  get(): Promise<string | null>;
  set(text: string): Promise<void>;
}

// By default, Linux systems without a Secret Service would get the kernel's keyring, which a restart empties.
const options: EntryOptions = { linux: { store: 'secret-service' } };

/** An entry of the operating system's keyring. Nothing is loaded or opened before it is used. */
export function osKeyringEntry(service: string, account: string): SecretEntry {
  const open = async () => {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    return new AsyncEntry(service, account, options);
  };
  return {
    get: async () => (await open()).getPassword(),
    set: async text => (await open()).setPassword(text),
  };
}

export function osStoreName(): string {
  if (process.platform === 'darwin') return 'the macOS Keychain';
  if (process.platform === 'win32') return 'Windows Credential Manager';
  return 'the Secret Service keyring (GNOME Keyring or KWallet)';
}
