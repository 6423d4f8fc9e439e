import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPage, reply, settled, userMessage } from '../../../../testing/pageStore.ts';
import type { AppStore } from './appStore.ts';
import { selectedConversation, selectedRepository } from '../data/selectors.ts';
import { shownRows } from '../data/shownRows.ts';

// Only the listed functions are faked. Promises and the other timers go on as usual, so awaiting
// still works while the clock stands still.
beforeEach(
  () =>
    void vi.useFakeTimers({
      now: new Date('2026-03-01T10:00:00Z'),
      toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'],
    }),
);
afterEach(() => void vi.useRealTimers());

const titles = (app: AppStore) => selectedRepository(app.get())!.sessions.map(({ title }) => title);
/**
 * Looks both up in the current state at each call, so a target taken earlier can be out of date;
 * one test below relies on that.
 */
const targetOf = (app: AppStore, id: string) => ({
  repository: selectedRepository(app.get())!,
  session: app.conversations.findSessionSummary(id)!,
});

test('the page keeps the transcripts of the last few conversations, and reads the others again', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'g'];
  const { app } = await openPage(ids.map(id => ({ id, title: id, messages: [userMessage(id)] })));
  const open = (id: string) => {
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
    return settled();
  };
  for (const id of ids) await open(id);
  // Seven are opened in turn and five keep their rows, so 'a' and 'b', the longest unvisited, have
  // lost theirs.
  expect(ids.filter(id => app.recordOf(id).committedRows)).toEqual(['c', 'd', 'e', 'f', 'g']);
  await open('a');
  // The rows of 'a' were dropped above, so they can only be back because the conversation was read
  // again.
  expect(shownRows(app.get())).toMatchObject([{ type: 'ask', text: 'a' }]);
});

test('what was typed is saved once, before the next conversation is read', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }]);
  // Forgets what opening the page has asked for, so that the list below holds only what follows.
  desktop.calls.length = 0;
  app.composer.onDraftChange('a', [], 'a');
  await settled();
  app.composer.onDraftChange('ab', [], 'a');
  await settled();
  const { repository, session } = targetOf(app, 'b');
  app.selection.selectSession(repository, session);
  await settled();
  // The two requests take different input: a save has an object with a patch, while loadSession
  // has the bare id, which has no `patch` and so stands for itself. That 'a' is missing shows that
  // the first change was not saved on its own.
  expect(
    desktop.calls
      .filter(({ name }) => !name.endsWith('BrowserWorkbench'))
      .map(({ name, args: [input] }) => [name, input.patch?.composerDraftText ?? input]),
  ).toEqual([
    ['saveSessionUiState', 'ab'],
    ['loadSession', 'b'],
  ]);
  expect(app.get().currentConversation?.id).toBe('b');
});

test('to open a conversation again sends nothing back of its transcript, and to write in it only the draft', async () => {
  const messages = [userMessage('one', 't1'), reply('two')];
  const { app, desktop } = await openPage([{ id: 'a', messages }, { id: 'b' }]);
  // The visits go b, a, b, a. The first round may still store something; from the second on,
  // nothing may be sent.
  for (const [visit, id] of ['b', 'a', 'b', 'a'].entries()) {
    // Each has been stored as the page shows it by then.
    if (visit === 2) desktop.calls.length = 0;
    const { repository, session } = targetOf(app, id);
    app.selection.selectSession(repository, session);
    await settled();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(desktop.sent('saveSessionUiState')).toEqual([]);
  app.composer.onDraftChange('x', [], 'a');
  await settled();
  await vi.advanceTimersByTimeAsync(1000);
  // The patch must hold the draft alone: toEqual would fail if the transcript or another field
  // went along.
  expect(desktop.sent('saveSessionUiState')).toEqual([{ sessionId: 'a', patch: { composerDraftText: 'x' } }]);
});

test('a draft reaches the disk also when the window closes before it was due, and behind a save that hangs', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a' }], {
    saveSessionUiState: () => new Promise(() => {}),
  });
  // Not awaited, here and in the next line, because the save never answers and the test would
  // hang.
  void app.preferences.onAgentChange('plan');
  void app.saver.saveUiState({ sessionId: 'a', patch: { pinned: true } });
  app.composer.onDraftChange('last words', [], 'a');
  window.tell.pageHide();
  await settled();
  // Merges the patches in the order they were sent, so it doesn't matter how the three changes are
  // spread over the calls, only that each was sent before the page went away.
  const saved = Object.assign({}, ...desktop.sent('saveSessionUiState').map(({ patch }) => patch));
  expect(saved).toMatchObject({ mode: 'plan', pinned: true, composerDraftText: 'last words' });
});

