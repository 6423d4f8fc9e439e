/*
 * Runs the credential store, and the account and gateway credentials built on it, against a real
 * temporary folder and a keyring held in memory. Stores opened over the same folder and keyring
 * share nothing else, so a second one stands for another process or the next start. The tests
 * lock, empty or swap the keyring's text, or put files in the store's way, and then check error
 * codes, what is reported and what is left on disk. The last three run only on Linux and give the
 * system's keyring entry a session bus that is missing or silent.
 */
import { copyFile, mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { CredentialStore } from './credentials.ts';
import { osKeyringEntry } from './osKeyring.ts';
import { accountCredential, gatewayCredential } from './storedCredential.ts';

/**
 * A null `text` is an empty keyring, while `locked` makes it fail, and the store treats the two
 * differently. It has no `isUnlocked`, so the store has to go by whether the last request gave it
 * a key.
 */
class TestKeyring {
  text: string | null = null;
  locked = false;
  async get() {
    if (this.locked) throw new Error('locked');
    return this.text;
  }
  async set(text: string) {
    if (this.locked) throw new Error('locked');
    this.text = text;
  }
}

/**
 * 32 times two hex digits give the 64 that the store demands after "mcp-".
 */
const mcpName = `mcp-${'0a'.repeat(32)}`;

/**
 * Each `open()` starts without a cached key and without a remembered refusal.
 */
async function scratchStore() {
  const directory = await folderForTest();
  const keyring = new TestKeyring();
  const open = () => new CredentialStore({ directory, keyStore: keyring });
  return { directory, keyring, open, store: open() };
}

test('a secret is encrypted under the key of the keyring and read by the next start', async () => {
  const { directory, keyring, open, store } = await scratchStore();
  await store.write('account', { token: 'geheim' });
  expect(await readFile(join(directory, 'storage.json'), 'utf8')).toBe(
    '{"version":1,"storage":"encrypted"}\n',
  );
  // Neither the key lock nor a temporary file may stay behind.
  expect((await readdir(directory)).sort()).toEqual(['account.json', 'storage.json']);
  const text = await readFile(join(directory, 'account.json'), 'utf8');
  expect(Object.keys(JSON.parse(text))).toEqual(['version', 'algorithm', 'iv', 'tag', 'data']);
  expect(text).not.toContain('geheim');
  expect(Buffer.from(keyring.text!, 'base64')).toHaveLength(32);
  expect(await open().read('account')).toEqual({ token: 'geheim' });

  // The name is authenticated along with the data, so the account's file doesn't decrypt as the
  // gateway's, although the key is the right one.
  await copyFile(join(directory, 'account.json'), join(directory, 'gateway.json'));
  await expect(store.read('gateway')).rejects.toMatchObject({ code: 'unreadable' });
});

test('two processes that start together agree on one key', async () => {
  const { open } = await scratchStore();
  // All three find an empty folder and compete for the key lock. Those that get it later find the
  // choice already made and load the first one's key; with a key of their own, one of the reads
  // below would fail.
  await Promise.all([open().write('account', 1), open().write('gateway', 2), open().write(mcpName, 3)]);
  const store = open();
  expect([await store.read('account'), await store.read('gateway'), await store.read(mcpName)]).toEqual([
    1, 2, 3,
  ]);
});

test('with a locked keyring a first sign-in holds until the process ends, and nothing is left on disk', async () => {
  const { directory, keyring, store } = await scratchStore();
  keyring.locked = true;
  const report = vi.fn();
  const [account, sameAccount] = [accountCredential({ store, report }), accountCredential({ store, report })];
  // Doesn't throw: choosing the storage mode for the first time fails on the keyring, and the
  // store lets the sign-in go on unsaved.
  await account.prepareForSignIn();
  await account.save({ token: 'a' });
  await sameAccount.save({ token: 'b' });
  expect(await account.read()).toEqual({ token: 'b' });
  expect(report).toHaveBeenCalledOnce();
  expect(report.mock.calls[0][0]).toMatch(
    /^Your Orvanteel sign-in is active until you quit, but could not be saved: Orvanteel can't use .* You will need to sign in again next time\.$/,
  );
  // The marker is written only after the key has been stored, so a failed first attempt leaves
  // none, and the lock is released as well.
  expect(await readdir(directory)).toEqual([]);

  keyring.locked = false;
  // Unlocking alone is not enough here: this keyring can't say that it is open and has never given
  // a key, so the store would repeat its earlier refusal.
  store.askAgain();
  await account.persist({ token: 'c' });
  expect(await sameAccount.readStrict()).toEqual({ token: 'c' });
});

test('what a full disk kept from being saved is saved later, also where nobody can tell if the keyring is locked', async () => {
  const { directory, open, store } = await scratchStore();
  // Makes the keyring give its key once, which the store then takes as a sign that it is unlocked.
  await store.write('gateway', 1);
  const account = accountCredential({ store, report: () => {} });
  // Stands for the full disk: no file can take its place.
  await mkdir(join(directory, 'account.json'));
  await account.save('kept');
  expect(account.isUnsaved).toBe(true);
  await rmdir(join(directory, 'account.json'));
  await account.read();
  // The read doesn't wait for the value to reach the disk, hence the polling. A new store has no
  // unsaved values, so it can only find what is in the file.
  await vi.waitFor(async () => expect(await open().read('account')).toBe('kept'));
});

test('a locked keyring or a lost key stops a new sign-in early and costs nothing that is stored', async () => {
  const { directory, keyring, open, store } = await scratchStore();
  await store.write('account', 'before');
  const stored = await readFile(join(directory, 'account.json'), 'utf8');
  const key = keyring.text;

  keyring.locked = true;
  // This store still has the key in memory and needn't ask the keyring.
  expect(await store.read('account')).toBe('before');
  // Unlike at a first sign-in, the marker exists, so the mode is known without the keyring and the
  // failure to load the key comes through.
  await expect(open().prepareForSignIn()).rejects.toMatchObject({ code: 'unavailable' });
  const report = vi.fn();
  expect(await accountCredential({ store: open(), report }).read()).toBeNull();
  expect(report).toHaveBeenCalledWith(expect.stringMatching(/^Your Orvanteel sign-in is not available: /));

  keyring.locked = false;
  keyring.text = null;
  await expect(open().prepareForSignIn()).rejects.toMatchObject({ code: 'key-missing' });
  // Writing asks the keyring even when a key is cached. Otherwise the file would be encrypted with
  // a key that the next start can't get.
  await expect(store.write('account', 'after')).rejects.toMatchObject({ code: 'key-missing' });
  // No replacement key may be created: what is stored could not be read with it.
  expect(keyring.text).toBeNull();

  keyring.text = key;
  expect(await readFile(join(directory, 'account.json'), 'utf8')).toBe(stored);
  expect(await open().read('account')).toBe('before');
});

test('the keyring asks its user once for all who wait, and again only when that is needed', async () => {
  const { keyring, open, store } = await scratchStore();
  await Promise.all([store.write('account', 1), store.write('gateway', 2)]);
  let answer = (_isAllowed: boolean) => {};
  // Every request stays open until the test calls `answer`, like a password prompt that waits for
  // its user.
  const ask = vi.spyOn(keyring, 'get').mockImplementation(async () => {
    if (await new Promise<boolean>(resolve => (answer = resolve))) return keyring.text;
    throw new Error('refused');
  });
  const locked = open();
  const account = accountCredential({ store: locked, report: () => {} });
  const readAll = () => Promise.allSettled([locked.read('account'), locked.read('gateway')]);
  // `questions` is the total so far, not the number for this round. Waiting for it also makes sure
  // that `answer` belongs to the newest request.
  const decide = async (isAllowed: boolean, questions: number) => {
    const answers = readAll();
    await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(questions));
    answer(isAllowed);
    return (await answers).map(({ status }) => status);
  };
  expect(await decide(false, 1)).toEqual(['rejected', 'rejected']);
  // Nobody answers here, so a further question to the keyring would leave this hanging. The
  // remembered refusal rejects both at once.
  expect(await readAll()).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  expect(ask).toHaveBeenCalledOnce();
  expect(account.askAgain()).toBe(true);
  expect(await decide(true, 2)).toEqual(['fulfilled', 'fulfilled']);
});

