/*
 * Drives the app with keys, pointer events, inserted text and input-method events, and checks what
 * shells print and which element holds the keyboard. openHarbour leads to an open project and
 * openTerminal on to a shell prompt; from there shown reads the rows in view, and write inserts
 * text wherever the focus is, so the place of the focus decides who gets a command. Commands are
 * often worded so that their output differs from their own echo, as with a sum or a split word,
 * which proves that the shell ran them. Where keys have to outrun the page, a test holds back the
 * terminal's script, throttles the processor or sends keys without waiting for each.
 */
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { findChromium } from '../../src/platform/browser/findChromium.ts';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

/**
 * Environment variables have to be there when an app starts, so a test that passes some asks for
 * an app of its own; without them the shared one serves.
 */
async function openHarbour(env?: NodeJS.ProcessEnv) {
  const { url: backendUrl } = await serviceForTest();
  const app = await (env ? appForTest({ backendUrl, env }) : sharedApp({ backendUrl }));
  await openProject(app, 'harbour');
  return app;
}

/**
 * Returns once a prompt that ends in "$ " or, for root, "# " is on the screen, so a caller can
 * write a command at once. A write before that could come before the shell is ready to show it.
 */
async function openTerminal(env?: NodeJS.ProcessEnv) {
  const app = await openHarbour(env);
  await app.press('Control+`');
  await app.waitFor('tab', 'harbour');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  return app;
}

/** The rows of the terminal that is in view. */
const shown = (app: RunningApp) =>
  app.evaluate(() => {
    // Several terminals can be in the document at once. With visibilityProperty, checkVisibility
    // also passes over rows hidden by CSS visibility and not just those without a box. If none is
    // in view the answer is an empty string, so a poll goes on instead of failing on a missing
    // element.
    const all = [...document.querySelectorAll<HTMLElement>('.xterm-rows')];
    return all.find(rows => rows.checkVisibility({ visibilityProperty: true }))?.innerText ?? '';
  });

/** To the terminal, which has the focus. */
const write = (app: RunningApp, text: string) => app.session.send('Input.insertText', { text });

test('a terminal opens in the project, takes what is typed and ends with its shell', async () => {
  const app = await openTerminal();
  // The shell works out 6*7 and cuts the path down to its last folder, so "42 in harbour" can't
  // come from the echo of the command itself. It proves both that the line ran and that the shell
  // started in the project.
  await write(app, 'echo "$((6*7)) in ${PWD##*/}"');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toContain('42 in harbour');
  // A copy of it for screen readers would make all terminals slower.
  expect(await app.evaluate(() => document.querySelector('.xterm-accessibility'))).toBeNull();
  // Ending the shell has to take the tab with it; nothing here closes the tab by hand.
  await write(app, 'exit');
  await app.press('Enter');
  await app.waitForGone('tab', 'harbour');
});

test('a terminal keeps about a million characters, however many it has printed', async () => {
  const app = await openTerminal();
  // head stops the endless yes after 12,000,000 bytes, far above the limit. The shell joins
  // 'EN''D' into END, so the text awaited below first appears when everything has been printed,
  // and not in the echoed command.
  await write(
    app,
    "yes 'The tide is high, and all ships are in the harbour.' | head -c 12000000; echo 'EN''D'",
  );
  await app.press('Enter');
  await expect.poll(() => shown(app)).toContain('END');
  // The rows on the screen hold a small part of the output, so the length is taken from the buffer
  // that the desktop side keeps, found by the id that the page puts on the terminal's element.
  const { length } = await app.evaluate(() => {
    const { terminalId } = document.querySelector<HTMLElement>('[data-terminal-id]')!.dataset;
    return orvanteelDesktop.getTerminalBuffer({ id: terminalId! });
  });
  // Both bounds matter: of 12,000,000 characters more than 1,000,000 must be left, so cutting too
  // much fails, and fewer than 1,300,000, so keeping everything fails as well.
  expect(length).toBeGreaterThan(1_000_000);
  expect(length).toBeLessThan(1_300_000);
});

