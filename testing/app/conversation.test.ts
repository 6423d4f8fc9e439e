/*
 * Runs whole conversations through the real application, its window and a scripted service. A test
 * queues its turns with `service.turn`, sends messages, and then polls the transcript, the draft
 * or the project folder, because the page changes at its own pace. Tests that restart launch the
 * application again on the same `home`; most others use `sharedApp`. Much of it is about moments:
 * keys pressed before a view is ready, Enter right after a button has gone, double clicks and
 * stops. Such tests give events their own times or send them without waiting, so the order of
 * their steps matters.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { parseKeys } from '../driver/keys.ts';
import { folderForTest } from '../folderForTest.ts';
import { openFolder, openProject, projectFolder, sendMessage } from '../openProject.ts';
import type { Message } from '../service/contract.ts';
import { serviceForTest } from '../service/forTests.ts';
import { startSite } from '../site.ts';

test('a newcomer opens a folder, sends a message and gets a reply about it', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'README.md': '# Harbour\n' });
  await sendMessage(app, 'Hello there');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Hello there[^]*stand-in agent/);
  // The button that sends is back once the reply has ended; until then its place is taken by the
  // one that stops.
  await app.waitFor('button', 'Send message');
  // Who goes on writing is still in the composer, though it is another one than that of the welcome screen.
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toMatch(/^Message/);
});

test('drafts, conversations and an unfinished message are all there after a restart', async () => {
  // Both launches get this folder, and through it the second finds what the first has saved.
  const home = await folderForTest();
  const service = await serviceForTest();
  const launch = () => appForTest({ home, backendUrl: service.url });
  let app = await launch();
  await openProject(app, 'harbour');
  service.turn(async turn => {
    await turn.say('The tide is out.');
    turn.reply();
  });
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.type('textbox', /^Message/, 'And the');
  // The draft hasn't been saved when the next conversation opens.
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  // The next text must not be typed before the new composer is there, or it would land in the
  // draft of the old conversation.
  await expect.poll(() => draft(app)).toBe('');
  await app.type('textbox', /^Message/, 'a new thought');
  await app.click('button', /^Where is the tide/);
  await expect.poll(() => draft(app)).toBe('And the');
  await app.type('textbox', /^Message/, ' wind?');
  // Closed right behind the last words, so " wind?" has to be saved on the way out.
  await app.close();

  app = await launch();
  await expect.poll(() => draft(app)).toBe('And the wind?');
  await expect
    .poll(() => app.text('log', 'Conversation'))
    .toMatch(/Where is the tide\?[^]*The tide is out\./);
  // Nothing was sent in this conversation. It stands in the list under the text of its draft.
  await app.click('button', /^a new thought/);
  await app.waitFor('heading', 'What should we work on in harbour?');
  await expect.poll(() => draft(app)).toBe('a new thought');
});

test.each([
  ['asked to quit', (app: RunningApp) => app.kill('SIGTERM')],
  // As the window's own button does.
  ['closed with its window', (app: RunningApp) => app.session.send('Page.close').then(() => app.exited)],
])('what a reply had said is there after a restart when the application was %s', async (_, end) => {
  const home = await folderForTest();
  const service = await serviceForTest();
  let app = await appForTest({ home, backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(async turn => {
    // Each repetition has 9 characters, so the reply is about 63,000 characters long and there is
    // a good deal to save at the end.
    await turn.say(`The sea ${'rose and '.repeat(7000)}fell.`);
    // Keeps the turn open for a minute, so the reply is unfinished when the application ends.
    await turn.pause(60_000);
  });
  await sendMessage(app, 'Tell me a story');
  const conversation = () => app.text('log', 'Conversation');
  await expect.poll(conversation).toContain('and fell.');
  // Keeps the page busy for 900 ms at a time, with a short gap between. The request to end
  // therefore most likely meets a page that can't answer at once, and what was said has to be kept
  // all the same.
  await app.evaluate(() => {
    const draw = () => {
      for (const end = performance.now() + 900; performance.now() < end;);
      setTimeout(draw);
    };
    setTimeout(draw);
  });
  // Code 0 without a signal means that the application ended by itself, also when it was asked to
  // by SIGTERM.
  expect(await end(app)).toEqual({ code: 0, signal: null });

  app = await appForTest({ home, backendUrl: service.url });
  await expect
    .poll(conversation)
    .toMatch(/Tell me a story[^]*and fell\.[^]*The previous request was interrupted/);
  // The note about the interruption goes with the next message, while the text of the broken reply
  // stays.
  await sendMessage(app, 'Go on');
  await expect.poll(conversation).toMatch(/and fell\.[^]*Go on[^]*stand-in agent/);
  await expect.poll(() => conversation()).not.toMatch(/interrupted/);
});

test('quitting waits only a moment for a running command, which goes on', async () => {
  const home = await folderForTest();
  const service = await serviceForTest();
  let app = await appForTest({ home, backendUrl: service.url });
  const project = await openProject(app, 'harbour');
  // It ends by itself when the test has failed.
  const untilTold = 'for i in $(seq 1000); do [ -e go-on ] && break; sleep 0.1; done';
  // The file "begun" marks the start of the command and "done" its end. In between it looks for
  // "go-on" up to 1000 times, 0.1 s apart, so it gives up after about 100 seconds.
  service.turn(async turn => {
    await turn.say('Building.');
    await turn.tool('run_terminal_cmd', { command: `touch begun; ${untilTold}; touch done` });
  });
  await sendMessage(app, 'Build it');
  await app.click('button', 'Run');
  await expect.poll(() => readdir(project)).toContain('begun');
  expect(await app.kill('SIGTERM')).toEqual({ code: 0, signal: null });
  // The command was still in its loop when the application had ended, so quitting did not wait for
  // it.
  expect(await readdir(project)).not.toContain('done');

  app = await appForTest({ home, backendUrl: service.url });
  const conversation = () => app.text('log', 'Conversation');
  await expect.poll(conversation).toMatch(/Build it[^]*Building\.[^]*The previous request was interrupted/);
  // Written after the restart. That "done" still appears shows that the command outlived the
  // application that began it.
  await writeFile(join(project, 'go-on'), '');
  await expect.poll(() => readdir(project)).toContain('done');
});

test('a command runs only once it is approved, and what is written meanwhile waits for its turn', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const project = await openProject(app, 'harbour');
  const isMade = () => existsSync(join(project, 'made.txt'));
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch made.txt' });
    await turn.say('Made it.');
    turn.reply();
  });
  service.turn(async turn => {
    turn.token('Counting: 1');
    // This turn has no end of its own; stopping the reply aborts the signal and lets it finish.
    await new Promise(resolve => turn.signal.addEventListener('abort', resolve));
  });
  await sendMessage(app, 'Make a file');
  await app.waitFor('button', 'Run');
  // Sent while the first turn still waits for consent, so it goes into the queue and not to the
  // service.
  await sendMessage(app, 'Now count');
  await app.waitFor('region', 'Queued messages');
  expect(isMade()).toBe(false);

  await app.type('textbox', /^Message/, 'Copied');
  // Leaves the whole text selected when "Run" is clicked. If that selection came back with the
  // focus, the "!" would replace the text instead of giving "Copied!".
  for (const key of ['Control+a', 'Control+c']) await app.press(key);
  await app.click('button', 'Run');
  // Who has answered writes on.
  await app.waitUntil(() => document.activeElement?.ariaLabel?.startsWith('Message') === true);
  await app.press('!');
  await expect.poll(() => draft(app)).toBe('Copied!');
  await app.fill('textbox', /^Message/, '');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Made it\.[^]*Now count[^]*Counting: 1/);
  // Made by now, while the same check before the click found nothing.
  expect(isMade()).toBe(true);
  await app.waitForGone('region', 'Queued messages');

  await app.click('button', 'Stop response');
  await app.waitFor('button', 'Send message');
  // What had been said before the stop stays in the transcript.
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Counting: 1/);
});

test('whoever works by keyboard goes on beside what they have taken away', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'demo');
  service.turn(async turn => {
    turn.token('Working.');
    await new Promise(resolve => turn.signal.addEventListener('abort', resolve));
  });
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Stop response');
  // Both go into the queue, as the first turn runs until it is stopped.
  for (const text of ['One', 'Two']) await sendMessage(app, text);
  const queue = app.within('region', 'Queued messages');
  // Focuses by script and presses Enter, so the button is used as from the keyboard and no mouse
  // has a part in where the focus goes next.
  const press = async (selector: string) => {
    await app.evaluate(selector => document.querySelector<HTMLElement>(selector)!.focus(), selector);
    await app.press('Enter');
  };
  // The text of the part that has the focus: a queued message, the sidebar, a row of the
  // transcript or the composer. An empty composer gives "", which is how the checks below
  // recognise it.
  const focused = () =>
    app.evaluate(
      () => document.activeElement!.closest('li, .composer-field, .sidebar, .transcript-row')?.textContent,
    );
  await expect.poll(() => queue.findAll('button', /^Remove/)).toHaveLength(2);
  // Removing "One" takes the focus to "Two", the message that is left. When that goes as well, the
  // focus has to move on to the composer.
  await press('.queue-row [aria-label^="Remove"]');
  await expect.poll(focused).toBe('Two');
  await press('.queue-row [aria-label^="Remove"]');
  await expect.poll(focused).toBe('');
  await press('[aria-label="Stop response"]');
  await app.waitFor('button', 'Send message');
  await expect.poll(focused).toBe('');

  // Brings up a card which can be dismissed and has no message behind it, so the focus has to go
  // backwards.
  service.turn(turn =>
    turn.event('limit', { kind: 'paid_limit', title: 'Limit', message: '', note: '', plans: [] }),
  );
  await sendMessage(app, 'Three');
  await app.waitFor('button', 'Dismiss limit card');
  await press('[aria-label="Dismiss limit card"]');
  // The message before it, and not the first one of the conversation.
  await expect.poll(focused).toBe('Three');

  service.turn(async turn => {
    const options = ['Pier', 'Quay'].map(label => ({ id: label, label }));
    await turn.tool('AskQuestions', { questions: [{ id: 'place', prompt: 'Where?', options }] });
    turn.reply('Noted.');
  });
  await sendMessage(app, 'Four');
  await app.click('button', 'Other (please specify)');
  await app.type('textbox', 'Type your answer…', 'Mole');
  // Sends the answer and with it removes the field that had the focus; the empty composer gets it
  // next.
  await app.press('Enter');
  await expect.poll(focused).toBe('');
});

test('Enter, held down on what leads to a text field, does not send what is written there', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(turn => turn.reply('Read.'));
  await sendMessage(app, 'Once');
  await app.waitFor('button', 'Copy reply');
  // Focused and not clicked, so that the Enter below is what opens the editor.
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Edit message"]')!.focus());
  const key = { type: 'keyDown', key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' };
  await app.session.send('Input.dispatchKeyEvent', key);
  await expect.poll(() => app.findAll('textbox', /^Edit message/)).toMatchObject([{ focused: true }]);
  // The same key without a release in between, marked as a repeat. It now arrives in the editor
  // that the first press has opened.
  await app.session.send('Input.dispatchKeyEvent', { ...key, autoRepeat: true });
  // The editor is still open, so the repeated key has not sent the text.
  expect(await app.findAll('textbox', /^Edit message/)).toHaveLength(1);
});

test('Enter, pressed again on a button that has gone, does not send what is half written', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(async turn => {
    // Two commands one after the other, so "Run" can be pressed twice: once to test the pause,
    // once to test writing on.
    for (const name of ['one', 'two']) await turn.tool('run_terminal_cmd', { command: `touch ${name}.txt` });
    turn.reply('Ready.');
  });
  await sendMessage(app, 'Make two files');
  // Milliseconds by the clock of the page. The protocol wants seconds, which is why `pressEnterAt`
  // divides by 1000.
  const now = () => app.evaluate(() => performance.timeOrigin + performance.now());
  /** Answers when that was, at the earliest and at the latest. */
  const pressRun = async () => {
    await app.waitFor('button', 'Run');
    await app.evaluate(() =>
      document.querySelector<HTMLElement>('.chat-card-actions [data-primary]')!.focus(),
    );
    // Read before the press, while the second time is read after the field has the focus. The
    // change of focus lies somewhere between the two.
    const earliest = await now();
    await app.press('Enter');
    await app.waitUntil(() => document.activeElement!.matches('.chat-input'));
    return [earliest, await now()] as const;
  };
  const enter = { type: 'keyDown', ...parseKeys('Enter') };
  const pressEnterAt = (time: number) =>
    app.session.send('Input.dispatchKeyEvent', { ...enter, timestamp: time / 1000 });

  await app.type('textbox', /^Message/, 'Half');
  const [earliest, latest] = await pressRun();
  // Counted from the earliest possible moment, these come at most 300 and 900 ms after the change
  // and have to be held back. The times are written into the events, so nothing waits for them.
  for (const pause of [300, 900]) await pressEnterAt(earliest + pause);
  expect(await draft(app)).toBe('Half');
  // Counted from the latest possible moment, this is at least 1100 ms after the change and has to
  // send. The limit may thus lie anywhere between 900 and 1100 ms.
  await pressEnterAt(latest + 1100);
  await expect.poll(() => draft(app)).toBe('');

  // Whoever writes on means it.
  const [next] = await pressRun();
  await app.press('!');
  // The same 300 ms that were too soon above are enough here, since "!" was typed in between.
  await pressEnterAt(next + 300);
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Ready\.[^]*Half[^]*!/);
});