test('a key that another process replaced is picked up', async () => {
  const { directory, keyring, open, store } = await scratchStore();
  await store.write('account', 'old');
  const oldKey = keyring.text!;
  keyring.text = Buffer.alloc(32, 7).toString('base64');
  await open().write('account', 'new');
  // The cached old key fails, so the store loads the key again, sees that it differs and decrypts
  // with it.
  expect(await store.read('account')).toBe('new');

  // Now the keyring's key is the wrong one for the file. Loading it a second time gives the same
  // key, so the file is reported as unreadable.
  keyring.text = oldKey;
  await expect(open().read('account')).rejects.toMatchObject({
    code: 'unreadable',
    message: expect.stringContaining(join(directory, 'account.json')),
  });
  // Decodes to 32 bytes, but is not what encoding them gives.
  keyring.text = `${'A'.repeat(42)}B=`;
  // 43 base64 digits carry 258 bits, two more than 32 bytes need. The bit that B sets is one of
  // those two, so encoding the bytes again ends in "A=" and the comparison fails.
  await expect(open().read('account')).rejects.toThrow(/is not a valid key/);
});

test('a lock that is not ours is waited for, then left alone', async () => {
  const { directory, keyring, store } = await scratchStore();
  const lock = join(directory, 'key.lock');
  await writeFile(lock, '');
  // It tries again every 25 ms and gives up at the first failed try after 60 ms.
  const impatient = new CredentialStore({ directory, keyStore: keyring, keyLockTimeoutMs: 60 });
  await expect(impatient.write('account', 1)).rejects.toMatchObject({ code: 'busy' });
  expect(await readdir(directory)).toEqual(['key.lock']);
  // Not awaited yet, since it may need the lock that the next line removes.
  const writing = store.write('account', 1);
  await rm(lock);
  await writing;
});

