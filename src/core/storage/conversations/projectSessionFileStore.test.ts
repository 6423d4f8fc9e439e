/*
 * Runs the store against real files in a fresh folder for each test, and checks both what it
 * returns and what lies on the disk: the events of the log, the state file and the picture blobs.
 * The tests share `root` and `store`, and some put a new store over the same folder to lose
 * everything that was held only in memory, such as which turn is open. Sequence numbers in the
 * expected event names go on after a compaction, so they also tell how many events were written
 * before.
 */
import { appendFile, cp, mkdir, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { writeJsonLinesAtomically } from '../files/atomicWrites.ts';
import { parseSessionHistory } from './historyLog.ts';
import { ProjectSessionFileStore } from './projectSessionFileStore.ts';

// The real functions still run, but a test can make a single call fail.
vi.mock('../files/atomicWrites.ts', { spy: true });

/**
 * The 12 base64 characters with one pad stand for 8 bytes, the length expected of the blob.
 */
const PICTURE = { data: 'data:image/png;base64,iVBORw0KGgo=', mimeType: 'image/png' };
const BLOB_FOLDER = 'blobs/desktop/sha256';
/**
 * A blob is named by the hash of its content, in a folder named by the first two digits, here 4c.
 */
const BLOB = `${BLOB_FOLDER}/4c/4c4b6a3be1314ab86138bef4314dde022e600960d8689a2c8f8631802d20dab6`;

const user = (text: string): CanonicalMessage => ({ role: 'user', text });
const reply = (text: string): CanonicalMessage => ({ role: 'assistant', text });
const call = (id: string, text = ''): CanonicalMessage => ({
  role: 'assistant',
  text,
  toolCalls: [{ id, type: 'function', function: { name: 'read', arguments: '{}' } }],
});
const result = (toolCallId: string): CanonicalMessage => ({ role: 'tool', toolCallId, text: 'done' });
/**
 * What loading puts in for a call without a result; the tool's name comes from the call.
 */
const interrupted = (toolCallId: string): CanonicalMessage => ({
  role: 'tool',
  text: '{"error":"Interrupted."}',
  toolCallId,
  toolName: 'read',
});

let root: string;
let store: ProjectSessionFileStore;
beforeEach(async () => {
  root = await folderForTest();
  store = openStore();
  // Spying again on the same method can give back the spy of an earlier test with its calls, and
  // some tests look at the first call.
  vi.spyOn(console, 'warn')
    .mockClear()
    .mockImplementation(() => {});
});

/** Another store over the same folder is what the application has after a restart. */
function openStore() {
  // The store before it is not closed. A turn it had open is known only to its own memory, so the
  // new store finds an abandoned one in the log.
  return new ProjectSessionFileStore(root);
}

const logPath = (id = 'c') => join(root, 'sessions', id, 'history.jsonl');
/**
 * Throws on a damaged line, so it fits only logs that consist of whole lines.
 */
async function events(id = 'c'): Promise<any[]> {
  return (await readFile(logPath(id), 'utf8'))
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line));
}
async function eventNames() {
  // Turn events go by their status, replacements by their reason and others by their type, as in
  // "2 started" or "5 compact".
  return (await events()).map(event => `${event.seq} ${event.status ?? event.reason ?? event.type}`);
}
/** What the user typed for each message of the log. */
async function typedTexts() {
  // Read from the file, since the history that the store returns has no typed texts.
  return parseSessionHistory(await readFile(logPath(), 'utf8'), 'c').history.displayTexts;
}
async function messages(from = store, id = 'c') {
  return (await from.readSessionHistory(id)).messages;
}

