/*
 * Tests how the screen's draft, its delayed saves and overlapping answers work together.
 * `openSettings` builds a screen over a settings client that records each request, and the test
 * decides when and in which order the requests are answered or refused. Time is faked, so a test
 * steps past the 280 ms that a save waits. Most checks compare `sent()`, the settings that really
 * went out, with what the user changed, and the draft with what should be shown.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settled } from '../../../testing/pageStore.ts';
import { codexUsage } from './codex/codexUsage.ts';
import { isStale, SettingsScreen } from './SettingsScreen.ts';

// Saves wait on `setTimeout`, so the clock has to be faked before a screen is made.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const stored = { general: { chatTheme: 'slate', terminalPermissionMode: 'ask' } };

/** The settings of the project "/one" as they are shown, and a main process that answers when it is told to. */
async function openSettings() {
  // Every request in the order it was made, reads and saves alike; `asked[0]` is the first
  // reading.
  const asked: {
    id: string;
    message: any;
    answer(data: object): Promise<void>;
    refuse(text: string): void;
  }[] = [];
  let tell: (message: object) => void = () => {};
  let hide = () => {};
  const settings = {
    ask(message: object) {
      let resolve: (data: object) => void = () => {};
      let reject: (error: Error) => void = () => {};
      // The executor runs at once, so `resolve` and `reject` are the promise's own functions
      // before the request is recorded.
      const promise = new Promise<object>((...settle) => ([resolve, reject] = settle));
      // The first request is "r0", the next "r1". The screen keeps the id of its latest reading
      // and takes pushed messages only if their `requestId` is the same.
      const id = `r${asked.length}`;
      asked.push({
        id,
        message,
        // Returns once the screen has had time to take the answer in. `refuse` doesn't wait, so
        // after it a test waits by itself.
        answer: async data => (resolve(data), await settled()),
        refuse: text => reject(new Error(text)),
      });
      return { id, answer: promise };
    },
  };
  // Keeps the functions that `start` registers, so that a test can send a message or close the
  // page.
  const window = {
    onMessage: (fn: typeof tell) => ((tell = fn), () => {}),
    onPageHide: (fn: typeof hide) => ((hide = fn), () => {}),
  };
  const screen = new SettingsScreen({ settings, window, set() {} } as any, '/one');
  screen.start();
  // The root is the one given to the constructor, but nothing has been read yet, so this sends the
  // first reading.
  screen.showWorkspace('/one');
  await asked[0]!.answer({ workspaceRoot: '/one', effectiveSettings: stored });
  return {
    screen,
    asked,
    tell: (message: object) => tell(message),
    hide: () => hide(),
    change: (general: object) =>
      screen.edit(draft => ({ ...draft, general: { ...draft.general, ...general } })),
    saves: () => asked.filter(({ message }) => message.type === 'settings:saveGlobal'),
    // Only saves carry `settings`, so readings and sign-ins drop out.
    sent: () => asked.flatMap(({ message }) => (message.settings ? [message.settings] : [])),
  };
}

test('changes in quick succession are saved together, and nothing that somebody else may have changed', async () => {
  const { screen, change, saves, sent } = await openSettings();
  change({ textSize: 'large' });
  await vi.advanceTimersByTimeAsync(200);
  change({ mcpPermissionMode: 'always' });
  // The second change came after 200 ms and began the wait anew, so one save goes out 480 ms after
  // the first change and holds both.
  await vi.advanceTimersByTimeAsync(280);
  const both = { textSize: 'large', mcpPermissionMode: 'always' };
  expect(sent()).toEqual([{ general: both }]);

  // Another program has allowed commands meanwhile.
  const general = { ...stored.general, ...both, terminalPermissionMode: 'always' };
  await saves()[0]!.answer({ effectiveSettings: { general } });
  expect(screen.get().draft.general).toMatchObject(general);
  change({ chatTheme: 'light' });
  await vi.advanceTimersByTimeAsync(280);
  // The permission that came with the answer is now part of what is stored, so the next save
  // doesn't repeat it.
  expect(sent()[1]).toEqual({ general: { chatTheme: 'light' } });
});