test('whoever writes in a file goes on there when the terminal closes, whatever closes it', async () => {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  await app.press('Control+p');
  await app.waitFor('option', /tides/);
  await app.press('Enter');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  await expect.poll(focused).toBe('tides.txt');
  // Functions, so that each way of closing runs in its own round, after the panel has been opened
  // again. The one that ends the shell comes last; the two before it just hide the panel.
  for (const close of [
    () => app.press('Control+`'),
    () => app.within('main').click('button', 'Hide terminal panel'),
    () => write(app, 'exit').then(() => app.press('Enter')),
  ]) {
    // The click itself goes to a button outside the file, yet the file is what has to get the
    // focus back when the terminal closes.
    await app.click('button', 'Show terminal panel');
    await expect.poll(focused).toBe('Terminal input');
    // The focus can be in the terminal before its shell has a prompt, and the round that writes
    // "exit" needs a shell that listens.
    await expect.poll(() => shown(app)).toMatch(/[$#] /);
    await close();
    await expect.poll(focused).toBe('tides.txt');
  }
});

test('the caret is where it was in a file when the terminal closes, however busy the computer is', async () => {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  await openProject(app, 'harbour', { 'tides.txt': 'High\nLow' });
  await app.press('Control+p');
  await app.waitFor('option', /tides/);
  await app.press('Enter');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  await expect.poll(focused).toBe('tides.txt');
  // Control+End puts the caret behind "Low" and the "s" makes it "Lows", so the caret has a place
  // that differs from both the start of the file and its original end.
  for (const key of ['Control+End', 's', 'Control+`']) await app.press(key);
  await expect.poll(focused).toBe('Terminal input');
  // Each move of the focus from here on blocks the page for 300 ms, as a busy computer would.
  // Whatever restores the caret then runs late, and a restoration that depends on quick timing
  // would show.
  await app.evaluate(() =>
    addEventListener('focusin', () => {
      for (const end = performance.now() + 300; performance.now() < end;);
    }),
  );
  await app.press('Control+`');
  await expect.poll(focused).toBe('tides.txt');
  // The sign lands where the caret is. "High\nLows!" means it came back behind the "s"; a caret
  // reset to the start would give "!High" instead.
  await app.press('!');
  await expect.poll(() => app.text('textbox', 'tides.txt')).toBe('High\nLows!');
});

test('a terminal that closes passes the keyboard on to the next, unless somebody writes elsewhere', async () => {
  const app = await openTerminal();
  const terminals = app.within('region', 'Terminals');
  const count = async (expected: number) =>
    expect.poll(async () => (await terminals.findAll('tab')).length).toBe(expected);
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  // The first terminal is there already, so the clicks lead to 2, 3 and 4. Waiting for each count
  // keeps one click from overtaking the opening that the last one began.
  for (const expected of [2, 3, 4]) {
    await terminals.click('button', 'New terminal');
    await count(expected);
  }
  // click() called from a script doesn't move the focus as a real press of the mouse would. Where
  // the keyboard is afterwards is therefore the app's doing alone.
  const closeShown = () =>
    app.evaluate(() =>
      document.querySelector<HTMLElement>('.terminal-dock .panel-tab[data-selected] > button')!.click(),
    );
  await expect.poll(focused).toBe('Terminal input');
  await closeShown();
  await count(3);
  await expect.poll(focused).toBe('Terminal input');
  // The next terminal has to show its own prompt before "exit" is written, so that the word ends
  // this shell. That takes the count from 3 to 2.
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  await write(app, 'exit');
  await app.press('Enter');
  await count(2);
  await expect.poll(focused).toBe('Terminal input');
  // From here the user writes to the agent. Closing the terminal in view, which leaves one, must
  // not pull the keyboard into that one, so the "x" has to land in the message.
  await app.click('textbox', /^Message/);
  await closeShown();
  await count(1);
  await app.press('x');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('x');
});

test('whoever has gone on in the terminal stays there when the panel in which they wrote is shown again', async () => {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  await app.click('button', 'Show terminal panel');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  await app.press('Control+p');
  await app.waitFor('option', /tides/);
  await app.press('Enter');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  await expect.poll(focused).toBe('tides.txt');
  // Each round hides the panel with the file, presses one key in the terminal and shows the panel
  // again. Shift alone writes nothing, so the keyboard returns to the file; Enter reaches the
  // shell, which counts as having gone on there, so it stays.
  for (const [key, place] of [
    ['Shift', 'tides.txt'],
    ['Enter', 'Terminal input'],
  ] as const) {
    await app.press('Control+Alt+b');
    await expect.poll(focused).toBe('Terminal input');
    await app.press(key);
    await app.press('Control+Alt+b');
    // The button is there once the panel is back. Checked earlier, the focus would still be in the
    // terminal in both rounds, and the second would pass without having tested anything.
    await app.waitFor('button', 'Hide panel');
    await expect.poll(focused).toBe(place);
  }
});

test('words of an input method reach the shell once and whole', async () => {
  const app = await openTerminal();
  // 229 is the key code that browsers report for a key that an input method has taken. A
  // rawKeyDown carries no text, so the letters come from the composition or insertion that follows
  // and not from the key.
  const taken = { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 };
  for (const word of ['echo ', 'tiếng ', 'việt']) {
    // The composition grows by one character at a time, as "v", "vi" and so on up to the whole
    // word. Each step replaces the one before, and none of them may reach the shell.
    for (let length = 1; length <= word.length; length++) {
      await app.session.send('Input.dispatchKeyEvent', taken);
      const text = word.slice(0, length);
      await app.session.send('Input.imeSetComposition', {
        text,
        selectionStart: length,
        selectionEnd: length,
      });
    }
    // Inserting the text ends the composition and commits the word. This is the one moment at
    // which the shell should get it, so a terminal that also sent the steps would print pieces or
    // doubles.
    await write(app, word);
  }
  // Some methods write a sign without composing it, or take back what stands before it.
  for (const sign of ['!', '?']) {
    // The key is again reported as taken, but no composition begins. A terminal that waits for the
    // end of one would lose the sign.
    await app.session.send('Input.dispatchKeyEvent', taken);
    await write(app, sign);
  }
  // The command takes back the "?" that was just written, so the line that runs is "echo tiếng
  // việt!". The expected text holds that line and its output, each with a single "!" and no "?".
  await app.session.send('Input.dispatchKeyEvent', { ...taken, commands: ['deleteBackward'] });
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/echo tiếng việt!\s+tiếng việt!\s/);
});

test('a screen reader finds what terminals print', async () => {
  const browser = join(await folderForTest(), 'browser');
  // Stands in for the browser's own program: it passes on the arguments it is given and adds the
  // switch that turns accessibility on for pages. With exec the browser takes the place of the
  // shell, so no extra process stays in between.
  const script = `#!/bin/sh\nexec '${findChromium()}' "$@" --force-renderer-accessibility\n`;
  await writeFile(browser, script, { mode: 0o755 });
  // Given an environment, this takes an app of its own. The shared one may not have the switch,
  // and the first test relies on terminals there having no copy for screen readers.
  const app = await openTerminal({ ORVANTEEL_CHROMIUM: browser });
  await app.waitUntil(() => document.querySelector('.xterm-accessibility') !== null);
});

test.each([
  ['by keys', (app: RunningApp) => app.press('Control+Shift+V')],
  [
    'by the browser',
    (app: RunningApp) =>
      app.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['paste'] }).then(() => {}),
  ],
])('text that is pasted %s runs nothing by itself', async (_, paste) => {
  const app = await openTerminal();
  // In bracketed paste, ESC [201~ marks the end of what was pasted. If the one in this text
  // reached the shell as it is, the lines after it would count as typed and their line breaks
  // would run them.
  await app.evaluate(() => navigator.clipboard.writeText('echo one\x1b[201~\necho $((6*7))\n'));
  await paste(app);
  // The sum is still in its written form, so the text stands on the command line and waits.
  await expect.poll(() => shown(app)).toContain('$((6*7))');
  await app.press('Control+C');
  // What bash gets before its next prompt may join the line that was given up.
  await expect.poll(() => shown(app)).toMatch(/\^C\s[^]*[$#] /);
  // A second command with another result, 25, shows that the shell is at work again and has dealt
  // with everything that came before it.
  await write(app, 'echo "$((5*5))"');
  await app.press('Enter');
  // In lines of their own: the prompt may hold any number.
  await expect.poll(() => shown(app)).toMatch(/^25\s*$/m);
  // Checked once, which is enough: with 25 on the screen, any output of the pasted lines would
  // have come already. A line that is just 42 would mean that the pasted sum had run.
  expect(await shown(app)).not.toMatch(/^42\s*$/m);
});

test('the middle button pastes the selected text into a program that follows the mouse only with Shift', async () => {
  const app = await openTerminal();
  // Typed and then selected in the message, so "quay" is the selected text that the middle button
  // pastes. The click on the terminal afterwards must not make it lose that role.
  await app.type('textbox', /^Message/, 'quay');
  await app.press('Control+a');
  await app.click('textbox', 'Terminal input');
  // Mode 1000 has the terminal report mouse buttons to the program and 1006 sets the form of the
  // reports. cat -v then makes them readable, with ESC as "^[". The split REA''DY keeps the echoed
  // command from passing for the output.
  await write(app, "clear; printf '\\e[?1000;1006hREA''DY\\n'; cat -v");
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/^READY\s*$/);
  const point = await app.evaluate(() => {
    const { x, y } = document.querySelector('.xterm-screen')!.getBoundingClientRect();
    return { x: x + 50, y: y + 20 };
  });
  // The DevTools protocol adds up modifiers as bits, in which 8 is Shift.
  const SHIFT = 8;
  for (const modifiers of [0, SHIFT]) {
    for (const type of ['mousePressed', 'mouseReleased']) {
      const press = { ...point, type, modifiers, button: 'middle', clickCount: 1 };
      await app.session.send('Input.dispatchMouseEvent', press);
    }
  }
  // The program is told of the first press, and gets the text by the second.
  await expect.poll(() => shown(app)).toMatch(/^READY\s+(?:\^\[\[<1;[\d;]+M){2}quay\s*$/i);
});

test('Control+/ reaches the program', async () => {
  const app = await openTerminal();
  await write(app, 'cat -v');
  await app.press('Enter');
  await app.press('Control+/');
  // Control+/ is sent as the control character 0x1F, which cat -v shows as "^_".
  await expect.poll(() => shown(app)).toMatch(/\^_\s*$/);
});

test('the key that the menu names puts the terminal away from within, too, and runs nothing that stands there', async () => {
  const app = await openTerminal();
  await app.click('menuitem', 'View');
  // The shortcut is read from the menu instead of being written here, so the test fails if the
  // menu names a key that doesn't work.
  const { keyshortcuts } = await app.waitFor('menuitem', 'Toggle Terminal');
  await app.press('Escape');
  await app.waitForGone('menuitem', 'Toggle Terminal');
  // Nothing clicks on the terminal before this, so the text also depends on Escape having given
  // the keyboard back to it. No Enter follows: the command has to stay unfinished.
  await write(app, 'echo $((6*7))');
  // The first press hides the panel from within the terminal and the second shows it again. The
  // menu writes "Ctrl" where press expects "Control".
  for (let count = 0; count < 2; count++) await app.press(String(keyshortcuts).replace('Ctrl', 'Control'));
  await expect.poll(() => shown(app)).toMatch(/\$\(\(6\*7\)\)/);
  await app.waitUntil(() => document.activeElement!.matches('.terminal-panel textarea'));
  // Goes on in the same line. The last pattern ends right behind "in all", so neither press can
  // have run the command or left a character of its own behind.
  await write(app, ' in all');
  await expect.poll(() => shown(app)).toMatch(/[$#] echo \$\(\(6\*7\)\) in all\s*$/);
});

test('F10 opens the menu from a shell, and goes to a program that fills the screen', async () => {
  const app = await openTerminal();
  await app.press('F10');
  await app.waitFor('menu', 'File');
  // The menu has to be gone before the next command is written, or the text would go to the menu
  // instead of the shell.
  await app.press('F10');
  await app.waitForGone('menu');
  // ESC [?1049h switches to the alternate screen, which programs that fill the screen use. The "h"
  // belongs to the sequence, so the text that is printed is "all mine".
  await write(app, "printf '\\033[?1049hall mine'; cat -v");
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/^all mine/);
  await app.press('F10');
  // The terminal sends F10 as ESC [21~, which cat -v prints. The program got the key, and Alt,
  // pressed next, has to reach the menu all the same.
  await expect.poll(() => shown(app)).toContain('^[[21~');
  await app.press('Alt');
  await app.within('dialog').waitFor('menubar', 'Application menu');
});

test('the keys that leave a container reach it, though the first of them opens a search, and quit nothing', async () => {
  const app = await openTerminal();
  // In raw mode the terminal driver hands on Control+q instead of taking it for flow control, and
  // -echo leaves cat -v as the one that prints the keys. READY is printed after stty, so seeing it
  // means that the mode is set.
  await write(app, 'sh -c "stty raw -echo; printf READY; exec cat -v"');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/^READY/m);
  for (const key of ['Control+p', 'Control+q', 'l', 's']) await app.press(key);
  // The "l" and "s" have to follow directly: if Control+p had opened the search, they would have
  // been typed into it.
  await expect.poll(() => shown(app)).toContain('^P^Qls');
});

test.runIf(process.platform === 'linux')(
  'an address that is printed under the resting mouse opens, and a link names its own',
  async () => {
    const folder = await folderForTest();
    // Takes the place of the desktop's opener and notes each address in a line of its own, so the
    // test can count how often something was opened, and no browser starts.
    const script = `#!/bin/sh\necho "$1" >> "${folder}/opened"\n`;
    await writeFile(join(folder, 'xdg-open'), script, { mode: 0o755 });
    // The folder comes first in PATH, so the script is found before the system's xdg-open. The app
    // needs this from its start and is therefore one of its own.
    const app = await openTerminal({ PATH: `${folder}:${process.env.PATH}` });
    // The panel is still opening, and the terminal moves with it.
    await sleep(500);
    const place = await app.evaluate(() => {
      const { left, top } = document.querySelector('.xterm-screen')!.getBoundingClientRect();
      return { x: left + 60, y: top + 80 };
    });
    // Modifier 2 is Control, held during every move and click. All of them happen at the one place
    // measured above.
    const mouse = (type: string, clickCount = 1) =>
      app.session.send('Input.dispatchMouseEvent', {
        type,
        ...place,
        button: 'left',
        clickCount,
        modifiers: 2,
      });
    // The mouse comes to rest before anything is printed there and doesn't move again before the
    // click, so the terminal has to notice the address under a pointer that stands still.
    await mouse('mouseMoved');
    // One address on each of eight lines, so that one of them comes to lie under the mouse
    // wherever the prompt stood.
    await write(app, 'for each in 1 2 3 4 5 6 7 8; do echo https://quay.test/lamps; done');
    await app.press('Enter');
    await expect.poll(() => shown(app)).toMatch(/(\S+lamps\s+){8}/);
    // The file doesn't exist until the first address is opened, and that reads as an empty string.
    const opened = () => readFile(join(folder, 'opened'), 'utf8').catch(() => '');
    const press = async (clickCount = 1) => {
      await mouse('mousePressed', clickCount);
      await sleep(100);
      await mouse('mouseReleased', clickCount);
      await sleep(500);
      return opened();
    };
    // It may still be on its way to the screen.
    await expect.poll(press).not.toBe('');
    // Sent as the second click of a double click. It must open nothing more, so the file still
    // holds a single line.
    await press(2);
    expect(await opened()).toBe('https://quay.test/lamps\n');

    // This one says another address than it opens.
    const link = String.raw`\033]8;;https://reef.test/\033\\https://quay.test/piers\033]8;;\033\\\n`;
    await write(app, `clear; for each in 1 2 3 4 5 6 7 8; do printf '${link}'; done`);
    await app.press('Enter');
    await expect.poll(() => shown(app)).toMatch(/^(\S+piers\s+){8}/);
    const tooltip = async () => {
      // What is still being printed takes it away.
      for (const x of [place.x + 300, place.x + 20])
        await app.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y: place.y });
      await sleep(1000);
      return app.evaluate(() => document.querySelector('.tooltip')?.textContent);
    };
    await expect.poll(tooltip).toBe('https://reef.test/');
    await press();
    // The new line has to be the target that the tooltip named and not the address that is
    // printed. The first line is still there once, so nothing was opened by the hovering.
    await expect.poll(opened).toBe('https://quay.test/lamps\nhttps://reef.test/\n');
  },
);

test('a panel whose terminal ended while it was hidden opens with a new one', async () => {
  const app = await openTerminal();
  const signal = join(await folderForTest(), 'go');
  // The shell ends when the file appears, so the test can choose the moment, after the panel is
  // hidden and the conversation has been left and entered again.
  await write(app, `until [ -e ${signal} ]; do sleep 0.1; done; exit`);
  await app.press('Enter');
  await app.press('Control+`');
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await app.within('navigation').click('button', 'Hello');
  await app.waitFor('button', 'Copy reply');
  // textContent is also there for what is hidden, so the tab's title can be followed without
  // opening the panel.
  const panel = () => app.evaluate(() => document.querySelector('.terminal-dock')?.textContent);
  await expect.poll(panel).toContain('harbour');
  await writeFile(signal, '');
  await expect.poll(panel).not.toContain('harbour');
  // The only terminal is gone by now. Opening the panel has to start another one with a prompt,
  // not show an empty panel.
  await app.press('Control+`');
  await app.waitFor('tab', 'harbour');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
});

/** Loads the page anew. Its terminals are on their way until the answered function is called. */
async function holdTerminals(app: RunningApp) {
  // Set up before the page is loaded anew, so that the request for the terminal's script is
  // caught. Nothing here answers the caught request, so it waits, while the rest of the page comes
  // up. Disabling Fetch lets it go on.
  await app.session.send('Fetch.enable', { patterns: [{ urlPattern: '*/TerminalSurface-*.js' }] });
  await app.reload();
  await app.waitFor('textbox', /^Message/);
  return () => app.session.send('Fetch.disable');
}

/**
 * Without the blanks at both ends, so a comparison says nothing about a space or line break there.
 */
const message = async (app: RunningApp) => (await app.text('textbox', /^Message/)).trim();

test.each([
  ['below', async (app: RunningApp) => app.press('Control+`')],
  [
    'beside the chat',
    async (app: RunningApp) => {
      await app.click('button', 'Show right panel');
      await app.click('button', 'New tab');
      await app.click('menuitem', 'Terminal');
    },
  ],
])(
  'a command that is written while its terminal %s is on its way reaches the shell whole',
  async (_, open) => {
    const app = await openHarbour();
    await sendMessage(app, 'Hello');
    await app.waitFor('button', 'Copy reply');
    const release = await holdTerminals(app);
    await app.type('textbox', /^Message/, 'Half');
    await open(app);
    // Written while there is no terminal yet. Control+c gives up all that came before it, the line
    // already ended by Enter included, so "wrong" may not even be echoed later.
    await write(app, 'echo wrong');
    for (const key of ['Enter', 'Control+c']) await app.press(key);
    // What it prints stands nowhere in the command. A shell that has just got its size may show that twice.
    await write(app, 'echo $((6*7)) in ../harb');
    // The Tab has to reach the shell as a key: the shell completes "../harb" to "../harbour/", the
    // name of the very folder it runs in. Enter then ends a line that the later Control+u must
    // leave alone.
    for (const key of ['Tab', 'Enter']) await app.press(key);
    await write(app, 'echo wrong; ');
    // Takes back what has been written since the last Enter, so "echo wrong; " is dropped and the
    // next command begins on an empty line.
    await app.press('Control+u');
    await write(app, 'echo $((5*5))');
    const compose = (text: string) =>
      app.session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    // The composition is still open when the terminal arrives and goes on in it. The steps "tiế"
    // and "tiến" must leave nothing behind: just the committed "tiếng" follows the sum, which
    // makes the output "25tiếng".
    await compose('tiế');
    await release();
    await expect.poll(() => shown(app)).toMatch(/[$#] /);
    await compose('tiến');
    await write(app, 'tiếng');
    await app.press('Enter');
    await expect.poll(() => shown(app)).toMatch(/42 in \.\.\/harbour\/\s[^]*25tiếng\s/);
    // The shell would have echoed the word even without running it, so its absence shows that the
    // lines that were given up were never sent.
    expect(await shown(app)).not.toContain('wrong');
    expect(await message(app)).toBe('Half');
  },
);

test('a terminal that comes late leaves the keyboard to whoever has gone elsewhere, and runs no pasted lines', async () => {
  const app = await openHarbour();
  const release = await holdTerminals(app);
  await app.evaluate(() => navigator.clipboard.writeText('echo one\necho $((6*7))\n'));
  // The text is pasted into a terminal that isn't there yet, and has to be kept for it even though
  // the user then clicks on the message.
  for (const key of ['Control+`', 'Control+Shift+V']) await app.press(key);
  await app.click('textbox', /^Message/);
  await app.press('T');
  await release();
  // The line break has become a space, so both commands stand in one line that waits for Enter.
  await expect.poll(() => shown(app)).toContain('echo one echo $((6*7))');
  // The "T" came before the terminal and the "o" comes after it. "To" means that its arrival
  // didn't take the keyboard away in between.
  await app.press('o');
  await expect.poll(() => message(app)).toBe('To');
});

test.each([
  ['a panel', 'Control+Alt+b', '.right-pane', 'Control+Alt+b'],
  ['a dialog', 'Control+p', 'dialog', 'Escape'],
])(
  'who leaves %s gets back into the terminal that they asked for before, also when it has come meanwhile',
  async (_, enter, place, leave) => {
    const app = await openHarbour();
    await app.resize(500, 720);
    const release = await holdTerminals(app);
    // The terminal is asked for first, and the panel or dialog then takes the keyboard while the
    // terminal is still on its way.
    for (const key of ['Control+`', enter]) await app.press(key);
    await app.waitUntil(place => document.activeElement!.closest(place) !== null, place);
    // The terminal arrives while the focus is in the other place. Leaving that place afterwards
    // has to lead into the terminal, not to the message, which must stay empty.
    await release();
    await expect.poll(() => shown(app)).toMatch(/[$#] /);
    await app.press(leave);
    await write(app, 'echo $((6*7))');
    await app.press('Enter');
    await expect.poll(() => shown(app)).toContain('42');
    expect(await message(app)).toBe('');
  },
);

test('a command for a terminal that can’t start goes nowhere, neither to the next one nor, before Escape, to the agent', async () => {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  const folder = await openProject(app, 'harbour');
  // With its folder renamed away, the project has no place for a shell to start in. The terminal
  // shows an alert instead of a prompt.
  await rename(folder, `${folder}-away`);
  await app.press('Control+`');
  await write(app, 'echo one');
  await app.within('region', 'Terminals').waitFor('alert');
  // The alert is there by now, so these keys come after the failure, as "echo one" came before it.
  // Neither part may end up in the message.
  for (const key of [...'; two', 'Enter']) await app.press(key);
  expect(await message(app)).toBe('');
  // Escape ends the hold on the keyboard, and "H" and "i" are the first keys that go to the
  // message.
  for (const key of ['Escape', 'H', 'i']) await app.press(key);
  await expect.poll(() => message(app)).toBe('Hi');
  await rename(`${folder}-away`, folder);
  await app.click('button', 'New terminal');
  await write(app, 'echo "$((6*7)) in ${PWD##*/}"');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toContain('42 in harbour');
  // The new terminal is a fresh start: text meant for the failed one must not be handed on to it,
  // neither what was written before the alert nor what came after.
  expect(await shown(app)).not.toMatch(/one|two/);
});

test('a terminal that is shown again takes keys at once, and gives no program an answer twice', async () => {
  const app = await openTerminal();
  // It asks which terminal this is, and takes the answer itself.
  await write(app, "printf '\\033[c'; read -rsn 7; echo asked");
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/^asked\s/m);
  const release = await holdTerminals(app);
  await app.press('Control+`');
  // Written while the terminal is held back and without Enter, so it should simply stand behind
  // the prompt when the screen is drawn again.
  await write(app, 'echo "$((6*7)) in ${PWD##*/}"');
  await release();
  // Drawing the earlier output again brings the question with it. A second answer would land on
  // the command line, where this pattern leaves no room for it between the prompt, the command and
  // the end.
  await expect.poll(() => shown(app)).toMatch(/[$#] echo "\$\(\(6\*7\)\) in \$\{PWD##\*\/\}"\s*$/);
  await app.press('Enter');
  await expect.poll(() => shown(app)).toContain('42 in harbour');
});

test.each(['Terminal', 'Side chat'])(
  'a conversation opens with the keyboard in its message, not in the %s beside it',
  async kind => {
    const app = await openHarbour();
    await sendMessage(app, 'Hello');
    await app.waitFor('button', 'Copy reply');
    await app.click('button', 'Show right panel');
    await app.click('button', 'New tab');
    await app.click('menuitem', kind);
    // Runs in the page, where the variables of the test don't exist, so the pane is passed as an
    // argument. A terminal takes its keys in a textarea and a chat in .chat-input, which is why
    // both count.
    const hasKeyboard = (pane: string) =>
      document.activeElement!.matches(`${pane} :is(textarea, .chat-input)`);
    await app.waitUntil(hasKeyboard, '.right-pane');
    await app.within('navigation').click('button', 'New Agent');
    await app.waitFor('heading', /^What should we work on/);
    // Until then the panel still shows the tabs of the other conversation.
    await app.waitForGone('tab', kind);
    await app.within('navigation').click('button', 'Hello');
    await app.within('complementary', 'Right panel').waitFor('textbox');
    // Something in the right panel may still claim the focus after its textbox has appeared. Two
    // frames give it the chance, and the check below is made once, because a poll could succeed
    // before the claim.
    await app.evaluate(
      () => new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve))),
    );
    expect(await app.evaluate(hasKeyboard, 'main')).toBe(true);
  },
);

test('whoever presses a card that has just come writes to its agent, and not into the shell', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Side chat');
  await app.press('Control+`');
  for (const [chat, selector] of [
    [app.within('main'), 'main'],
    [app.within('region', 'Side chat'), '.side-chat'],
  ] as const) {
    let ask = () => {};
    // The executor of a promise runs at once, so ask is the real function by the time it is called
    // below. The agent's turn waits for it, which lets the test prepare everything before the card
    // comes.
    const isAsked = new Promise<void>(resolve => (ask = resolve));
    service.turn(async turn => {
      await isAsked;
      await turn.tool('run_terminal_cmd', { command: 'touch made.txt' });
    });
    await chat.type('textbox', /^Message/, 'Make a file');
    await app.press('Enter');
    await chat.type('textbox', /^Message/, 'Hlf');
    // Leaves the caret between "H" and "lf". The "a" that is pressed at the end makes "Half" only
    // if the message gets its caret back in that place.
    for (const key of ['ArrowLeft', 'ArrowLeft']) await app.press(key);
    await app.click('textbox', 'Terminal input');
    const isPressed = app.evaluate(selector => {
      const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true });
      return new Promise(resolve => {
        // The callback runs right after the change that adds the card, sooner than any click sent
        // from outside could arrive. It disconnects first, so the card is pressed once, and it
        // presses the card itself and none of its buttons.
        const changes = new MutationObserver(() => {
          const buttons = document.querySelector(`${selector} .chat-card-actions`);
          if (!buttons) return;
          changes.disconnect();
          resolve(buttons.parentElement!.dispatchEvent(press));
        });
        changes.observe(document.body, { childList: true, subtree: true });
      });
    }, selector);
    // The observer was started above and is awaited below: it has to be watching before the card
    // is let through.
    ask();
    await isPressed;
    await app.press('a');
    await expect.poll(async () => (await chat.text('textbox', /^Message/)).trim()).toBe('Half');
  }
});

