import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { InlineImage, MessageReference, TabMention } from '../../src/protocol/conversation/messages.ts';
import { launchApp, type RunningApp } from '../driver.ts';

/** Of the page that `editor/main.tsx` makes. */
declare const seen: {
  editor: {
    text: string;
    caret: number;
    element: HTMLElement;
    mentions: TabMention[];
    references: MessageReference[];
    selectedText: string;
    fill(content: { text: string; mentions?: TabMention[]; references?: MessageReference[] }): void;
    clear(): void;
    insertMention(start: number, end: number, mention: TabMention): void;
    append(reference: MessageReference, text: string): void;
    markUnavailable(slugs: string[] | null, ids: string[] | null): string[];
  };
  prepareImageAttachment(file: File): Promise<InlineImage>;
  changes: string[];
  keys: string[];
  posted: unknown[];
  actions: string[];
};

const root = join(import.meta.dirname, '../..');
const releaseNotes = { fileName: 'release notes.md', fullPath: 'docs/release notes.md' };
const fix: MessageReference = { kind: 'command', slug: 'fix', label: 'fix' };

let app: RunningApp;
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'editor-'));
  await build({
    configFile: join(root, 'vite.config.ts'),
    root: join(import.meta.dirname, 'editor'),
    logLevel: 'error',
    build: { outDir: folder },
  });
  app = await launchApp({
    program: join(root, 'dist/testing/drawn.js'),
    env: { ORVANTEEL_TEST_PAGE: join(folder, 'index.html') },
  });
});
afterAll(async () => {
  await app.close();
  await rm(folder, { recursive: true });
});
beforeEach(async () => {
  await app.reload();
  await app.waitUntil(() => seen.editor.element.isConnected);
});

const type = (text: string) => app.type('textbox', 'Message', text);
const text = () => app.evaluate(() => seen.editor.text);
const fill = (content: object) =>
  app.evaluate(content => seen.editor.fill(content as { text: string }), content);
const mentionAtCaret = (mention: TabMention) =>
  app.evaluate(chosen => seen.editor.insertMention(seen.editor.caret, seen.editor.caret, chosen), mention);
async function press(...keys: string[]) {
  for (const key of keys) await app.press(key);
}

test('a mentioned file with blanks in its name stays mentioned, whatever is written beside it', async () => {
  await type('');
  await mentionAtCaret(releaseNotes);
  await type('ok');
  await expect.poll(text).toBe('@release notes.md ok');
  await press('Control+ArrowLeft', 'Backspace');
  await app.session.send('Input.insertText', { text: ', ' });
  await expect.poll(text).toBe('@release notes.md, ok');
  await expect.poll(() => app.evaluate(() => seen.editor.mentions)).toEqual([releaseNotes]);
  expect(
    await app.waitUntil(() => document.querySelector<HTMLImageElement>('.file-chip img')!.naturalWidth),
  ).toBeGreaterThan(0);

  await fill({ text: await text(), mentions: [releaseNotes] });
  await expect.poll(text).toBe('@release notes.md, ok');
  await expect.poll(() => app.findAll('group', 'File release notes.md')).toHaveLength(1);
});

test('Backspace removes first the blank behind a chip, then the chip; undo and redo go through every step', async () => {
  await type('run /f');
  await press('Enter');
  await type('now');
  await expect.poll(text).toBe('run /fix now');
  await press('Control+Z', 'Backspace');
  await expect.poll(text).toBe('run /fix');
  await press('Backspace');
  await expect.poll(text).toBe('run ');
  await press('Control+Z');
  await expect.poll(() => app.evaluate(() => seen.editor.references)).toEqual([{ ...fix, occurrence: 0 }]);
  await press('Control+Shift+Z');
  await expect.poll(text).toBe('run ');
});

