import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { Turn } from '../service/turn.ts';
import { serviceForTest } from '../service/forTests.ts';

declare const watched: { moved: string[]; emptyFrames: number; isOver: boolean };

async function launch() {
  const service = await serviceForTest({ pace: 10 });
  const app = await sharedApp({ backendUrl: service.url });
  await app.resize(1200, 700);
  await openProject(app, 'harbour', { 'a.ts': 'const a = 1;\n', 'b.ts': 'b\n', 'c.ts': 'c\n' });
  return { app, service };
}

const longReply = (word: string) => async (turn: Turn) => {
  turn.reply(Array.from({ length: 20 }, (_, index) => `${word} paragraph ${index}.`).join('\n\n'));
};

/** Looks at every frame from now on: which texts of the transcript move, other than up as the end is followed, and
 *  whether there is nothing to see. */
function watchTexts(app: RunningApp) {
  return app.evaluate(() => {
    const result = { moved: [] as string[], emptyFrames: 0, isOver: false };
    Object.assign(globalThis, { watched: result });
    let before = new Map<Node, { top: number; left: number }>();
    let scrolledBefore = 0;
    const look = () => {
      const transcript = document.querySelector('.transcript');
      const now: typeof before = new Map();
      const texts = document.createTreeWalker(
        transcript ?? document.createElement('p'),
        NodeFilter.SHOW_TEXT,
      );
      const range = document.createRange();
      const scrolled = transcript?.scrollTop ?? 0;
      for (let text = texts.nextNode(); text; text = texts.nextNode()) {
        // These scroll in themselves.
        if (text.parentElement!.closest('.tool-activity-stream, .reasoning-text')) continue;
        range.selectNodeContents(text);
        const place = range.getClientRects()[0];
        if (!place) continue;
        now.set(text, place);
        const last = before.get(text);
        if (!last) continue;
        const down = place.top - last.top;
        const moves = Math.abs(down + scrolled - scrolledBefore) > 1 || down > 1;
        if (moves || Math.abs(place.left - last.left) > 1) result.moved.push(`${text.nodeValue} by ${down}`);
      }
      if (now.size === 0) result.emptyFrames++;
      before = now;
      scrolledBefore = scrolled;
      if (!result.isOver) requestAnimationFrame(look);
    };
    look();
  });
}

const whatMoved = (app: RunningApp) =>
  app.evaluate(() => {
    watched.isOver = true;
    return watched;
  });

test('no text moves while the agent thinks, searches, runs commands and writes', async () => {
  const { app, service } = await launch();
  service.turn(longReply('First'));
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  service.turn(async turn => {
    await turn.think('Let me look around first.');
    await turn.say('I look at the files.');
    await turn.tools(['a.ts', 'b.ts', 'c.ts'].map(file => ['read_file', { target_file: file }]));
    await turn.say('Now the tests.');
    await turn.tool('run_terminal_cmd', { command: 'seq 9; sleep 0.2' });
    await turn.pause(300);
    await turn.say('They pass.');
    turn.reply();
  });
  await watchTexts(app);
  await sendMessage(app, 'Go on');
  await app.click('button', 'Run');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Explored 3 files[^]*They pass\./);
  await app.waitFor('button', 'Send message');
  expect(await whatMoved(app)).toMatchObject({ moved: [], emptyFrames: 0 });
});

test('no text moves when a failed message is tried again', async () => {
  const { app, service } = await launch();
  service.turn(longReply('First'));
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  service.turn({ status: 500, body: { error: 'Overloaded' } });
  await sendMessage(app, 'Go on');
  await app.waitFor('button', 'Retry');
  service.turn(async turn => {
    await turn.pause(100);
    await turn.say('It works.');
    turn.reply();
  });
  await watchTexts(app);
  await app.click('button', 'Retry');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('It works.');
  expect((await whatMoved(app)).moved).toEqual([]);
});

test('the room that folded steps leave closes with another size of the window, and when the turn ends', async () => {
  const { app, service } = await launch();
  const room = () =>
    app.evaluate(() => {
      const bottomOf = (selector: string) => document.querySelector(selector)!.getBoundingClientRect().bottom;
      return Math.round(bottomOf('.transcript') - bottomOf('.transcript-rows'));
    });
  service.turn(longReply('First'));
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  const lookAround = async (turn: Turn) => {
    await turn.tools(Array.from({ length: 9 }, () => ['read_file', { target_file: 'a.ts' }]));
    await turn.say('There is little.');
  };
  let goOn = () => {};
  const isLookedAt = new Promise<void>(resolve => (goOn = resolve));
  service.turn(async turn => {
    await lookAround(turn);
    await isLookedAt;
    turn.reply();
  });
  await sendMessage(app, 'Go on');
  await expect.poll(room).toBeGreaterThan(110);
  await app.resize(1000, 700);
  await expect.poll(room).toBe(0);

  goOn();
  await app.waitFor('button', 'Send message');
  service.turn(async turn => {
    await lookAround(turn);
    turn.reply();
  });
  await sendMessage(app, 'Once more');
  await app.waitFor('button', 'Stop response');
  await app.waitFor('button', 'Send message');
  await expect.poll(room).toBe(0);
});

