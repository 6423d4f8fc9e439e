/*
 * Runs the conversation store against real files under a scratch home and checks what a later
 * start of the application would still find. A test usually writes a conversation with `saved`,
 * extends its history through the turn methods, drops the memory with `restart` and compares what
 * `load` or the listing gives. `home`, `project` and `store` are shared and set anew before each
 * test; the helpers look up `store` at the time of the call, so they follow a restart. Damage,
 * moves and links are made with plain file operations in between, and these need the earlier
 * writes awaited.
 */
import { appendFile, cp, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { DesktopSessionStore } from './desktopSessionStore.ts';
import { resolveWorkspaceIdentity } from '../identity.ts';
import { buildTerminalToolResult } from './toolOutputs.ts';

let home: string;
let project: string;
let store: DesktopSessionStore;

beforeEach(async () => {
  home = await scratchHome();
  project = join(home, 'project');
  await mkdir(project);
  store = new DesktopSessionStore();
});

const user = (text: string): CanonicalMessage => ({ role: 'user', text });
const reply = (text: string): CanonicalMessage => ({ role: 'assistant', text });
const call = (id: string, text = ''): CanonicalMessage => ({
  role: 'assistant',
  text,
  toolCalls: [{ id, type: 'function', function: { name: 'read_file', arguments: '{}' } }],
});
const result = (id: string): CanonicalMessage => ({ role: 'tool', toolCallId: id, text: 'done' });
const picture = { data: 'data:image/png;base64,iVBORw0KGgo=', mimeType: 'image/png' };

/**
 * The fields are laid over what `createSession` gives, so a test can also choose the id or the
 * times. It returns the object it has passed in and doesn't read it back; what is stored comes
 * from `load`.
 */
async function saved(fields: Partial<DesktopSession> = {}, root = project) {
  const session = { ...(await store.createSession({ workspaceRoot: root, title: 'New chat' })), ...fields };
  await store.saveSession(session);
  return session;
}

async function load(id: string) {
  const session = await store.loadSession(id);
  if (!session) throw new Error(`${id} is gone`);
  return session;
}

async function sessionFolder(id: string) {
  return dirname((await store.sideChatFile(id)).path);
}

/** What another start of the application would find. */
function restart() {
  store = new DesktopSessionStore();
}

/** A conversation whose last process ended while a tool was running. */
async function withLostToolExchange() {
  const { id } = await saved({ messages: [user('one')] });
  // Only the call reaches the log and not its result, as after a kill in the middle of the tool.
  // The message is passed twice: within the whole history and alone as the one to add.
  await store.appendCanonicalHistoryMessage(
    { ...(await load(id)), messages: [user('one'), call('c1')] },
    call('c1'),
  );
  restart();
  return load(id);
}

/** What a run writes after its user message: a call, more text for it, and its result. */
async function writeToolExchange(session: DesktopSession) {
  // The place the call will take, counted in the messages the session holds: with two before it,
  // 2. The update below is addressed by it. If the store still counted a lost call `c1` after
  // 'one', position 2 would be the message 'two' and the update would hit that one.
  const index = session.messages.length;
  let messages = [...session.messages, call('c2')];
  await store.appendCanonicalHistoryMessage({ ...session, messages }, call('c2'));
  messages = messages.with(index, call('c2', 'more'));
  await store.updateCanonicalHistoryMessage({ ...session, messages }, index, call('c2', 'more'));
  messages = [...messages, result('c2')];
  await store.appendCanonicalHistoryMessage({ ...session, messages }, result('c2'));
}

test('a turn after a lost tool exchange keeps every message in its place', async () => {
  const session = await withLostToolExchange();
  expect(session.messages).toEqual([user('one')]);
  const started = await store.startSessionTurn({ ...session, messages: [user('one'), user('two')] });
  await writeToolExchange(started);
  await store.finishSessionTurn(session.id, 'completed');
  restart();
  const loaded = await load(session.id);
  expect(loaded.messages).toEqual([user('one'), user('two'), call('c2', 'more'), result('c2')]);
  expect(loaded.interrupted).toBe(false);
});

test('a retry after a lost tool exchange keeps every message in its place', async () => {
  const session = await withLostToolExchange();
  // A retry adds no user message, so the new call gets position 1, the very one the lost `c1` had.
  await store.saveSession(session, 'sync', { preserveRendererState: true });
  await writeToolExchange(session);
  restart();
  expect((await load(session.id)).messages).toEqual([user('one'), call('c2', 'more'), result('c2')]);
});

test('positions count past messages that are never stored', async () => {
  const messages: CanonicalMessage[] = [{ role: 'system', text: 'rules' }, user('one')];
  const session = await saved({ messages });
  // Position 1 counts in the list passed along, where the system text is 0. That text isn't
  // stored, so in the stored history the same message is the first, and the store has to
  // translate.
  await store.updateCanonicalHistoryMessage(session, 1, user('changed'));
  expect((await load(session.id)).messages).toEqual([user('changed')]);
  await expect(store.updateCanonicalHistoryMessage(session, 2, user('beyond'))).rejects.toThrow(
    'Invalid canonical history message index',
  );
});

test('a turn that was never finished does not block the next one', async () => {
  const session = await saved();
  await store.startSessionTurn({ ...session, messages: [user('one')] });
  await store.startSessionTurn({ ...session, messages: [user('one'), user('two')] });
  expect((await load(session.id)).messages).toEqual([user('one'), user('two')]);
});

test("a run keeps what the page has saved since, and the user's title", async () => {
  let session = await saved({ messages: [user('one')] });
  await store.updateSession(session.id, {
    composerDraftText: 'next',
    chat: [{ type: 'ask', text: 'one' }],
    images: [picture],
    pinned: true,
    title: 'Mine',
  });
  const answer: CanonicalMessage = { role: 'assistant', text: 'Hi' };
  // The run's copy is older than the page's changes: it still has the title 'New chat' and no
  // draft, rows or pin. Writing it as a whole would undo them, so only what the run owns, here the
  // model and the messages, may come from it.
  session = { ...session, model: 'fast', messages: [user('one'), answer] };
  session = await store.appendCanonicalHistoryMessage(session, answer, { knownTitle: 'New chat' });
  expect(session.title).toBe('Mine');
  expect(await store.updateSessionTitleIfExpected(session.id, 'New chat', 'Generated')).toBe(false);
  session = await store.startSessionTurn({ ...session, messages: [...session.messages, user('two')] });
  expect(await load(session.id)).toMatchObject({
    title: 'Mine',
    model: 'fast',
    composerDraftText: 'next',
    chat: [{ type: 'ask', text: 'one' }],
    images: [picture],
    pinned: true,
    messages: [user('one'), answer, user('two')],
  });
});

test('changing fields leaves the history alone, and the last submission never moves back', async () => {
  const session = await saved({ lastSubmittedAt: '2024-05-02T00:00:00.000Z', messages: [user('one')] });
  const log = join(await sessionFolder(session.id), 'history.jsonl');
  const before = await readFile(log, 'utf8');
  // The time given is May 1 and the stored one May 2, so the later stays while the mode changes.
  // None of these fields belongs to the history, whose file has to be the same to the byte.
  const summary = await store.updateSession(session.id, {
    mode: 'plan',
    lastSubmittedAt: '2024-05-01T00:00:00.000Z',
    contextUsage: null,
  });
  expect(summary).toMatchObject({
    mode: 'plan',
    lastSubmittedAt: '2024-05-02T00:00:00.000Z',
    messageCount: 1,
  });
  expect(await readFile(log, 'utf8')).toBe(before);
  await store.clearSession(session.id);
  await expect(store.updateSession(session.id, { unread: true })).rejects.toThrow(
    `Session not found: ${session.id}`,
  );
  expect(await store.loadSession(session.id)).toBeNull();
});

test('writes of one conversation run one after another, also after a failure', async () => {
  const steps: string[] = [];
  const write = (name: string) => async () => {
    steps.push(`${name} begins`);
    await new Promise(done => setTimeout(done, 5));
    steps.push(`${name} ends`);
    if (name === 'first') throw new Error('disk full');
    return name;
  };
  // Neither call is awaited here, so the second is made while the first is under way. The failure
  // belongs to the first caller alone and must not stop the queue.
  const first = store.serializeSessionTurnStartWrite('a', write('first'));
  const second = store.serializeSessionTurnStartWrite('a', write('second'));
  await expect(first).rejects.toThrow('disk full');
  expect(await second).toBe('second');
  expect(steps).toEqual(['first begins', 'first ends', 'second begins', 'second ends']);
  // The entry of a conversation goes when its last write has settled, or the collection would grow
  // with each one used. The removal may come a moment after the caller has its answer, hence the
  // wait.
  await vi.waitFor(() => expect(store.sessionTurnStartWrites.size).toBe(0));
});

test('the sidebar shows pinned, then new, then latest conversations, with the start of a draft', async () => {
  const at = (day: number) => new Date(Date.UTC(2024, 0, day)).toISOString();
  const sent = { messages: [user('one')], lastSubmittedAt: at(5), updatedAt: at(5) };
  // Last of all in spite of the latest change, day 9: a conversation with messages goes by its
  // submission, day 1. `recent` has day 5, and `renamed`, never submitted, stands between them
  // with its change on day 3.
  await saved({ id: 'old', ...sent, lastSubmittedAt: at(1), updatedAt: at(9) });
  await saved({ id: 'recent', ...sent });
  await saved({ id: 'renamed', title: 'Plans', updatedAt: at(3) });
  // Still empty and titled 'New chat', so it counts as new, ahead of those already used; among
  // these the later creation goes first, day 4 before day 2. The title is compared without the
  // spaces around it, as `newer` shows.
  await saved({ id: 'new', createdAt: at(2), composerDraftText: `  a \n ${'b'.repeat(100)}` });
  await saved({ id: 'newer', title: ' New chat ', createdAt: at(4), images: [picture] });
  await saved({ id: 'pinned', ...sent, lastSubmittedAt: at(1), pinned: true });
  const entries = await store.listSessionSummaries(project);
  expect(entries.map(entry => entry.id)).toEqual(['pinned', 'newer', 'new', 'recent', 'renamed', 'old']);
  expect(entries[1].draft).toBe(true);
  expect(entries[1].draftPreview).toBeUndefined();
  // Runs of white space become one space and the ends are trimmed; then 60 characters remain: 'a',
  // a space and 58 of the hundred letters.
  expect(entries[2].draftPreview).toBe(`a ${'b'.repeat(58)}`);
  expect(entries[3].draft).toBeUndefined();
});

test('stray and copied session folders, and one that cannot be read, cost no other conversation its place', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const { id } = await saved();
  const damaged = await saved();
  const folder = await sessionFolder(id);
  const damagedFolder = await sessionFolder(damaged.id);
  await cp(folder, `${folder} copy`, { recursive: true });
  await mkdir(join(dirname(folder), 'stray'));
  await writeFile(join(dirname(folder), 'file'), '');
  await rm(join(damagedFolder, 'desktop.json'));
  // A folder in the place of the state file makes reading fail with EISDIR. That is neither a lost
  // nor a damaged file, so loading reports it instead of starting over from the history.
  await mkdir(join(damagedFolder, 'desktop.json'));
  restart();
  const listed = await store.listSessionSummaries(project);
  expect(listed.map(entry => entry.id)).toEqual([id, damaged.id]);
  await expect(store.loadSession(damaged.id)).rejects.toThrow('EISDIR');
  restart();
  await store.clearSession(damaged.id);
  expect(await readdir(dirname(folder))).not.toContain(damaged.id);
});