test('who writes without a pause is saved in between', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  let text = '';
  // Forty changes, 100 ms apart. A delay that starts anew with each change would never run out and
  // give no save, and saving each change would give forty; one save shows that the waiting has an
  // upper limit.
  for (let time = 0; time < 4000; time += 100) {
    app.composer.onDraftChange((text += 'x'), [], 'a');
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(desktop.sent('saveSessionUiState')).toHaveLength(1);
});

test('a message in the queue is stored at once, and so is that it was taken out', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  // With a run under way the message goes into the queue instead of starting a chat.
  app.changeRecord('a', { run: { kind: 'starting' } });
  app.composer.onDraftChange('next', [], 'a');
  await settled();
  app.runs.sendFromComposer('next');
  await settled();
  const queued = { composerDraftText: '', messageQueue: [expect.objectContaining({ text: 'next' })] };
  // The clock has not moved, so this save did not wait for its delay. It is also the only one: the
  // emptied draft and the queued message travel in one patch, so that the text can't be stored in
  // neither or in both.
  expect(desktop.sent('saveSessionUiState')).toMatchObject([{ patch: queued }]);
  app.queue.removeQueuedMessage(app.get().currentConversation!.messageQueue[0]!.id);
  await settled();
  expect(desktop.sent('saveSessionUiState').at(-1)).toEqual({ sessionId: 'a', patch: { messageQueue: [] } });
});

test('the main process has a message before it hears that the composer is empty, and nothing waits for older saves', async () => {
  const told: unknown[] = [];
  const { app } = await openPage([{ id: 'a' }], {
    startChat: ({ text }) => void told.push(text),
    saveSessionUiState: ({ patch }) => {
      told.push(patch.composerDraftText);
      // Never answers, so whatever is told after the first save can't have waited for it.
      return new Promise(() => {});
    },
  });
  app.composer.onDraftChange('go', [], 'a');
  await settled();
  void app.saver.flushUiState();
  app.runs.sendFromComposer('go');
  await settled();
  // The first 'go' is the draft from the flush, the second the message that starts the chat, and
  // the empty text comes last. In the other order, a page that died in between would have lost the
  // message.
  expect(told).toEqual(['go', 'go', '']);
});

test('a failed save is told, and sent again with the next one', async () => {
  let fails = true;
  const { app, desktop } = await openPage([{ id: 'a' }], {
    saveSessionUiState: () => {
      // The wrapping that Electron puts around an error from the main process; the user should see
      // only the last part of it.
      if (fails) throw new Error("Error invoking remote method 'desktop:save': Error: The disk is full.");
    },
  });
  app.composer.onDraftChange('kept', [], 'a');
  await settled();
  // Moves the clock past the delay of a draft's save.
  await vi.advanceTimersByTimeAsync(300);
  expect(app.get().errorText).toBe('The disk is full.');
  fails = false;
  app.composer.onAddMention('src\\a.ts', 'a');
  await settled();
  await vi.advanceTimersByTimeAsync(300);
  // The text was not touched after the failure, so it is in this patch only because the failed one
  // was kept and joined with the new mention. The path's backslash has also become a slash.
  expect(desktop.sent('saveSessionUiState').at(-1).patch).toMatchObject({
    composerDraftText: 'kept',
    tabs: [{ fileName: 'a.ts', fullPath: 'src/a.ts' }],
  });
});