test('one can write in front of a chip that begins a line', async () => {
  await fill({ text: '@release notes.md one\n@release notes.md two', mentions: [releaseNotes] });
  await press('Home', 'a', 'End', 'b');
  await expect.poll(text).toBe('@release notes.md one\na@release notes.md twob');
  await press('Control+Home', 'Shift+Enter', 'End', 'c', 'Control+Home', 'd');
  await expect.poll(text).toBe('d\n@release notes.md onec\na@release notes.md twob');
  await press('ArrowRight', 'Backspace', 'Delete');
  await expect.poll(text).toBe('donec\na@release notes.md twob');
  await fill({ text: ' @release notes.md', mentions: [releaseNotes] });
  await press('ArrowLeft', 'ArrowLeft');
  await app.evaluate(() => navigator.clipboard.writeText('one\n'));
  await press('Control+V');
  await expect.poll(text).toBe(' one\n@release notes.md ');
  await press('Control+Z', 'Control+Z', 'Delete');
  await expect.poll(text).toBe('');
});

test('a chip that is deleted as a word leaves its line as it is', async () => {
  await fill({ text: 'one\n\n/fix', references: [fix] });
  await press('Control+Backspace');
  await expect.poll(text).toBe('one\n\n');
  await press('a');
  await expect.poll(text).toBe('one\n\na');
});

test('a chip opens what it stands for, and goes with its blank when its button is pressed', async () => {
  await fill({
    text: 'first /fix then /review',
    references: [fix, { kind: 'skill', id: 's1', slug: 'review' }],
  });
  await app.click('group', 'Command /fix');
  await app.click('group', 'Skill review');
  await expect
    .poll(() => app.evaluate(() => seen.posted))
    .toEqual([
      { type: 'openCommand', slug: 'fix' },
      { type: 'openSkill', id: 's1' },
    ]);
  await app.click('button', 'Remove /fix');
  await expect.poll(text).toBe('first then /review ');
  expect(await app.evaluate(() => seen.editor.markUnavailable(['fix'], ['other']))).toEqual(['review']);
});

test('chips are copied as their text, and pasted text stays text without formatting', async () => {
  await fill({ text: 'a /fix\nb', references: [fix] });
  await press('Control+A', 'Control+X');
  await expect.poll(text).toBe('');
  await press('Control+V');
  await expect.poll(text).toBe('a /fix\nb');
  await expect.poll(() => app.evaluate(() => seen.editor.references)).toEqual([]);

  await app.evaluate(() =>
    navigator.clipboard.write([
      new ClipboardItem({
        'text/html': new Blob(['<b>bold</b> <img src="x">'], { type: 'text/html' }),
        'text/plain': new Blob(['bold'], { type: 'text/plain' }),
      }),
    ]),
  );
  await press('Control+V', 'Control+B');
  await type('!');
  await expect.poll(text).toBe('a /fix\nbbold!');
  await expect.poll(() => app.evaluate(() => seen.editor.element.querySelector('b, img, span'))).toBeNull();
  await press('Control+Z', 'Control+Z', 'Control+Z', 'Control+Z');
  await expect.poll(() => app.evaluate(() => seen.editor.references)).toEqual([{ ...fix, occurrence: 0 }]);
});

test('a quote or a picked element can be moved with its text, and undone', async () => {
  const quote = { kind: 'quote', id: 'q', slug: 'quote', label: 'Words', quote: { text: 'Words' } } as const;
  const element = { kind: 'element', id: 'e', slug: 'a', label: 'a', element: { tag: 'a' } } as const;
  const references = () => app.evaluate(() => seen.editor.references);
  await fill({
    text: 'typed /quote, see /quote and /a\nend',
    references: [
      { ...quote, occurrence: 1 },
      { ...element, occurrence: 0 },
    ],
  });
  await press('Control+Home', 'End', 'Shift+Home', 'Control+X', 'Control+End', 'Control+V');
  await expect.poll(text).toBe('\nendtyped /quote, see /quote and /a ');
  await type('!');
  await expect.poll(references).toEqual([
    { ...quote, occurrence: 1 },
    { ...element, occurrence: 0 },
  ]);
  await expect.poll(text).toBe('\nendtyped /quote, see /quote and /a !');
  await press('Control+A', 'Control+X', 'Control+Z', 'Control+Z', 'Control+Z', 'Control+Z', 'Control+Z');
  await expect.poll(text).toBe('typed /quote, see /quote and /a\nend');
  expect(await references()).toHaveLength(2);

  // Any page can put what it likes beside the text, and nobody would see it in the chip.
  await press('Control+A', 'Control+C');
  await app.evaluate(
    forged => {
      const data = new DataTransfer();
      data.setData('text/plain', 'see /quote');
      data.setData('application/x-message-references', JSON.stringify({ references: [forged] }));
      seen.editor.element.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data, bubbles: true }));
    },
    { ...quote, id: 'forged' },
  );
  await expect.poll(text).toMatch(/^see \/quote ?$/);
  expect(await references()).toEqual([]);
});

