import { queuedCredential } from './credentialQueue.ts';
import { CredentialStoreError, getCredentialStore, type CredentialStore } from './credentials.ts';

interface StoredCredentialOptions {
  /** How notices call it, at the start of a sentence. */
  label: string;
  /** What the user does to get a new one. */
  renew: string;
  report?: (message: string) => void;
  store?: CredentialStore;
}

/** One named credential, with notices for the user instead of failures where the application can go on. */
export class StoredCredential<T = unknown> {
  readonly #name: string;
  readonly #options: StoredCredentialOptions;
  readonly #store: CredentialStore;
  #savingAgain: Promise<void> | undefined;

  constructor(name: string, options: StoredCredentialOptions) {
    this.#name = name;
    this.#options = options;
    this.#store = options.store ?? getCredentialStore();
  }

  /** The value, or null when there is none or it can't be read, which the user is told. */
  async read(): Promise<T | null> {
    try {
      return await this.readStrict();
    } catch (error) {
      this.report(`${this.#options.label} is not available: ${messageOf(error)}`);
      return null;
    }
  }

  /** Whether there is a value, readable or not. */
  async exists(): Promise<boolean> {
    return this.isUnsaved || (await this.#store.has(this.#name));
  }

  /** The user does something that needs the keyring. If that was kept locked, its next use asks once more, and this
   *  answers true. */
  askAgain(): boolean {
    return this.#store.askAgain();
  }

  /** Whether only this process holds the value. Nobody has to unlock the keyring for it. */
  get isUnsaved(): boolean {
    return this.#store.unsaved.has(this.#name);
  }

  async readStrict(): Promise<T | null> {
    if (!this.isUnsaved) return (await this.#store.read(this.#name)) as T | null;
    this.#saveAgain();
    return structuredClone(this.#store.unsaved.get(this.#name)) as T;
  }

  /** What could not be saved is, with the first use after the trouble has passed. Nobody is asked for a password for
   *  this, nor waits for it. */
  #saveAgain() {
    this.#savingAgain ??= this.#saveUnasked()
      // The user has been told the first time.
      .catch(() => {})
      .finally(() => (this.#savingAgain = undefined));
  }

  async #saveUnasked() {
    if (!(await this.#store.isUnlocked())) return;
    const { unsaved } = this.#store;
    await queuedCredential(this.#name, async () => {
      // The user may have signed out meanwhile.
      if (!this.isUnsaved) return;
      const value = unsaved.get(this.#name);
      await this.#store.write(this.#name, value);
      if (unsaved.get(this.#name) === value) unsaved.delete(this.#name);
    });
  }

  /** Keeps the value at least until the process ends. */
  async save(value: T): Promise<void> {
    try {
      await this.persist(value);
    } catch (error) {
      if (!(error instanceof CredentialStoreError)) throw error;
      this.#store.unsaved.set(this.#name, structuredClone(value));
      const { label, renew } = this.#options;
      this.report(
        `${label} is active until you quit, but could not be saved: ${error.message} You will need to ${renew} again next time.`,
      );
    }
  }

  persist(value: T): Promise<void> {
    return queuedCredential(this.#name, async () => {
      await this.#store.write(this.#name, value);
      this.#store.unsaved.delete(this.#name);
    });
  }

  /** Fails when the value before would come back with the next start. */
  async replace(value: T): Promise<void> {
    const isOnlyHere = this.isUnsaved && (await this.#store.read(this.#name)) === null;
    if (isOnlyHere) await this.save(value);
    else await this.persist(value);
  }

  clear(): Promise<void> {
    return queuedCredential(this.#name, async () => {
      await this.#store.delete(this.#name);
      this.#store.unsaved.delete(this.#name);
    });
  }

  prepareForSignIn(): Promise<void> {
    return this.#store.prepareForSignIn();
  }

  /** Tells the user once, however many sign-ins of the process meet the same trouble. */
  report(message: string): void {
    if (this.#store.reported.has(message)) return;
    this.#store.reported.add(message);
    if (this.#options.report) this.#options.report(message);
    else console.warn(`[Auth] ${message}`);
  }
}

type MakerOptions = Omit<StoredCredentialOptions, 'label' | 'renew'>;

export function accountCredential<T = unknown>(options: MakerOptions = {}): StoredCredential<T> {
  return new StoredCredential('account', { ...options, label: 'Your Orvanteel sign-in', renew: 'sign in' });
}

export function gatewayCredential<T = unknown>(options: MakerOptions = {}): StoredCredential<T> {
  return new StoredCredential('gateway', {
    ...options,
    label: 'Your OpenAI Codex connection',
    renew: 'connect OpenAI Codex',
  });
}

function messageOf(error: unknown) {
  return error instanceof CredentialStoreError ? error.message : 'an unexpected storage error occurred.';
}