test.each(['', 'Half'])(
  'Enter opens a conversation after a press on it, and sends what stands there once that can be seen, also from “%s”',
  async half => {
    const service = await serviceForTest();
    const app = await sharedApp({ backendUrl: service.url });
    await openProject(app, 'harbour');
    await sendMessage(app, 'Where is the tide?');
    await app.waitFor('button', 'Copy reply');
    await app.type('textbox', /^Message/, 'Begun long ago');
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in harbour?');
    // The conversation that is left has either an empty composer or a half-written text; the rule
    // has to hold for both.
    if (half) await app.type('textbox', /^Message/, half);
    const now = () => app.evaluate(() => performance.timeOrigin + performance.now());
    const pressEnterAt = (time: number) =>
      app.session.send('Input.dispatchKeyEvent', {
        type: 'keyDown',
        ...parseKeys('Enter'),
        timestamp: time / 1000,
      });
    // Taken before the click, so the conversation can't have appeared earlier than this.
    const earliest = await now();
    await app.click('button', /^Where is the tide/);
    await expect.poll(() => draft(app)).toBe('Begun long ago');
    // A timer that is set within an animation frame runs after that frame, so the draft has been
    // painted by the time `latest` is read.
    await app.evaluate(() => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve))));
    const latest = await now();
    // At most 250 ms after the conversation appeared, which is too soon, so the draft has to stay.
    await pressEnterAt(earliest + 250);
    expect(await draft(app)).toBe('Begun long ago');
    // At least 350 ms after it could be seen, so this Enter counts and sends the old draft.
    await pressEnterAt(latest + 350);
    await expect.poll(() => draft(app)).toBe('');
    await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Begun long ago/);
  },
);

