/*
 * Drives a SideChat against a fake desktop and checks what becomes of questions, edits, drafts and
 * plan decisions when the service answers, refuses or is late. A test sends something, sets
 * main.view to what the service would hold by then, and settles the question with main.answer or
 * main.refuse. The side chat then catches up asynchronously, so results are awaited with
 * vi.waitFor, while what must hold at once is checked directly after the call. One Map serves as
 * the whole storage, and handing it to a second shownSideChat plays a page that is opened again.
 */
import { expect, test, vi } from 'vitest';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { MessageReference } from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE } from '../../../protocol/conversation/plans.ts';
import type { SideTurnLiveUpdate, SideTurnView } from '../../../protocol/conversation/sideChats.ts';
import { openPage } from '../../../../testing/pageStore.ts';
import { SideChat } from './SideChat.ts';

/**
 * Several tests spread this view and replace some of its fields, so they share its arrays. The
 * fake desktop hands out clones, which keeps one test from changing the view of another.
 */
const idle: SideTurnView = {
  messages: [
    { role: 'user', text: 'One' },
    { role: 'assistant', text: 'First' },
  ],
  transcript: [
    { role: 'user', text: 'One' },
    { role: 'assistant', text: 'First' },
  ],
  running: false,
};
const token = (delta: string): ChatEvent => ({ type: 'token', sessionId: 'p-side', delta });
const reference: MessageReference = { kind: 'command', slug: 'fix', label: 'Fix' };

/** One that is shown and loaded. Its questions stay unanswered until a test settles them. */
async function shownSideChat(view: SideTurnView = idle, stored = new Map<string, string>(), early = '') {
  // An object rather than separate variables, so that a test can replace the view later and the
  // next load reads the new one.
  const main = {
    view,
    /** Of the latest question. */
    answer: () => {},
    // Does nothing until a question is sent. Sending puts the functions of its own promise here
    // and in answer, so an earlier question can't be settled any more once another was sent.
    refuse: (_message: string) => {},
  };
  // Keeps to the contract of the browser's storage, where a missing key gives null and not
  // undefined.
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const desktop = {
    loadSideChat: vi.fn(async () => structuredClone(main.view)),
    sendSideChat: vi.fn(
      (..._args: unknown[]) =>
        new Promise<void>((resolve, reject) => {
          // A promise runs its executor at once, so the question can be settled as soon as
          // sendSideChat has been called.
          main.answer = resolve;
          main.refuse = message => reject(new Error(message));
        }),
    ),
    stopSideChat: vi.fn(async () => {}),
  };
  const host = { workspaceName: 'project', onWorkspaceEdit: vi.fn(), onSignedOut: vi.fn() };
  const { app } = await openPage([]);
  const sideChat = new SideChat('p', 'side-chat', {
    desktop,
    edits: app.edits,
    obstacleToPlan: () => undefined,
    localStorage: storage,
    texts: storage,
    sessionStorage: storage,
  });
  // These two come back as arguments of sendSideChat, which the tests of edits and plans compare.
  sideChat.begin('ask', 'auto');
  const hide = sideChat.show(host);
  // At this point the first load is still under way, so the question has to be accepted and kept.
  // An empty string skips this.
  if (early) expect(sideChat.send(early, { references: [] })).toBe(true);
  await vi.waitFor(() => expect(sideChat.get().loaded).toBe(true));
  // Asks the app anew at each call, since the open editor changes in the course of a test.
  const openEdit = () => sideChat.openEdit(app.get());
  return { sideChat, main, desktop, host, hide, stored, app, openEdit };
}

/**
 * The ids are those given to the constructor above. The live part counts from two places: "from"
 * is where its text begins in the answer, and "eventsFrom" is the number of its first event. Tests
 * that leave out the live part make the side chat load again.
 */
const update = (live: Partial<SideTurnLiveUpdate>) => ({
  id: 'p',
  child: 'side-chat',
  live: {
    count: 2,
    from: 0,
    text: '',
    state: { running: true },
    events: [],
    eventsFrom: 0,
    ...live,
  },
});
/**
 * Joins the text of the running turn's rows; a row without text adds nothing.
 */
const liveText = (sideChat: SideChat) =>
  sideChat
    .get()
    .turn.rows.map(row => ('text' in row ? row.text : ''))
    .join('');