test.each([
  ['cut off', (text: string) => text.slice(0, 300)],
  ['emptied', () => ''],
  ['binary', () => '\0\x01\x02'],
  ['of another shape', () => '{"storageVersion":1,"session":{}}'],
  ['without one of its rows', (text: string) => text.replace('"chat":[', '"chat":[null')],
  ['with an object for a text', (text: string) => text.replace('"title":"Harbour"', '"title":{}')],
  ['lost', null],
])('a conversation whose state file is %s stays in the sidebar and can go on', async (_, damage) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const messages = [user('one'), reply('two')];
  const { id } = await saved({
    title: 'Harbour',
    model: 'fast',
    mode: 'plan',
    pinned: true,
    messages,
    empty: false,
  });
  const [listed] = await store.listSessionSummaries(project);
  const file = join(await sessionFolder(id), 'desktop.json');
  // Undefined only in the case of null, where nothing is called. The emptied file gives '', which
  // isn't undefined, so it is written and not removed.
  const damaged = damage?.(await readFile(file, 'utf8'));
  if (damaged === undefined) await rm(file);
  else await writeFile(file, damaged);
  restart();
  expect(await store.listSessionSummaries(project)).toEqual([listed]);
  expect(await load(id)).toMatchObject({ title: 'Harbour', model: 'fast', workspaceRoot: project, messages });
  if (damaged !== undefined) expect(await readFile(`${file}.damaged`, 'utf8')).toBe(damaged);

  // Also while it is open, and when the project has forgotten the entry too.
  await writeFile(file, 'x');
  // Two folders above the conversation's own lies the project's storage, with the list of its
  // entries. Without it the title can't come from there, so only the draft, the folder and the
  // messages are checked below.
  await rm(join(dirname(file), '../../desktop-summaries.json'));
  restart();
  await store.storeForWorkspace(project);
  // Nothing has loaded the conversation since the restart, so the update itself meets the damaged
  // state and has to restore it before it can lay the draft over it.
  await store.updateSession(id, { composerDraftText: 'three' });
  expect(await load(id)).toMatchObject({ composerDraftText: 'three', workspaceRoot: project, messages });
});

