import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { chmod, mkdir, open, readdir, readFile, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { renameOver } from '../files/atomicWrites.ts';
import { isMissingFileError } from '../files/fileErrors.ts';
import { getOrvanteelHomeDir, hashText } from '../identity.ts';
import { osKeyringEntry, osStoreName, type SecretEntry } from './osKeyring.ts';

const FORMAT_VERSION = 1;
const ALGORITHM = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
const MODE_FILE = 'storage.json';
const KEY_LOCK_FILE = 'key.lock';
const KEY_LOCK_TIMEOUT_MS = 10_000;
const KEY_LOCK_RETRY_MS = 25;
const CREDENTIAL_NAME = /^(account|gateway|mcp-[a-f0-9]{64})$/;
/** What the keyring calls them. */
const KEY_SERVICE = 'Orvanteel Desktop Credentials';

type CredentialErrorCode = 'io' | 'unavailable' | 'unsupported' | 'unreadable' | 'key-missing' | 'busy';

/** Its message is shown to the user as it is. */
export class CredentialStoreError extends Error {
  readonly code: CredentialErrorCode;

  constructor(code: CredentialErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = new.target.name;
    this.code = code;
  }
}

/** The keyring itself could not be used. */
class OsStoreUnavailableError extends CredentialStoreError {
  constructor(cause?: unknown) {
    super(
      'unavailable',
      `Orvanteel can't use ${osStoreName()}, which protects your saved sign-in. It may be locked, have refused access, or not be set up on this system. Unlock or enable it and try again, or set ORVANTEEL_AUTH_TOKEN to run without a saved sign-in.`,
      { cause },
    );
  }
}

interface CredentialStoreOptions {
  directory?: string;
  /** Used instead of the operating system's keyring. */
  keyStore?: SecretEntry;
  keyLockTimeoutMs?: number;
}

/** "file" stands in folders that hold unencrypted credentials; they are read, but no more are written. */
type StorageMode = 'encrypted' | 'file';

interface CredentialEnvelope {
  version: number;
  algorithm: string;
  iv: string;
  tag: string;
  data: string;
}

const UNREADABLE = Symbol('unreadable');

let sharedStore: CredentialStore | undefined;

/** The process's one store. */
export function getCredentialStore(): CredentialStore {
  return (sharedStore ??= new CredentialStore());
}

/**
 * Secrets that must outlive the process: one encrypted file each, under one key that only the operating system's
 * keyring holds. No failure ever removes or rewrites what is stored.
 */
export class CredentialStore {
  readonly directory: string;
  /** Values that could not be saved; they stand in for the stored ones until the process ends. */
  readonly unsaved = new Map<string, unknown>();
  /** Notices that the user has already been given. */
  readonly reported = new Set<string>();
  readonly #keyLockTimeoutMs: number;
  #keyStore: SecretEntry | undefined;
  #cachedKey: Buffer | null = null;
  /** Whether the keyring gave the key when it was last asked for it. */
  #hasGivenKey = false;
  /** The keyring may ask the user for a password: once, for all who wait for the key. */
  #reading: Promise<string | null> | undefined;
  /** Why the keyring could not be used. Nobody tries again until `askAgain`, or until it needs no password. */
  #refusal: OsStoreUnavailableError | undefined;

  constructor({ directory, keyStore, keyLockTimeoutMs }: CredentialStoreOptions = {}) {
    this.directory = directory ?? join(getOrvanteelHomeDir(), 'credentials', 'desktop');
    this.#keyStore = keyStore;
    this.#keyLockTimeoutMs = keyLockTimeoutMs ?? KEY_LOCK_TIMEOUT_MS;
  }

  /** The stored value, or null when there is none. */
  async read(name: string): Promise<unknown> {
    const mode = await this.#selectedMode();
    const text = await readIfPresent(() => this.#pathOf(name));
    if (text === null) return null;
    if (mode === 'file') {
      if (isMcp(name)) throw mcpRequiresKeyring();
      if (asObject(parse(text))?.storage === 'file') return this.#parsePlain(name, text);
    }
    const envelope = this.#parseEnvelope(name, text);
    const key = this.#cachedKey ?? (await this.#loadKey());
    if (!key) throw this.#keyMissing();
    const value = decrypt(name, envelope, key);
    if (value !== UNREADABLE) return value;
    // Another process may have replaced the key since we loaded it.
    const currentKey = await this.#loadKey();
    if (!currentKey) throw this.#keyMissing();
    const retried = currentKey.equals(key) ? UNREADABLE : decrypt(name, envelope, currentKey);
    if (retried === UNREADABLE) throw this.#damaged(name);
    return retried;
  }

  /** Needs no key. */
  async has(name: string): Promise<boolean> {
    return (await readIfPresent(() => this.#pathOf(name)).catch(() => null)) !== null;
  }

  /** The user does something that needs what is stored. Whoever has refused to unlock the keyring is asked once more.
   *  False when nobody has. */
  askAgain(): boolean {
    const wasRefused = this.#refusal !== undefined;
    this.#refusal = undefined;
    return wasRefused;
  }

  async write(name: string, value: unknown): Promise<void> {
    const path = this.#pathOf(name);
    // Before there is a lock that a killed process would leave behind.
    await this.#throwWhileRefused();
    const mode = await this.#selectMode(isMcp(name));
    // Always the keyring's own key: with a copy that was replaced meanwhile, the next start couldn't read the value.
    let key = await this.#loadKey();
    if (!key && mode === 'file') key = await this.#withKeyLock(() => this.#loadOrCreateKey());
    if (!key) throw this.#keyMissing();
    await this.#writeAtomic(path, `${JSON.stringify(encrypt(name, value, key), null, 2)}\n`);
  }

  /** Needs no key, so signing out works while the keyring doesn't. */
  async delete(name: string): Promise<void> {
    try {
      await rm(this.#pathOf(name), { force: true });
    } catch (error) {
      throw ioError('removed', error);
    }
  }

  /** Fails when a sign-in that is about to begin could not be saved although credentials are stored here. */
  async prepareForSignIn(): Promise<void> {
    let mode: StorageMode;
    try {
      mode = await this.#selectMode(false);
    } catch (error) {
      // Only a first selection asks the keyring. The sign-in then holds until the process ends.
      if (error instanceof OsStoreUnavailableError) return;
      throw error;
    }
    if (mode === 'encrypted' && !(await this.#loadKey())) throw this.#keyMissing();
  }

  async #selectedMode(): Promise<StorageMode | null> {
    const text = await readIfPresent(() => join(this.directory, MODE_FILE));
    if (text === null) return null;
    const marker = asObject(parse(text));
    if (typeof marker?.version !== 'number') throw unreadableMode();
    if (marker.version > FORMAT_VERSION) throw newerVersion();
    const { version, storage } = marker;
    if (version !== FORMAT_VERSION || (storage !== 'encrypted' && storage !== 'file')) throw unreadableMode();
    return storage;
  }

  async #selectMode(requiresEncryption: boolean): Promise<StorageMode> {
    const selected = async () => {
      const mode = await this.#selectedMode();
      if (mode === 'file' && requiresEncryption) throw mcpRequiresKeyring();
      return mode ?? ((await this.#holdsCredentials()) ? 'encrypted' : null);
    };
    return (
      (await selected()) ??
      (await this.#withKeyLock(async () => {
        // Another process may have selected while we waited for the lock.
        const mode = await selected();
        if (mode) return mode;
        await this.#loadOrCreateKey();
        const marker = { version: FORMAT_VERSION, storage: 'encrypted' };
        await this.#writeAtomic(join(this.directory, MODE_FILE), `${JSON.stringify(marker)}\n`);
        return 'encrypted';
      }))
    );
  }

  async #holdsCredentials() {
    try {
      const files = await readdir(this.directory);
      return files.some(file => file.endsWith('.json') && CREDENTIAL_NAME.test(file.slice(0, -5)));
    } catch (error) {
      if (isMissingFileError(error)) return false;
      throw ioError('read', error);
    }
  }

  /** Keeps processes from creating two keys. A lock that somebody else left behind is theirs to remove. */
  async #withKeyLock<T>(step: () => Promise<T>): Promise<T> {
    const path = join(this.directory, KEY_LOCK_FILE);
    const deadline = Date.now() + this.#keyLockTimeoutMs;
    await this.#ensureDirectory().catch(error => {
      throw ioError('saved', error);
    });
    for (;;) {
      try {
        await (await open(path, 'wx', 0o600)).close();
        break;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw ioError('saved', error);
        if (Date.now() >= deadline) throw busy(path);
        await delay(KEY_LOCK_RETRY_MS);
      }
    }
    // The keyring may still be asking the user for a password when the application quits.
    const release = () => rmSync(path, { force: true });
    process.once('exit', release);
    try {
      return await step();
    } finally {
      process.off('exit', release);
      await rm(path, { force: true }).catch(() => undefined);
    }
  }

  async #loadOrCreateKey(): Promise<Buffer> {
    const existing = await this.#loadKey();
    if (existing) return existing;
    await this.#useKeyring(keyStore => keyStore.set(randomBytes(KEY_BYTES).toString('base64')));
    // A reading from before would know nothing of it.
    this.#reading = undefined;
    const created = await this.#loadKey();
    if (!created) throw new OsStoreUnavailableError();
    return created;
  }

  async #loadKey(): Promise<Buffer | null> {
    this.#hasGivenKey = false;
    const reading = (this.#reading ??= this.#useKeyring(keyStore => keyStore.get()));
    const text = await reading.finally(() => {
      if (this.#reading === reading) this.#reading = undefined;
    });
    if (text == null) return (this.#cachedKey = null);
    const key = Buffer.from(text, 'base64');
    if (key.length !== KEY_BYTES || key.toString('base64') !== text) {
      throw new CredentialStoreError(
        'unavailable',
        `The Orvanteel entry in ${osStoreName()} is not a valid key. Remove the "${KEY_SERVICE}" entry there, then sign in again.`,
      );
    }
    this.#hasGivenKey = true;
    return (this.#cachedKey = key);
  }

  async #useKeyring<T>(use: (keyStore: SecretEntry) => Promise<T>): Promise<T> {
    const keyStore = await this.#openKeyStore();
    await this.#throwWhileRefused();
    try {
      return await keyringCall(() => use(keyStore));
    } catch (error) {
      if (error instanceof OsStoreUnavailableError) this.#refusal = error;
      throw error;
    }
  }

  /** Whether the keyring can be used without asking the user for a password. Where the system can't tell, one that has
   *  just given the key is taken for unlocked. */
  async isUnlocked(): Promise<boolean> {
    return (await this.#keyStore?.isUnlocked?.()) ?? this.#hasGivenKey;
  }

  async #throwWhileRefused() {
    if (this.#refusal && (await this.isUnlocked())) this.#refusal = undefined;
    if (this.#refusal) throw this.#refusal;
  }

  async #openKeyStore(): Promise<SecretEntry> {
    if (this.#keyStore) return this.#keyStore;
    try {
      const account = keyAccountFor(await realpath(this.directory));
      return (this.#keyStore = osKeyringEntry(KEY_SERVICE, account));
    } catch (error) {
      throw ioError('read', error);
    }
  }

  #parsePlain(name: string, text: string): unknown {
    const file = this.#parseVersioned(name, text);
    if (file.name !== name || !('data' in file)) throw this.#damaged(name);
    return file.data;
  }

  #parseEnvelope(name: string, text: string): CredentialEnvelope {
    const file = this.#parseVersioned(name, text);
    const areTexts = [file.iv, file.tag, file.data].every(field => typeof field === 'string');
    if (file.algorithm !== ALGORITHM || !areTexts) throw this.#damaged(name);
    return file as unknown as CredentialEnvelope;
  }

  #parseVersioned(name: string, text: string): Record<string, unknown> {
    const file = asObject(parse(text));
    if (typeof file?.version !== 'number') throw this.#damaged(name);
    if (file.version > FORMAT_VERSION) throw newerVersion();
    if (file.version !== FORMAT_VERSION) throw this.#damaged(name);
    return file;
  }

  async #writeAtomic(target: string, text: string) {
    const temporary = `${target}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
    try {
      await this.#ensureDirectory();
      const file = await open(temporary, 'wx', 0o600);
      try {
        await file.writeFile(text, 'utf8');
        await file.sync();
      } finally {
        await file.close();
      }
      await renameOver(temporary, target);
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => undefined);
      throw ioError('saved', error);
    }
  }

  async #ensureDirectory() {
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    if (process.platform !== 'win32') await chmod(this.directory, 0o700);
  }

  #pathOf(name: string) {
    if (!CREDENTIAL_NAME.test(name)) throw new Error('Invalid credential name');
    return join(this.directory, `${name}.json`);
  }

  #damaged(name: string) {
    return new CredentialStoreError(
      'unreadable',
      `Saved sign-in data is damaged or was written with a different key. To start over, quit Orvanteel, delete ${this.#pathOf(name)}, then sign in again.`,
    );
  }

  #keyMissing() {
    return new CredentialStoreError(
      'key-missing',
      `Saved sign-in data can't be unlocked because its key is no longer in ${osStoreName()}. If the key can't be restored, quit Orvanteel, delete the folder ${this.directory}, then sign in again.`,
    );
  }
}

