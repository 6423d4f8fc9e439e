import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp, Surface } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import type { StandInService } from '../service/standInService.ts';
import type { Turn } from '../service/turn.ts';
import { freePort, startSite, type Site } from '../site.ts';

/**
 * Each load creates seen anew, so counts and events start from nothing after a reload. The first
 * script reads MOCK while the page is parsed, so it notices just what was set before that;
 * otherwise it records 'none'. Inside a frame it posts that value to the parent, which keeps it as
 * seen.mockInFrame. The last script listens in the capture phase and notes entries such as 'Notes
 * input'.
 */
const PAGE = `<!doctype html><title>Counter</title>
  <script>
    seen = { mock: globalThis.MOCK ?? 'none', count: 0, events: [] };
    addEventListener('message', ({ data }) => (seen.mockInFrame = data));
    if (parent !== self) parent.postMessage(seen.mock, '*');
  </script>
  <button onclick="seen.count++">Count</button> <button onclick="for (;;);">Hang</button> <a href="/next">Next</a>
  <button onclick="seen.answer = confirm('Sure?')">Ask</button> <a href="/silent">Silent</a>
  <a href="/file">File</a> <a href="/file" target="_blank">Other file</a>
  <textarea aria-label="Notes"></textarea> <input aria-label="Name" value="Ada">
  <input aria-label="City" onfocus="cities.hidden = false" onblur="cities.hidden = true">
  <div id="cities" hidden><button>Rome</button></div>
  <button onclick="Object.assign(document.createElement('input'), { type: 'file' }).click()">Add files</button>
  <script>for (const type of ['beforeinput', 'input', 'change'])
    addEventListener(type, ({ target }) => seen.events.push(target.ariaLabel + ' ' + type), true);</script>`;

/**
 * Compared as a part of longer texts, since it appears both in the error of a click and in the
 * notice of a later snapshot.
 */
const NOT_SAVED = 'The page offered a file, which was not saved: downloads require user takeover';
/**
 * Appended after the usual page, so the Count button stays near the top of the snapshot while the
 * 500 rows make the whole too long to be answered inline.
 */
const LARGE_PAGE = Array.from({ length: 500 }, (_, index) => `<button>Row ${index}</button>`).join('');

/** Every path has the same page; that of "/framed" also has a frame, of another site, and that of "/large" more to read.
 *  "/silent" never answers, and "/file" is a download. */
async function siteForTest(port?: number): Promise<Site> {
  // The handler reads site.port although site is still being assigned here. That works because it
  // runs on a request, and the tests make theirs after startSite has resolved.
  const site = await startSite(({ url }, response) => {
    // Returning without ending the response keeps the request pending, so the browser has nothing
    // to replace the current page with.
    if (url === '/silent') return;
    if (url === '/file')
      return void response.writeHead(200, { 'content-disposition': 'attachment' }).end('1');
    const frame = url?.startsWith('/framed')
      ? `<iframe src="http://localhost:${site.port}/frame"></iframe>`
      : '';
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(PAGE + frame + (url === '/large' ? LARGE_PAGE : ''));
  }, port);
  // Registered here so that the server also ends when an assertion fails. A test that stops the
  // site itself causes a second call to stop.
  onTestFinished(() => site.stop());
  return site;
}

/** An agent in a conversation of its own that uses the browser as the test says. */
async function startAgent() {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url, config: { autoApprove: true } });
  await app.resize(1400, 900);
  await openProject(app, 'harbour', { 'notes.txt': '' });
  // Both values are shared by all turns of the test, so a later turn continues the same
  // conversation and finds the tabs of the earlier one.
  return { app, beginTurn: () => beginTurn(app, service) };
}

/**
 * Two promises join the test to the service's handler: begun carries the turn out to the test, and
 * ended keeps the handler waiting until finish is called. Between the two, the application regards
 * the agent as still at work.
 */