test('what a newer version has written is listed, but neither opened nor changed', async () => {
  const { id } = await saved({ title: 'Harbour', messages: [user('one')] });
  const folder = await sessionFolder(id);
  const newer = 'was saved by a newer version of Orvanteel';
  const log = join(folder, 'history.jsonl');
  const events = await readFile(log, 'utf8');
  // A line the store can't understand because of its version is no damage. Treating it as such
  // would cut the log down and lose what the newer version has written.
  await appendFile(log, '{"v":2,"type":"new"}\n');
  await expect(store.loadSession(id)).rejects.toThrow(newer);
  expect(await readFile(log, 'utf8')).toBe(`${events}{"v":2,"type":"new"}\n`);

  const state = join(folder, 'desktop.json');
  const text = (await readFile(state, 'utf8')).replace('"storageVersion":1', '"storageVersion":2');
  await writeFile(state, text);
  restart();
  expect((await store.listSessionSummaries(project)).map(({ title }) => title)).toContain('Harbour');
  await expect(store.loadSession(id)).rejects.toThrow(newer);
  await expect(store.updateSession(id, { title: 'x' })).rejects.toThrow(newer);
  expect(await readFile(state, 'utf8')).toBe(text);
  expect((await readdir(folder)).sort()).toEqual(['desktop.json', 'history.jsonl']);
});