/** The folder is part of the keyring entry's address, so that separate home folders have separate keys. */
function keyAccountFor(directory: string): string {
  return `session-key-v1:${hashText(directory).slice(0, 16)}`;
}

function encrypt(name: string, value: unknown, key: Buffer): CredentialEnvelope {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, iv, { authTagLength: TAG_BYTES });
  cipher.setAAD(associatedData(name));
  const data = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()]);
  return {
    version: FORMAT_VERSION,
    algorithm: ALGORITHM,
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data: data.toString('base64'),
  };
}

function decrypt(name: string, envelope: CredentialEnvelope, key: Buffer): unknown {
  const [iv, tag, data] = [envelope.iv, envelope.tag, envelope.data].map(text => Buffer.from(text, 'base64'));
  if (iv.length !== IV_BYTES || tag.length !== TAG_BYTES) return UNREADABLE;
  try {
    const decipher = createDecipheriv(ALGORITHM, key, iv, { authTagLength: TAG_BYTES });
    decipher.setAAD(associatedData(name)).setAuthTag(tag);
    return JSON.parse(Buffer.concat([decipher.update(data), decipher.final()]).toString('utf8'));
  } catch {
    return UNREADABLE;
  }
}

/** Binds a file to its name: copied over another credential, it doesn't decrypt. */
function associatedData(name: string) {
  return Buffer.from(`orvanteel:${FORMAT_VERSION}:${ALGORITHM}:${name}`, 'utf8');
}