test('a conversation shows the terminal again that was last in view there', async () => {
  const app = await openTerminal();
  await sendMessage(app, 'Go');
  await app.waitFor('button', 'Send message');
  // One flag for each tab, in order. [false, true] means two terminals with the second in view,
  // and returning to the conversation must not make it [true, false].
  const tabs = async () => (await app.within('tablist', 'Terminals').findAll('tab')).map(tab => tab.selected);
  await app.click('button', 'New terminal');
  await expect.poll(tabs).toEqual([false, true]);
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await app.within('navigation').click('button', 'Go');
  await expect.poll(tabs).toEqual([false, true]);
});

test('a press on the tab in view leads into its terminal or side chat, and keys stay among the tabs', async () => {
  const app = await openTerminal();
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  // Once with an empty message and once with a begun one, because a draft could draw the keyboard
  // to itself. In both rounds the command has to go to the shell and the message has to stay as it
  // was.
  for (const [word, begun] of [
    ['ebb', ''],
    ['flood', 'Half'],
  ] as const) {
    await app.type('textbox', /^Message/, begun);
    await app.click('tab', 'harbour');
    for (const key of [...`echo ${word}`, 'Enter']) await app.press(key);
    await expect.poll(() => shown(app)).toMatch(new RegExp(`^${word}`, 'm'));
    expect(await message(app)).toBe(begun);
  }
  const tab = () => app.evaluate(() => document.activeElement!.closest('[role=tab]')?.ariaLabel);
  // Unlike a press, an arrow key moves among the tabs: the focus has to stay on a tab and not drop
  // into the terminal.
  await app.evaluate(() => document.querySelector<HTMLElement>('.terminal-dock [role=tab]')!.focus());
  await app.press('ArrowRight');
  expect(await tab()).toBe('harbour');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Side chat');
  const sideChat = app.within('region', 'Side chat');
  const own = async () => (await sideChat.text('textbox', /^Message/)).trim();
  await sideChat.type('textbox', /^Message/, 'Tide');
  // Selects "Tide" before the side chat is left. If the selection were still in force on return,
  // the "s" would replace the word instead of making it "Tides".
  await app.press('Control+a');
  await app.click('textbox', 'Terminal input');
  await app.click('tab', 'Side chat');
  await app.press('s');
  // What was selected there is no more to be replaced than from elsewhere.
  await expect.poll(own).toBe('Tides');
});