// The history is good up to the first broken line, and the rest is given up even if it is
// readable. With the quote after 'two' gone, 'one' stays, while 'three' and 'four' go, since they
// would follow a gap.
test.each([
  ['damaged at the start', (log: string) => `x${log}`, []],
  ['damaged in the middle', (log: string) => log.replace('"two"', '"two'), ['one']],
  ['cut off in the middle', (log: string) => log.slice(0, log.indexOf('"two"')), ['one']],
  ['emptied', () => '', []],
  ['binary', () => '\x01\x02\x03', []],
])(
  'a history that is %s is kept, and what is left goes on with a note of the loss',
  async (_, damage, left) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    onTestFinished(() => void vi.restoreAllMocks());
    const messages = [user('one'), reply('two'), user('three'), reply('four')];
    const chat = messages.map(({ text, role }) => ({ type: role === 'user' ? 'ask' : 'llm_message', text }));
    const { id } = await saved({ messages, chat });
    const log = join(await sessionFolder(id), 'history.jsonl');
    const damaged = damage(await readFile(log, 'utf8'));
    await writeFile(log, damaged);
    restart();
    const loaded = await load(id);
    const [note, ...kept] = loaded.messages;
    expect(note).toMatchObject({ role: 'system', text: expect.stringContaining('is missing') });
    expect(kept.map(({ text }) => text)).toEqual(left);
    expect(loaded).toMatchObject({ interrupted: false, chat });
    if (damaged) expect(await readFile(`${log}.damaged`, 'utf8')).toBe(damaged);

    // The note counts as a message: with 'one' left it is 0, 'one' is 1, 'five' is 2 and the tool
    // call gets position 3.
    const saving = await store.startSessionTurn({ ...loaded, messages: [...loaded.messages, user('five')] });
    await writeToolExchange(saving);
    await store.finishSessionTurn(id, 'completed');
    restart();
    // Unlike an ordinary system text, the note is stored with the history, so it returns after the
    // restart, and no second one is added.
    expect((await load(id)).messages).toEqual([
      ...loaded.messages,
      user('five'),
      call('c2', 'more'),
      result('c2'),
    ]);
  },
);

