import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRequire } from 'node:module';
import { createInterface } from 'node:readline';
import type { EntryOptions } from '@napi-rs/keyring';

/** One secret text. A failure to reach it rejects: only a secret that does not exist reads as null. */
export interface SecretEntry {
  get(): Promise<string | null>;
  set(text: string): Promise<void>;
  /** Whether it can be used without asking the user for a password; undefined where the system can't tell. */
  isUnlocked?(): Promise<boolean | undefined>;
}

// By default, Linux systems without a Secret Service would get the kernel's keyring, which a restart empties.
const options: EntryOptions = { linux: { store: 'secret-service' } };

/** The service itself is given up after 2 s; this is for a session bus that doesn't answer, or a very busy computer. */
const PATIENCE_MS = 10_000;
const QUESTION_PATIENCE_MS = 1000;

/** An entry of the operating system's keyring. Nothing is loaded or opened before it is used. */
export function osKeyringEntry(service: string, account: string, patienceMs = PATIENCE_MS): SecretEntry {
  const use = async (text?: string) => {
    if (process.platform === 'linux') {
      const answer = await askInOwnProcess(service, account, text, patienceMs);
      if (answer !== undefined) return answer;
    }
    const { AsyncEntry } = await import('@napi-rs/keyring');
    const entry = new AsyncEntry(service, account, options);
    if (text === undefined) return entry.getPassword();
    await entry.setPassword(text);
    return null;
  };
  return {
    get: () => use(),
    set: async text => void (await use(text)),
    isUnlocked: () => isUnlocked(service, account),
  };
}

async function isUnlocked(service: string, account: string): Promise<boolean | undefined> {
  const attributes = `dict:string:string:service,${service},username,${account}`;
  const found = await askSecretService('', 'org.freedesktop.Secret.Service.SearchItems', attributes);
  if (found === undefined) return undefined;
  // The unlocked ones come first.
  const [unlocked, locked] = found.split(']').map(items => items.includes('/'));
  if (unlocked || locked) return !locked;
  // It would be made in the default keyring.
  const isLocked = await askSecretService(
    '/aliases/default',
    'org.freedesktop.DBus.Properties.Get',
    'string:org.freedesktop.Secret.Collection',
    'string:Locked',
  );
  return isLocked?.endsWith('false') ?? false;
}

/** Undefined without an answer. None of what it is asked here makes it ask the user. */
function askSecretService(place: string, method: string, ...args: string[]): Promise<string | undefined> {
  // Without an address the program would start a session bus.
  if (process.platform !== 'linux' || !process.env.DBUS_SESSION_BUS_ADDRESS)
    return Promise.resolve(undefined);
  const receiver = ['--session', '--print-reply=literal', '--dest=org.freedesktop.secrets'];
  const question = [...receiver, `/org/freedesktop/secrets${place}`, method, ...args];
  return new Promise(resolve => {
    execFile('dbus-send', question, { timeout: QUESTION_PATIENCE_MS }, (error, answer) =>
      resolve(error ? undefined : answer.trim()),
    );
  });
}

/**
 * Prints a line once the service has answered at all, and another with the secret. A service that has no keyring yet is
 * asked to make one; the system's question then names ours. It ends with the application, which closes that question.
 */
const SCRIPT = `
  const [keyring, service, account] = process.argv.slice(1);
  const { AsyncEntry } = require(keyring);
  const options = ${JSON.stringify(options)};
  const say = value => new Promise(done => process.stdout.write(JSON.stringify(value) + '\\n', done));
  // An orderly exit would wait for the user's answer.
  const end = () => process.kill(process.pid, 'SIGKILL');
  const save = async (entry, text) => {
    try {
      await entry.setPassword(text);
    } catch (error) {
      if (!/no result found/.test(error.message)) throw error;
      await AsyncEntry.withTarget('Orvanteel', service, account, options).setPassword(text);
    }
    return null;
  };
  require('readline').createInterface(process.stdin).once('line', async line => {
    const { text } = JSON.parse(line);
    try {
      const entry = new AsyncEntry(service, account, options);
      await say('connected');
      await say({ secret: text === undefined ? await entry.getPassword() : await save(entry, text) });
    } catch (error) {
      await say({ failure: error.message });
    }
    end();
  }).once('close', end);
`;

/**
 * The keyring may ask the user for a password, and whoever waits for that can neither be stopped nor end. So another
 * process asks. Undefined when there is none to be had.
 */
async function askInOwnProcess(
  service: string,
  account: string,
  text: string | undefined,
  patienceMs: number,
): Promise<string | null | undefined> {
  let keyring: string;
  try {
    keyring = createRequire(import.meta.url).resolve('@napi-rs/keyring');
  } catch {
    // Of an application that was removed while it runs, only what is loaded is left.
    return undefined;
  }
  const child = spawn(process.execPath, ['-e', SCRIPT, keyring, service, account], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const patience = setTimeout(() => child.kill('SIGKILL'), patienceMs);
  try {
    const failedToStart = once(child, 'spawn').then(
      () => false,
      () => true,
    );
    // It may have ended already.
    child.stdin.on('error', () => {});
    child.stdin.write(`${JSON.stringify({ text })}\n`);
    if (await failedToStart) return undefined;
    for await (const line of createInterface(child.stdout)) {
      clearTimeout(patience);
      const answer = JSON.parse(line) as 'connected' | { secret?: string | null; failure?: string };
      if (answer === 'connected') continue;
      if (answer.failure !== undefined) throw new Error(answer.failure);
      return answer.secret ?? null;
    }
    throw new Error('The keyring does not answer.');
  } finally {
    clearTimeout(patience);
    child.kill('SIGKILL');
  }
}

export function osStoreName(): string {
  if (process.platform === 'darwin') return 'the macOS Keychain';
  if (process.platform === 'win32') return 'Windows Credential Manager';
  return 'the Secret Service keyring (GNOME Keyring or KWallet)';
}