test('what is taken back before it was saved is not sent, and afterwards it is', async () => {
  const { change, sent, saves } = await openSettings();
  change({ terminalPermissionMode: 'always' });
  await vi.advanceTimersByTimeAsync(100);
  change({ terminalPermissionMode: 'ask' });
  await vi.advanceTimersByTimeAsync(1000);
  // The second change stopped the timer at 100 ms, and as the draft equals what is stored again,
  // no new one was started.
  expect(sent()).toEqual([]);

  change({ terminalPermissionMode: 'always' });
  await vi.advanceTimersByTimeAsync(300);
  change({ terminalPermissionMode: 'ask' });
  await vi.advanceTimersByTimeAsync(300);
  // This time 300 ms have passed and "always" is on its way. Although "ask" is what was last known
  // to be stored, it has to follow, or "always" would remain.
  expect(sent().map(({ general }) => general.terminalPermissionMode)).toEqual(['always', 'ask']);
  // The answers come in the wrong order.
  await saves()[1]!.answer({ effectiveSettings: stored });
  // The second save has been answered already, so this older answer is passed over. If it were
  // taken, "always" would come back.
  await saves()[0]!.answer({ effectiveSettings: { general: { terminalPermissionMode: 'always' } } });
  change({ chatTheme: 'light' });
  await vi.advanceTimersByTimeAsync(300);
  expect(sent()[2]).toEqual({ general: { chatTheme: 'light' } });
});

test('what somebody else has changed is shown, and a permission is saved also when it seems to hold', async () => {
  const { screen, asked, change, tell, sent } = await openSettings();
  change({ chatTheme: 'light' });
  const general = { chatTheme: 'ocean', terminalPermissionMode: 'always' };
  // Taken only because it carries the id of the latest reading, which here is still the first
  // request.
  tell({ type: 'settings:changed', requestId: asked[0]!.id, data: { effectiveSettings: { general } } });
  // The theme that was changed here and not yet saved wins over "ocean"; the permission, untouched
  // here, follows the news.
  expect(screen.get().draft.general).toMatchObject({ ...general, chatTheme: 'light' });

  // The agent's next step goes by it, so it doesn't wait.
  screen.setPermission('terminalPermissionMode', 'always');
  // No time has passed, so the save went out at once and took the waiting theme along. The
  // permission is in it although "always" is already stored.
  expect(sent()).toEqual([{ general: { ...general, chatTheme: 'light' } }]);
});

test('a permission that could not be saved is shown as it still holds', async () => {
  const { screen, change, saves, sent } = await openSettings();
  screen.setPermission('terminalPermissionMode', 'always');
  await saves()[0]!.answer({ effectiveSettings: { general: { terminalPermissionMode: 'always' } } });
  screen.setPermission('terminalPermissionMode', 'ask');
  // The save before this one stored "always", so that is what the draft goes back to.
  saves()[1]!.refuse('The disk is full.');
  await settled();
  expect(screen.get()).toMatchObject({
    error: { text: 'The disk is full.' },
    draft: { general: { terminalPermissionMode: 'always' } },
  });
  change({ textSize: 'large' });
  await vi.advanceTimersByTimeAsync(300);
  // The refused "ask" doesn't go out with the next change; the user would have to choose it again.
  expect(sent()[2]).toEqual({ general: { textSize: 'large' } });
});

test('a permission that was just refused is not saved as somebody else gives it meanwhile', async () => {
  const { screen, asked, tell, sent } = await openSettings();
  screen.setPermission('terminalPermissionMode', 'ask');
  const general = { ...stored.general, terminalPermissionMode: 'always' };
  // Arrives while the save is still unanswered.
  tell({ type: 'settings:changed', requestId: asked[0]!.id, data: { effectiveSettings: { general } } });
  await vi.advanceTimersByTimeAsync(300);
  // "ask" was stored from the start and is sent only because `setPermission` marks it as chosen.
  // The "always" that came in between neither replaces it nor starts another save.
  expect(sent()).toEqual([{ general: { terminalPermissionMode: 'ask' } }]);
});