test('a history whose last lines have vanished counts as damaged, once, and its rows stay', async () => {
  const session = await saved({});
  await store.startSessionTurn({ ...session, messages: [user('one')] });
  await store.appendCanonicalHistoryMessage(
    { ...session, messages: [user('one'), reply('two')] },
    reply('two'),
  );
  await store.finishSessionTurn(session.id, 'completed');
  const chat = [
    { type: 'ask', text: 'one' },
    { type: 'llm_message', text: 'two' },
  ];
  await store.updateSession(session.id, { chat });
  const log = join(await sessionFolder(session.id), 'history.jsonl');
  const lines = (await readFile(log, 'utf8')).split('\n');
  // Whole lines are cut away, so none is broken, and the log alone would pass for a turn that was
  // interrupted. The transcript still has the reply 'two', which speaks for a loss.
  await writeFile(log, `${lines.slice(0, 2).join('\n')}\n`);
  restart();
  const loaded = await load(session.id);
  expect(loaded).toMatchObject({ interrupted: false, chat, messages: [{ role: 'system' }, user('one')] });
  expect(loaded.messages[0].localMeta?.damagedFile).toMatch(/damaged$/);

  // What the user cuts away afterwards, the note included, is no loss.
  await store.startSessionTurn({ ...loaded, messages: [user('three')] }, { replaceHistory: true });
  restart();
  expect(await load(session.id)).toMatchObject({ interrupted: true, messages: [user('three')] });
});

test.each([
  ['a finished reply', 'completed', '2026-01-01T10:00:01.000Z'],
  ['a stopped one', 'cancelled', undefined],
] as const)(
  'a changed message whose new turn was cut off has lost nothing, though the transcript still ends with %s',
  async (_, status, messageAt) => {
    // The changed message keeps the turn id 't' of the first one, so the rows of the old reply
    // seem to belong to the new turn.
    const asked = (text: string) => ({ ...user(text), localMeta: { turnId: 't' } });
    const session = await saved({});
    await store.startSessionTurn({ ...session, messages: [asked('one')] });
    if (messageAt) {
      const messages = [asked('one'), reply('two')];
      await store.appendCanonicalHistoryMessage({ ...session, messages }, reply('two'));
    }
    await store.finishSessionTurn(session.id, status);
    const chat = [
      { type: 'ask', text: 'one', turnId: 't' },
      { type: 'llm_message', text: 'two', messageAt },
    ];
    await store.updateSession(session.id, { chat });
    const messages = [asked('changed')];
    await store.startSessionTurn({ ...session, messages }, { replaceHistory: true });
    restart();
    const loaded = await load(session.id);
    // Lacking a reply that the transcript shows was a loss in the test before; here the history
    // was replaced on purpose. So the turn is just interrupted and there is no note.
    expect([loaded.interrupted, loaded.messages]).toEqual([true, messages]);
  },
);

test('projects that share a storage folder keep their conversations apart', async () => {
  const [book, song] = [join(home, 'книга'), join(home, 'песня')];
  await Promise.all([mkdir(book), mkdir(song)]);
  const ofBook = await saved({}, book);
  const ofSong = await saved({}, song);
  expect((await store.listSessionSummaries(book)).map(entry => entry.id)).toEqual([ofBook.id]);
  expect((await store.listSessionSummaries(song)).map(entry => entry.id)).toEqual([ofSong.id]);
});