test('a turn cut off by a crash is closed by the next one', async () => {
  const turnId = await store.startSessionHistoryTurn('c', user('one'), ' Fix\tit \nplease');
  // Milliseconds since 1970 have 13 digits, and 6 random bytes make 12 hexadecimal ones.
  expect(turnId).toMatch(/^\d{13}-[0-9a-f]{12}$/);
  expect(await eventNames()).toEqual(['1 meta', '2 started', '3 message']);
  // The title is made only for the first event of a log, from the typed text and not from the
  // message.
  expect((await events())[0]).toMatchObject({ patch: { title: 'Fix it' }, turnId });
  await expect(store.startSessionHistoryTurn('c', user('x'))).rejects.toThrow(
    'A turn is already active for this conversation',
  );

  // Half a line without a line feed, as a kill in the middle of an append leaves it.
  await appendFile(logPath(), '{"type":"mess');
  const before = await readFile(logPath(), 'utf8');
  store = openStore();
  expect(await store.readSessionHistory('c')).toMatchObject({
    messages: [user('one')],
    interrupted: true,
  });
  expect(await typedTexts()).toEqual([' Fix\tit \nplease']);
  // Reading reports the interruption but leaves the file byte for byte as it was; only the next
  // write cleans up.
  expect(await readFile(logPath(), 'utf8')).toBe(before);

  await store.startSessionHistoryTurn('c', user('two'), 'two');
  // The half line is gone and took no number. The old turn is closed first, and no second title
  // follows because the log is not empty.
  expect((await eventNames()).slice(3)).toEqual(['4 interrupted', '5 started', '6 message']);
  expect((await events())[3].turnId).toBe(turnId);
  await store.finishSessionHistoryTurn('c', 'completed');
  expect(await store.readSessionHistory('c')).toMatchObject({ interrupted: false });
  expect((await events()).at(-1).seq).toBe(7);
  // A torn last line was never acknowledged, so no damaged copy is kept for it.
  expect(await readdir(join(root, 'sessions', 'c'))).toEqual(['history.jsonl']);
});

test('a tool call that was cut off says so, and leaves the positions of later messages right', async () => {
  await store.startSessionHistoryTurn('c', user('one'), 'typed one');
  await store.appendSessionHistoryMessage('c', call('c1'));
  // Here the call is still waiting for its result.
  expect(await messages()).toHaveLength(2);

  store = openStore();
  const cutOff = [user('one'), call('c1'), interrupted('c1')];
  expect(await messages()).toEqual(cutOff);
  // Starting the turn first writes the settled list into the log. Without that the log would hold
  // two messages where the caller has three, and every later index would be off by one.
  await store.startSessionHistoryTurn('c', user('two'));
  await store.appendSessionHistoryMessage('c', call('c2'));
  // Positions 0 to 2 are the settled messages, 3 is the new question and 4 the call.
  await store.updateSessionHistoryMessage('c', 4, call('c2', 'more text'));
  await store.appendSessionHistoryMessage('c', result('c2'));
  // There are six messages now, so 5 is the last valid index. An update beyond the end must not
  // reach the log, where replay would stop at it.
  await expect(store.updateSessionHistoryMessage('c', 6, user('x'))).rejects.toThrow(
    'Invalid canonical history message index',
  );
  await store.finishSessionHistoryTurn('c', 'completed');

  const loaded = await messages(openStore());
  expect(loaded).toEqual([...cutOff, user('two'), call('c2', 'more text'), result('c2')]);
  expect((await typedTexts())[0]).toBe('typed one');
});

test('saving a history writes only what the log does not have yet', async () => {
  const picture: CanonicalMessage = { role: 'user', text: 'see', images: [PICTURE] };
  await store.saveSessionHistory('c', [picture]);
  // The system message is not stored, so the picture is still the first message and only the two
  // replies are appended.
  await store.saveSessionHistory('c', [
    { role: 'system', text: 'instructions' },
    picture,
    reply('a'),
    reply('b'),
  ]);
  expect(await eventNames()).toEqual(['1 message', '2 message', '3 message']);

  const loaded = await messages(openStore());
  // The loaded picture has its data inline again. Encoding gives the same reference as in the log,
  // so the lists compare equal and nothing is written.
  await store.saveSessionHistory('c', loaded);
  expect(await eventNames()).toHaveLength(3);

  await store.saveSessionHistory('c', [reply('only')], 'summary');
  // The list no longer begins with what the log has, so event 4 replaces it, and the compaction
  // that follows leaves a single snapshot as event 5.
  expect(await eventNames()).toEqual(['5 compact']);
  await store.saveSessionHistory('c', [reply('only'), reply('new')]);
  expect(await messages(openStore())).toEqual([reply('only'), reply('new')]);
});

test('going on after a crash without a new turn settles the tool call that was cut off, and ends the old turn', async () => {
  await store.startSessionHistoryTurn('c', user('one'), 'typed');
  await store.appendSessionHistoryMessage('c', call('c1'));
  store = openStore();
  const loaded = await messages();
  await store.saveSessionHistory('c', [...loaded, reply('again')], 'sync', { interrupted: false });
  // The loaded list still begins with the two logged messages. So after the old turn is closed,
  // the result made up for the call and the new reply are simply appended, without a replacement.
  expect((await eventNames()).slice(4)).toEqual(['5 interrupted', '6 message', '7 message']);
  expect(await openStore().readSessionHistory('c')).toEqual({
    messages: [user('one'), call('c1'), interrupted('c1'), reply('again')],
    interrupted: false,
  });
  expect(await typedTexts()).toEqual(['typed', undefined, undefined, undefined]);
});

