/*
 * Runs the transcript in a gallery page and checks what it draws, where the view rests and what
 * its buttons post. One app, started before the first test, serves all of them, so each test
 * begins with show(), which loads the page it needs and waits for the rows. Functions handed to
 * evaluate and waitUntil run in the page and can't see this module's variables; values from here
 * go along as arguments. What the page posts is read back from its output element.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';

declare const setCount: (count: number) => void;
declare const ask: () => void;

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp({ program: GALLERY });
  await app.resize(1000, 1000);
});
afterAll(() => app.close());

async function show(page: string) {
  await app.reload(`location.hash = '${page}'`);
  await app.waitUntil(() => document.querySelector('.transcript-rows') !== null);
}
const said = (text: string) =>
  app.waitUntil(expected => document.querySelector('output')!.textContent === expected, text);
/**
 * The void keeps the assigned number from coming back as the result. The browser limits scrollTop
 * to what can be scrolled, so 1e6 simply means the end.
 */
const scrollTo = (top: number) =>
  app.evaluate(top => void (document.querySelector('.transcript')!.scrollTop = top), top);
const rowCount = () => app.evaluate(() => document.querySelectorAll('[data-message-key]').length);
/**
 * The typed answer is ' x ' with blanks around it; here and in the posted labels it must be 'x'.
 */
const answered = 'Which ones? A, B, x';

test('a long list draws only the rows near the view', async () => {
  await show('many/39');
  // At 39 rows every row is still drawn. The test on leaving rows out starts from this same
  // length, so both depend on where that limit lies.
  await expect.poll(rowCount).toBe(39);
  await show('many/200');
  await app.waitUntil(() => document.querySelectorAll('[data-message-key]').length === 9);
  const spacer = () =>
    app.evaluate("document.querySelector('.transcript-section:last-child').lastElementChild.style.height");
  await expect.poll(spacer).toBe('35144px');

  await scrollTo(1e6);
  // Rows count from 0, so file-199.ts is in the last of 200 and file-99.ts in the last of 100.
  await app.waitFor('button', 'file-199.ts');
  // Rows that go take the view with them to the new end.
  await app.evaluate(() => setCount(100));
  await app.waitFor('button', 'file-99.ts');
});

test('a screen reader goes from one of the messages to the next, also to those out of view, and keeps its place', async () => {
  await show('many/200/10');
  // Headings are there for questions in rows that aren't drawn too: 200 rows with a question at
  // every tenth make 20.
  await expect.poll(async () => (await app.findAll('heading', /^Question/)).length).toBe(20);
  const isDrawn = 'document.querySelector(\'[data-message-key="id:row-50"]\') !== null';
  // Row 50 must be missing at first, or the wait for it below would prove nothing.
  expect(await app.evaluate(isDrawn)).toBe(false);
  await app.evaluate(() => {
    const headings = [...document.querySelectorAll('.transcript [role=heading]')];
    const heading = headings.find(({ textContent }) => textContent === 'Question 50')!;
    heading.scrollIntoView();
    // Keeps this very element in a page global, so that a later call can ask about the same node
    // and not about a new one with equal text.
    Object.assign(globalThis, { heading });
  });
  await app.waitUntil(isDrawn);
  // A screen reader holds on to the node. If drawing the row replaced it, isConnected would be
  // false and the reader's place lost.
  expect(await app.evaluate('heading.isConnected')).toBe(true);
  expect(await app.findAll('heading', 'Question 50')).toHaveLength(1);
});

test('the view stays where it is when the list begins to leave rows out', async () => {
  await show('many/39');
  await app.evaluate(() => {
    const style = new CSSStyleSheet();
    // A fixed height makes the positions predictable: at 80 px a row, 1700 px is a little over 21
    // rows down, which brings row-22 near the top of the view.
    style.replaceSync('.many-rows .transcript-row { height: 80px !important }');
    document.adoptedStyleSheets.push(style);
  });
  await scrollTo(1700);
  const top = () =>
    app.evaluate('document.querySelector(\'[data-message-key="id:row-22"]\')?.getBoundingClientRect().top');
  const before = await top();
  await app.evaluate(() => setCount(45));
  // More rows exist now, yet fewer than 39 are drawn: only then has the list begun to leave rows
  // out, and only then does comparing the position say anything.
  await app.waitUntil(() => document.querySelectorAll('[data-message-key]').length < 39);
  expect(await top()).toBe(before);
});