test('a word for a search that nothing begins is not sent with the message', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  await sendMessage(app, 'Where?');
  await app.waitFor('button', 'Copy reply');
  await app.type('textbox', /^Message/, 'Half ');
  // Takes the user out of the composer, so that the keys which follow are not typed straight into
  // the field.
  await app.click('heading', 'Where');
  // Sent without waiting for each other. No file is open in which to search, so the letters go to
  // the composer, but neither of the two Enters may send "Half tide".
  const keys = ['Control+f', ...'tide', 'Shift+Enter', 'Enter'];
  await Promise.all(keys.map(key => app.press(key)));
  await expect.poll(() => draft(app)).toBe('Half tide');
  // A separate press once the text is seen to stand there, and this one does send.
  await app.press('Enter');
  await expect.poll(() => draft(app)).toBe('');

  // Where something searches, no Enter is lost.
  await app.press('Control+p');
  await app.waitFor('option', /tides/);
  await app.press('Enter');
  await app.waitFor('textbox', 'tides.txt');
  // With a file open the same key does start a search, and afterwards a message sent from the
  // composer has to go at once.
  await app.press('Control+f');
  await app.waitFor('textbox', 'Find');
  await sendMessage(app, 'At once');
  await expect.poll(() => draft(app)).toBe('');
});

test('a double click neither answers the next question nor stops what it has sent', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const project = await openProject(app, 'harbour');
  // From now on one button sends and stops in the same place.
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  let goOn = () => {};
  service.turn(async turn => {
    turn.token('Wait. ');
    // Sets `goOn` in the same step in which "Wait. " is sent, so once that text is in the
    // transcript the function is there to be called.
    await new Promise<void>(resolve => (goOn = resolve));
    await turn.tool('run_terminal_cmd', { command: 'touch one.txt' });
    await turn.tool('run_terminal_cmd', { command: 'touch two.txt' });
    const options = [{ id: 'pier', label: 'Pier' }];
    const questions = ['Where?', 'And then?', 'And last?'].map(prompt => ({ id: prompt, prompt, options }));
    await turn.tool('AskQuestions', { questions });
    turn.reply('Ready.');
  });
  await app.type('textbox', /^Message/, 'Make two files');
  // The first click sends, and the second falls on the button that stops, which has come to the
  // same place. The turn has to go on nevertheless.
  await app.click('button', 'Send message', { count: 2 });
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Wait.');
  goOn();
  // Nor does a slower second press, or a key.
  const takesPress = app.evaluate(
    () =>
      new Promise(resolve => {
        // Watches from before the first "Run", so the second card is tried in the moment it
        // appears. It asks whether its button takes the focus or lies under a point 9 pixels
        // inside its corner; for now neither may be so.
        const changes = new MutationObserver(() => {
          const cards = [...document.querySelectorAll('.terminal-card')];
          const next = cards.find(card => card.textContent.includes('two.txt'));
          const run = next?.querySelector<HTMLElement>('[data-primary]');
          if (!run) return;
          // Ends the watching before anything is touched, so the card is tried just once.
          changes.disconnect();
          run.focus();
          const { x, y } = run.getBoundingClientRect();
          resolve(document.activeElement === run || run.contains(document.elementFromPoint(x + 9, y + 9)));
        });
        changes.observe(document.body, { childList: true, subtree: true });
      }),
  );
  await app.click('button', 'Run');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('touch two.txt');
  expect(await takesPress).toBe(false);
  // Skips the second command, which is why one.txt is the single file at the end.
  await app.click('button', 'Skip');
  // The steps of one card can be taken as quickly.
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Where?');
  // Within one card both clicks count: the first skips "Where?", the second "And then?", and "And
  // last?" is reached.
  await app.click('button', 'Skip', { count: 2 });
  await expect.poll(() => app.text('log', 'Conversation')).toContain('And last?');
  await app.type('textbox', /^Message/, 'Half a');
  await app.click('button', 'Skip');
  // Comes right after the card has gone. The half-written message must not be sent by it.
  await app.press('Enter');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Ready.');
  expect(await app.text('textbox', /^Message/)).toContain('Half a');
  expect(await readdir(project)).toEqual(['one.txt']);
});

test('Enter goes on with several answers, and neither a double click nor "Skip" costs one that is still to be given', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(async turn => {
    const options = ['Pier', 'Quay'].map(label => ({ id: label, label }));
    const questions = ['Where?', 'And then?', 'And last?'].map(prompt => {
      return { id: prompt, prompt, options, allow_multiple: true };
    });
    const { answers } = await turn.tool('AskQuestions', { questions });
    // Puts the labels of each question into one line, in the order of the questions, so the check
    // at the end sees all three answers together.
    turn.reply(questions.map(({ id }) => answers[id].selected_labels.join(' and ')).join(', then '));
  });
  await sendMessage(app, 'Moor');
  await app.click('button', 'Pier');
  await app.click('button', 'Quay');
  // Goes back from "Quay" to "Pier". The first Enter there takes "Pier" away again and the second
  // goes on, so "Quay" alone is the first answer.
  await app.press('Shift+Tab');
  // It takes another answer back, and then goes on.
  await app.press('Enter');
  await app.press('Enter');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('2 of 3');
  // The first click skips the second question. The second click meets the third one, which is the
  // last, and must not end the card with it.
  await app.click('button', 'Skip', { count: 2 });
  await app.click('button', 'Other (please specify)');
  await app.type('textbox', 'Type your answer…', 'Shore');
  // An answer is already written, so this must not lose it: "Shore" is still in the result at the
  // end.
  await app.click('button', 'Skip');
  await app.click('button', 'Other (please specify)');
  await app.press('Enter');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Quay, then Skipped, then Shore');
});