// Events are told apart by their number and not by their content, since equal tokens may well
// follow each other.
test('applies each event once, and loads the side chat again when it has missed one', async () => {
  const running: SideTurnView = {
    messages: [
      { role: 'user', text: 'One' },
      { role: 'assistant', text: 'Hel' },
    ],
    transcript: [],
    running: true,
    events: [token('H'), token('el')],
  };
  // Events 0 and 1, "H" and "el", are loaded here. The update below starts at event 1, so "el" is
  // known already and just "p" is new, which makes "Help" and not "Helelp".
  const { sideChat, main, desktop } = await shownSideChat(running);
  // The first of them came with the whole side chat.
  sideChat.onUpdate(update({ from: 1, text: 'elp', events: [token('el'), token('p')], eventsFrom: 1 }));
  expect(liveText(sideChat)).toBe('Help');
  expect(sideChat.get().view.messages.at(-1)!.text).toBe('Help');
  expect(desktop.loadSideChat).toHaveBeenCalledTimes(1);

  main.view = { ...running, events: [token('Help'), token(' me'), token(' out')] };
  // Three events have been applied, so number 3 should come next, but this update starts at 4. Its
  // text must not be appended to "Help"; the row stays as it is until the new load brings the
  // whole answer.
  sideChat.onUpdate(update({ from: 7, text: ' out', events: [token(' out')], eventsFrom: 4 }));
  expect(liveText(sideChat)).toBe('Help');
  await vi.waitFor(() => expect(liveText(sideChat)).toBe('Help me out'));
});

test('what is sent before it is loaded is sent then, but nothing while a turn runs', async () => {
  const { sideChat, desktop } = await shownSideChat(idle, undefined, 'Two');
  await vi.waitFor(() => expect(desktop.sendSideChat.mock.lastCall![2]).toBe('Two'));
  expect(sideChat.get().committedRows.at(-1)).toMatchObject({ type: 'ask', text: 'Two' });
  // The turn of "Two" is still unanswered, so this one is turned down and doesn't reach the
  // desktop.
  expect(sideChat.send('Three', { references: [] })).toBe(false);
  expect(desktop.sendSideChat).toHaveBeenCalledTimes(1);

  const again = await shownSideChat();
  again.hide();
  again.sideChat.show(again.host);
  // It changes while it is read, so it is read once more.
  again.sideChat.onUpdate({ id: 'p', child: 'side-chat' });
  expect(again.sideChat.send('Two', { references: [] })).toBe(true);
  // Tries to send at the very moment the side chat reports that it is loaded. The waiting "Two"
  // must have taken the turn by then, or "Three" would slip in before it.
  const stop = again.sideChat.subscribe(() => {
    if (!again.sideChat.get().loaded) return;
    // Unsubscribes before sending, so that a change reported by the sending can't run this again.
    stop();
    expect(again.sideChat.send('Three', { references: [] })).toBe(false);
  });
  await vi.waitFor(() => expect(again.desktop.sendSideChat.mock.calls.map(call => call[2])).toEqual(['Two']));

  // The load shows a turn that is already running, so the waiting question can't be sent. It goes
  // back into the draft instead of being lost.
  const busy = await shownSideChat({ ...idle, running: true }, undefined, 'Two');
  await vi.waitFor(() => expect(busy.sideChat.draft.text).toBe('Two'));
  expect(busy.desktop.sendSideChat).not.toHaveBeenCalled();
});