test('the last of two quick clicks wins, whatever answers first', async () => {
  const answers = new Map<string, () => void>();
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }, { id: 'c' }]);
  // Holds each read back until the test lets it go, so that the answers can come in any order.
  desktop.requests.loadSession = (id: string) =>
    new Promise(resolve => answers.set(id, () => resolve(desktop.sessions.get(id))));
  for (const id of ['b', 'c']) {
    app.selection.selectSession(targetOf(app, id).repository, targetOf(app, id).session);
    await settled();
  }
  // 'c' was chosen last but answers first; the late answer for 'b' must then neither replace it
  // nor leave a loading mark.
  answers.get('c')!();
  await settled();
  answers.get('b')!();
  await settled();
  expect(app.get()).toMatchObject({ currentConversation: { id: 'c' }, loadingSessionId: '' });
});

test('a title that the user has chosen outlives one made up meanwhile', async () => {
  const { app, desktop } = await openPage([
    { id: 'a', title: 'Old', lastSubmittedAt: '2026-01-01T00:00:00Z' },
  ]);
  await app.conversations.renameConversation(targetOf(app, 'a'), 'Mine');
  // A made-up title counts only while the title is still the one it was made for. Here 'Old' is
  // expected but 'Mine' stands, so 'Auto' is dropped; below, 'Mine' is expected and 'Better' is
  // taken.
  desktop.push({ type: 'session_meta', sessionId: 'a', meta: { title: 'Auto' }, expectedTitle: 'Old' });
  // Reads the list again, to show that the chosen title holds there too and not just on the page.
  await app.refreshBootstrap();
  expect([titles(app), app.get().currentConversation?.title]).toEqual([['Mine'], 'Mine']);
  desktop.push({ type: 'session_meta', sessionId: 'a', meta: { title: 'Better' }, expectedTitle: 'Mine' });
  expect(titles(app)).toEqual(['Better']);
});

test('a conversation that is deleted or archived gives way to the next one', async () => {
  const submitted = { lastSubmittedAt: '2026-01-01T00:00:00Z', title: 'Done' };
  // Two drafts of side chats belong to 'a', one of them in a numbered side chat, and one to 'b'.
  // Deleting 'a' must clear both of its own and leave the other.
  const sideDrafts = ['side-chat:a:draft', 'side-chat:a:side-chat-1:draft', 'side-chat:b:draft'];
  const { app, desktop, window } = await openPage(
    [
      { id: 'a', ...submitted },
      { id: 'b', ...submitted },
      { id: 'c', ...submitted, archived: true },
    ],
    {},
    Object.fromEntries(sideDrafts.map(key => [key, 'Begun'])),
  );
  await app.actions.deleteConversation(targetOf(app, 'a'));
  await settled();
  expect(sideDrafts.filter(key => window.stored.has(key))).toEqual(['side-chat:b:draft']);
  expect(app.get().currentConversation?.id).toBe('b');
  expect(app.get().conversations.has('a')).toBe(false);
  // 'a' is deleted and 'c' was archived from the start, so with 'b' gone there is nothing left to
  // select.
  await app.conversations.archiveConversation(targetOf(app, 'b'), true);
  await settled();
  expect(app.get()).toMatchObject({ currentConversation: null, selectedConversationId: '' });
  expect(desktop.sessions.get('b')?.archived).toBe(true);
});

test('what a run that has begun meanwhile keeps from being deleted or removed is not reported as done', async () => {
  const { app, desktop } = await openPage([{ id: 'a', title: 'Work' }]);
  // Taken before the run begins, as by a dialog that was already open. The check must therefore
  // look at the runs of the moment and not at this copy.
  const target = targetOf(app, 'a');
  desktop.push({ type: 'run_started', sessionId: 'a', requestId: 't' });
  expect(app.runOf('a')).toBeDefined();
  // Has to reject: a promise that resolved would tell the caller that the conversation is gone.
  await expect(app.actions.deleteConversation(target)).rejects.toThrow('still running');
  await expect(app.actions.removeRepositoryFromSidebar(target.repository)).rejects.toThrow('still running');
  expect(app.get().errorText).toContain('Stop it before');
  expect([desktop.sent('deleteSession'), desktop.sent('removeRepository')]).toEqual([[], []]);
});