test('a setting that the project overrides is saved once', async () => {
  const { screen, change, saves, sent } = await openSettings();
  change({ chatTheme: 'light' });
  await vi.advanceTimersByTimeAsync(300);
  // The project's own theme still holds, so the answer says "slate" although "light" was saved for
  // the user.
  await saves()[0]!.answer({ effectiveSettings: stored });
  await vi.advanceTimersByTimeAsync(10_000);
  // If the difference between draft and answer counted as unsaved, the same theme would be sent
  // again and again.
  expect(sent()).toHaveLength(1);
  expect(screen.get().draft.general.chatTheme).toBe('light');
});

test("a switched model changes alone, also where the project's list of models is shown", async () => {
  const { screen, asked, saves, sent } = await openSettings();
  const off = { enabled: false };
  const on = { enabled: true };
  // The user has no list of models, while the project, in the settings below, lists only `a`.
  const globalSettings = { models: { enabledModelIds: [], modelOverrides: { c: off } } };
  const effectiveSettings = { models: { enabledModelIds: ['a'], modelOverrides: { c: off } } };
  const allModels = ['a', 'b', 'c', 'd'].map(value => ({ value }));
  void screen.load();
  await asked.at(-1)!.answer({ workspaceRoot: '/one', allModels, globalSettings, effectiveSettings });
  screen.switchModel('b', true);
  await vi.advanceTimersByTimeAsync(300);
  // The user's own choice plus `b`. The project's list `['a']` must not get in, as it would then
  // hold for every project.
  const first = { enabledModelIds: [], modelOverrides: { c: off, b: on } };
  expect(sent()).toEqual([{ models: first }]);

  // Another program has chosen meanwhile.
  const changed = { enabledModelIds: [], modelOverrides: { ...first.modelOverrides, d: off } };
  const answer = { globalSettings: { models: changed }, effectiveSettings };
  await saves()[0]!.answer(answer);
  screen.switchModel('a', false);
  await vi.advanceTimersByTimeAsync(300);
  // `d` came with the answer to the first save, so the second one builds on the newest stored
  // choice and not on the one read at the start.
  expect(sent()[1].models.modelOverrides).toEqual({ a: off, b: on, c: off, d: off });
});

test('a model that is back at its default is not saved again with the next setting', async () => {
  const { screen, asked, change, saves, sent } = await openSettings();
  // The same for the user and the project, so nothing is overridden here.
  const withOverrides = (modelOverrides: object) => {
    const settings = { ...stored, models: { enabledModelIds: [], modelOverrides } };
    return { globalSettings: settings, effectiveSettings: settings };
  };
  void screen.load();
  await asked.at(-1)!.answer({ workspaceRoot: '/one', allModels: [{ value: 'a' }], ...withOverrides({}) });
  // Switched off and on again, with each save answered by the very overrides it sent, as if they
  // had been stored.
  for (const enabled of [false, true]) {
    screen.switchModel('a', enabled);
    await vi.advanceTimersByTimeAsync(300);
    await saves()
      .at(-1)!
      .answer(withOverrides(sent().at(-1).models.modelOverrides));
  }
  change({ chatTheme: 'light' });
  await vi.advanceTimersByTimeAsync(300);
  expect(sent().at(-1)).toEqual({ general: { chatTheme: 'light' } });
});

test('settings that were read before a change do not undo it', async () => {
  const { screen, asked, change, saves } = await openSettings();
  const signingIn = screen.signIn();
  await asked.at(-1)!.answer({});
  // A successful sign-in is followed by a new reading, which is sent by the time the sign-in's
  // answer has settled.
  const read = asked.at(-1)!;
  expect(read.message.type).toBe('settings:get');
  // Made after the reading was sent and before its answer, so the answer still holds the old
  // theme.
  change({ chatTheme: 'light' });
  await read.answer({ effectiveSettings: stored, authProfile: { signedIn: true, name: 'Robin' } });
  await signingIn;
  // Of such an answer only the lists and the account are taken, and the draft is left alone.
  expect(screen.get()).toMatchObject({
    account: { name: 'Robin' },
    draft: { general: { chatTheme: 'light' } },
  });
  await vi.advanceTimersByTimeAsync(300);
  expect(saves()).toHaveLength(1);
});