test('a question that fails comes back whole, though its view was closed meanwhile', async () => {
  const { sideChat, main, desktop, host, hide, stored } = await shownSideChat();
  // The backslash of the path is turned into a slash, and the file name is what follows it, as the
  // tabs below show.
  sideChat.addMention('src\\release notes.md');
  sideChat.addImage({ data: 'data:1', mimeType: 'image/png' });
  const tabs = [{ fileName: 'release notes.md', fullPath: 'src/release notes.md' }];
  sideChat.send('@release notes.md /fix', { references: [reference] });
  expect(desktop.sendSideChat.mock.lastCall!.at(-1)).toMatchObject({ tabs, references: [reference] });
  // Its row shows all that was sent.
  expect(sideChat.get().committedRows.at(-1)).toMatchObject({ mentions: tabs, images: [{ data: 'data:1' }] });
  expect(sideChat.get()).toMatchObject({ mentions: [], images: [] });

  // The refusal comes while nothing shows the side chat, so the question has to be kept until show
  // is called again.
  hide();
  main.refuse('Side chat is already responding.');
  await vi.waitFor(() => expect(sideChat.get().error).toBe('Side chat is already responding.'));
  sideChat.show(host);
  await vi.waitFor(() => expect(sideChat.get()).toMatchObject({ loaded: true, view: { running: false } }));
  const text = '@release notes.md /fix';
  expect(sideChat.get()).toMatchObject({
    mentions: tabs,
    images: [{ data: 'data:1' }],
    restoreRequest: { text, tabs, references: [reference] },
  });
  // The restored question is the draft again as well, and its text is stored, so it would also
  // outlive the page.
  expect(sideChat.draft).toEqual({ text, references: [reference] });
  expect(stored.get('side-chat:p:draft')).toBe(text);
});

test('a question that the service refused stands in the transcript only, to be tried again there', async () => {
  const { sideChat, main, stored } = await shownSideChat();
  sideChat.send('Two', { references: [] });
  const turn = { role: 'user' as const, text: 'Two', localMeta: { turnId: 'two' } };
  const { messages, transcript } = main.view;
  // Now the service holds the question as a turn of its own, with an error. Set before the
  // refusal, because the load that follows it reads this view.
  main.view = {
    ...{ running: false, messages: [...messages, turn], transcript: [...transcript, turn] },
    ...{ error: 'Usage limit reached', retryQuestion: 'Two' },
  };
  main.refuse('Usage limit reached');
  await vi.waitFor(() => expect(sideChat.get().view.retryQuestion).toBe('Two'));
  // The question has arrived, though its turn failed. Were it put back into the composer too, the
  // user could send it twice.
  expect([sideChat.draft.text, sideChat.get().restoreRequest, stored.has('side-chat:p:unsent')]).toEqual([
    '',
    null,
    false,
  ]);
});

test('what the user has begun to write meanwhile stays, and the failed question follows it', async () => {
  const { sideChat, main } = await shownSideChat();
  sideChat.send('Two', { references: [] });
  // A draft that isn't empty keeps the refused question from being restored over it; emptying the
  // draft below lets it in.
  sideChat.onDraftChange('Three', []);
  main.refuse('No.');
  await vi.waitFor(() => expect(sideChat.get().view.running).toBe(false));
  expect(sideChat.get().restoreRequest).toBeNull();
  expect(sideChat.draft.text).toBe('Three');
  sideChat.onDraftChange('', []);
  expect(sideChat.get().restoreRequest).toMatchObject({ text: 'Two' });
});

test('refused questions outlive other refusals and the page, and so does one that was on its way', async () => {
  const { sideChat, main, stored } = await shownSideChat();
  const image = { data: 'data:1', mimeType: 'image/png' };
  for (const text of ['Two', 'Three']) {
    if (text === 'Two') sideChat.addImage(image);
    sideChat.send(text, { references: [] });
    // Fills the composer before the refusal, so that neither question can return to it at once and
    // both have to be kept.
    sideChat.onDraftChange('Something else', []);
    main.refuse('No.');
    await vi.waitFor(() => expect(sideChat.get().view.running).toBe(false));
  }
  // The emptied composer takes the oldest refused question, while "Three" goes on waiting.
  sideChat.onDraftChange('', []);
  expect(sideChat.draft.text).toBe('Two');

  // The draft with its picture comes first, then the others.
  const next = await shownSideChat(idle, stored);
  expect([next.sideChat.draft.text, next.sideChat.get().images]).toEqual(['Two', [image]]);
  // This one is left unanswered, so the storage now holds a question whose fate is unknown. The
  // two pages opened below must find out from the loaded view.
  next.sideChat.send('Two', { references: [] });
  next.sideChat.onDraftChange('', []);
  expect(next.sideChat.draft.text).toBe('Three');

  // A turn with the text of the open question, and one that wasn't there before it was sent,
  // proves that it has arrived.
  const turn = { role: 'user' as const, text: 'Two', localMeta: { turnId: 'new' } };
  const arrived = { ...idle, messages: [...idle.messages, turn], transcript: [...idle.transcript, turn] };
  // Works on a copy of the storage, so that what this page clears is still there for the other one
  // below, which has to offer "Two" again.
  const last = await shownSideChat(arrived, new Map(stored));
  last.sideChat.onDraftChange('', []);
  expect(last.sideChat.draft.text).toBe('');
  const other = await shownSideChat(idle, new Map(stored));
  other.sideChat.onDraftChange('', []);
  expect(other.sideChat.draft.text).toBe('Two');
});