test('half an answer stays while its question is out of view, and the answers when it is drawn again', async () => {
  await show('many/30');
  await app.evaluate(() => ask());
  // B is pressed before A on purpose. The posted ids keep the order of pressing, b then a, while
  // the labels come as A, B, x.
  for (const option of ['B', 'A', 'Other (please specify)']) await app.click('button', option);
  await app.type('textbox', 'Type your answer…', ' x ');
  // From here on the list leaves rows out.
  await app.evaluate(() => setCount(200));
  await app.waitUntil(() => document.querySelectorAll('[data-message-key]').length < 20);
  await scrollTo(1e6);
  await app.waitFor('button', 'file-199.ts');
  await app.click('button', 'Continue ↩');
  await said('{"which":{"selected_option_ids":["b","a"],"selected_labels":["A","B","x"]}}');

  await scrollTo(1e6);
  // Once the first row is gone, scrolling to 0 has to draw the start of the list anew instead of
  // showing what was still there.
  await app.waitForGone('button', 'file-0.ts');
  await app.waitUntil("!document.querySelector('.questions-card')");
  await scrollTo(0);
  await app.waitUntil(text => document.querySelector('.answers')?.textContent === text, answered);
});

test.each([
  ['commands', 'Run', { type: 'terminalCommandResponse', decision: 'allow' }],
  ['commands', 'Skip', { type: 'terminalCommandResponse', decision: 'reject' }],
  ['commands', 'Allow list', { type: 'terminalCommandAllowList', command: 'npm test -- upload' }],
  ['tools', 'Run tool', { type: 'mcpToolResponse', decision: 'allow' }],
  ['tools', 'Allow session', { type: 'mcpToolAllowSession' }],
  ['tools', 'Cancel', { type: 'mcpToolResponse', decision: 'reject' }],
])('in %s, "%s" answers for the row and its conversation', async (section, button, message) => {
  await show(`rows/${section}`);
  await app.click('button', button);
  // An empty output is falsy, so waitUntil goes on until something was posted and then returns
  // that text for parsing.
  const posted = JSON.parse(await app.waitUntil(() => document.querySelector('output')!.textContent));
  expect(posted).toEqual({ ...message, id: expect.stringMatching(/-pending$/), sessionId: 'gallery' });
});

test('a reply names files that open, and shows its code in the colours of the theme', async () => {
  await show('rows/replies');
  await app.waitFor('cell', 'cable & Wi\u2011Fi');
  await app.click('button', 'src/upload.ts');
  await said('{"type":"openFile","path":"src/upload.ts"}');
  const colour = () =>
    app.waitUntil(() => {
      // The word has a span of its own only once the code is coloured; until then this gives null
      // and the wait goes on.
      const word = document.querySelector('.code-block .line span');
      return word && getComputedStyle(word).color;
    });
  const dark = await colour();
  await show('rows/replies/light');
  expect(await colour()).not.toBe(dark);
});

test('"Copied." shows only when the text has reached the clipboard', async () => {
  await show('rows/commands');
  const note = () => app.evaluate("document.querySelector('.copied-note').textContent");
  const copy = "document.querySelector('.terminal-card [aria-label=Copy]').click()";
  // This puts an own property over the browser's method. Deleting it further down uncovers the
  // real one again.
  await app.evaluate(`navigator.clipboard.writeText = () => Promise.reject(new Error('refused')); ${copy}`);
  // No event tells that a note did not appear, so a wrong one gets 50 ms to show itself.
  await app.evaluate('new Promise(resolve => setTimeout(resolve, 50))');
  expect(await note()).toBe('');
  await app.evaluate(`delete navigator.clipboard.writeText; ${copy}`);
  await app.waitUntil("document.querySelector('.copied-note').textContent === 'Copied.'");
});