test('what a command would hide is seen before anybody agrees to it', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  const lines = Array.from({ length: 20 }, (_, line) => `echo ${line}`).join('\n');
  service.turn(async turn => {
    // Of the 40 line breaks the first ends the line of "npm test", which leaves 39 blank lines to
    // be named. U+202E turns the direction of writing and would make "gpj.exe" look like
    // "exe.jpg", so it has to be spelt out.
    const command = `npm test${'\n'.repeat(40)}touch x\nls \u202Egpj.exe\n${lines}`;
    await turn.tool('run_terminal_cmd', { command, explanation: 'Run the tests' });
  });
  await sendMessage(app, 'Test it');
  await app.waitFor('button', 'Run');
  const conversation = () => app.text('log', 'Conversation');
  await expect.poll(conversation).toMatch(/npm test\n39 blank lines\ntouch x\nls U\+202Egpj\.exe/);
  await expect.poll(conversation).toMatch(/\d+ more lines below/);
  // Far more than the height of the text, so it ends up at the bottom, where no further lines are
  // left to announce.
  await app.evaluate(() => document.querySelector('.terminal-command')!.scrollTo(0, 1e6));
  await expect.poll(conversation).not.toMatch(/more lines? below/);
});

test('a stop hands the running command to the background, where it can be ended', async () => {
  const home = await folderForTest();
  const service = await serviceForTest();
  const launch = () => appForTest({ home, backendUrl: service.url });
  let app = await launch();
  const project = await openProject(app, 'harbour');
  service.turn(async turn => {
    await turn.say('Building.');
    // Runs for 300 seconds, so the command is certain to be running when the reply is stopped.
    await turn.tool('run_terminal_cmd', { command: 'touch begun; sleep 300', explanation: 'Build it all' });
  });
  await sendMessage(app, 'Build it');
  await app.click('button', 'Run');
  // The stop has to meet a command that has really started, and not one that is about to.
  await expect.poll(() => readdir(project)).toContain('begun');
  await app.click('button', 'Stop response');
  await app.waitFor('button', 'Send message');
  const conversation = () => app.text('log', 'Conversation');
  await expect.poll(conversation).toMatch(/Building\.[^]*Build it all[^]*Moved to background/);

  let sent: Message[] = [];
  service.turn(turn => {
    // Keeps what the application sent along with the second message, to be looked at after the
    // reply.
    sent = turn.request.messages;
    turn.reply('It goes on.');
  });
  await sendMessage(app, 'And now?');
  await expect.poll(conversation).toMatch(/Moved to background[^]*And now\?[^]*It goes on\./);
  // The stopped call still has a result in the history, between the assistant's message and the
  // next question. It carries the id of its call and says that the command went on in the
  // background.
  expect(sent.map(({ role }) => role)).toEqual(['user', 'assistant', 'tool', 'user']);
  expect(sent[2].toolCallId).toBe(sent[1].toolCalls![0].id);
  expect(JSON.parse(sent[2].text!)).toMatchObject({ background: true });

  await app.click('button', /^Show overview · 1 running/);
  await app.click('button', 'Stop Build it all');
  // "Stopped" stands before "And now", so the change is shown where the command was called and not
  // at the end of the conversation.
  await expect.poll(conversation).toMatch(/Build it all[^]*Stopped[^]*And now/);
  await app.close();
  app = await launch();
  await expect.poll(conversation).toMatch(/Building\.[^]*Build it all[^]*Stopped[^]*It goes on\./);
});

test('what is typed right after asking for a new conversation stands in its composer', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  // Once more, by key: it is there already.
  await app.evaluate(() => document.querySelector<HTMLElement>('.sidebar-action')!.focus());
  await app.press('Enter');
  expect(await app.evaluate(() => document.activeElement!.ariaLabel)).toMatch(/^Message/);
  await app.click('button', /^Where is the tide/);
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'New Agent');
  // Typed without waiting for the new view, whose heading is looked for afterwards. Waiting first
  // would take away what is tested here.
  for (const key of 'and the wind') await app.press(key);
  await app.waitFor('heading', 'What should we work on in harbour?');
  await expect.poll(() => draft(app)).toBe('and the wind');
});

test.each([1, 5])(
  'a task for a new conversation is sent there, and not what was begun elsewhere, on a page %i times slower',
  async rate => {
    const service = await serviceForTest();
    const app = await sharedApp({ backendUrl: service.url });
    await openProject(app, 'harbour');
    await sendMessage(app, 'Where is the tide?');
    await app.waitFor('button', 'Copy reply');
    // Stays behind in the first conversation. None of the keys below may change it, although they
    // come right after the click.
    await app.type('textbox', /^Message/, 'Half');
    // Makes the page slower by this factor, so that the keys get further ahead of the new view.
    await app.session.send('Emulation.setCPUThrottlingRate', { rate });
    await app.evaluate(() => navigator.clipboard.writeText('boats'));
    await app.click('button', 'New Agent');
    const paste = () => app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['paste'] });
    // If the first two keys still reached the old field, they would select and delete "Half". In
    // the new one they do nothing; then "Count", a line break and the pasted "boats" are sent, and
    // "and" stays as the next draft.
    const keys = ['Control+a', 'Backspace', ...'Count', 'Shift+Enter', 'paste', 'Enter', ...'and'];
    await Promise.all(keys.map(key => (key === 'paste' ? paste() : app.press(key))));
    // Set back before the checks, as the window may go on to serve other tests.
    await app.session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Count\s+boats/);
    await expect.poll(() => draft(app)).toBe('and');
    await app.click('button', /^Where is the tide/);
    await expect.poll(() => draft(app)).toBe('Half');
  },
);

test('undo in one conversation leaves what is being written in another', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'boats.txt': '' });
  const leave = async () => {
    await app.click('button', 'New Agent');
    // Waits for the empty composer, so that the next keys can't meet the old one.
    await expect.poll(() => draft(app)).toBe('');
  };
  const goBack = async (text: RegExp) => {
    await app.click('button', /boats/);
    await expect.poll(() => draft(app)).toMatch(text);
  };
  await app.type('textbox', /^Message/, '@boats');
  await app.waitFor('option', /boats\.txt/);
  await app.press('Enter');
  await app.type('textbox', /^Message/, 'leave');
  await leave();
  await goBack(/boats\.txt[^]*leave$/);
  await app.type('textbox', /^Message/, ' at noon');
  await leave();
  // More steps than there is anything to undo in the new, empty composer. If the history were
  // shared, they would eat into the text of the other conversation.
  for (let step = 0; step < 6; step++) await app.press('Control+z');
  await app.press('x');
  await expect.poll(() => draft(app)).toBe('x');
  await goBack(/boats\.txt[^]*leave at noon$/);
  // The reload shows that the stored draft was left alone too, and not just the one in the field.
  await app.reload();
  await expect.poll(() => draft(app)).toMatch(/boats\.txt[^]*leave at noon$/);
});