async function beginTurn(app: RunningApp, service: StandInService) {
  let end!: () => void;
  const ended = new Promise<void>(resolve => (end = resolve));
  const begun = new Promise<Turn>(resolve => {
    // The handler has to be in place before the message is sent, because that message is what
    // leads to the turn.
    service.turn(async turn => {
      resolve(turn);
      await ended;
      turn.reply('Done.');
    });
  });
  await sendMessage(app, 'Use the browser');
  const turn = await begun;
  /** Answers what the tool says, or the text of its error. */
  const use = async (toolName: string, args: object = {}) => {
    const call = { server: 'orvanteel-browser', toolName, arguments: args };
    const result = await turn.tool('CallMcpTool', call);
    // A truncated result is handed over whole, because callers need its full_output_path and its
    // content is not a complete JSON text to parse.
    if (result.output_truncated) return result;
    const { isError, content } = result;
    // Other tools give plain text when they fail, which is why tests can compare errors with
    // strings. The answer of browser_batch is parsed even when it is marked as an error, so it has
    // to be JSON in both cases.
    return isError && toolName !== 'browser_batch' ? content[0].text : JSON.parse(content[0].text);
  };
  // Takes a new snapshot on every call, because references go stale once used. For `button "Count"
  // [ref=abc]` it returns abc. The quotes in the pattern keep 'File' from matching 'Other file'.
  // The name goes into the pattern unescaped, so it must not contain special characters, and a
  // name that isn't found throws and fails the test.
  const refOf = async (name: string) => {
    const { snapshot } = await use('browser_snapshot', { interactiveOnly: true });
    return new RegExp(`"${name}" \\[ref=([^\\]]+)`).exec(snapshot)![1];
  };
  // The send button comes back when the response is over. Without waiting for it, a following
  // beginTurn could try to send while this turn still runs.
  const finish = async () => {
    end();
    await app.waitFor('button', 'Send message');
  };
  return { use, refOf, finish, turn };
}

test('the agent works in a page beside the chat until the user takes over', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, refOf, finish } = await beginTurn();
  // Nothing listens on this port at first, so the first navigation is refused. The site then
  // starts on the same port, which shows that the same address works after a failure.
  const port = await freePort();
  const url = `http://127.0.0.1:${port}/`;
  expect(await use('browser_navigate', { url })).toContain('ERR_CONNECTION_REFUSED');
  await siteForTest(port);
  expect(await use('browser_navigate', { url })).toMatchObject({ url, title: 'Counter' });
  const page = await app.guest();

  const NO_LOCK = 'Acquire browser_lock for this tab before interacting with the page.';
  // Taking the snapshot for the reference works without the lock; it is the click that is refused.
  expect(await use('browser_click', { ref: await refOf('Count') })).toBe(NO_LOCK);
  await use('browser_lock', { action: 'acquire' });
  await app.waitFor('region', 'Agent is controlling this page');
  const ref = await refOf('Count');
  expect(await use('browser_click', { ref })).toMatchObject({ action: 'click', completed: true });
  // The first click has used up the reference. This failure also costs the agent its lock, which
  // is why the same call gets NO_LOCK next, and the count of 1 shows that neither refused click
  // reached the page.
  expect(await use('browser_click', { ref })).toBe(
    'Unknown or stale browser reference. Take a fresh snapshot of this tab.',
  );
  expect(await use('browser_click', { ref })).toBe(NO_LOCK);
  expect(await page.evaluate('seen.count')).toBe(1);

  await use('browser_lock', { action: 'acquire' });
  // The text has five UTF-16 units but counts as three characters: the letter, the emoji as one,
  // and \r\n as one line break. Hence three pairs of events, and no 'change', since the field
  // keeps the focus.
  const typed = await use('browser_type', { ref: await refOf('Notes'), text: 'a😀\r\n' });
  expect(typed.typing).toEqual({ charactersDispatched: 3 });
  expect(await page.evaluate('seen.events')).toEqual(
    Array(3).fill(['Notes beforeinput', 'Notes input']).flat(),
  );
  // The text is refused as a whole before its first letter is typed, so the field still holds
  // 'Ada'. The failure makes it necessary to acquire the lock again below.
  expect(await use('browser_type', { ref: await refOf('Name'), text: 'a😀\r\n' })).toBe(
    'Single-line inputs cannot receive line breaks. Click the submit button separately.',
  );
  expect(await page.evaluate('document.querySelector("input").value')).toBe('Ada');

  await use('browser_lock', { action: 'acquire' });
  const { snapshot } = await use('browser_snapshot');
  // Both references come from one snapshot and stay usable for the whole batch, although the first
  // click would make a single later click stale. The second one follows a link, so the batch's
  // snapshot already shows the new page.
  const [count, next] = ['Count', 'Next'].map(
    name => new RegExp(`(?:button|link) "${name}" \\[ref=([^\\]]+)`).exec(snapshot)![1],
  );
  const click = (ref: string | undefined) => ({ tool: 'browser_click', ref });
  expect(await use('browser_batch', { actions: [click(count), click(next)] })).toMatchObject({
    completed: true,
    snapshot: { url: `${url}next` },
  });

  await app.within('region', 'Agent is controlling this page').click('button', 'Take over');
  await app.waitFor('button', 'Browser paused');
  expect(await use('browser_snapshot')).toBe(
    'The user took over the browser. Wait for a new user request before using browser tools.',
  );
  // Taking over blocks the tools for the rest of this turn. It takes a new user message, which
  // beginTurn sends, to open them again, and the tab is still where the batch left it.
  await finish();
  const again = await beginTurn();
  expect((await again.use('browser_tabs', { action: 'list' })).tabs).toMatchObject([{ url: `${url}next` }]);
  await again.finish();
});