test('a project opened through a link shares turns and queue with the folder itself', async () => {
  const link = join(home, 'link');
  await symlink(project, link);
  const { id } = await saved();
  restart();
  await load(id); // found by looking through the folders, before any project is open
  // Opening both at once matters: the second call comes while the first is still under way, and
  // the two must end in one object.
  const [viaLink, direct] = await Promise.all([
    store.storeForWorkspace(link),
    store.storeForWorkspace(project),
  ]);
  // The same object and not an equal one, since two would each have their own queue and could
  // write to one conversation at the same time.
  expect(viaLink.store).toBe(direct.store);
  expect(await store.storeForSession(id)).toBe(direct.store);
});

test.each([
  ['a project', 'me/project'],
  ['a whole home', 'me'],
])(
  '%s that is moved with a link left in its place, and back again, keeps its conversations',
  async (_, path) => {
    vi.stubEnv('HOME', join(home, 'me'));
    // The worktree lies under the application's folder in the home. When only the project moves it
    // stays where it is; when the whole home moves, it goes along with the storage.
    const [root, worktree] = ['project', '.orvanteel/desktop/worktrees/w'].map(name =>
      join(home, 'me', name),
    );
    const [place, disk] = [join(home, path), join(home, 'disk')];
    const listed = async () => {
      const entries = await store.listSessionSummaries(root);
      return Object.fromEntries(entries.map(({ title, workspaceRoot }) => [title, workspaceRoot]));
    };
    const start = async (title: string) => {
      await saved({ title, messages: [user(title)] }, root);
      const inWorktree = await store.createSession({ workspaceRoot: worktree, projectRoot: root });
      await store.saveSession({ ...inWorktree, title: `${title}, apart` });
    };
    await Promise.all([root, worktree].map(folder => mkdir(folder, { recursive: true })));
    await start('before');
    const [{ id }] = await store.listSessionSummaries(root);
    await store.updateSession(id, { archived: true });

    await rename(place, disk);
    await symlink(disk, place);
    const before = { before: root, 'before, apart': worktree };
    // The folders are given as the user knows them, through the link, and not as the place on the
    // disk they lead to.
    expect(await listed()).toEqual(before);
    await start('after');
    restart();
    expect(Object.keys(await listed())).toHaveLength(4);
    const session = await load(id);
    await store.startSessionTurn({ ...session, messages: [...session.messages, user('more')] });
    await store.finishSessionTurn(id, 'completed');
    expect((await load(id)).messages).toHaveLength(session.messages.length + 1);

    await rm(place);
    await rename(disk, place);
    restart();
    expect(await listed()).toEqual({ ...before, after: root, 'after, apart': worktree });
    for (const entry of await store.listSessionSummaries(root)) {
      const { workspaceRoot, projectRoot } = await load(entry.id);
      expect([workspaceRoot, projectRoot]).toEqual([entry.workspaceRoot, root]);
    }
  },
);

test('a conversation that was copied to where its project lies by now is deleted in both places', async () => {
  const disk = join(home, 'disk');
  const { id } = await saved({ messages: [user('one')] });
  await rename(project, disk);
  await symlink(disk, project);
  await store.listSessionSummaries(project);
  const folder = await sessionFolder(id);
  const { storageRoot } = await resolveWorkspaceIdentity(project);
  // Now the conversation has two folders, the one it was written to and one in the storage that
  // the project's path leads to by now.
  await cp(folder, join(storageRoot, 'sessions', id), { recursive: true });
  restart();
  expect(await store.listSessionSummaries(project)).toMatchObject([{ id }]);
  await store.clearSession(id);
  restart();
  expect(await store.listSessionSummaries(project)).toEqual([]);
});

test('a link that leads to another project by now shows only the conversations of that one', async () => {
  const [next, link] = [join(home, 'next'), join(home, 'current')];
  await mkdir(next);
  await symlink(project, link);
  const { id } = await saved({}, link);
  expect(await store.listSessionSummaries(link)).toMatchObject([{ id }]);
  await rm(link);
  await symlink(next, link);
  expect(await store.listSessionSummaries(link)).toEqual([]);
  expect(await store.listSessionSummaries(project)).toMatchObject([{ id }]);
  // With the folder gone, it could look as if the project had moved to where the link leads now.
  // Its conversations must not go over to `next`.
  await rm(project, { recursive: true });
  expect(await store.listSessionSummaries(link)).toEqual([]);
  expect((await load(id)).workspaceRoot).toBe(project);
});