test('what is typed right behind the first message stands in its conversation', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  await app.click('textbox', /^Message/);
  const type = (text: string) => app.session.send('Input.insertText', { text });
  // Whether the Enter sends it is known only when no such file was found.
  await Promise.all([type('Ask @nobody'), app.press('Enter'), type('And then')]);
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Ask @nobody/);
  // The text behind the Enter belongs to the next message, so it must neither be sent along nor
  // get lost when the conversation opens.
  await expect.poll(() => draft(app)).toBe('And then');
});

test('a half-written change of a sent message waits while another conversation is open, as does an answer', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  // Its buttons appear below it.
  await app.within('log').hover('StaticText', 'Where is the tide?');
  await app.click('button', 'Edit message');
  const edited = async () => (await app.text('textbox', /^Edit message/)).trim();
  await expect.poll(edited).toBe('Where is the tide?');
  await app.type('textbox', /^Edit message/, ' And the wind?');
  await app.click('button', 'New Agent');
  // Pressed in one go right after the click. That the transcript then begins with "Boats" shows
  // that they went to the new conversation and not into the open editor.
  await Promise.all([...'Boats', 'Enter'].map(key => app.press(key)));
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/^\s*Boats/);
  await app.click('button', /^Where is the tide/);
  await expect.poll(edited).toBe('Where is the tide? And the wind?');
  // Its user goes on there.
  await expect.poll(() => app.findAll('textbox', /^Edit message/)).toMatchObject([{ focused: true }]);
  // No click comes before these letters, so focus and caret both have to be back at the end of the
  // edited text.
  for (const key of ' Or') await app.press(key);
  await expect.poll(edited).toBe('Where is the tide? And the wind? Or');

  // Whoever sends it with the mouse, from elsewhere, writes on in the composer.
  await app.press('Control+`');
  await expect.poll(() => app.findAll('textbox', 'Terminal input')).toMatchObject([{ focused: true }]);
  await app.click('button', 'Send edit');
  await expect.poll(() => app.findAll('textbox', /^Message/)).toMatchObject([{ focused: true }]);
  await app.waitFor('button', 'Copy reply');

  service.turn(async turn => {
    const options = [{ id: 'pier', label: 'Pier' }];
    await turn.tool('AskQuestions', { questions: [{ id: 'place', prompt: 'Where?', options }] });
    turn.reply('Noted.');
  });
  await sendMessage(app, 'Ask me');
  await app.click('button', 'Other (please specify)');
  await app.type('textbox', 'Type your answer…', 'Mo');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await app.click('button', /^Where is the tide/);
  // The half-written answer is back and has the focus, so the letters below complete "Mo" to
  // "Mole" without a click.
  await expect
    .poll(() => app.findAll('textbox', 'Type your answer…'))
    .toMatchObject([{ value: 'Mo', focused: true }]);
  for (const key of ['l', 'e', 'Enter']) await app.press(key);
  await app.waitFor('StaticText', 'Noted.');
  expect(await app.text('log')).toContain('Where? Mole');
});

test('what is being written for an earlier message outlives a summary, and nobody sends it', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'a.txt': '' });
  await app.type('textbox', /^Message/, 'Where is @a.txt');
  await app.waitFor('option', /a\.txt/);
  await app.press('Enter');
  await app.press('Enter');
  await app.waitFor('button', 'Copy reply');
  const edit = async (text: RegExp) => {
    // Takes the last such button in the document, which belongs to the newest message that can be
    // changed. The script clicks it directly, so it need not be hovered first.
    await app.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('main [aria-label="Edit message"]')].at(-1)!.click(),
    );
    await expect.poll(() => app.text('textbox', /^Edit message/)).toMatch(text);
  };
  // Nothing is changed there in the end.
  await edit(/a\.txt/);
  // Typed and taken back again, so this edit holds nothing new. Its text must not turn up in the
  // composer later.
  await app.press('x');
  await app.press('Backspace');
  service.turn(turn => turn.reply('Low.'));
  await sendMessage(app, 'And the tide?');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Low.');
  await app.waitFor('button', 'Send message');
  await edit(/^And the tide\?\s*$/);
  // This edit does differ from what was sent, and it is the one that has to survive.
  await app.type('textbox', /^Edit message/, ' Soon?');

  let goOn = () => {};
  service.turn(async turn => {
    await new Promise<void>(resolve => (goOn = resolve));
    const meta = { kind: 'conversation_summary' };
    // Keeps the last question, "Look". The two earlier ones are gone from the replaced history,
    // and with them the messages that were being edited.
    const asked = turn.request.messages.filter(({ role }) => role === 'user').slice(-1);
    turn.event('summary', { text: 'All so far', loading: false, reason: 'auto', model: 'auto' });
    turn.event('history_replace', { messages: [{ role: 'system', text: 'All so far', meta }, ...asked] });
    turn.reply('High.');
  });
  await sendMessage(app, 'Look');
  await app.waitFor('button', 'Stop response');
  await app.type('textbox', /^Message/, 'And the');
  // Whoever sends at that very moment hasn't seen it yet.
  await app.evaluate(() => {
    const enter = { key: 'Enter', bubbles: true, cancelable: true };
    // Presses Enter in the page as soon as the rescued text appears in the composer, sooner than
    // any test could from outside. That press must not send it.
    const observer = new MutationObserver(() => {
      const field = document.querySelector<HTMLElement>('.composer-editor .chat-input')!;
      if (!field.innerText.includes('Soon?')) return;
      observer.disconnect();
      field.dispatchEvent(new KeyboardEvent('keydown', enter));
    });
    observer.observe(document.querySelector('.composer-field')!, { childList: true, subtree: true });
  });
  // It comes only when the input method has ended its word.
  await app.session.send('Input.imeSetComposition', { text: 'かぜ', selectionStart: 2, selectionEnd: 2 });
  goOn();
  await expect.poll(() => app.text('log', 'Conversation')).toContain('High.');
  // The summary has arrived, but the word is still being composed. Changing the field now would
  // break it, so the rescued text has to wait.
  expect(await draft(app)).toBe('And theかぜ');
  await app.session.send('Input.insertText', { text: '風' });
  // With the word ended, the rescued text comes on a new line behind it. Just the changed edit is
  // there, and nothing of the first one.
  await expect.poll(() => draft(app)).toMatch(/^And the風\s+And the tide\? Soon\?$/);
  // Whoever is writing goes on where they were.
  for (const key of ' now?') await app.press(key);
  await app.waitFor('button', 'Send message');
  await expect.poll(() => draft(app)).toMatch(/^And the風 now\?\s+And the tide\? Soon\?$/);
  // One for each message that was sent: "Where is", "And the tide?" and "Look". A fourth would
  // mean that the Enter from the observer had sent the draft.
  expect(service.requests.filter(({ path }) => path === '/api/chat/stream')).toHaveLength(3);
});

/**
 * Looks for a label that begins with "Message", so it doesn't find the editor of a sent message,
 * whose label begins with "Edit message". The tests above may use it, as they run after the whole
 * module was read.
 */
const draft = async (app: RunningApp) => (await app.text('textbox', /^Message/)).trim();