test('an answer from before a question was sent does not take it away', async () => {
  const { sideChat, desktop } = await shownSideChat();
  let answer = (_view: SideTurnView) => {};
  // Holds back one load, which the update below starts. It is answered with the idle view after
  // "Two" was sent, so it knows nothing of that question.
  desktop.loadSideChat.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
  sideChat.onUpdate({ id: 'p', child: 'side-chat' });
  sideChat.send('Two', { references: [] });
  answer(idle);
  // Nothing is expected to change, so there is nothing to wait for. A timer runs after the pending
  // promise callbacks, and by then the late answer has been dealt with.
  await new Promise(resolve => setTimeout(resolve));
  expect(sideChat.get().view.running).toBe(true);
  expect(sideChat.get().committedRows.at(-1)).toMatchObject({ type: 'ask', text: 'Two' });
});

test('an edit takes the place of its question; when it is refused, its editor is open again', async () => {
  const { sideChat, main, desktop, openEdit } = await shownSideChat();
  const rowId = sideChat.get().committedRows[0]!.id!;
  const edit = { text: ' New ', images: [], tabs: [], references: [] };
  sideChat.startEdit(rowId);
  // Blank text without pictures is no question, so the editor stays open.
  expect(sideChat.saveEdit(rowId, { ...edit, text: ' ' })).toBe(false);
  expect(sideChat.saveEdit(rowId, edit)).toBe(true);
  expect(openEdit()).toBeUndefined();
  // The edited question is trimmed, and the answer "First" that followed it is gone at once,
  // before the service has replied.
  expect(sideChat.get().committedRows).toMatchObject([{ type: 'ask', text: 'New' }]);
  // Besides the new text, the service gets the position of the question and its former text.
  expect(desktop.sendSideChat.mock.lastCall!.slice(2, 7)).toEqual([
    'New',
    'auto',
    'ask',
    false,
    { index: 0, original: 'One' },
  ]);
  expect(sideChat.saveEdit(rowId, edit)).toBe(false);
  expect(sideChat.get().error).toBe('Stop the current response first.');
  main.refuse('This message has changed. Reopen the side chat to edit it.');
  // The editor gets back what the user had typed, with the blanks around "New", and the old rows
  // return below.
  await vi.waitFor(() => expect(openEdit()?.draft).toEqual(edit));
  expect(sideChat.get().restoreRequest).toBeNull();
  expect(sideChat.get().committedRows).toMatchObject([{ text: 'One' }, { text: 'First' }]);
});

test('a half-written change waits while another question is being changed', async () => {
  const { sideChat, app, openEdit } = await shownSideChat({
    ...idle,
    messages: [...idle.messages, ...idle.messages],
    transcript: [...idle.transcript, ...idle.transcript],
  });
  const draft = { text: 'Half', images: [], tabs: [], references: [] };
  const [one, two] = sideChat.get().committedRows.flatMap(({ type, id }) => (type === 'ask' ? id! : []));
  // An editor tells what it holds when it goes out of view.
  sideChat.startEdit(one!);
  sideChat.startEdit(two!);
  // Comes after the second editor was opened, as it does when the first one goes out of view. The
  // draft has to be kept for its own question without taking the place of the open editor.
  app.edits.keepDraft(one!, draft);
  expect([openEdit()?.messageId, openEdit()?.draft]).toEqual([two, undefined]);
  sideChat.startEdit(one!);
  expect([openEdit()?.messageId, openEdit()?.draft]).toEqual([one, draft]);
  sideChat.cancelEdit();
  // The same late report after a cancel must be dropped, or the discarded text would be there when
  // the editor opens again.
  app.edits.keepDraft(one!, draft);
  sideChat.startEdit(one!);
  expect([openEdit()?.messageId, openEdit()?.draft]).toEqual([one, undefined]);
});