test('"New chat" opens the conversation in which nothing has happened yet', async () => {
  const { app, desktop } = await openPage([{ id: 'a', title: 'Work' }, { id: 'blank' }]);
  // 'blank' has no title and no messages, so it is used again instead of creating another.
  await app.actions.createConversation(selectedRepository(app.get()));
  expect(selectedConversation(app.get())?.id).toBe('blank');
  await settled();
  // The two spaces become one in the preview in the sidebar.
  app.composer.onDraftChange('an  idea', [], 'blank');
  expect(app.conversations.findSessionSummary('blank')).toMatchObject({
    draft: true,
    draftPreview: 'an idea',
  });
  const project = selectedRepository(app.get());
  // The draft makes 'blank' count as begun, so a new conversation is needed. Two clicks at once
  // must still create only one.
  await Promise.all([app.actions.createConversation(project), app.actions.createConversation(project)]);
  expect(desktop.sent('createSession')).toHaveLength(1);
});

test('a conversation that the user chooses or begins is uncovered', async () => {
  const { app } = await openPage([{ id: 'a', title: 'Work' }, { id: 'blank' }]);
  const dismissOverlay = vi.fn();
  app.connectView({ dismissOverlay });
  const project = selectedRepository(app.get())!;
  const choose = () => app.selection.selectSession(project, project.sessions[0]!);
  for (const open of [choose, () => app.actions.createConversation(project)]) {
    app.set({ rightMaximized: true, pluginsOpen: true });
    // Forgets the call from the first way of opening, which would otherwise satisfy the check for
    // the second.
    dismissOverlay.mockClear();
    await open();
    expect(app.get()).toMatchObject({ rightMaximized: false, pluginsOpen: false });
    expect(dismissOverlay).toHaveBeenCalled();
  }
});

test('settings of another project or an older question change nothing', async () => {
  const { app, window } = await openPage([{ id: 'a' }]);
  const current = app.selection.settingsRequestId;
  // Puts one value into both the theme and the default model, so that either of them slipping
  // through would show.
  const tell = (requestId: string, workspaceRoot: string, chatTheme: string) =>
    window.tell.message({
      type: 'settings:response',
      ok: true,
      requestId,
      data: { workspaceRoot, effectiveSettings: { general: { chatTheme, defaultModel: chatTheme } } },
    });
  // An older question about the right project, then the current question about another project:
  // each answer fails one condition, and both must be ignored.
  tell('desktop-chat-models:project:0', '/project', 'light');
  tell(current, '/elsewhere', 'light');
  expect([app.get().themePreference, app.get().appState?.config.defaultModel]).toEqual(['auto', 'auto']);
  // The trailing slash makes no difference: '/project/' is still the open project.
  tell(current, '/project/', 'ocean');
  await settled();
  expect(app.get().appState?.config.defaultModel).toBe('ocean');
  expect([window.stored.get('orvanteel.theme'), window.showTheme.mock.lastCall]).toEqual([
    'ocean',
    ['ocean'],
  ]);
});

test('damaged preferences read as none', async () => {
  const { app, window } = await openPage(
    [{ id: 'a' }],
    {},
    {
      'orvanteel.theme': 'neon',
      'orvanteel.textSize': 'huge',
      'orvanteel.expandedRepoIds': '{"a":1}',
      'orvanteel.modelConfigsByBase': '{"x":"x?effort=high"," ":"y","z":3}',
    },
  );
  // An unknown theme and text size fall back to their defaults. Of the model settings only the
  // sound entry is left: the blank key and the number are dropped one by one, without losing 'x'.
  expect(app.get()).toMatchObject({
    themePreference: 'auto',
    textSize: 'medium',
    modelConfigsByBase: { x: 'x?effort=high' },
  });
  // The repaired values are written back. An object where a list belongs counts as no list, and
  // the open project is then the one expanded.
  expect(Object.fromEntries(window.stored)).toMatchObject({
    'orvanteel.theme': 'auto',
    'orvanteel.expandedRepoIds': '["project"]',
  });
});