/** The second is in view. `goTo` leads to one of them. */
async function openTwoConversations() {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  await sendMessage(app, 'First');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await sendMessage(app, 'Second');
  await app.waitFor('button', 'Copy reply');
  const goTo = async (title: string) => {
    // The click alone doesn't mean that the conversation has changed. The wait for its own
    // question keeps a caller from acting on the one before.
    await app.within('navigation').click('button', new RegExp(`^${title}`));
    await app.waitUntil(text => document.querySelector('.ask-bubble')?.textContent === text, title);
  };
  return { app, goTo };
}

/** Opens a terminal in which a program asks for a password. */
async function askForPassword(app: RunningApp) {
  await app.press('Control+`');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  // read -s shows nothing of what is typed, so the echo between angle brackets is what tells the
  // test which word arrived. The pattern below wants "Password:" at the very end, which the echoed
  // command doesn't have.
  await write(app, 'read -sp "Password: " word; echo "<$word>"');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
}

test.each([1, 5])(
  'a password stays with the program that asks for it, whatever is pressed beside it, on a page %i times slower',
  async rate => {
    const service = await serviceForTest();
    const app = await sharedApp({ backendUrl: service.url });
    await openProject(app, 'harbour');
    await sendMessage(app, 'Hello');
    await app.waitFor('button', 'Copy reply');
    service.turn(turn => turn.tool('run_terminal_cmd', { command: 'touch made.txt' }).then(() => {}));
    await sendMessage(app, 'Make a file');
    await app.waitFor('button', 'Run');
    await askForPassword(app);
    // Slows the page's processor by this factor, so that the keys come while the click on "Run" is
    // still being dealt with.
    await app.session.send('Emulation.setCPUThrottlingRate', { rate });
    await app.click('button', 'Run');
    for (const key of [...'harbour', 'Enter']) await app.press(key);
    await expect.poll(() => shown(app)).toContain('<harbour>');
    expect(await message(app)).toBe('');
    // The shell itself shows what is written: from there, whoever presses something of a reply goes on with the agent.
    await app.within('main').click('button', 'Copy reply');
    // Before it is known that nothing asks for a password there.
    await Promise.all([...'helo', 'ArrowLeft', 'l', 'Enter', ...'word'].map(key => app.press(key)));
    await expect.poll(() => message(app)).toBe('word');
    await app.waitFor('StaticText', 'hello');
    // The app is shared with other tests, so it gets its full speed back.
    await app.session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  },
);