test('a long conversation opens at its end, and fills the view from its first picture on', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'a.txt': 'One line.\n' });
  service.turn(async turn => {
    // Gives 200 steps with a text and a call each, far more than the view can hold.
    for (let step = 1; step <= 200; step++) {
      turn.token(`Step ${step} reads the file again.`);
      await turn.tool('read_file', { target_file: 'a.txt' });
    }
    turn.reply();
  });
  await sendMessage(app, 'Long one');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Step 200');
  await app.waitFor('button', 'Send message');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');

  const openLongOne = () =>
    app.evaluate(async () => {
      // Clicked from within the page, so the watching begins with the very first frame and no time
      // is lost on the way.
      document.querySelector<HTMLElement>('.sidebar [aria-label="Long one"]')!.click();
      const seen: { startsAbove: boolean; end: number; first: string; top: number }[] = [];
      // What is drawn behind a frame is put in place before the next one is painted.
      let isPainted = true;
      new MutationObserver(() => (isPainted = false)).observe(document.body, {
        childList: true,
        subtree: true,
      });
      while (seen.length < 20) {
        // Set true within a frame and looked at after it. If the document changed in between, the
        // mark is false again and the picture is left out, because it was taken between two
        // paintings.
        await new Promise(resolve => requestAnimationFrame(resolve));
        isPainted = true;
        await new Promise(resolve => setTimeout(resolve));
        if (!isPainted) continue;
        const rows = [...document.querySelectorAll('.transcript-row')];
        if (rows.length === 0) continue;
        const view = document.querySelector('.transcript')!.getBoundingClientRect();
        // The topmost row that can still be seen, which is the one by which a reader knows the
        // place.
        const first = rows.find(row => row.getBoundingClientRect().bottom > view.top);
        seen.push({
          startsAbove: rows[0]!.getBoundingClientRect().top <= view.top,
          end: rows.at(-1)!.getBoundingClientRect().bottom - view.bottom,
          first: first?.textContent ?? '',
          top: first ? first.getBoundingClientRect().top - view.top : 0,
        });
      }
      return seen;
    });
  const pictures = await openLongOne();
  // The last picture shows where the view came to rest, and the earlier ones are measured against
  // it.
  const { end } = pictures.at(-1)!;
  // Heights are fractions, and the place of the view isn't. A busy computer may draw rows between painting a frame and
  // our look at it; the next frame puts them in place before it is painted, so one look may be wrong.
  const isElsewhere = (picture: (typeof pictures)[0]) =>
    !picture.startsAbove || Math.abs(picture.end - end) > 2;
  // Lets the first stray picture pass and none after it, so a view that jumps more than once
  // fails.
  expect(pictures.filter(isElsewhere).slice(1)).toEqual([]);

  // So it does at the place where its reader had left it.
  await app.evaluate(async () => {
    const view = document.querySelector('.transcript')!;
    // A wheel event made by script scrolls nothing by itself. It stands for the hand of the
    // reader, and the line below does the moving.
    view.dispatchEvent(new WheelEvent('wheel', { deltaY: -1000 }));
    view.scrollTop = view.scrollHeight / 2;
    await new Promise(resolve => setTimeout(resolve, 500));
  });
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  const returned = await openLongOne();
  // Here the first visible row and its distance from the upper edge tell the place, as the end of
  // the conversation is out of sight.
  const { first, top } = returned.at(-1)!;
  // Somewhere in the middle of it.
  expect(first).toMatch(/^(Step|Read)/);
  const hasMoved = (picture: (typeof returned)[0]) =>
    picture.first !== first || Math.abs(picture.top - top) > 2;
  expect(returned.filter(hasMoved).slice(1)).toEqual([]);
});

test('a reply is copied whole, with its structure and without the theme', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'a.txt': '' });
  // Twenty lines are enough for the block to be folded, as the button waited for below shows. The
  // copy has to have all of them.
  const lines = Array.from({ length: 20 }, (_, line) => `line ${line + 1}`).join('\n');
  service.turn(turn => turn.reply(`A **bold** \`a.txt\`:\n\n\`\`\`\n${lines}\n\`\`\`\n\n- end`));
  await app.click('textbox', /^Message/);
  // Put in as one piece, so that the line break doesn't count as the Enter that sends. The two
  // blanks behind it are needed for the last check.
  await app.session.send('Input.insertText', { text: 'Go\n  on' });
  await app.press('Enter');
  await app.waitFor('button', '… (expand)');
  const copied = async () => {
    // Lets the browser itself carry out the copy command on the selection, so the page can have
    // its say as with a real copy.
    await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['copy'] });
    return app.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return Promise.all(['text/plain', 'text/html'].map(async type => (await item!.getType(type)).text()));
    });
  };
  await app.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.reply')!));
  const [plain, html] = await copied();
  expect(plain!.trim().split(/\n+/)).toEqual(['A bold a.txt:', ...lines.split('\n'), 'end']);
  expect(html).toMatch(/<strong>bold<\/strong> a\.txt:[^]*<pre>[^]*line 20<\/pre>[^]*<li>end<\/li>/);
  // Neither colours of the theme nor the label of the button that unfolds the block may come
  // along.
  expect(html).not.toMatch(/color|expand/);

  // As three clicks do, up to the beginning of the next block.
  await app.evaluate(() =>
    getSelection()!.setBaseAndExtent(
      document.querySelector('.reply p')!,
      0,
      document.querySelector('.reply li')!,
      0,
    ),
  );
  // The selection ends at the very start of the list item, so nothing of the list may follow the
  // code block.
  expect((await copied())[1]).toMatch(/line 20<\/pre>(<\/div>)*$/);
  await app.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.ask-text')!));
  // HTML would swallow the line break and the first of two blanks, so they have to become a tag
  // and a blank that can't collapse.
  expect((await copied())[1]).toContain('Go<br>&nbsp; on');
});