async function keyringCall<T>(call: () => Promise<T>): Promise<T> {
  try {
    return await call();
  } catch (error) {
    throw error instanceof CredentialStoreError ? error : new OsStoreUnavailableError(error);
  }
}

async function readIfPresent(path: () => string): Promise<string | null> {
  try {
    return await readFile(path(), 'utf8');
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw ioError('read', error);
  }
}

/** Undefined when the text is no JSON. */
function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function asObject(value: unknown) {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
}

function isMcp(name: string) {
  return name.startsWith('mcp-');
}

function ioError(action: 'read' | 'saved' | 'removed', cause: unknown) {
  const { code } = cause as NodeJS.ErrnoException;
  const reason = code ? ` (${code})` : '';
  return new CredentialStoreError('io', `Saved sign-in data could not be ${action}${reason}.`, { cause });
}

function busy(lockPath: string) {
  return new CredentialStoreError(
    'busy',
    `Another Orvanteel process is setting up credential storage. Try again in a moment. If Orvanteel is not running anywhere else, delete ${lockPath} and try again.`,
  );
}

function unreadableMode() {
  return new CredentialStoreError(
    'unreadable',
    'Saved sign-in storage selection is damaged. Restore it before signing in again.',
  );
}

function newerVersion() {
  return new CredentialStoreError(
    'unsupported',
    'Saved sign-in data was written by a newer version of Orvanteel. Update Orvanteel to use it.',
  );
}

function mcpRequiresKeyring() {
  return new CredentialStoreError(
    'unavailable',
    'MCP sign-in requires encrypted credential storage. No MCP credentials were saved.',
  );
}