test('the page that the agent opens comes also if its user presses into it before the server has answered', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, finish } = await beginTurn();
  const asked: string[] = [];
  let answer = () => {};
  // Every request is recorded and left open. Calling answer completes the latest one, so the test
  // decides when the page arrives.
  const site = await startSite(({ url }, response) => {
    asked.push(url!);
    answer = () => response.setHeader('content-type', 'text/html').end(`<title>Came ${url}</title>`);
  });
  onTestFinished(() => site.stop());
  // Not awaited, since the call can't settle before the server answers or the user presses.
  const opening = use('browser_navigate', { url: `${site.address}/pressed` });
  await expect.poll(() => asked).toContain('/pressed');
  let answerToAgent: unknown;
  void opening.then(text => (answerToAgent = text));
  // Presses at a point 90 pixels inside the page's area, through the application's own input, and
  // returns what the agent has been told so far. Polling it repeats the press until one is
  // noticed.
  const press = async () => {
    const at = await app.evaluate(() => {
      const { x, y } = document.querySelector('orvanteel-guest')!.getBoundingClientRect();
      return { x: x + 90, y: y + 90, button: 'left', clickCount: 1 };
    });
    for (const type of ['mousePressed', 'mouseReleased'])
      await app.session.send('Input.dispatchMouseEvent', { type, ...at });
    return answerToAgent;
  };
  // Until it has drawn something, the page hears of no press.
  await expect.poll(press).toBe('The user took over the browser.');
  // The server answers after the agent has been told of the takeover, so the title in the tab
  // proves that the load itself wasn't cancelled.
  answer();
  await app.waitFor('tab', 'Came /pressed');
  await finish();

  const next = await beginTurn();
  // This request is never answered, and stopping the response may make the call fail, so the
  // rejection is swallowed to keep it from counting as unhandled.
  void next.use('browser_navigate', { url: `${site.address}/stopped` }).catch(() => {});
  await expect.poll(() => asked).toContain('/stopped');
  await app.click('button', 'Stop response');
  await app.waitFor('button', 'Send message');
  await app.waitFor('button', 'Reload');
  // The stopped navigation leaves the earlier page and its tab as they were.
  expect(await app.findAll('tab', /^Came/)).toMatchObject([{ name: 'Came /pressed' }]);
});