test('a list of conversations that arrives late neither brings back a deleted one nor hides a new one', async () => {
  const { app, desktop } = await openPage([{ id: 'a', title: 'Work' }, { id: 'b' }]);
  const read = desktop.requests.bootstrap!;
  const ids = () => selectedRepository(app.get())!.sessions.map(({ id }) => id);
  /** Asks for the list now; what it answers with is told later. */
  const askForList = async (changes = {}) => {
    // Copied now, since the stored conversations change before the answer is told; without the
    // clone the late list could already show the change.
    const list = { ...structuredClone(read() as object), ...changes };
    let answer = (_: unknown) => {};
    desktop.requests.bootstrap = () => new Promise(resolve => (answer = resolve));
    void app.refreshBootstrap();
    await settled();
    // Only the request just made is held back; later ones are answered as usual.
    desktop.requests.bootstrap = read;
    return async () => {
      answer(list);
      await settled();
    };
  };
  // This answer still contains 'b', which is deleted while the answer is on its way.
  const answerWithDeleted = await askForList();
  await app.actions.deleteConversation(targetOf(app, 'b'));
  await answerWithDeleted();
  expect(ids()).toEqual(['a']);

  // The other way round: this answer was made before the new conversation existed and must not
  // hide it.
  const answerWithoutNew = await askForList();
  await app.actions.createConversation(selectedRepository(app.get()));
  await answerWithoutNew();
  expect(ids()).toEqual([app.get().currentConversation?.id, 'a']);

  app.signOut();
  desktop.requests.login = read;
  // Says that nobody is signed in, but was asked for before the sign-in that ends first, so it
  // must not undo it.
  const answerWithoutAccount = await askForList({ auth: { signedIn: false } });
  await app.account.signInFromPage();
  await answerWithoutAccount();
  expect(app.get().appState?.auth.signedIn).toBe(true);
});

test('a new list of conversations that says nothing new changes no object', async () => {
  const { app } = await openPage([{ id: 'a' }, { id: 'b' }]);
  await app.refreshBootstrap();
  const before = app.get().appState;
  await app.refreshBootstrap();
  // Compares identity, not content: an equal but new object would make everything that depends on
  // it count as changed.
  expect(app.get().appState).toBe(before);
});

test('what could not be saved of a draft is there when its conversation opens again, and is saved then', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }]);
  const save = desktop.requests.saveSessionUiState!;
  desktop.requests.saveSessionUiState = () => {
    throw new Error('The disk is full.');
  };
  const select = async (id: string) => {
    app.selection.selectSession(targetOf(app, id).repository, targetOf(app, id).session);
    await settled();
  };
  app.composer.onDraftChange('long thoughts', [], 'a');
  // Leaving 'a' makes its draft due at once, and that save fails.
  await select('b');
  expect(app.get().errorText).toBe('The disk is full.');
  desktop.requests.saveSessionUiState = save;
  await select('a');
  expect(app.get().currentConversation?.composerDraftText).toBe('long thoughts');
  // Nothing was typed since the failure, so the text that gets stored here comes from what was
  // kept.
  await app.saver.flushUiState();
  expect(desktop.sessions.get('a')?.composerDraftText).toBe('long thoughts');
});

test('what is typed while another conversation is on its way stands in its draft', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', composerDraftText: 'And ' }, { id: 'c' }]);
  const type = (keys: string[]) => keys.map(key => app.composer.typeAhead(key));
  // With a conversation open and none on its way, the key is not taken.
  expect(type(['x'])).toEqual([false]);
  app.selection.select('project', 'b');
  // One turn of the microtask queue: the selection has begun, but the conversation is not there
  // yet.
  await Promise.resolve();
  // The composer of the first one reports its last change late.
  app.composer.onDraftChange('left', [], 'a');
  // The leading space begins no message and is refused; the other seven keys are taken. 'n', 'p',
  // Backspace, 'o' give 'no', then come a space, a line break and 'w', all behind the stored 'And
  // '.
  expect(type([' ', 'n', 'p', 'Backspace', 'o', ' ', 'Enter', 'w'])).toEqual([false, ...Array(7).fill(true)]);
  await settled();
  expect(app.get().currentConversation).toMatchObject({ id: 'b', composerDraftText: 'And no \nw' });
  expect(desktop.sessions.get('a')?.composerDraftText).toBe('left');

  desktop.requests.createSession = () => {
    throw new Error('Disk full.');
  };
  desktop.sessions.get('a')!.title = 'Boats';
  // With an empty list of sessions there is no unused conversation to fall back on, so one has to
  // be created. That fails, and the keys typed meanwhile go to the conversation that stays open.
  const creating = app.actions.createConversation({ ...selectedRepository(app.get())!, sessions: [] });
  expect(type(['!', 'Enter'])).toEqual([true, true]);
  await creating;
  expect(app.get().currentConversation?.composerDraftText).toBe('And no \nw!\n');

  // After a press of the mouse a space is a word's, and begins no message.
  for (const [id, draft] of [
    ['a', 'left too'],
    ['c', 'too'],
  ] as const) {
    app.selection.select('project', id);
    await Promise.resolve();
    // In 'a' the space joins the word to 'left', giving 'left too'; in 'c', where the draft is
    // empty, it is dropped and leaves 'too'.
    for (const key of ' too') app.composer.typeAhead(key, true);
    await settled();
    expect(app.get().currentConversation).toMatchObject({ id, composerDraftText: draft });
  }
});