test('while the drive is away that a link leads to, its conversations stay listed, and no other project gets them', async () => {
  const [away, next, link] = ['drive/away', 'next', 'current'].map(name => join(home, name));
  await Promise.all([away, next].map(folder => mkdir(folder, { recursive: true })));
  await symlink(away, link);
  const { id } = await saved({}, link);
  expect(await store.listSessionSummaries(link)).toMatchObject([{ id }]);
  // Moving the folder above the target leaves the link in place but leading nowhere, as with a
  // drive that is unplugged.
  await rename(join(home, 'drive'), join(home, 'unplugged'));
  expect(await store.listSessionSummaries(link)).toMatchObject([{ id }]);
  expect(await store.createSession({ workspaceRoot: link, projectRoot: link })).toMatchObject({
    workspaceKind: 'local',
  });
  await rm(link);
  await symlink(next, link);
  expect(await store.listSessionSummaries(link)).toEqual([]);
  expect((await load(id)).workspaceRoot).toBe(away);
});

test('a picture is stored once for the project, until its last conversation is deleted', async () => {
  const both = await saved({ images: [picture], messages: [{ ...user('look'), images: [picture] }] });
  const other = await saved({ images: [picture] });
  const { storageRoot } = await resolveWorkspaceIdentity(project);
  const blobs = join(storageRoot, 'blobs/desktop/sha256');
  const name = '4c4b6a3be1314ab86138bef4314dde022e600960d8689a2c8f8631802d20dab6';
  expect(await readdir(blobs)).toEqual(['4c']);
  // Twelve base64 characters with one for padding make 12 / 4 * 3 - 1 = 8 bytes: the file has the
  // decoded picture and not the data URL.
  expect(await readFile(join(blobs, '4c', name))).toHaveLength(8);
  expect((await load(both.id)).messages[0].images).toEqual([picture]);
  await store.clearSession(both.id);
  expect((await load(other.id)).images).toEqual([picture]);
  await store.clearSession(other.id);
  // The folder '4c' has to go along with its last file, perhaps after the deletion has returned.
  await vi.waitFor(async () => expect(await readdir(blobs)).toEqual([]));
});

test('a worktree in use by another conversation counts as in use until that one is archived', async () => {
  const worktree = join(home, 'worktree');
  await mkdir(worktree);
  const session = await store.createSession({ workspaceRoot: worktree, projectRoot: project });
  expect(session).toMatchObject({ workspaceKind: 'worktree', workspaceName: 'worktree' });
  await store.saveSession(session);
  // The second argument is the conversation that asks, and its own use doesn't count.
  expect(await store.hasActiveSessionForWorkspace(worktree, 'another')).toBe(true);
  expect(await store.hasActiveSessionForWorkspace(worktree, session.id)).toBe(false);
  await store.updateSession(session.id, { archived: true });
  expect(await store.hasActiveSessionForWorkspace(worktree, 'another')).toBe(false);
});

test("with a conversation go its long outputs in the worktree's storage, and no other conversation", async () => {
  const worktree = join(home, 'worktree');
  await mkdir(worktree);
  const session = await store.createSession({ workspaceRoot: worktree, projectRoot: project });
  await store.saveSession(session);
  const stdout = 'x'.repeat(20_000);
  const command = { command: 'ls', stdout, stderr: '', exitCode: 0, toolId: 'a', workspaceRoot: worktree };
  const outputs = [session.id, 'other'].map(sessionId => buildTerminalToolResult({ ...command, sessionId }));
  const [own, others] = (await Promise.all(outputs)).map(output => String(output.full_output_path));
  const { storageRoot } = await resolveWorkspaceIdentity(worktree);
  // The conversation's id is in this path too, but under a storage folder the store didn't make
  // for it. Deleting every folder with that name would take the user's copy.
  const copy = join(home, '.orvanteel/workspaces/copied/sessions', session.id, 'desktop.json');
  await mkdir(dirname(copy), { recursive: true });
  await writeFile(copy, 'copied by the user');

  await store.clearSession(session.id);
  expect(own).toContain(join(storageRoot, 'sessions', session.id));
  expect(await readdir(join(storageRoot, 'sessions'))).toEqual(['other']);
  expect(await readFile(others, 'utf8')).toBe(stdout);
  expect(await readFile(copy, 'utf8')).toBe('copied by the user');
});