test('scripts that run before the page reach the frames of the origins that the agent names', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, finish } = await beginTurn();
  const site = await siteForTest();
  const { port } = site;
  const [own, other] = [`http://127.0.0.1:${port}`, `http://localhost:${port}`];
  await use('browser_navigate', { url: `${own}/framed` });
  await use('browser_lock', { action: 'acquire' });
  const command = (method: string, args = {}) => use('browser_cdp', { action: 'command', method, ...args });
  const page = await app.guest();
  // Gives the value seen in the page and the one in its frame, in that order. The frame's message
  // arrives on its own time, so it has to be awaited; 'none' is a truthy string and ends the wait
  // as well as 1 does.
  const mocks = async () => {
    await page.waitUntil('seen.mockInFrame');
    return page.evaluate('[seen.mock, seen.mockInFrame]');
  };
  const add = (authorizedOrigins: string[]) =>
    command('Page.addScriptToEvaluateOnNewDocument', { source: 'globalThis.MOCK = 1', authorizedOrigins });

  // With just the page's own origin named, the script runs in the page but not in the localhost
  // frame, hence 1 and 'none'.
  const { scriptId } = await add([own]);
  await command('Page.reload');
  expect(await mocks()).toEqual([1, 'none']);
  // Without this removal the next result couldn't be credited to the second script alone.
  await command('Page.removeScriptToEvaluateOnNewDocument', { scriptId });
  await add([own, other]);
  await command('Page.reload');
  expect(await mocks()).toEqual([1, 1]);
  // Releasing the lock also ends the added script: the next load has 'none' in both places though
  // nothing removed it explicitly.
  await use('browser_lock', { action: 'release' });
  await use('browser_navigate', { url: `${own}/framed?again` });
  expect(await mocks()).toEqual(['none', 'none']);
  await use('browser_lock', { action: 'acquire' });
  await site.stop();
  expect(await command('Page.reload')).toContain('ERR_CONNECTION_REFUSED');
  await finish();
});

test('a page that the agent has sent into an endless loop answers its user again; one that has crashed is replaced', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, refOf, finish } = await beginTurn();
  const { port } = await siteForTest();
  const url = `http://127.0.0.1:${port}/`;
  const { viewId } = await use('browser_navigate', { url });
  await use('browser_lock', { action: 'acquire' });
  const page = await app.guest();
  // Not awaited, because the button's handler never returns and the call stays open until the user
  // takes over.
  const stuck = use('browser_click', { ref: await refOf('Hang') });
  // Makes sure the loop has really begun; a takeover before that would test an ordinary page.
  await isBusy(page);
  await app.within('region', 'Agent is controlling this page').click('button', 'Take over');
  expect(await stuck).toBe('The user took over the browser.');
  await page.click('button', 'Count');
  expect(await page.evaluate('seen.count')).toBe(1);
  await finish();

  const next = await beginTurn();
  await next.use('browser_lock', { action: 'acquire' });
  const size = { width: 400, height: 300 };
  await next.use('browser_cdp', {
    action: 'command',
    method: 'Emulation.setDeviceMetricsOverride',
    ...size,
  });
  // The process that should reply is the one that dies, so the call is neither awaited nor allowed
  // to raise an unhandled rejection.
  page.session.send('Page.crash').catch(() => {});
  await expect.poll(() => app.text('alert')).toContain('The page crashed.');
  expect(await next.use('browser_snapshot')).toContain('Browser tab is not ready.');
  // The tab keeps its viewId although its page is a new one. The page handle is fetched again
  // below, and its width above 400 shows that the size override went with the crashed page.
  expect(await next.use('browser_navigate', { url })).toMatchObject({ viewId, title: 'Counter' });
  expect(await next.refOf('Count')).toBeTruthy();
  expect(await (await app.guest()).evaluate('innerWidth')).toBeGreaterThan(size.width);
  await next.finish();
});