test('pasted and dropped pictures go to the message, in their order', async () => {
  await type('see ');
  await app.evaluate(async () => {
    const canvas = new OffscreenCanvas(30, 20);
    canvas.getContext('2d')!.fillRect(0, 0, 30, 20);
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
  });
  await press('Control+V');
  await app.click('button', /^Preview /);
  await app.click('button', 'Copy image');
  await app.waitFor('button', 'Image copied');
  await press('Escape');
  await app.waitForGone('dialog');
  const dropped = {
    items: [],
    files: [join(root, 'node_modules/material-icon-theme/icons/git.svg')],
    dragOperationsMask: 1,
  };
  const place = await app.evaluate(() => seen.editor.element.getBoundingClientRect().toJSON() as DOMRect);
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await app.session.send('Input.dispatchDragEvent', {
      type,
      x: place.x + 5,
      y: place.y + 5,
      data: dropped,
    });
  }
  await app.waitFor('button', 'Preview git.png');
  await expect.poll(() => app.findAll('button', /^Preview /)).toHaveLength(2);
  await expect.poll(text).toBe('see ');
});

test('cells of a spreadsheet are pasted as text, though their picture comes along', async () => {
  await type('');
  await app.evaluate(async () => {
    const canvas = new OffscreenCanvas(30, 20);
    canvas.getContext('2d')!.fillRect(0, 0, 30, 20);
    const blobs = {
      'text/plain': new Blob(['a\t1\r\nb\t2\r\n'], { type: 'text/plain' }),
      'text/html': new Blob(['<table><tr><td>a<td>1<tr><td>b<td>2</table>'], { type: 'text/html' }),
      'image/png': await canvas.convertToBlob(),
    };
    await navigator.clipboard.write([new ClipboardItem(blobs)]);
  });
  await press('Control+V');
  await expect.poll(text).toBe('a\t1\nb\t2');
  expect(await app.findAll('button', /^Preview /)).toEqual([]);
});

test("while an input method composes, the editor's keys belong to it", async () => {
  await type('/');
  await app.waitFor('listbox');
  await app.session.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  await app.evaluate(() => void seen.keys.splice(0));
  await app.session.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 13,
  });
  await expect.poll(() => app.evaluate(() => seen.keys)).toEqual([]);
  await app.session.send('Input.insertText', { text: '日本' });
  await expect.poll(text).toBe('/日本');
  await press('Enter');
  await expect.poll(() => app.evaluate(() => seen.keys)).toEqual(['Enter']);
});

test('lines are kept however they come, and an emptied editor is empty', async () => {
  await app.click('textbox', 'Message');
  await app.session.send('Input.insertText', { text: 'one\n\nthree' });
  await press('Shift+Enter');
  await expect.poll(text).toBe('one\n\nthree\n');
  await fill({ text: await text() });
  await type('x');
  await expect.poll(text).toBe('one\n\nthree\nx');
  // As one copies whole lines.
  await app.evaluate(() => navigator.clipboard.writeText('\r\nlast\r\n\r\n'));
  await press('Control+V', 'y');
  await expect.poll(text).toBe('one\n\nthree\nx\nlast\n\ny');
  await press('Control+A', 'Delete', 'Shift+Enter', 'Shift+Enter', 'Backspace');
  await expect.poll(text).toBe('');
  await expect
    .poll(() => app.evaluate(() => getComputedStyle(seen.editor.element, '::before').content))
    .toBe('"Message"');
});