test('sending shows the message and what follows; another conversation replaces this one without a gap', async () => {
  const { app, service } = await launch();
  service.turn(longReply('First'));
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  const isShown = (text: string) =>
    app.waitUntil(text => {
      const row = [...document.querySelectorAll('.transcript-row')].find(each =>
        each.textContent!.includes(text),
      );
      const view = document.querySelector('.transcript')!.getBoundingClientRect();
      return row !== undefined && row.getBoundingClientRect().bottom <= view.bottom;
    }, text);
  await app.wheel('log', 'Conversation', -2000);
  await app.waitFor('button', 'Jump to latest');
  service.turn(longReply('Second'));
  await sendMessage(app, 'Go on');
  await isShown('Second paragraph 19.');

  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  service.turn(longReply('Third'));
  await sendMessage(app, 'Elsewhere');
  await app.waitFor('button', 'Copy reply');
  await watchTexts(app);
  await app.click('button', /^Begin/);
  await isShown('Second paragraph 19.');
  expect((await whatMoved(app)).emptyFrames).toBe(0);
});

/** Notes a value in every frame from now on, as it is painted. */
function watchFrames(app: RunningApp, look: () => string) {
  return app.evaluate(`{
    const seen = (globalThis.seen = new Set());
    const probe = document.body.appendChild(document.createElement('div'));
    probe.style.cssText = 'position: fixed; height: 1px';
    // Observers are told before a frame is painted, this one after those of the page.
    new ResizeObserver(() => seen.add((${String(look)})())).observe(probe);
    const next = width => {
      probe.style.width = width + 'px';
      requestAnimationFrame(() => next(width + 1));
    };
    next(1);
  }`);
}

const whatWasSeen = async (app: RunningApp) => {
  await app.evaluate(async () => {
    const moving = () => document.getAnimations().filter(motion => motion instanceof CSSTransition);
    // One that begins anew on its way ends the one before.
    while (moving().length > 0) await Promise.allSettled(moving().map(({ finished }) => finished));
  });
  return app.evaluate<[], string[]>('[...seen]');
};

/** No link can break, as its two halves would have different places. */
const wordsAndLinks = (turn: Turn) =>
  turn.reply(
    Array.from({ length: 30 }, (_, index) => `${'Many words. '.repeat(20)} [File${index}](a.ts).`).join(
      '\n\n',
    ),
  );

test('while another conversation takes its time to open, this one stays in view', async () => {
  const { app } = await launch();
  for (const name of ['First', 'Second']) {
    await sendMessage(app, name);
    await app.waitFor('button', 'Copy reply');
    if (name === 'Second') break;
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in harbour?');
  }
  await watchFrames(app, () => document.querySelector('.ask-bubble')?.textContent ?? 'nothing');
  await app.evaluate(() => {
    const row = document.querySelector<HTMLElement>('.sidebar-row-main[aria-label^="First"]')!;
    setTimeout(() => row.click(), 300);
  });
  // The main process has no time for it.
  process.kill(app.pid, 'SIGSTOP');
  await sleep(800);
  process.kill(app.pid, 'SIGCONT');
  await app.waitUntil(() => document.querySelector('.ask-bubble')?.textContent === 'First');
  expect(await whatWasSeen(app)).toEqual(['Second', 'First']);
});

test('what is read stays where it is while a panel opens and closes beside it', async () => {
  const { app, service } = await launch();
  service.turn(wordsAndLinks);
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  // The last words are still followed.
  const wayToEnd = () =>
    app.evaluate(() => {
      const view = document.querySelector('.transcript')!;
      return Math.round(view.scrollHeight - view.scrollTop - view.clientHeight);
    });
  await expect.poll(wayToEnd).toBe(0);
  await watchFrames(app, () => {
    const link = [...document.querySelectorAll('.transcript a')].find(each => each.textContent === 'File25')!;
    return String(Math.round(link.getBoundingClientRect().top));
  });
  await app.click('link', 'File25');
  await app.click('button', 'Hide panel');
  await app.waitFor('button', /^Show right panel/);
  expect(await whatWasSeen(app)).toHaveLength(1);
});

