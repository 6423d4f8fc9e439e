/*
 * Runs a whole page against a fake desktop and checks what reaches its stored sessions when saves
 * fail, wait or overlap with other work. A test opens the page, often puts its own function in
 * place of `saveSessionUiState` or `deleteSession`, changes state through the app, then moves the
 * clock so that the delays of the saver run out. Results are read from `desktop.sessions`, the
 * recorded requests and `errorText`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPage, settled, userMessage } from '../../../../testing/pageStore.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { selectedRepository } from '../data/selectors.ts';

// Only these are faked, so promises and microtasks still run by themselves. `performance` has to
// move with the timers, as `queueUiState` reckons its longest delay from `performance.now()`.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

test.each(['after a while', 'as the window closes'])(
  'what a full disk had no room for is stored %s, though its conversation was left',
  async when => {
    const { app, desktop, window } = await openPage([{ id: 'a' }, { id: 'b' }]);
    const save = desktop.requests.saveSessionUiState!;
    desktop.requests.saveSessionUiState = () => {
      throw new Error('The disk is full.');
    };
    app.composer.onDraftChange('long thoughts', [], 'a');
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary('b')!);
    await settled();
    // The retry delay doubles from 5 s, so attempts come about 5 and 15 s after the first failure,
    // and the next at about 35 s.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(app.get().errorText).toBe('The disk is full.');
    const chat: TranscriptRow[] = [{ type: 'notice', id: 'n', text: 'From behind' }];
    // A direct save rejects to its caller, but `chat` is still kept as unstored beside the draft,
    // and both go out again together.
    await expect(app.saver.saveUiState({ sessionId: 'a', patch: { chat } })).rejects.toThrow();

    desktop.requests.saveSessionUiState = save;
    // No retry delay exceeds 60 s, so one attempt must fall within this minute. Hiding the page
    // sends what is unstored without waiting for that timer.
    if (when === 'after a while') await vi.advanceTimersByTimeAsync(60_000);
    else window.tell.pageHide!();
    await settled();
    expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: 'long thoughts', chat });
    if (when === 'after a while') expect(app.get().errorText).toBe('');
    const count = desktop.calls.length;
    // Longer than any retry delay: once everything is stored, neither a leftover timer nor another
    // round may send it again.
    await vi.advanceTimersByTimeAsync(300_000);
    expect(desktop.calls).toHaveLength(count);
  },
);

test('when another transcript is stored than the page knows, it sends all of its own and says nothing', async () => {
  const { app, desktop } = await openPage([{ id: 'a', messages: [userMessage('one')] }]);
  await app.saver.flushUiState();
  const save = desktop.requests.saveSessionUiState!;
  desktop.requests.saveSessionUiState = change => {
    // The first row is held already, so the save carries only 'New' with `keptRows` of `{ count:
    // 1, of: 1 }`. Once that is refused, the whole transcript has to follow without `keptRows`.
    if (change.keptRows) throw new Error('Another transcript is stored than the page knows.');
    return save(change);
  };
  const [ask] = app.recordOf('a').committedRows!;
  app.setCommittedRows('a', [ask!, { type: 'notice', id: 'n', text: 'New' }]);
  await app.saver.flushUiState();
  expect(desktop.sessions.get('a')?.chat).toMatchObject([{ text: 'one' }, { text: 'New' }]);
  expect(app.get().errorText).toBe('');
});

test('a draft outlives a change in another conversation that comes before it is stored', async () => {
  const { app, desktop } = await openPage([{ id: 'shown' }, { id: 'a' }, { id: 'b' }]);
  app.saver.queueUiState('a', { composerDraftText: 'long thoughts' });
  // Pending changes belong to one conversation at a time, so this sends those of 'a' at once
  // instead of mixing them into the patch for 'b'.
  app.saver.queueUiState('b', { unsentMessages: [] });
  await vi.advanceTimersByTimeAsync(1000);
  expect(desktop.sessions.get('a')?.composerDraftText).toBe('long thoughts');
  expect(desktop.sessions.get('b')?.composerDraftText).not.toBe('long thoughts');
});

test('while the worktree of one conversation is taken away, others open and are made', async () => {
  const { app, desktop } = await openPage(
    ['a', 'b'].map(id => ({ id, title: id, messages: [userMessage('one')] })),
  );
  const save = desktop.requests.saveSessionUiState!;
  let finish = () => {};
  let archived: Promise<void> | undefined;
  // As in the main process, what else is saved there waits behind it.
  desktop.requests.saveSessionUiState = async change => {
    if (change.patch.archived) archived = new Promise(resolve => (finish = resolve));
    // Saves of 'a' from before the archiving pass, since `archived` is still undefined then; later
    // ones wait for `finish`.
    if (change.sessionId === 'a') await archived;
    return save(change);
  };
  const repository = selectedRepository(app.get())!;
  void app.conversations.archiveConversation(
    { repository, session: repository.sessions.find(({ id }) => id === 'a')! },
    true,
  );
  await settled();
  app.composer.onDraftChange('an afterthought', [], 'a');
  // Leaving 'a' must not wait for its draft, which is now stuck behind the archiving.
  app.selection.selectSession(repository, app.conversations.findSessionSummary('b')!);
  await settled();
  expect(app.get().currentConversation?.id).toBe('b');
  await app.actions.createConversation(repository);
  await settled();
  expect(app.get().currentConversation?.id).toBe('new-2');

  finish();
  await settled();
  expect(desktop.sessions.get('a')).toMatchObject({ archived: true, composerDraftText: 'an afterthought' });
});

test('what changes in a conversation while it is deleted is no failure, unless it stays', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }]);
  const repository = selectedRepository(app.get())!;
  const target = { repository, session: repository.sessions.find(({ id }) => id === 'a')! };
  const save = desktop.requests.saveSessionUiState!;
  desktop.requests.saveSessionUiState = change => {
    if (!desktop.sessions.has(change.sessionId)) throw new Error('Session not found');
    return save(change);
  };
  const remove = desktop.requests.deleteSession!;
  // The change comes in mid-deletion, and a second is more than the 300 ms after which it would
  // normally be saved.
  const deleteAfterChange = (finish: () => unknown) => async () => {
    app.composer.onDraftChange('too late', [], 'a');
    await vi.advanceTimersByTimeAsync(1000);
    return finish();
  };
  desktop.requests.deleteSession = deleteAfterChange(() => {
    throw new Error('The disk is busy.');
  });
  await expect(app.actions.deleteConversation(target)).rejects.toThrow('busy');
  // The failed deletion lifts the block on 'a', so the draft that was held back is found and
  // queued again.
  await app.saver.flushUiState();
  expect(desktop.sessions.get('a')!.composerDraftText).toBe('too late');

  desktop.requests.deleteSession = deleteAfterChange(async () => {
    await remove('a');
    // The session is gone but the page hasn't been told yet. A save now would throw 'Session not
    // found' and show up in `errorText`.
    app.composer.onDraftChange('later', [], 'a');
    await vi.advanceTimersByTimeAsync(1000);
    return { ok: true };
  });
  await app.actions.deleteConversation(target);
  await vi.advanceTimersByTimeAsync(1000);
  expect(app.get().errorText).toBe('');
});

test('what a web page changes all the time is not stored every time, but as it is at last', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a' }]);
  app.browserTabs.open({ url: 'https://tides.test/' });
  await vi.advanceTimersByTimeAsync(1000);
  const { id } = app.recordOf('a').workbench!.tabs.at(-1)!;
  const storedTab = () => desktop.sessions.get('a')!.workbench!.tabs.at(-1);
  /** How often it is stored in a minute in which the page changes every second. */
  const savesWhile = async (change: (second: number) => { title?: string; url?: string }) => {
    const before = desktop.sent('saveSessionUiState').length;
    for (let second = 0; second < 60; second++) {
      app.browserTabs.note(id, change(second));
      await vi.advanceTimersByTimeAsync(1000);
    }
    return desktop.sent('saveSessionUiState').length - before;
  };
  // The first title starts a 10 s timer. After that save, titles alone start no other and just
  // stay pending.
  expect(await savesWhile(second => ({ title: `${second}` }))).toBe(1);
  // A new address allows the timer again after each save, so 60 s with one save every 10 s make 6.
  expect(await savesWhile(second => ({ url: `https://tides.test/${second}` }))).toBe(6);

  app.browserTabs.note(id, { title: 'High tide' });
  // By itself the title would stay pending; the draft brings back the 300 ms delay and takes the
  // title along.
  app.composer.onDraftChange('Sail', [], 'a');
  await vi.advanceTimersByTimeAsync(300);
  expect(desktop.sessions.get('a')!.composerDraftText).toBe('Sail');
  expect(storedTab()).toMatchObject({ url: 'https://tides.test/59', title: 'High tide' });
  app.browserTabs.note(id, { title: 'Low tide' });
  // Called before the reaction to the title has run, so the handler must look for changes itself
  // before it sends.
  window.tell.pageHide!();
  await settled();
  expect(storedTab()).toMatchObject({ title: 'Low tide' });
});