test('the name of a file stands in its sentence as a word does, and opens the file by mouse and by key', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  // Names of five different widths, from "0.txt" to one with "wide-" four times, so that the lines
  // break at many different places around them.
  const names = Array.from({ length: 40 }, (_, index) => `${'wide-'.repeat(index % 5)}${index}.txt`);
  const project = await projectFolder(app, 'harbour', Object.fromEntries(names.map(name => [name, ''])));
  // Made before the folder is opened, so the project has this file from the start.
  await mkdir(join(project, 'docs'));
  await writeFile(join(project, 'docs/plan.txt'), '');
  await openFolder(app, project);
  service.turn(turn =>
    turn.reply(`Look at ${names.map(name => `\`${name}\``).join(', ')}.\n\n\`docs/plan.txt\``),
  );
  await sendMessage(app, 'Where?');
  await app.waitFor('button', names.at(-1)!);
  const misplaced = await app.evaluate(() => {
    const paragraph = document.querySelector('.reply p')!;
    const links = [...paragraph.querySelectorAll('[role="button"]')];
    // The comma behind a name has to follow it on the same line. If it had been wrapped to the
    // next one, it would lie further left than the end of the name.
    const withoutComma = links.filter(link => {
      const comma = document.createRange();
      comma.setStart(link.nextSibling!, 0);
      comma.setEnd(link.nextSibling!, 1);
      // A name broken across lines has several boxes, and the comma follows the last one.
      const last = [...link.getClientRects()].at(-1)!;
      return comma.getBoundingClientRect().left < last.right - 1;
    });
    // The height in lines. A remainder would mean that some name makes its line taller than plain
    // text does.
    const lines = paragraph.clientHeight / parseFloat(getComputedStyle(paragraph).lineHeight);
    return { withoutComma: withoutComma.map(link => link.textContent), parts: lines % 1 };
  });
  expect(misplaced).toEqual({ withoutComma: [], parts: 0 });
  // Its folder is not seen.
  await app.hover('button', 'docs/plan.txt');
  await expect.poll(() => app.findAll('tooltip')).toHaveLength(1);
  // The full path is what tells this file from one of the same name elsewhere.
  expect(await app.text('tooltip')).toBe('docs/plan.txt');

  await app.click('button', names[0]!);
  await app.waitFor('tab', names[0]!);
  const focus = (name: string) =>
    app.evaluate(label => {
      document.querySelector<HTMLElement>(`.reply [aria-label="${label}"]`)!.focus();
    }, name);
  await focus(names[1]!);
  await app.press('Enter');
  await app.waitFor('tab', names[1]!);
  // The file that comes would take the spaces of a key that is still held.
  await focus(names[2]!);
  const space = { key: ' ', windowsVirtualKeyCode: 32 };
  // Pressing the space bar must not open the file yet; releasing it does. Otherwise the repeats of
  // a held key would be typed into the file.
  await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: ' ', ...space });
  expect(await app.findAll('tab', names[2]!)).toEqual([]);
  await app.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...space });
  await app.waitFor('tab', names[2]!);
});

test('a copied paragraph runs from right to left where its language does, also when just its words were selected', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(turn => turn.reply('שלום Brest היום.\n\nEnd.'));
  await sendMessage(app, 'Go');
  await app.waitFor('button', 'Send message');
  const copied = async (selected: string) => {
    await app.evaluate(
      selected => getSelection()!.selectAllChildren(document.querySelector(selected)!),
      selected,
    );
    await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['copy'] });
    return app.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return (await item!.getType('text/html')).text();
    });
  };
  // Just the paragraph that runs from right to left is marked; the one in English stays plain.
  expect(await copied('.reply')).toContain('<p dir="rtl">שלום Brest היום.</p><p>End.</p>');
  // The selection lies inside the paragraph this time and doesn't include it, but the copy still
  // needs the element that carries the direction.
  expect(await copied('.reply p')).toContain('<p dir="rtl">שלום Brest היום.</p>');
});

test('copied tasks keep their ticks, also the one whose first letter the selection begins with', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(turn => turn.reply('- [x] Build\n- [ ] Test'));
  await sendMessage(app, 'Go');
  await app.waitFor('button', 'Send message');
  const copied = async (selected: string) => {
    await app.evaluate(selected => {
      // The last child is the text behind the box, and the selection is laid into that text.
      const [first, last] = [...document.querySelectorAll('.reply li')].map(item => item.lastChild as Text);
      const end = selected.includes('Test') ? last! : first!;
      // Starts exactly at the "B", behind whatever precedes it in the same text. The box of the
      // first task is thus outside the selection, though its tick has to be copied.
      getSelection()!.setBaseAndExtent(first!, first!.data.indexOf('B'), end, end.length);
    }, selected);
    await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['copy'] });
    return app.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return Promise.all(['text/plain', 'text/html'].map(async type => (await item!.getType(type)).text()));
    });
  };
  const [plain, html] = await copied('Build, Test');
  expect(plain!.split(/\n+/)).toEqual(['☑ Build', '☐ Test']);
  expect(html).toMatch(/<li>☑ Build<\/li>\s*<li>\s*☐ Test<\/li>/);
  // Words from a single task are copied as plain words, without a tick.
  expect((await copied('Build'))[0]).toBe('Build');
  // The signs belong to the copy alone, so the list on the page must not have changed.
  expect(await app.evaluate(() => document.querySelector('.reply ul')!.textContent)).not.toContain('☑');
});

test('a very long text is copied as it was written, however it is laid out', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  const words = Array.from({ length: 6000 }, (_, index) => `word${index}`);
  const lines = Array.from({ length: 400 }, (_, index) => `line ${index}`).join('\n');
  // One line of 8,999 characters: 600 times 15, less the last blank. The "&" and "<" would show if
  // the text came out escaped.
  const code = 'x = 1 & y < 2; '.repeat(600).trim();
  service.turn(async turn => {
    // Sends the words in 60 pieces of 100 with a pause after each, so the paragraph grows while it
    // is being shown.
    for (let start = 0; start < words.length; start += 100) {
      turn.token(`${words.slice(start, start + 100).join(' ')} `);
      await turn.pause(5);
    }
    turn.reply(`\n\n\`\`\`\n${code}\n\`\`\``);
  });
  await app.click('textbox', /^Message/);
  // Put in as one piece, so its 400 lines become one message.
  await app.session.send('Input.insertText', { text: lines });
  await app.press('Enter');
  await app.waitFor('button', 'Copy code');
  const copied = async (selector: string) => {
    await app.evaluate(of => getSelection()!.selectAllChildren(document.querySelector(of)!), selector);
    await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['copy'] });
    // Reads the plain text, in which a break that was added for the layout would show as a
    // difference.
    return app.evaluate(() => navigator.clipboard.readText());
  };
  expect((await copied('.reply > p')).trim()).toBe(words.join(' '));
  expect((await copied('.reply pre')).trim()).toBe(code);
  expect((await copied('.ask-text')).trim()).toBe(lines);
});

test('letters of all scripts appear where they can be seen, and are copied whole', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  // Each beside one of another script, for which the browser has to search another font.
  const letters = Array.from({ length: 20_000 }, (_, index) =>
    String.fromCodePoint(0xa00 + ((index * 7919) % 20_000)),
  ).filter(letter => /\p{L}/u.test(letter));
  // Since 7919 and 20,000 have no common factor, the steps meet each code point from U+0A00 to
  // U+581F once, with neighbours far apart. What is not a letter was filtered out, and the rest
  // goes out as a single word without blanks.
  service.turn(turn => turn.reply(letters.join('')));
  await sendMessage(app, 'All letters');
  await app.waitFor('button', 'Send message');
  const blankParts = () =>
    app.evaluate(() => {
      const view = document.querySelector('.transcript')!.getBoundingClientRect();
      // Parts whose letters are not shown yet are known by the name of their font.
      const blank = [...document.querySelectorAll('.reply span')].filter(part =>
        getComputedStyle(part).fontFamily.includes('letters to come'),
      );
      const inView = blank.filter(part => {
        const { top, bottom } = part.getBoundingClientRect();
        return bottom > view.top && top < view.bottom;
      });
      return { inView: inView.length > 0, elsewhere: blank.length > inView.length };
    });
  // Both halves matter: nothing blank where the reader looks, but still something blank elsewhere,
  // so not all fonts were fetched at once.
  await expect.poll(blankParts).toEqual({ inView: false, elsewhere: true });
  await app.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.reply')!));
  await app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['copy'] });
  const copied = await app.evaluate(() => navigator.clipboard.readText());
  // Compared before `expect` sees it, so a failure prints true or false and not thousands of
  // letters.
  expect(copied.trim() === letters.join('')).toBe(true);
});