test('a conversation from before submission times were kept stays where its last change had put it', async () => {
  // No submission time is given, so the time of the last change is kept as the recency. Otherwise
  // the update to 2025 would move the conversation up without a new message.
  const { id } = await saved({ messages: [user('one')], updatedAt: '2024-05-01T00:00:00.000Z' });
  await store.updateSession(id, { updatedAt: '2025-01-01T00:00:00.000Z' });
  expect(await load(id)).toMatchObject({
    legacyRecencyAt: '2024-05-01T00:00:00.000Z',
    updatedAt: '2025-01-01T00:00:00.000Z',
  });
});

test('side chats lie with their conversation, and only under their own names', async () => {
  const { id } = await saved();
  expect((await store.sideChatFile(id)).path).toMatch(new RegExp(`/sessions/${id}/side-chat.json$`));
  await expect(store.sideChatFile(id, '../desktop')).rejects.toThrow('Invalid side chat.');
  await expect(store.sideChatFile('unknown')).rejects.toThrow('Conversation not found.');
});

test('gives a conversation another version with every change, and none while a turn is open', async () => {
  const session = await saved({ messages: [user('one')] });
  const { id } = session;
  const version = await store.sessionVersion(id);
  expect(version).not.toBe('');
  await load(id);
  expect(await store.sessionVersion(id)).toBe(version);

  const versions = [version];
  // Draft 'a' and draft 'b' are equally long, so a version made of file sizes alone would miss the
  // second change. The last change goes past the store, straight to the log, and has to show as
  // well.
  const changes = [
    () => store.updateSession(id, { composerDraftText: 'a' }),
    () => store.updateSession(id, { composerDraftText: 'b' }),
    async () => {
      await store.startSessionTurn({ ...session, messages: [user('one'), user('two')] });
      // An open turn has no version, so nobody can take a history that is still growing for a
      // known state.
      expect(await store.sessionVersion(id)).toBe('');
      await store.finishSessionTurn(id, 'completed');
    },
    async () => appendFile(join(await sessionFolder(id), 'history.jsonl'), '\n'),
  ];
  for (const change of changes) {
    await change();
    versions.push(await store.sessionVersion(id));
  }
  expect(new Set(versions).size).toBe(changes.length + 1);
  expect(await store.sessionVersion('unknown')).toBe('');
});

test('a sent message is either back with the user or in the history, whenever the application is killed', async () => {
  const session = await saved({ composerDraftText: 'Go' });
  const afterKill = async () => {
    const loaded = await new DesktopSessionStore().loadSession(session.id);
    const texts = (messages: { text?: string }[] = []) => messages.map(({ text }) => text);
    return [loaded!.composerDraftText, texts(loaded!.unsentMessages), texts(loaded!.messages)];
  };
  const sent = { turnId: 't', submittedAt: '2026-01-01T10:00:00.000Z' };
  // The order matters: the submission is kept before the draft is emptied. The other way round, a
  // kill between the two would lose the text.
  await store.keepSubmission(session.id, { text: 'Go', images: [], tabs: [], references: [], ...sent });
  const emptied = await store.changeSession(session.id, { composerDraftText: '' });
  // The change is accepted but `written` hasn't been awaited, so the draft still has the text on
  // the disk. The kept submission isn't shown beside it, or the user would have 'Go' twice.
  expect(await afterKill()).toEqual(['Go', [], []]);
  // The turn takes its time.
  await emptied.written;
  expect(await afterKill()).toEqual(['', ['Go'], []]);

  // It has the same turn id 't' as the kept submission, which ties the two together: once the
  // message is in the history, it is no longer listed as unsent.
  const userMessage = { role: 'user', text: 'Go', localMeta: { turnId: 't', at: sent.submittedAt } } as const;
  await store.startSessionTurn({ ...session, messages: [userMessage] });
  expect(await afterKill()).toEqual(['', [], ['Go']]);
});