test('after the content was replaced, undo leaves the new one alone', async () => {
  await type('sent');
  await app.evaluate(() => seen.editor.clear());
  await type('new');
  await press('Control+Z', 'Control+Z', 'Control+Z', 'Control+Y', 'Control+Y');
  await expect.poll(text).toBe('new');
});

test('a quote goes to the end with what was written about it', async () => {
  await fill({ text: 'Look' });
  const quote = {
    kind: 'quote',
    id: 'q1',
    slug: 'quote',
    label: 'Some text',
    quote: { text: 'Some text' },
  } as const;
  await app.evaluate(quote => seen.editor.append(quote, ' why\nis this?\n'), quote);
  await expect.poll(text).toBe('Look /quote why\nis this?');
  await expect.poll(() => app.evaluate(() => seen.editor.references)).toEqual([{ ...quote, occurrence: 0 }]);

  // Behind a pane that fills the window, while the user writes elsewhere.
  await app.evaluate(quote => {
    const elsewhere = document.body.appendChild(document.createElement('textarea'));
    document.getElementById('root')!.inert = true;
    elsewhere.focus();
    seen.editor.fill({ text: 'Look\n' });
    seen.editor.append(quote, 'and\nthis');
  }, quote);
  await app.session.send('Input.insertText', { text: 'mine' });
  await expect.poll(text).toBe('Look\n/quote and\nthis');
  await expect.poll(() => app.evaluate(() => document.querySelector('textarea')!.value)).toBe('mine');
  // Whoever comes back writes on behind it.
  await app.evaluate(() => {
    document.getElementById('root')!.inert = false;
    document.querySelector<HTMLElement>('.chat-input')!.focus();
  });
  await app.session.send('Input.insertText', { text: ' now' });
  await expect.poll(text).toBe('Look\n/quote and\nthis now');
});

test('the slash menu runs actions, and offers none in the middle of a message', async () => {
  await type('/sum');
  await app.waitFor('option', /^Summarize conversation/);
  await press('Enter');
  await expect.poll(() => app.evaluate(() => seen.actions)).toEqual(['summarize']);
  await app.fill('textbox', 'Message', 'please /');
  expect((await app.findAll('option')).map(({ name }) => name.split(' ')[0])).toEqual([
    '/fix',
    'review',
    'review',
  ]);
  await press('ArrowUp', 'Enter');
  await expect
    .poll(() => app.evaluate(() => seen.editor.references.map(({ id }) => id)))
    .toEqual(['skill-b']);
});

test.each([
  ['a wide one without transparency', { width: 4000, height: 1000 }, 'a.b.jpg image/jpeg 2000x500'],
  [
    'one with a transparent corner',
    { width: 4000, height: 1000, corner: true },
    'a.b.png image/png 2000x500',
  ],
  ['a small one', { width: 1000, height: 800, corner: true }, 'a.b.png image/png 1000x800'],
  [
    'a heavy one of the right size',
    { width: 1500, height: 1500, noise: true },
    'a.b.jpg image/jpeg 1500x1500',
  ],
  [
    'one that is no PNG but called so',
    { width: 10, height: 8, type: 'image/webp' },
    'a.b.png image/webp 10x8',
  ],
])('a picture is made fit to be sent: %s', async (_name, picture, expected) => {
  const prepared = await app.evaluate(
    async ({
      width,
      height,
      corner,
      noise,
      type,
    }: {
      width: number;
      height: number;
      corner?: boolean;
      noise?: boolean;
      type?: string;
    }) => {
      const canvas = new OffscreenCanvas(width, height);
      const context = canvas.getContext('2d')!;
      context.fillRect(0, 0, width, height);
      if (corner) context.clearRect(0, 0, 40, 40);
      if (noise) {
        const pixels = context.getImageData(0, 0, width, height);
        for (let at = 0; at < pixels.data.length; at++)
          if (at % 4 !== 3) pixels.data[at] = Math.random() * 256;
        context.putImageData(pixels, 0, 0);
      }
      const file = new File([await canvas.convertToBlob({ type })], 'a.b.png', { type: 'image/png' });
      const { name, mimeType, data } = await seen.prepareImageAttachment(file);
      const image = new Image();
      image.src = data;
      await image.decode();
      return `${name} ${mimeType} ${image.naturalWidth}x${image.naturalHeight}`;
    },
    picture,
  );
  expect(prepared).toBe(expected);
});