test('unencrypted credentials stay readable, new ones are encrypted, and those of MCP are refused', async () => {
  const { directory, store } = await scratchStore();
  const marker = '{"version":1,"storage":"file"}';
  await writeFile(join(directory, 'storage.json'), marker);
  const plain = { version: 1, storage: 'file', name: 'account', data: 'plain' };
  await writeFile(join(directory, 'account.json'), JSON.stringify(plain));
  // The file still names the account, and a plain file counts only under the name it carries.
  await writeFile(join(directory, 'gateway.json'), JSON.stringify(plain));
  expect(await store.read('account')).toBe('plain');
  await expect(store.read('gateway')).rejects.toMatchObject({ code: 'unreadable' });

  // In this mode a missing key is created on the first write, whereas a folder marked as encrypted
  // would fail with `key-missing`.
  await store.write('account', 'new');
  expect(await readFile(join(directory, 'account.json'), 'utf8')).toContain('aes-256-gcm');
  expect(await store.read('account')).toBe('new');
  expect(await readFile(join(directory, 'storage.json'), 'utf8')).toBe(marker);

  // With no file there is nothing to refuse, so the answer is null. Once one exists, it is refused
  // before its content is looked at.
  expect(await store.read(mcpName)).toBeNull();
  await expect(store.write(mcpName, 1)).rejects.toThrow(/MCP sign-in requires encrypted/);
  await writeFile(join(directory, `${mcpName}.json`), '{}');
  await expect(store.read(mcpName)).rejects.toThrow(/MCP sign-in requires encrypted/);
  await store.delete(mcpName);
});