test.each([1, 5])(
  'a password reaches the program that asks for it from what its user has only looked at, on a page %i times slower',
  async rate => {
    const { url: backendUrl } = await serviceForTest();
    const app = await sharedApp({ backendUrl });
    await openProject(app, 'harbour', { 'tides.txt': 'High\n', 'ships.txt': '' });
    const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
    const open = async (name: string) => {
      await app.press('Control+p');
      await write(app, name);
      // Enter takes a file from the list, so the search has to be down to a single match first.
      await expect.poll(async () => (await app.findAll('option')).length).toBe(1);
      await app.press('Enter');
      await expect.poll(focused).toBe(`${name}.txt`);
    };
    /** All keys come at once. */
    const press = async (...keys: string[]) => {
      await app.session.send('Emulation.setCPUThrottlingRate', { rate });
      await Promise.all(keys.map(key => app.press(key)));
      await app.session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    };
    /** Onto the message, only to be rid of it. */
    const pressBesideDialog = async () => {
      // The dialog lies over the page, so a click at the place of the message closes the dialog.
      // That is not yet a wish to write there, and the password has to go on reaching its program.
      await app.press('Control+p');
      await app.waitFor('dialog', /^Open a file/);
      const point = await app.evaluate(() => {
        const { x, y } = document.querySelector('.chat-input')!.getBoundingClientRect();
        return { x: x + 3, y: y + 8 };
      });
      for (const type of ['mousePressed', 'mouseReleased'])
        await app.session.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', clickCount: 1 });
      await app.waitForGone('dialog');
    };
    await open('ships');
    // A changed one stays where it is, and comes in place of the next.
    await app.press('x');
    await app.press('Control+`');
    await expect.poll(() => shown(app)).toMatch(/[$#] /);
    // Each row has the word to be entered, a way to leave the prompt, and the keys that follow at
    // once: mostly one that leads back, then the word. "five" has no such key because the click
    // beside the dialog has already led back.
    for (const [word, leave, ...keys] of [
      ['one', () => app.click('textbox', /^Message/), 'Control+`', ...'one'],
      ['two', () => open('tides'), 'Control+w', ...'two'],
      [
        'three',
        async () => {
          await app.press('Control+Shift+F');
          await expect.poll(focused).toBe('Search inside files');
        },
        'Escape',
        ...'three',
      ],
      [
        'four',
        async () => {
          await app.evaluate(() => navigator.clipboard.writeText('four'));
          await app.click('textbox', /^Message/);
        },
        'Control+`',
        'Control+Shift+V',
      ],
      ['five', pressBesideDialog, ...'five'],
      [
        'six',
        async () => {
          await app.press('Control+Shift+F');
          await expect.poll(focused).toBe('Search inside files');
        },
        'Control+w',
        ...'six',
      ],
      [
        'seven',
        async () => {
          await app.click('button', 'New terminal');
          await expect.poll(() => shown(app)).toMatch(/^\S+[$#]\s*$/);
          await open('tides');
        },
        'Control+w',
        ...'seven',
      ],
    ] as const) {
      // The clear removes the last prompt and its answer, so the anchored pattern below can match
      // this round's prompt alone.
      await write(app, 'clear; read -sp "Password: " word; echo "<$word>"');
      await app.press('Enter');
      await expect.poll(() => shown(app)).toMatch(/^Password:\s*$/);
      await leave();
      await press(...keys, 'Enter');
      // Just the program that asked prints the word in brackets. In the last row it isn't the
      // newest terminal that asked, so the older one has to be in view again and have the
      // keyboard.
      await expect.poll(() => shown(app)).toContain(`<${word}>`);
    }
    expect(await message(app)).toBe('');
    // From elsewhere, the key puts any other terminal away.
    await app.click('textbox', /^Message/);
    await press('Control+`', ...'Half');
    await app.waitFor('button', 'Show terminal panel');
    await expect.poll(() => message(app)).toBe('Half');
    // Whoever closes a tab beside what they write goes on there.
    await open('tides');
    await askForPassword(app);
    await app.click('textbox', /^Message/);
    await app.click('button', 'Close tides.txt');
    await press(...' word');
    await expect.poll(() => message(app)).toMatch(/^(?: word)?Half(?: word)?$/);
    // Or beside what they have changed, in whatever way.
    for (const key of ['Control+v', 'Tab', 'Control+z']) {
      await app.click('textbox', 'Terminal input');
      await open('ships');
      await app.press(key);
      await open('tides');
      await app.click('button', 'Close tides.txt');
      // Spreads the key's name into its characters, so "Control+v" is typed as nine plain ones.
      // Finding them in the changed file shows that it got the keyboard when the other tab closed,
      // whichever of the three keys had changed it.
      await press(...key);
      await expect.poll(() => app.text('textbox', 'ships.txt')).toContain(key);
    }
  },
);

test('whoever has looked at a file beside a program that has stopped asking goes on in what comes in its place', async () => {
  const { url: backendUrl } = await serviceForTest();
  const app = await sharedApp({ backendUrl });
  const folder = await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Side chat');
  await app.waitUntil(() => document.activeElement!.matches('.side-chat .chat-input'));
  await app.press('Control+`');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  // Turning echo off makes the program look like one that asks for a password. The file "ebb"
  // turns echo on again, and the sleep keeps the program running, so it is the echo that changes
  // and not the end of the command.
  await write(app, 'stty -echo; until [ -e ebb ]; do sleep .1; done; stty echo; sleep 99');
  await app.press('Enter');
  const hidesInput = () =>
    app.evaluate(() => {
      const { terminalId } = document.querySelector<HTMLElement>('[data-terminal-id]')!.dataset;
      return orvanteelWindow.hidesTerminalInput({ id: terminalId! });
    });
  await expect.poll(hidesInput).toBe(true);
  await app.press('Control+p');
  await write(app, 'tides');
  await expect.poll(async () => (await app.findAll('option')).length).toBe(1);
  await app.press('Enter');
  await app.waitUntil(() => document.activeElement!.ariaLabel === 'tides.txt');
  await writeFile(join(folder, 'ebb'), '');
  await expect.poll(hidesInput).toBe(false);
  // From the one key to the other, a hand takes longer than some such answers.
  await app.press('Control');
  // Each call is a full round trip to the app, so three of them give the answer that follows the
  // press of Control time to arrive before "w" is pressed.
  for (let n = 0; n < 3; n++) await hidesInput();
  await app.press('Control+w');
  await app.waitForGone('tab', 'tides.txt');
  // The input is no longer hidden, so the terminal has no claim on the keyboard. It goes to the
  // side chat, which takes the place of the closed file.
  await app.waitUntil(() => document.activeElement!.matches('.side-chat .chat-input'));
});

test('a program that asks for a password leaves the keyboard to a field that is opened, and to words that are selected', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  service.turn(turn => turn.reply('The tide is `high`.'));
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  await askForPassword(app);
  // A double click selects the word in the reply. The keyboard must not go back to the prompt now,
  // or Control+c would interrupt the program instead of copying, and the check of "Password:"
  // below would fail.
  await app.click('StaticText', 'high', { count: 2 });
  await app.press('Control+c');
  await expect.poll(() => app.evaluate(() => navigator.clipboard.readText())).toBe('high');
  expect(await shown(app)).toMatch(/Password:\s*$/);
  await app.click('textbox', 'Terminal input');
  await app.within('main').click('button', 'Edit message');
  await app.press('!');
  await expect.poll(() => app.text('textbox', /^Edit message/)).toContain('Hello!');
});

test('a program that asks for a password gets what is written in its conversation, and nothing of what is for another', async () => {
  const { app, goTo } = await openTwoConversations();
  await askForPassword(app);
  await goTo('First');
  await goTo('Second');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
  const openTides = async () => {
    await app.press('Control+p');
    await write(app, 'tides');
    await expect.poll(async () => (await app.findAll('option')).length).toBe(1);
    await app.press('Enter');
    await app.waitUntil(() => document.activeElement!.ariaLabel === 'tides.txt');
  };
  await openTides();
  // Closing the file and the password are sent in one go, so the program has to get the keyboard
  // back without losing the first letters.
  await Promise.all(['Control+w', ...'harbour', 'Enter'].map(key => app.press(key)));
  await expect.poll(() => shown(app)).toContain('<harbour>');
  // Also if the file was open before, and the other conversation has such a program of its own.
  const ask = async () => {
    await write(app, 'clear; read -sp "Password: " word; echo "<$word>"');
    await app.press('Enter');
    await expect.poll(() => shown(app)).toMatch(/^Password:\s*$/);
  };
  await goTo('First');
  await app.press('Control+`');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  await ask();
  await goTo('Second');
  // The answer from before marks this terminal as the second conversation's own, so the next
  // question is asked in the right one.
  await expect.poll(() => shown(app)).toContain('<harbour>');
  await app.click('textbox', 'Terminal input');
  await ask();
  await openTides();
  await goTo('First');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
  await app.click('textbox', 'Terminal input');
  await goTo('Second');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
  // Programs in both conversations are asking at this point. The file was open in this one before
  // the visit to the other, and closing it has to lead to the program here.
  await app.click('button', 'Close tides.txt');
  await Promise.all([...'tide', 'Enter'].map(key => app.press(key)));
  await expect.poll(() => shown(app)).toContain('<tide>');
  await write(app, 'clear; read -sp "Password: " word');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/^Password:\s*$/);
  // A plain click and not goTo, which would wait for the change. The letters are sent at once and
  // must go to the conversation that was chosen, not to the password that was on the screen
  // before.
  await app.within('navigation').click('button', /^First/);
  await Promise.all([...'word'].map(key => app.press(key)));
  await app.waitUntil(() => document.querySelector('.ask-bubble')?.textContent === 'First');
  await expect.poll(() => message(app)).toBe('word');
});

test('after a look at another conversation a password reaches its program, unless its user has begun to write', async () => {
  const { app, goTo } = await openTwoConversations();
  const hasKeyboard = (label: RegExp) =>
    expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toMatch(label);
  await askForPassword(app);
  // Each row says what the user does in the first conversation, what they do back in the second,
  // and who has the keyboard then. Doing nothing leads to the password; a key in the one or a
  // click on the message in the other leaves it with the message.
  for (const [inFirst, inSecond, expected] of [
    [() => {}, () => {}, /^Terminal input/],
    [() => app.press('x'), () => {}, /^Message/],
    [() => {}, () => app.click('textbox', /^Message/), /^Message/],
  ] as const) {
    await app.click('textbox', 'Terminal input');
    await goTo('First');
    await hasKeyboard(/^Message/);
    await inFirst();
    await goTo('Second');
    await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
    await inSecond();
    await hasKeyboard(expected);
  }
  // Here the draft was begun before the terminal was entered. Returning to the conversation then
  // favours the draft, so the "!" completes "Half!" and doesn't go to the password.
  await app.type('textbox', /^Message/, 'Half');
  await app.click('textbox', 'Terminal input');
  await goTo('First');
  await goTo('Second');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
  await app.press('!');
  await expect.poll(() => message(app)).toBe('Half!');
});

test('the terminal’s key leads back to a password’s prompt in a tab, and from there opens the panel below', async () => {
  const app = await openHarbour();
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Terminal');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  // Asks twice, so that a prompt is still open when the terminal's key is pressed the second time,
  // now from within the terminal.
  await write(app, 'read -sp "Password: " word; echo "<$word>"; read -sp "Again: " word');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toMatch(/Password:\s*$/);
  await app.click('textbox', /^Message/);
  // Pressed from the message, the key leads into the tab that asks, with the password close behind
  // it, instead of opening the panel below.
  await Promise.all(['Control+`', ...'harbour', 'Enter'].map(key => app.press(key)));
  await expect.poll(() => shown(app)).toContain('<harbour>');
  await app.press('Control+`');
  await app.waitFor('region', 'Terminals');
  await app.waitUntil(() => document.activeElement!.matches('.terminal-dock *'));
});

test('Enter pressed twice after “exit” sends no half message, in the conversation or beside it', async () => {
  const app = await openHarbour();
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  const exit = async () => {
    await expect.poll(() => shown(app)).toMatch(/[$#] /);
    await write(app, 'exit');
    await app.press('Enter');
    // The focus moves to the message when the shell has ended. Waiting for that makes sure that
    // the second Enter meets the draft, which it must not send.
    await app.waitUntil(() => document.activeElement!.matches('.chat-input'));
    await app.press('Enter');
  };
  await app.type('textbox', /^Message/, 'Half');
  await app.press('Control+`');
  await exit();
  expect(await message(app)).toBe('Half');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Side chat');
  const sideChat = app.within('region', 'Side chat');
  await sideChat.type('textbox', /^Message/, 'Half');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Terminal');
  // The same in the right panel, where the side chat next to the closed terminal has a draft of
  // its own to lose.
  await exit();
  expect((await sideChat.text('textbox', /^Message/)).trim()).toBe('Half');
});