test('what was being written for a question that an earlier one takes away goes into the composer', async () => {
  const turn = (text: string): SideTurnView['transcript'] => [
    { role: 'user', text, localMeta: { turnId: text } },
    { role: 'assistant', text: 'Well' },
  ];
  const { sideChat, main, app } = await shownSideChat({
    ...idle,
    messages: [...idle.messages, ...idle.messages],
    transcript: [...turn('One'), ...turn('Two')],
  });
  const [one, two] = sideChat.get().committedRows.flatMap(({ type, id }) => (type === 'ask' ? id! : []));
  sideChat.startEdit(two!);
  app.edits.keepDraft(two!, { text: 'Half', images: [], tabs: [], references: [] });
  // Saving a change of the first question removes the second one, whose half-written draft then
  // has no row to return to.
  sideChat.startEdit(one!);
  sideChat.saveEdit(one!, { text: 'New', images: [], tabs: [], references: [] });
  main.view = { ...idle, transcript: turn('New') };
  main.answer();
  await vi.waitFor(() => expect(sideChat.draft.text).toBe('Half'));
  expect(app.get().messageEdits).toEqual([]);
});

// The text is "One" before and after, so it can't tell whether the edit went through. The id of
// the turn does: with the same id the edit is offered again with its one picture, with a new id no
// draft is left.
test.each([
  ['was refused comes back with them', 'before', 1],
  ['has arrived is not offered again', 'after', undefined],
])('an edit that only adds pictures and %s', async (_, turnId, pictureCount) => {
  const viewOf = (id: string): SideTurnView => ({
    ...idle,
    transcript: [{ role: 'user', text: 'One', localMeta: { turnId: id } }, idle.transcript[1]!],
  });
  const { sideChat, main, openEdit } = await shownSideChat(viewOf('before'));
  const images = [{ data: 'data:1', mimeType: 'image/png' }];
  const rowId = sideChat.get().committedRows[0]!.id!;
  sideChat.startEdit(rowId);
  sideChat.saveEdit(rowId, { text: 'One', images, tabs: [], references: [] });
  main.view = viewOf(turnId);
  main.refuse('The service has failed.');
  await vi.waitFor(() => expect(sideChat.get().view.running).toBe(false));
  expect(openEdit()?.draft?.images.length).toBe(pictureCount);
});

// The first message speaks of 401 too, but it is a search that was refused and not the user's
// session, so signing in wouldn't help.
test.each([
  ['The search answered: 401 Unauthorized.', false],
  ['Not authenticated. Sign in first.', true],
  ['Session expired. Sign in again to continue.', true],
])('whether the window offers to sign in after "%s"', async (message, isSignedOut) => {
  const { sideChat, main, host } = await shownSideChat();
  sideChat.send('Two', { references: [] });
  main.refuse(message);
  await vi.waitFor(() => expect(sideChat.get().error).toBe(message));
  expect(host.onSignedOut).toHaveBeenCalledTimes(isSignedOut ? 1 : 0);
});

test('carrying out a plan leaves the draft alone, and a refusal leaves the plan open', async () => {
  const { sideChat, main, desktop } = await shownSideChat();
  sideChat.addMention('a.ts');
  sideChat.onDraftChange('@a.ts', []);
  sideChat.decidePlan('plan', 'implement');
  // The mention of a.ts belongs to the draft, so it isn't sent along. The mode has changed from
  // "ask" to "agent" for this question.
  expect(desktop.sendSideChat.mock.lastCall!.slice(2)).toEqual([
    PLAN_APPROVED_MESSAGE,
    'auto',
    'agent',
    false,
    null,
    { tabs: [], images: [], references: [] },
  ]);
  expect(sideChat.get()).toMatchObject({ mode: 'agent', mentions: [{ fileName: 'a.ts' }] });
  // The decision shows before the service has answered, and the refusal takes it back, so the plan
  // can be decided again.
  expect(sideChat.get().planDecisions.get('plan')).toBe('implement');
  main.refuse('No.');
  await vi.waitFor(() => expect(sideChat.get().planDecisions.size).toBe(0));
  // The text that was sent is a fixed message and not the user's own, so it must not turn up in
  // the composer.
  expect(sideChat.get().restoreRequest).toBeNull();
});