test('what is cut from a damaged log is kept beside it, each time', async () => {
  for (const text of ['a', 'b', 'c']) await store.appendSessionHistoryMessage('c', reply(text));
  const whole = await readFile(logPath(), 'utf8');
  // Takes away a closing quote, which makes the second of three lines invalid JSON.
  const damaged = whole.replace('"b"', '"b');
  await writeFile(logPath(), damaged);
  await store.appendSessionHistoryMessage('c', reply('d'));
  // Replay ends at the first bad line, so "c" is cut off too although its own line is intact.
  expect(await messages()).toEqual([reply('a'), reply('d')]);
  expect(await readFile(`${logPath()}.damaged`, 'utf8')).toBe(damaged);

  await appendFile(logPath(), 'bad line\n');
  await store.appendSessionHistoryMessage('c', reply('e'));
  const kept = (await readdir(join(root, 'sessions', 'c'))).filter(name => name.includes('damaged'));
  // The second copy gets a name of its own and does not overwrite the first.
  expect(kept).toHaveLength(2);
});

test('a line that lacks only its line feed is not glued to the next one', async () => {
  await store.appendSessionHistoryMessage('c', reply('a'));
  // The JSON is complete without its line feed, so the message counts and must survive the next
  // append.
  await writeFile(logPath(), (await readFile(logPath(), 'utf8')).trimEnd());
  await store.appendSessionHistoryMessage('c', reply('b'));
  expect(await messages()).toEqual([reply('a'), reply('b')]);
});

test('a turn ends even when its end cannot be written', async () => {
  await store.startSessionHistoryTurn('c', user('one'));
  await rename(logPath(), `${logPath()}.away`);
  // A folder in the place of the log makes the append fail.
  await mkdir(logPath());
  await expect(store.finishSessionHistoryTurn('c', 'completed')).rejects.toThrow('EISDIR');
  await rm(logPath(), { recursive: true });
  await rename(`${logPath()}.away`, logPath());
  // This would be refused if the store still took the first turn for open. It forgets a turn
  // before it writes the end, so the next start finds that turn open in the log and closes it as
  // event 3.
  await store.startSessionHistoryTurn('c', user('two'));
  expect((await eventNames()).slice(2)).toEqual(['3 interrupted', '4 started', '5 message']);
});

test('a log that cannot be compacted costs the caller nothing', async () => {
  await store.appendSessionHistoryMessage('c', reply('a'));
  // Only the next call fails, which is the rewrite of the log; the replacement itself has been
  // appended by then.
  vi.mocked(writeJsonLinesAtomically).mockRejectedValueOnce(new Error('disk full'));
  await store.replaceSessionHistory('c', [reply('b')], 'summary');
  expect(vi.mocked(console.warn).mock.calls[0][1]).toEqual(new Error('disk full'));
  expect(await messages()).toEqual([reply('b')]);
});

test('replacements leave one snapshot, with the metadata and the open turn', async () => {
  await store.startSessionHistoryTurn('c', user('one'), 'typed');
  await store.replaceSessionHistory('c', [user('one'), reply('x')], 'backend');
  // Replacements by the backend come often during a run, so they are appended without compacting:
  // title, start, message and replacement make four events.
  expect(await eventNames()).toHaveLength(4);
  await store.replaceSessionHistory('c', [user('one')], 'sync');
  // Event 5 was the replacement. The snapshot is followed by the title and the start of the turn,
  // which would otherwise look closed after a restart.
  expect(await eventNames()).toEqual(['6 compact', '7 meta', '8 started']);
  expect(await store.readSessionHistory('c')).toMatchObject({ interrupted: false });
  expect(await typedTexts()).toEqual(['typed']);
  await store.replaceSessionHistory('c', [], 'reset');
  // Event 9 was the replacement; a reset drops the title but not the open turn.
  expect(await eventNames()).toEqual(['10 compact', '11 started']);
  await store.finishSessionHistoryTurn('c', 'error');
  await store.startSessionHistoryTurnWithReplacement('c', [user('edited')], 'edit');
  // The end of the turn is 12, the new start 13 and the replacement 14, before all are compacted.
  expect(await eventNames()).toEqual(['15 compact', '16 started']);
});