test('only the settings of the project that is shown last are taken', async () => {
  const { screen, asked, change, tell, sent } = await openSettings();
  change({ chatTheme: 'light' });
  screen.showWorkspace('/two');
  screen.showWorkspace('/three');
  // One reading for each project; the one for "/three" is the latest.
  const [two, three] = asked.slice(-2);
  await two!.answer({ workspaceRoot: '/two', plans: [{ id: 'two' }] });
  // The late answer for "/two" was dropped, so the shown settings are still those of "/one".
  expect(isStale(screen.get())).toBe(true);
  three!.refuse('Selected workspace is not available.');
  await settled();
  expect(screen.get().error).toMatchObject({ text: 'Selected workspace is not available.', canRetry: true });

  void screen.load({ keepsContent: true });
  const mcpStatus = [{ name: 'notes' }];
  await asked.at(-1)!.answer({ workspaceRoot: '/three', effectiveSettings: stored, mcpStatus });
  expect(isStale(screen.get())).toBe(false);
  const refresh = (read: string, root: string, name: string) =>
    tell({
      type: 'settings:remoteRefresh',
      requestId: read,
      data: { workspaceRoot: root, authProfile: { name } },
    });
  // Only this one counts: it names the latest reading, and a slash at the end still means the same
  // folder. The next has the id of an older reading, the last another project's root.
  refresh(asked.at(-1)!.id, '/three/', 'Robin');
  refresh(three!.id, '/three', 'Earlier');
  refresh(asked.at(-1)!.id, '/two', 'Elsewhere');
  // The servers were still starting.
  expect(screen.get()).toMatchObject({ account: { name: 'Robin' }, mcpStatus, error: null });

  // For another account they are read anew; how the servers are doing is told only later.
  void screen.load({ keepsContent: true });
  const again = {
    workspaceRoot: '/three',
    effectiveSettings: stored,
    mcpServers: { notes: {} },
    mcpStatus: [],
  };
  await asked.at(-1)!.answer(again);
  // The servers are the new ones, but the empty status is replaced by the known one, because these
  // settings were already shown.
  expect(screen.get()).toMatchObject({ mcpServers: { notes: {} }, mcpStatus });
  await vi.advanceTimersByTimeAsync(1000);
  // The theme changed in "/one" was still waiting when the project changed, and its timer was
  // stopped there.
  expect(sent()).toEqual([]);
});

test('a failed save is told and stays to be saved; one that still waits goes out when the window closes', async () => {
  const { screen, asked, change, saves, sent, hide } = await openSettings();
  change({ textSize: 'large' });
  await vi.advanceTimersByTimeAsync(300);
  saves()[0]!.refuse('The disk is full.');
  await settled();
  // Somebody signs in.
  void screen.load({ keepsContent: true });
  await asked.at(-1)!.answer({ workspaceRoot: '/one', effectiveSettings: stored });
  // The reading succeeded, yet the message stays as long as the draft holds something that could
  // not be stored.
  expect(screen.get().error?.text).toBe('The disk is full.');
  change({ chatTheme: 'light' });
  hide();
  // Closing the window doesn't wait for the timer, and the text size from the failed save goes
  // along with the theme.
  expect(sent()[1]).toEqual({ general: { textSize: 'large', chatTheme: 'light' } });
});

test('a sign-in that fails says why, unless the user may still be in the browser', async () => {
  const { screen, asked } = await openSettings();
  // `undefined` means that no error is shown: after a timeout the sign-in may still be finished in
  // the browser.
  for (const [reason, shown] of [
    ['Request timed out.', undefined],
    ['Could not reach the sign-in service.', 'Could not reach the sign-in service.'],
  ] as const) {
    const signingIn = screen.signIn();
    asked.at(-1)!.refuse(reason);
    await signingIn;
    expect(screen.get()).toMatchObject({ changingAccount: false });
    expect(screen.get().error?.text).toBe(shown);
  }
});

test('a Codex sign-in that ends after the settings were closed is heard of elsewhere', async () => {
  const { screen, asked } = await openSettings();
  void screen.connectGateway('codex');
  await settled();
  // The counter is shared by everything that uses the module, so it is compared with its earlier
  // value and not with a fixed number.
  const before = codexUsage.get().accountChanges;
  await asked.at(-1)!.answer({ gatewayStatus: { gatewayId: 'codex', connected: true } });
  // The change is noted whenever the request has ended, before the screen checks whether it is
  // still the latest one.
  expect(codexUsage.get().accountChanges).toBeGreaterThan(before);
});