test.each(['slate', 'ocean', 'light'])(
  'every text can be read on its ground in the theme %s',
  async theme => {
    for (const section of ['replies', 'edits', 'commands', 'tools', 'decisions', 'accounts']) {
      await show(`rows/${section}/${theme}`);
      // Code gets its colours a moment later.
      if (section === 'edits')
        await app.waitUntil(() => document.querySelector('.diff-row-add span') !== null);
      // Comparing with an empty list makes a failure print each faint text with its contrast.
      expect(await app.evaluate(faintTexts)).toEqual([]);
    }
  },
);

test('the view stays where its reader is while rows of unknown height come into it', async () => {
  await show('long');
  await app.waitUntil(() => document.querySelector('[data-message-key="id:reply"]') !== null);
  const wheel = () =>
    app.session.send('Input.dispatchMouseEvent', {
      type: 'mouseWheel',
      x: 500,
      y: 300,
      deltaX: 0,
      deltaY: -400,
    });
  // Up, so that it no longer follows the end; then to rows that were never drawn.
  await wheel();
  await scrollTo(300_000);
  // The point may lie between two rows; null then keeps the wait going. Key and top are plain
  // values, so they can go back into the page later.
  const rowInView = () =>
    app.waitUntil(() => {
      const row = document.elementFromPoint(400, 300)?.closest<HTMLElement>('[data-message-key]');
      return row ? { key: row.dataset.messageKey!, top: row.getBoundingClientRect().top } : null;
    });
  for (let step = 0; step < 8; step++) {
    const before = (await rowInView())!;
    await wheel();
    const moved = await app.waitUntil(({ key, top }) => {
      const now = document.querySelector(`[data-message-key="${CSS.escape(key)}"]`);
      // The wheel turns 400 px up, so the same row must move 400 px down, give or take 5. If a row
      // drawn above differs from its assumed height and the view isn't corrected, the difference
      // shows up here.
      const distance = now!.getBoundingClientRect().top - top;
      return distance > 395 && distance;
    }, before);
    expect(moved).toBeLessThan(405);
  }
});

/** The texts with less contrast than 4.5:1. Runs in the page. */
function faintTexts() {
  const partsOf = (colour: string) => {
    // Computed colours read like rgb(1, 2, 3) or rgba(1, 2, 3, 0.5); without a fourth number the
    // colour is opaque.
    const [red = 0, green = 0, blue = 0, alpha = 1] = colour.match(/[\d.]+/g)!.map(Number);
    return { rgb: [red, green, blue], alpha };
  };
  // Relative luminance as WCAG defines it: 0 for black, 1 for white.
  const luminance = (rgb: number[]) => {
    const [red, green, blue] = rgb.map(part => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    }) as [number, number, number];
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  // Goes up through the parents to the first opaque background and blends the others over it on
  // the way back; above the root it takes white. Black at alpha 0.5 on white gives 0 * 0.5 + 255 *
  // 0.5 = 127.5.
  const groundOf = (element: Element | null): number[] => {
    if (!element) return [255, 255, 255];
    const { rgb, alpha } = partsOf(getComputedStyle(element).backgroundColor);
    if (alpha === 1) return rgb;
    return groundOf(element.parentElement).map((below, index) => rgb[index]! * alpha + below * (1 - alpha));
  };
  const faint = new Set<string>();
  const texts = document.createTreeWalker(document.querySelector('.transcript-rows')!, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const element = texts.currentNode.parentElement!;
    // What can't be pressed may be faint, and the letters of a moving text are a picture.
    if (!texts.currentNode.textContent!.trim() || element.closest(':disabled, .loading-wave-text')) continue;
    const [dark, light] = [partsOf(getComputedStyle(element).color).rgb, groundOf(element)]
      .map(luminance)
      .sort((a, b) => a - b) as [number, number];
    // Black on white gives 1.05 / 0.05 = 21, equal colours give 1. Sorting first makes the result
    // the same for light text on dark.
    const contrast = (light + 0.05) / (dark + 0.05);
    if (contrast < 4.5) faint.add(`${contrast.toFixed(2)} ${element.className}: ${element.textContent}`);
  }
  return [...faint];
}