test('the end of a turn compacts a log with far more events than messages', async () => {
  // 112 messages and 256 events is the most that is left alone.
  await store.saveSessionHistory(
    'c',
    Array.from({ length: 111 }, (_, index) => reply(`${index}`)),
  );
  await store.startSessionHistoryTurn('c', user('last'));
  // 111 replies, the start, the question, 142 updates and the end make 256 events.
  for (let update = 0; update < 142; update++) {
    await store.updateSessionHistoryMessage('c', 0, reply(`update ${update}`));
  }
  await store.finishSessionHistoryTurn('c', 'completed');
  expect(await events()).toHaveLength(256);
  await store.startSessionHistoryTurn('c', user('one more'));
  await store.updateSessionHistoryMessage('c', 0, reply('update'));
  await store.finishSessionHistoryTurn('c', 'completed');
  // Start, message, update and end are events 257 to 260. With the turn closed and no title, the
  // snapshot is all that remains.
  expect(await eventNames()).toEqual(['261 compact']);
  expect((await messages())[0]).toEqual(reply('update'));
});

test('a fork begins with its messages, once', async () => {
  // An empty fork writes no event, so the conversation can still be initialized afterwards.
  await store.initializeForkSessionHistory('c', []);
  await store.initializeForkSessionHistory('c', [user('a'), { role: 'system' }, reply('b')]);
  // Refused even with no messages, because the log has events now.
  await expect(store.initializeForkSessionHistory('c', [])).rejects.toThrow(
    'Fork history is already initialized',
  );
  await store.appendSessionHistoryMessage('c', reply('c'));
  expect(await eventNames()).toEqual(['1 message', '2 message', '3 message']);
});

test('a conversation read while turns begin and end is never taken for interrupted', async () => {
  for (let turn = 0; turn < 10; turn++) {
    const start = store.startSessionHistoryTurn('c', user('q'));
    // Not awaited, so the read is queued right behind the start. Reads go through the same queue
    // as writes, and so see the log and the open turn at one moment. Outside it, a read could find
    // the start in the log before the store has marked the turn as its own.
    const reads = [store.readSessionHistory('c')];
    await start;
    const finish = store.finishSessionHistoryTurn('c', 'completed');
    reads.push(store.readSessionHistory('c'));
    await finish;
    for (const { interrupted } of await Promise.all(reads)) expect(interrupted).toBe(false);
  }
});

test('a picture is kept once for the project, as long as a conversation refers to it', async () => {
  await store.writeSession({ id: 'a', images: [PICTURE], chat: [{ type: 'ask', images: [PICTURE] }] });
  await store.appendSessionHistoryMessage('b', { ...user('see'), images: [PICTURE] });
  expect(await readFile(join(root, BLOB))).toHaveLength(8);
  // The draft, the chat entry and the message of another conversation share one file.
  expect(await readdir(join(root, BLOB_FOLDER, '4c'))).toHaveLength(1);

  await store.deleteSession('a');
  // Blobs are removed after `deleteSession` has resolved; `writeAll` waits for that too.
  await store.writeAll();
  expect(await messages(store, 'b')).toEqual([{ ...user('see'), images: [PICTURE] }]);

  // Attached to a new message while the last conversation that refers to it is deleted.
  const deleting = store.deleteSession('b');
  await store.appendSessionHistoryMessage('d', { ...user('new'), images: [PICTURE] });
  await deleting;
  await store.writeAll();
  expect(await messages(store, 'd')).toEqual([{ ...user('new'), images: [PICTURE] }]);

  await store.deleteSession('d');
  await store.writeAll();
  // The folder of the hash prefix goes along with its last blob.
  expect(await readdir(join(root, BLOB_FOLDER))).toEqual([]);
});

const OTHER_PICTURE = { ...PICTURE, data: 'data:image/png;base64,iVBORw0KGgoA' };
/**
 * The listing has the prefix folders too; only the names of blobs contain a slash.
 */
const blobs = async () =>
  (await readdir(join(root, BLOB_FOLDER), { recursive: true })).filter(name => name.includes('/'));