// The numbers by which a camera tells how it was held, and the corner where its first pixels belong.
test.each([
  [6, '1600x2000 top right'],
  [8, '1600x2000 bottom left'],
])('a photo is upright once it is made fit to be sent: %i', async (orientation, expected) => {
  const prepared = await app.evaluate(async orientation => {
    const canvas = new OffscreenCanvas(3000, 2400);
    const context = canvas.getContext('2d')!;
    context.fillStyle = 'white';
    context.fillRect(0, 0, 3000, 2400);
    context.fillStyle = 'black';
    context.fillRect(0, 0, 1500, 1200);
    const jpeg = await canvas.convertToBlob({ type: 'image/jpeg' });
    const entry = [0x12, 1, 3, 0, 1, 0, 0, 0, orientation, 0, 0, 0];
    const tiff = [0x49, 0x49, 0x2a, 0, 8, 0, 0, 0, 1, 0, ...entry, 0, 0, 0, 0];
    const exif = new Uint8Array([0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, ...tiff]);
    const file = new File([jpeg.slice(0, 2), exif, jpeg.slice(2)], 'a.jpg', { type: 'image/jpeg' });
    const image = new Image();
    image.src = (await seen.prepareImageAttachment(file)).data;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    const corners = new OffscreenCanvas(2, 2).getContext('2d')!;
    corners.drawImage(image, 0, 0, 2, 2);
    const { data } = corners.getImageData(0, 0, 2, 2);
    const names = ['top left', 'top right', 'bottom left', 'bottom right'];
    return `${width}x${height} ${names.filter((_name, index) => data[index * 4]! < 128).join()}`;
  }, orientation);
  expect(prepared).toBe(expected);
});

test.each(['png', 'jpeg', 'webp'])('a picture that is cut off is refused: %s', async type => {
  const refusal = await app.evaluate(async type => {
    const canvas = new OffscreenCanvas(300, 200);
    const context = canvas.getContext('2d')!;
    for (let x = 0; x < 300; x++) {
      context.fillStyle = `hsl(${x * 7} 80% 50%)`;
      context.fillRect(x, x / 2, 3, 80);
    }
    const whole = await canvas.convertToBlob({ type });
    const file = new File([whole.slice(0, whole.size * 0.7)], 'a', { type });
    return seen.prepareImageAttachment(file).then(() => 'taken', String);
  }, `image/${type}`);
  expect(refusal).toBe('Error: Failed to decode image.');
});

test('the page goes on while a large picture is made fit to be sent', async () => {
  const { took, longestPause } = await app.evaluate(async () => {
    const canvas = new OffscreenCanvas(9000, 7000);
    canvas.getContext('2d')!.fillRect(0, 0, 5000, 5000);
    const file = new File([await canvas.convertToBlob()], 'a.png', { type: 'image/png' });
    const began = performance.now();
    let [last, longestPause] = [began, 0];
    const ticking = setInterval(() => {
      const now = performance.now();
      longestPause = Math.max(longestPause, now - last);
      last = now;
    });
    await seen.prepareImageAttachment(file);
    clearInterval(ticking);
    return { took: performance.now() - began, longestPause };
  });
  expect(longestPause).toBeLessThan(took / 2);
});