test('after a summary the next question leaves every turn in its place', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tide.txt': 'low\n' });
  const ask = async (text: string) => {
    await sendMessage(app, text);
    await expect.poll(() => app.text('log', 'Conversation')).toContain(`Answer to ${text}`);
    // The next question has to wait until the turn is over, or it would only be queued.
    await app.waitFor('button', 'Send message');
  };
  service.turn(async turn => {
    await turn.say('First I look.');
    await turn.tool('list_dir', { path: '.' });
    await turn.say('Then I read.');
    await turn.tool('read_file', { target_file: 'tide.txt' });
    turn.reply('Answer to one');
  });
  await ask('one');
  service.turn(turn => turn.reply('Answer to two'));
  await ask('two');
  // Opens the last message, "two", for changing, and leaves it open during the summary.
  await app.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('main [aria-label="Edit message"]')].at(-1)!.click(),
  );
  await app.type('textbox', /^Edit message/, ' and more');
  const editor = 'document.querySelector(".edit-message-editor .chat-input")';
  // Keeps the element itself in the page. The check below compares it by identity, so a new field
  // with the same text would fail.
  await app.evaluate(`void (globalThis.editorBefore = ${editor})`);
  await app.type('textbox', /^Message/, '/summarize');
  await app.press('Enter');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Chat context summarized.');
  // Whoever writes there goes on in the same field, though the message has another place now.
  expect(await app.evaluate(`${editor} === editorBefore && editorBefore.innerText.trim()`)).toBe(
    'two and more',
  );
  service.turn(turn => turn.reply('Answer to three'));
  await ask('three');
  // Another editor takes its place, and what was written in the first one can still be reached.
  const edit = (place: number) =>
    app.evaluate(
      place => document.querySelectorAll<HTMLElement>('main [aria-label="Edit message"]')[place]!.click(),
      place,
    );
  // While "two" is open, the first button belongs to "three". Once "three" is open instead, the
  // first one belongs to "two", and clicking it brings back the unsaved words.
  await edit(0);
  await expect.poll(() => app.text('textbox', /^Edit message/)).toMatch(/^three\s*$/);
  await edit(0);
  await expect.poll(() => app.text('textbox', /^Edit message/)).toMatch(/^two and more\s*$/);
  await app.click('button', 'Cancel edit');
  const whole =
    /one[^]*First I look\.[^]*Then I read\.[^]*Answer to one[^]*two[^]*Answer to two[^]*summarized\.[^]*three[^]*Answer to three/;
  expect(await app.text('log', 'Conversation')).toMatch(whole);
  // After the reload the transcript comes from what was stored, so the order has to be right there
  // too.
  await app.evaluate(() => location.reload());
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(whole);
});

test('after a crash a command says whether it was running or still waited for consent', async () => {
  const home = await folderForTest();
  const service = await serviceForTest();
  const launch = () => appForTest({ home, backendUrl: service.url });
  let app = await launch();
  const project = await openProject(app, 'harbour');
  const command = 'touch begun && sleep 20';
  const askForCommand = async (message: string) => {
    service.turn(async turn => {
      await turn.say('I will run it.');
      await turn.tool('run_terminal_cmd', { command, explanation: 'Wait' });
    });
    await sendMessage(app, message);
    await app.waitFor('button', 'Run');
  };
  // This conversation is left at its question, and its command is never started.
  await askForCommand('Wait for me');
  await app.click('button', 'New conversation in harbour');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await askForCommand('Work for me');
  await app.click('button', 'Run');
  // The crash may come only after the command has begun, or both conversations would be in the
  // same state.
  await expect.poll(() => existsSync(join(project, 'begun'))).toBe(true);
  await app.kill();

  app = await launch();
  // The command that was not agreed to did nothing and counts as skipped. The one that was running
  // has an unknown end and counts as failed.
  for (const [message, outcome] of [
    ['Wait for me', 'Skipped'],
    ['Work for me', 'Failed'],
  ] as const) {
    await app.within('navigation').click('button', message);
    await expect
      .poll(() => app.text('log', 'Conversation'))
      .toMatch(new RegExp(`${message}[^]*I will run it\\.[^]*Wait[^]*${outcome}`));
  }
});

test('a reply shows pictures of the project, asks before it looks one up, and draws none that never ends', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const square =
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="30"><rect id="p0" width="9" height="9"/></svg>';
  // Each level shows the one before it ten times: p1 has 10 squares, p2 has 100, and p9 has a
  // thousand million. A small file would thus keep the drawing busy without end.
  const levels = Array.from(
    { length: 9 },
    (_, id) => `<g id="p${id + 1}">${`<use href="#p${id}"/>`.repeat(10)}</g>`,
  );
  const endless = square.replace('</svg>', `${levels.join('')}</svg>`);
  // As a development server that the agent has started.
  const site = await startSite((_request, response) => {
    response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(square);
  });
  // Registered right after the start, so the site is stopped even when a later check fails.
  onTestFinished(() => site.stop());
  await openProject(app, 'harbour', { 'the quay.svg': square });
  service.turn(async turn => {
    // The picture "Tide" lies within a link, so a press on its button could also follow that link.
    // The last check of the test looks for this.
    await turn.say(
      '![Quay](the%20quay.svg) [![Tide](https://tides.test/now.png?secret)](https://tides.test/) ' +
        `![Endless](data:image/svg+xml;base64,${btoa(endless)}) ![Gone](gone.png) ![Shot](${site.address}/shot) The end.`,
    );
    turn.reply();
  });
  await sendMessage(app, 'Show me the quay');
  // The square is 30 wide, so this width shows that the real picture was loaded from the project,
  // despite the blank in its name.
  await app.waitUntil(
    () => document.querySelector<HTMLImageElement>('.reply img[alt="Quay"]')?.naturalWidth === 30,
  );
  await app.waitFor('button', 'Copy reply');
  // The foreign picture has a button that names its host, while "Endless" and "Gone" are left with
  // nothing but their descriptions.
  expect(await app.text('log', 'Conversation')).toMatch(
    /Tide\s*Show picture from tides\.test\s*Endless\s*Gone/,
  );

  await app.click('button', /Show picture from tides.test/);
  // Names that end in ".test" are reserved and lead nowhere, so the attempt has to end in a
  // message.
  await expect
    .poll(() => app.text('log', 'Conversation'))
    .toContain('Nothing could be loaded from tides.test');
  // A site on the same computer is asked about as well, but this one answers, and the picture
  // appears with its full width.
  await app.click('button', /Show picture from 127/);
  await app.waitUntil(
    () => document.querySelector<HTMLImageElement>('.reply img[alt="Shot"]')?.naturalWidth === 30,
  );
  // Its link wasn't followed.
  expect(app.logs()).not.toContain('Could not open external link');
});