test.each<[string, () => Promise<unknown>]>([
  [
    'a draft',
    async () => {
      await store.writeSession({ id: 'c', images: [PICTURE] });
      // Now no record refers to the picture, but its blob stays until the conversation is deleted.
      await store.writeSession({ id: 'c', images: [] });
    },
  ],
  [
    'a message that was edited',
    async () => {
      await store.saveSessionHistory('c', [{ ...user('see'), images: [PICTURE] }]);
      // The replacement is compacted, so the log does not mention the picture any more either.
      await store.startSessionHistoryTurnWithReplacement('c', [user('see')], 'edit');
    },
  ],
  [
    'a side chat',
    async () => {
      const file = store.sideChatFile('c', 'side-chat');
      // Nothing is written to the file's path: encoding alone notes that the conversation has used
      // the picture.
      await file.write(async () => void (await file.encode([{ ...user('see'), images: [PICTURE] }])));
    },
  ],
])('a picture that was taken out of %s goes with its conversation, also after a restart', async (_, use) => {
  await store.writeSession({ id: 'other', images: [OTHER_PICTURE] });
  await use();
  // From here on, what "c" once used can be known only from the disk.
  store = openStore();
  await store.writeSession({ id: 'c', title: 'new' });
  expect(await blobs()).toHaveLength(2);
  await store.deleteSession('c');
  await store.writeAll();
  expect(await blobs()).toHaveLength(1);
  expect((await store.readSession('other'))?.images).toEqual([OTHER_PICTURE]);
});

test('what older versions have left of pictures goes with their conversations, once all others can be read', async () => {
  await store.writeSession({ id: 'other', images: [OTHER_PICTURE] });
  const old = ['old', 'older'];
  for (const id of old) {
    await store.writeSession({ id, images: [PICTURE] });
    // Without this list, nothing tells directly which pictures the conversation has used.
    await rm(join(root, 'sessions', id, 'pictures.txt'));
  }
  // Two blobs that no conversation refers to, with names of 64 digits like real hashes.
  const [left, added] = ['0', '1'].map(end => `ab/${'ab'.padEnd(64, end)}`);
  await mkdir(join(root, BLOB_FOLDER, 'ab'));
  for (const name of [left!, added!]) await writeFile(join(root, BLOB_FOLDER, name), 'picture');
  const before = new Date('2026-01-01');
  // Makes all blobs old, so that their age does not protect them; one is made recent again below.
  for (const name of await blobs()) await utimes(join(root, BLOB_FOLDER, name), before, before);
  // Another process is about to store what refers to it.
  await utimes(join(root, BLOB_FOLDER, added!), new Date(), new Date());

  const damaged = join(root, 'sessions/damaged');
  await mkdir(damaged);
  await writeFile(join(damaged, 'desktop.json'), 'damaged');
  await store.deleteSession('old');
  await store.writeAll();
  // The damaged record might refer to any of the blobs, so none of the four is removed, not even
  // those without a known reference.
  expect(await blobs()).toHaveLength(4);
  await rm(damaged, { recursive: true });
  await store.deleteSession('older');
  await store.writeAll();
  // With every record readable, the picture of the deleted conversations and the old stray blob
  // go. The one still in use and the recent one stay.
  expect(await blobs()).toHaveLength(2);
  expect(await blobs()).toContain(added);
  expect((await store.readSession('other'))?.images).toEqual([OTHER_PICTURE]);
});

test('a lost picture does not keep a conversation from being saved', async () => {
  await store.writeSession({ id: 'c', title: 'old', images: [{ ...PICTURE, name: 'a' }] });
  await rm(join(root, BLOB));
  const opened = await store.readSession('c');
  expect(opened?.images).toMatchObject([{ name: 'a', data: '', missing: true }]);
  // The reference is known to be lost, so its blob is not looked for. The copy has no earlier
  // record to compare with and relies on the `missing` mark alone.
  await store.writeSession({ ...opened!, title: 'new' });
  await store.writeSession({ ...opened!, id: 'copy' });
  const stored = await store.readPersistedSession('c');
  expect(stored).toMatchObject({ title: 'new', chat: [], messageQueue: [] });
  expect(stored).not.toHaveProperty('history');
  // The mark is made when reading and is not stored.
  expect(stored?.images).not.toMatchObject([{ missing: true }]);

  // A reference that never had a blob here is a fault of the caller.
  await expect(store.writeSession({ id: 'other', images: stored?.images })).rejects.toThrow('ENOENT');
});