// A version above 1 is unsupported, other defects are unreadable. The marker is read first, so its
// faults show even without an account file. In the last row no marker allows plain files, so the
// content is judged as an encrypted one and lacks its fields.
test.each([
  ['storage.json', '{', 'unreadable'],
  ['storage.json', '{"version":2}', 'unsupported'],
  ['storage.json', '{"version":1,"storage":"other"}', 'unreadable'],
  ['account.json', '[]', 'unreadable'],
  ['account.json', '{"version":2}', 'unsupported'],
  ['account.json', '{"version":1,"storage":"file","name":"account","data":1}', 'unreadable'],
])('%s with the content %s reads as %s', async (file, text, code) => {
  const { directory, store } = await scratchStore();
  await writeFile(join(directory, file), text);
  await expect(store.read('account')).rejects.toMatchObject({ code });
  expect(await readFile(join(directory, file), 'utf8')).toBe(text);
});

test('a credential that cannot be removed keeps the user signed in', async () => {
  const { directory, keyring, store } = await scratchStore();
  keyring.locked = true;
  const gateway = gatewayCredential({ store, report: () => undefined });
  await gateway.save('kept');
  // With a plain file where the folder was, removing anything below it fails with more than a
  // missing file, which `force` would forgive.
  await rm(directory, { recursive: true });
  await writeFile(directory, '');
  await expect(gateway.clear()).rejects.toMatchObject({ code: 'io' });
  expect(await gateway.read()).toBe('kept');
});

test('only the names of credentials become file names', async () => {
  const { store } = await scratchStore();
  await expect(store.write('../account', 1)).rejects.toThrow('Invalid credential name');
  // `storage` would lead to the marker file. Reading and deleting check the name inside their
  // error handling, so their general message appears instead of the one that writing gives.
  await expect(store.read('storage')).rejects.toThrow('Saved sign-in data could not be read.');
  await expect(store.delete('storage')).rejects.toThrow('Saved sign-in data could not be removed.');
});

test.runIf(process.platform === 'linux')(
  'a keyring that cannot be reached is a failure, not an empty one',
  async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nonexistent');
    onTestFinished(() => void vi.unstubAllEnvs());
    const entry = osKeyringEntry('Orvanteel Test', 'nobody');
    // If this resolved to null, the store would take the keyring for empty and could create a new
    // key.
    await expect(entry.get()).rejects.toThrow();
    await expect(entry.set('secret')).rejects.toThrow();
  },
);

test.runIf(process.platform === 'linux')(
  'an application that was removed while it runs still asks the keyring',
  async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nonexistent');
    const { execPath } = process;
    process.execPath = '/removed/node';
    onTestFinished(() => {
      process.execPath = execPath;
      vi.unstubAllEnvs();
    });
    // The error is turned into a value so that its message can be examined: it must not be about
    // the program path that is gone.
    const failure = await osKeyringEntry('Orvanteel Test', 'nobody')
      .get()
      .catch(error => error);
    expect(failure.message).not.toContain('/removed/node');
  },
);

test.runIf(process.platform === 'linux')(
  'a session bus that never answers is given up, and holds up nothing else meanwhile',
  async () => {
    const path = join(await folderForTest(), 'bus');
    const connected = vi.fn();
    // Accepts connections and never replies. It runs on the test's own thread, so a keyring call
    // that blocked this thread would keep the connection from being noticed.
    const bus = createServer(connected).listen(path);
    onTestFinished(() => void bus.close());
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${path}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    // The expectation is attached before the wait below, so a rejection that comes during it is
    // already handled.
    const failed = expect(osKeyringEntry('Orvanteel Test', 'nobody', 5000).get()).rejects.toThrow();
    // By this same thread.
    await vi.waitFor(() => expect(connected).toHaveBeenCalled(), 60_000);
    await failed;
  },
);