test('beside the overview, the text gets its new width in one step when a panel opens and closes', async () => {
  const { app, service } = await launch();
  await app.resize(1440, 700);
  service.turn(wordsAndLinks);
  await sendMessage(app, 'Begin');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show overview');
  const leftOfText = () =>
    app.evaluate(() => document.querySelector('.transcript-rows')!.getBoundingClientRect().left);
  await expect.poll(leftOfText).toBe(364);
  await watchFrames(app, () => {
    const { left, width } = document.querySelector('.transcript-rows')!.getBoundingClientRect();
    // Beside the overview it begins at 364, beside the panel at 276.
    return left > 364 ? 'away from both places' : String(width);
  });
  await app.click('button', /^Show right panel/);
  await app.waitFor('button', 'Hide panel');
  expect(await whatWasSeen(app)).toEqual(['760', '456']);
  await app.click('button', 'Hide panel');
  await app.waitFor('complementary', 'Overview');
  expect(await whatWasSeen(app)).toEqual(['760', '456']);
});

test('another conversation comes with its panels; nothing glides', async () => {
  const { app, service } = await launch();
  await app.resize(1400, 700);
  await app.click('button', 'Show overview');
  for (const name of ['First', 'Second']) {
    service.turn(wordsAndLinks);
    await sendMessage(app, name);
    await app.waitFor('button', 'Copy reply');
    if (name === 'Second') break;
    await app.click('link', 'File29');
    await app.click('button', 'Show terminal panel');
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in harbour?');
  }
  await watchFrames(app, () => {
    const rows = document.querySelector('.transcript-rows')!;
    const { width, height } = rows.getBoundingClientRect();
    return `${rows.querySelector('.ask-bubble')!.textContent} ${width} ${height}`;
  });
  await app.click('button', /^First/);
  await app.waitFor('button', 'Hide panel');
  await app.click('button', /^Second/);
  await app.waitFor('button', /^Show right panel/);
  expect(await whatWasSeen(app)).toHaveLength(2);
});

test('a long message or code is read from its beginning when it is opened, and the next reply is followed again', async () => {
  const { app, service } = await launch();
  await app.click('textbox', /^Message/);
  const lines = Array.from({ length: 100 }, (_, index) => `Line ${index}`);
  await app.session.send('Input.insertText', { text: lines.join('\n') });
  service.turn(turn => turn.reply('Read.'));
  await app.press('Enter');
  await app.waitFor('button', 'Copy reply');
  const place = () => app.evaluate(() => document.querySelector('.ask-bubble')!.getBoundingClientRect().top);
  const before = await place();
  await app.click('button', 'Show more');
  // The way down is offered once all has come to rest.
  await app.waitFor('button', 'Jump to latest');
  expect(await place()).toBe(before);

  service.turn(turn => turn.reply(`\`\`\`\n${lines.join('\n')}\n\`\`\``));
  await sendMessage(app, 'Again');
  await app.waitForGone('button', 'Jump to latest');
  await app.click('button', '… (expand)');
  await app.waitFor('button', 'Jump to latest');
});

test('questions and the sidebar are worked by keyboard alone', async () => {
  const { app, service } = await launch();
  const focused = () => app.evaluate(() => document.activeElement!.textContent);
  service.turn(async turn => {
    const options = ['Pier', 'Quay'].map(label => ({ id: label, label }));
    const { answers } = await turn.tool('AskQuestions', {
      questions: [
        { id: 'one', prompt: 'Which?', options },
        { id: 'two', prompt: 'And then?', options: [...options, { id: 'Mole', label: 'Mole' }] },
        { id: 'three', prompt: 'And last?', options },
      ],
    });
    turn.reply(['one', 'two', 'three'].map(id => answers[id].selected_labels).join(' and '));
  });
  await sendMessage(app, 'Ask me');
  // Nobody answers before they have read.
  await app.waitFor('button', 'Skip');
  await app.click('button', 'Quay');
  expect(await focused()).toBe('Continue');
  const cardHeight = () =>
    app.evaluate(() => document.querySelector<HTMLElement>('.questions-card')!.offsetHeight);
  const height = await cardHeight();
  await app.press('Enter');
  expect(await focused()).toMatch(/Pier/);
  // Though there are more options now, the buttons have stayed where they were.
  expect(await cardHeight()).toBe(height);
  await app.click('button', 'Other (please specify)');
  await app.type('textbox', 'Type your answer…', 'Shore');
  await app.press('Enter');
  // That key has chosen nothing there.
  expect(await focused()).toMatch(/Pier/);
  await app.press('Enter');
  expect(await focused()).toBe('Continue ↩');
  await app.press('Enter');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Quay and Shore and Pier');

  await app.evaluate("document.querySelector('.account-button').focus()");
  await app.press('Shift+Tab');
  await app.press('End');
  expect(await focused()).toMatch(/^Ask me/);
  await app.press('ArrowRight');
  expect(await app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Pin conversation');
  await app.press('ArrowUp');
  expect(await focused()).toBe('harbour');
  await app.press('Tab');
  expect(await app.evaluate(() => document.activeElement!.className)).toBe('account-button');
});