test('a title is set only while the expected one is in place', async () => {
  expect(await store.updateSessionMeta('c', { title: 'x' })).toBeNull();
  await store.writeSession({ id: 'c', title: 'old' });
  expect(await store.updateSessionMeta('c', { title: 'x' }, { expectedTitle: '' })).toBeNull();
  // A blank title changes nothing, and the record is returned as it is.
  expect(await store.updateSessionMeta('c', { title: ' ' })).toMatchObject({ title: 'old' });
  // The read starts before the change is done, and has to wait for it.
  const [change, read] = [
    store.updateSessionMeta('c', { title: ' new ' }, { expectedTitle: 'old' }),
    store.readPersistedSession('c'),
  ];
  expect(await change).toMatchObject({ title: 'new' });
  expect(await read).toMatchObject({ title: 'new' });
  // One event only: the refused, blank and recordless attempts have left nothing in the log.
  expect(await events()).toMatchObject([{ type: 'meta', patch: { title: 'new' } }]);
});

test('changes to a stored record that are made at once all arrive', async () => {
  await store.writeSession({ id: 'c', count: 0 });
  const increase = () =>
    store.updateSessionRecord('c', stored => ({ ...stored, count: (stored.count as number) + 1 }));
  // Each change gets the record that the one before has left. Reading outside the queue, all three
  // could start from 0 and end at 1.
  await Promise.all([increase(), increase(), increase()]);
  expect(await store.readPersistedSession('c')).toMatchObject({ count: 3 });
});

test('one damaged state file costs only its own conversation, which can still be deleted', async () => {
  await store.writeSession({ id: 'old', updatedAt: 1, title: 'Old', secret: 1 });
  await store.writeSession({ id: 'new', updatedAt: 2 });
  await store.writeSession({ id: 'bad' });
  // Valid JSON, but the session in it has no id.
  await writeFile(join(root, 'sessions', 'bad', 'desktop.json'), '{"storageVersion":1,"session":{}}');
  // The copy still holds the id "old", which does not match its folder's name, so it must not be
  // listed as a second conversation.
  await cp(join(root, 'sessions', 'old'), join(root, 'sessions', 'old copy'), { recursive: true });
  await mkdir(join(root, 'sessions', 'empty'));

  const stateFiles = await store.listStateFiles();
  const openable = await Promise.all(stateFiles.map(file => store.readListedSession(file.folderName)));
  expect(openable.flatMap(record => (record && record !== 'unreadable' ? record.id : [])).sort()).toEqual([
    'new',
    'old',
  ]);
  expect(vi.mocked(console.warn).mock.calls[0][0]).toBe(
    '[SessionStorage] Invalid desktop.json state for bad:',
  );
  // This store was made without `recall`, so it cannot make the record anew and refuses to write
  // over the damaged file. Deleting the conversation frees the id.
  await expect(store.writeSession({ id: 'bad' })).rejects.toThrow('Invalid Orvanteel session file');
  await store.deleteSession('bad');
  await store.writeSession({ id: 'bad' });
});

test('during a turn the state file is written only for more than times and counts', async () => {
  const stateFile = join(root, 'sessions', 'c', 'desktop.json');
  // Reads the file itself, since the store would answer with changes that it holds only in memory.
  const stored = async () => JSON.parse(await readFile(stateFile, 'utf8')).session;
  const update = (fields: object) => store.updateSessionRecord('c', record => ({ ...record, ...fields }));
  await store.writeSession({ id: 'c', title: 'old', messageCount: 1 });
  await store.startSessionHistoryTurn('c', user('one'));

  await update({ messageCount: 2 });
  // Only a count has changed and a turn is open, so the file still has the old one while readers
  // of the store get 2.
  expect(await stored()).toMatchObject({ messageCount: 1 });
  expect(await store.readPersistedSession('c')).toMatchObject({ messageCount: 2 });
  await update({ messageCount: 3, title: 'new' });
  // A new title is written at once and takes the waiting count along.
  expect(await stored()).toMatchObject({ messageCount: 3, title: 'new' });

  await update({ messageCount: 4 });
  await store.finishSessionHistoryTurn('c', 'completed');
  // The end of a turn leaves waiting changes to a timer of five seconds; this stores them now.
  await store.writeAll();
  expect(await stored()).toMatchObject({ messageCount: 4, title: 'new' });
  await update({ messageCount: 5 });
  // With no turn open, even a count is written right away.
  expect(await stored()).toMatchObject({ messageCount: 5 });

  // A record that is written whole is newer than what waits for the end of the turn.
  await store.startSessionHistoryTurn('c', user('two'));
  await update({ messageCount: 6 });
  await store.writeSession({ id: 'c', title: 'newest' });
  await store.finishSessionHistoryTurn('c', 'completed');
  // The waiting count was part of a record titled "new"; storing that afterwards would bring the
  // old title back.
  expect(await stored()).toMatchObject({ title: 'newest' });
});