// In the typed text '|' stands for the Enter key, while '\n' is a line break within a message.
// Each row then gives the stored fields of 'b', the messages that must be sent and the draft that
// must be left. In the last row 'one' is sent, but from '/plan x' on Enter only adds a line, and
// 'two' stays behind it.
test.each([
  ['is sent with each Enter', 'one\ntwo|three|and', {}, ['one\ntwo', 'three'], 'and'],
  ['stays a draft behind another text', 'one|two|', { composerDraftText: 'old ' }, [], 'old one\ntwo\n'],
  ['stays a draft beside a picture', 'one|', { images: [{ data: 'x', mimeType: 'image/png' }] }, [], 'one\n'],
  ['stays a draft from a menu on', 'one|/plan x|two', {}, ['one'], '/plan x\ntwo'],
])(
  'what is typed for a conversation before it is there %s, also if its user has gone on',
  async (_, typed, fields, sent, draft) => {
    // Once the user stays with 'b', once they move to 'c' before 'b' has been read; messages and
    // draft must come out the same.
    for (const next of ['b', 'c']) {
      const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', ...fields }, { id: 'c' }]);
      app.selection.select('project', 'b');
      await Promise.resolve();
      for (const key of typed) app.composer.typeAhead(key === '|' ? 'Enter' : key);
      app.selection.select('project', next);
      await settled();
      await app.saver.flushUiState();
      const { composerDraftText, messageQueue } = desktop.sessions.get('b')!;
      // The first message may start a run and the next ones wait in the queue, so both places are
      // counted, in that order.
      const texts = [...desktop.sent('startChat'), ...messageQueue].map(({ text }) => text);
      expect([texts, composerDraftText]).toEqual([sent, draft]);
      expect(app.get().currentConversation).toMatchObject({ id: next });
    }
  },
);

test('what is typed for a conversation stays its own, however quickly its user goes on', async () => {
  const { app, desktop } = await openPage([
    { id: 'a', title: 'Boats' },
    { id: 'b', composerDraftText: 'And ' },
    { id: 'c' },
  ]);
  const type = (text: string) => [...text].forEach(key => app.composer.typeAhead(key));
  const choose = async (id: string) => {
    app.selection.select('project', id);
    await Promise.resolve();
  };
  await choose('b');
  type('now');
  // Chosen before 'b' has arrived, so 'now' has to find its way to 'b' while 'sea' goes to 'c'.
  await choose('c');
  type('sea');
  await settled();
  expect(app.get().currentConversation).toMatchObject({ id: 'c', composerDraftText: 'sea' });
  expect(desktop.sessions.get('b')?.composerDraftText).toBe('And now');

  const creating = app.actions.createConversation({ ...selectedRepository(app.get())!, sessions: [] });
  type('new');
  // The new conversation is still being created. 'new' belongs to it, '!' already to 'b', and its
  // arrival must not pull the user away from 'b'.
  await choose('b');
  type('!');
  await creating;
  await settled();
  await app.saver.flushUiState();
  expect(app.get().currentConversation).toMatchObject({ id: 'b', composerDraftText: 'And now!' });
  expect(desktop.sessions.get('new-3')?.composerDraftText).toBe('new');
});