test('the agent reads a large page in parts, and leaves pages that never answer or never rest', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, refOf, finish, turn } = await beginTurn();
  const { address } = await siteForTest();
  await use('browser_navigate', { url: `${address}/large` });
  await use('browser_lock', { action: 'acquire' });
  const { full_output_path } = await use('browser_snapshot');
  // Reads 20 lines from the tenth on, a part that has to include the Count button for the
  // reference to be found.
  const part = { target_file: full_output_path, offset: 10, limit: 20 };
  const { content } = await turn.tool('read_file', part);
  expect(content.split('\n')).toHaveLength(20);
  const [, count] = /button "Count" \[ref=([^\]]+)/.exec(content)!;
  // The batch's answer holds a snapshot of the same large page, so it too is truncated and comes
  // with a file of its own.
  const batch = await use('browser_batch', { actions: [{ tool: 'browser_click', ref: count }] });
  const after = await turn.tool('read_file', { target_file: batch.full_output_path, limit: 50 });
  expect(after.content).toMatch(/^ *\d+ \| {5}button "Count" \[ref=/m);
  const page = await app.guest();
  expect(await page.evaluate('seen.count')).toBe(1);

  expect(await use('browser_navigate', { url: `${address}/file` })).toContain('it may be a download');
  await use('browser_navigate', { url: address });
  await use('browser_lock', { action: 'acquire' });
  expect(await use('browser_click', { ref: await refOf('File') })).toContain(NOT_SAVED);
  await use('browser_lock', { action: 'acquire' });
  // This link would open another tab. The tab may exist for a moment, so the list is polled until
  // one is left, and the agent learns of the file from the notice in its next snapshot.
  await use('browser_click', { ref: await refOf('Other file') });
  await expect.poll(() => app.outline()).toContain('Blocked a download');
  await expect.poll(async () => (await use('browser_tabs', { action: 'list' })).tabs).toHaveLength(1);
  expect((await use('browser_snapshot')).notice).toContain(NOT_SAVED);
  await use('browser_lock', { action: 'acquire' });
  // An open confirm halts the page's script, so the click has to answer while the dialog is still
  // there. The page gets its result, true, once OK is pressed in the application.
  const asked = await use('browser_click', { ref: await refOf('Ask') });
  const waits = "The page's confirm waits for the user, who alone can answer it in the browser tab: Sure?";
  expect(asked.dialog).toBe(waits);
  expect(await use('browser_snapshot')).toContain(waits);
  await app.within('alertdialog', `127.0.0.1:${new URL(address).port} says`).click('button', 'OK');
  await app.waitForGone('alertdialog');
  expect(await page.evaluate('seen.answer')).toBe(true);
  await use('browser_lock', { action: 'acquire' });
  await use('browser_click', { ref: await refOf('Silent') });
  // The first snapshot after the unanswered click is an explanation instead of a page. The second
  // describes the page that is still shown.
  expect(await use('browser_snapshot')).toContain('The tab still shows the page before it.');
  expect(await use('browser_snapshot')).toMatchObject({ url: `${address}/` });

  // The timer lets evaluate return before the loop starts; looping directly would leave this await
  // hanging.
  await page.evaluate('void setTimeout(() => { for (;;); })');
  await isBusy(page);
  expect(await use('browser_navigate', { url: `${address}/next` })).toMatchObject({ title: 'Counter' });
  await finish();
});

test('what the agent clicks has the focus while the user writes to it, and it learns what only its user can do', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, refOf, finish } = await beginTurn();
  const { address } = await siteForTest();
  await use('browser_navigate', { url: address });
  await use('browser_lock', { action: 'acquire' });
  const uploaded = await use('browser_click', { ref: await refOf('Add files') });
  expect(uploaded.hint).toContain('Ask the user to take over');
  // City shows its list on focus and hides it on blur. Finding Rome afterwards therefore means
  // that the field kept its focus after the click.
  const opened = await use('browser_click', { ref: await refOf('City') });
  expect(opened).toMatchObject({ completed: true });
  expect(opened.hint).toBeUndefined();
  expect(await refOf('Rome')).toBeTruthy();
  // The key lands in the message box while the page still believes it has the focus. Releasing the
  // lock ends that belief, which fires the blur and hides the list.
  await app.press('x');
  expect(await app.text('textbox', /^Message/)).toBe('x');
  await use('browser_lock', { action: 'release' });
  await (await app.guest()).waitUntil('!document.hasFocus() && cities.hidden');
  await finish();
});

test('what the user is writing into a file goes on there while the agent opens a page', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, finish } = await beginTurn();
  const { port } = await siteForTest();
  await app.click('button', 'Show right panel');
  await app.within('region', 'Files').click('treeitem', 'notes.txt');
  await app.waitUntil('document.querySelector(".cm-content") !== null');
  await app.evaluate('document.querySelector(".cm-content").focus()');
  await app.press('x');
  let isOpen = false;
  const opened = use('browser_navigate', { url: `http://127.0.0.1:${port}/` }).then(() => (isOpen = true));
  let written = 'x';
  // Nineteen more presses, 50 milliseconds apart, keep the user writing for about a second. The
  // navigation must still be open after that, so it yields to the typing, and the final text must
  // have all 20 letters.
  for (; written.length < 20; written += 'x') {
    await app.press('x');
    await sleep(50);
  }
  expect(isOpen).toBe(false);
  await opened;
  expect(await app.text('textbox', /^Message/)).not.toContain('x');
  await app.click('tab', 'notes.txt');
  await app.waitUntil(
    text => document.querySelector<HTMLElement>('.cm-content')?.innerText.trim() === text,
    written,
  );
  // The application would ask about it when it is closed.
  await app.evaluate('document.querySelector(".cm-content").focus()');
  await app.press('Control+S');
  await app.waitForGone('image', 'Unsaved changes');

  // Nor does the panel take the keyboard from whoever reads when the agent shows it again.
  await use('browser_tabs', { action: 'select', index: 0 });
  // Puts the focus inside the panel before it is hidden, then moves it to the conversation, so
  // that a panel which restored its old focus on reappearing would be caught.
  await app.click('textbox', 'Address');
  await app.press('Control+Alt+b');
  await app.waitFor('button', 'Show right panel');
  await app.evaluate('document.querySelector(".transcript").focus()');
  await use('browser_tabs', { action: 'select', index: 0 });
  await app.waitFor('textbox', 'Address');
  expect(await app.evaluate('document.activeElement.ariaLabel')).toBe('Conversation');
  await finish();
});

test('whoever was writing when the agent shows a page over that writes nowhere until they press something', async () => {
  const { app, beginTurn } = await startAgent();
  const { use, finish } = await beginTurn();
  const { port } = await siteForTest();
  const url = `http://127.0.0.1:${port}/`;
  // Elements without an explicit role report null there, so the tag name stands in for it.
  const focused = () => app.evaluate(() => document.activeElement!.role ?? document.activeElement!.localName);
  const open = async (kind: string) => {
    await app.click('button', 'New tab');
    await app.click('menuitem', kind);
  };
  await app.click('button', 'Show right panel');
  // Each entry leaves the keyboard in a different kind of place, and the loop below then has the
  // agent open a page over it.
  const writes = {
    file: async () => {
      await app.within('region', 'Files').click('treeitem', 'notes.txt');
      await app.click('textbox', 'notes.txt');
    },
    shell: async () => {
      await open('Terminal');
      await app.waitUntil(() => document.activeElement!.ariaLabel === 'Terminal input');
    },
    // The agent works there first.
    page: async () => {
      await app.evaluate(() =>
        [...document.querySelectorAll<HTMLElement>('orvanteel-guest')].at(-1)!.focus(),
      );
      // Acquiring the lock moves the focus from the page to a region, and releasing it moves it on
      // to the tab panel, which is the starting point for this case.
      await use('browser_lock', { action: 'acquire' });
      await expect.poll(focused).toBe('region');
      await use('browser_lock', { action: 'release' });
      await expect.poll(focused).toBe('tabpanel');
    },
  };
  for (const [place, write] of Object.entries(writes)) {
    await write();
    await use('browser_tabs', { action: 'new' });
    await use('browser_navigate', { url });
    await expect.poll(focused, { message: place }).toBe('tabpanel');
    // Covers typing, activating, deleting, undoing and pasting. The checks below show that the
    // address and the empty message box are unchanged, and that Enter sent nothing beyond the one
    // message that began the turn.
    for (const key of ['h', ' ', 'Enter', 'Backspace', 'Control+Z', 'Control+V']) await app.press(key);
    // By an input method.
    const key = { key: 'Process', code: 'KeyH', windowsVirtualKeyCode: 229 };
    await app.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    expect(await focused(), place).toBe('tabpanel');
    expect(await app.findAll('textbox', 'Address')).toMatchObject([{ value: url }]);
    expect(await app.findAll('textbox', /^Message/)).toMatchObject([{ value: '' }]);
    expect(await app.findAll('article', 'You')).toHaveLength(1);
  }
  // A mouse press in the conversation ends this state: the next letter reaches the message box
  // again.
  await app.click('log', 'Conversation');
  await app.press('m');
  expect(await app.findAll('textbox', /^Message/)).toMatchObject([{ value: 'm' }]);
  // No press could bring it back.
  expect(await app.evaluate(() => document.querySelector('[role="tabpanel"][tabindex]'))).toBe(null);
  await finish();
});

/** Resolves once the page's script doesn't come to an end. */
async function isBusy(page: Surface) {
  // A page that replies within 300 milliseconds gives true and is asked again. The first reply
  // that takes longer loses to false and ends the loop, so a page that never hangs keeps this
  // going until the test times out.
  const answers = () => Promise.race([page.evaluate('true'), sleep(300, false)]);
  while (await answers());
}
