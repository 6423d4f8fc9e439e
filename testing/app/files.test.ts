import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { folderForTest } from '../folderForTest.ts';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp({ program: GALLERY });
  await app.resize(1100, 760);
});
afterAll(() => app.close());

/** Shows a new folder with these files. */
async function showFolder(files: Record<string, string>) {
  const folder = await folderForTest();
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  await app.evaluate(folder => void (location.hash = `files/${encodeURIComponent(folder)}`), folder);
  await app.waitFor('heading', folder.split('/').at(-1));
  return { read: (path: string) => readFile(join(folder, path), 'utf8'), folder };
}
const press = async (...keys: string[]) => {
  for (const key of keys) await app.press(key);
};
const names = () =>
  app.evaluate(() => Array.from(document.querySelectorAll('.file-tree-row'), row => row.textContent));
const shownText = () =>
  app.evaluate(() =>
    Array.from(document.querySelectorAll<HTMLElement>('.cm-line'), line => line.innerText.trimEnd()),
  );
const edits = () => app.text('status');

test.each([
  ['Windows line breaks', 'a\r\nb\r\n', ['x', 'End', 'Enter', 'y'], 'xa\r\ny\r\nb\r\n'],
  ['both kinds of line breaks', 'a\r\nb\nc\r\n', ['x', 'End', 'y', 'ArrowRight', 'z'], 'xay\r\nzb\nc\r\n'],
  ['a last line moved up between them', 'a\r\nb\nc', ['Control+End', 'Alt+ArrowUp'], 'a\r\nc\nb'],
  ['a deleted break of two characters', 'a\r\nb\nc', ['ArrowDown', 'Home', 'Backspace'], 'ab\nc'],
  ['a byte order mark', '\ufeffa\n', ['x'], '\ufeffxa\n'],
  ['old line breaks', 'a\rb', ['x'], 'xa\rb'],
  ['brackets at two carets', 'a\nb', ['End', 'Control+Alt+ArrowDown', '(', 'x'], 'a(x)\nb(x)'],
])('saving changes only what was typed: %s', async (_, text, keys, saved) => {
  const { read } = await showFolder({ 'a.txt': text });
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('Control+Home', ...keys, 'Control+s');
  await expect.poll(() => read('a.txt')).toBe(saved);
});

test.each([
  ['a new row', 'towns.txt', 'Town\tTemp\n', ['Control+End', 'B', 'Tab', '9'], 'Town\tTemp\nB\t9'],
  ['the first row', 'towns.tsv', '', ['B', 'Tab', '9'], 'B\t9'],
  [
    'blanks between two cells',
    'towns.tsv',
    'B  9',
    ['End', ...Array(3).fill('Shift+ArrowLeft'), 'Tab'],
    'B\t',
  ],
  ['prose', 'notes.txt', 'B', ['End', 'Tab', '9'], '  B9'],
  ['a list', 'notes.txt', '-\tA\n-\tB', ['Control+End', 'Tab'], '-\tA\n  -\tB'],
  [
    'a script with a remark',
    'run.sh',
    'a=1\t# A\nif b\n  c\n',
    ['ArrowDown', 'Tab'],
    'a=1\t# A\n  if b\n  c\n',
  ],
  ['code', 'a.ts', 'a;\t// A\nb;', ['Control+End', 'Tab'], 'a;\t// A\n  b;'],
])('Tab types a tab only in a table with such columns: %s', async (_, name, text, keys, saved) => {
  const { read } = await showFolder({ [name]: text });
  await app.click('treeitem', name);
  await app.click('textbox', name);
  await press('Control+Home', ...keys, 'Control+s');
  await expect.poll(() => read(name)).toBe(saved);
});

test('the lines of a document wrap, unless one is a picture written out as data', async () => {
  const line = 'High tide at noon. '.repeat(100);
  const picture = `![](data:image/png;base64,${'A'.repeat(5000)})`;
  await showFolder({ 'a.md': line, 'b.md': `${line}\n${picture}` });
  const isWide = () =>
    app.evaluate(() => {
      const { scrollWidth, clientWidth } = document.querySelector('.cm-scroller')!;
      return scrollWidth > clientWidth;
    });
  for (const [name, expected] of [
    ['b.md', true],
    ['a.md', false],
  ] as const) {
    await app.click('treeitem', name);
    await app.click('button', 'Other view');
    await app.waitFor('textbox', name);
    await expect.poll(isWide).toBe(expected);
  }
  await app.click('textbox', 'a.md');
  await app.evaluate(text => navigator.clipboard.writeText(text), picture);
  await press('Control+v');
  await expect.poll(isWide).toBe(true);
  await press('Control+z');
  await expect.poll(isWide).toBe(false);
});

test('Tab leaves the text right after Escape, and indents again once the mouse was pressed there', async () => {
  await showFolder({ 'a.txt': 'one\ntwo' });
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('Escape');
  await app.click('textbox', 'a.txt');
  await press('Tab');
  await expect.poll(edits).toBe('1 edits');
  await press('Escape', 'Tab');
  expect(await app.findAll('textbox', 'a.txt')).not.toMatchObject([{ focused: true }]);
  expect(await edits()).toBe('1 edits');
});

test.each([
  ['nothing in a document', 'a.md', ['x', 'Control+i', '!', 'Control+u', '?'], 'onex!?'],
  ['what is around the caret in code', 'a.ts', ['x', 'Control+i', '!'], '!'],
])('the keys for italics and underlining select %s', async (_, name, keys, text) => {
  await showFolder({ [name]: 'one' });
  await app.click('treeitem', name);
  if (name.endsWith('.md')) await app.click('button', 'Other view');
  await app.click('textbox', name);
  await press('Control+End', ...keys);
  await expect.poll(shownText).toEqual([text]);
});

test('a field takes text that is dragged there', async () => {
  await showFolder({ 'a.txt': 'end' });
  await app.click('treeitem', 'a.txt');
  await app.waitFor('textbox', 'a.txt');
  const place = await app.evaluate(() => {
    const { x, y, height } = document.querySelector('.cm-line')!.getBoundingClientRect();
    return { x: x + 1, y: y + height / 2 };
  });
  const data = { items: [{ mimeType: 'text/plain', data: 'the ' }], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await app.session.send('Input.dispatchDragEvent', { type, ...place, data });
  await expect.poll(shownText).toEqual(['the end']);
});

test('a change on the disk shows without being an edit; undo, caret and place outlive other files', async () => {
  const lines = Array.from({ length: 300 }, (_, line) => `line ${line + 1}`);
  const { folder } = await showFolder({ 'a.txt': lines.join('\n'), 'b.txt': '' });
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('Control+End', 'X');
  await expect.poll(edits).toBe('1 edits');
  await app.click('treeitem', 'b.txt');
  await app.waitFor('textbox', 'b.txt');
  await app.click('tab', /^a\.txt/);
  await app.waitFor('textbox', 'a.txt');
  await expect.poll(async () => (await shownText()).at(-1)).toBe('line 300X');
  await app.evaluate(() => document.querySelector<HTMLElement>('.cm-content')!.focus());
  await press('Y', 'Control+z', 'Control+z', 'Control+s');
  await expect.poll(async () => (await shownText()).at(-1)).toBe('line 300');

  const before = await edits();
  await writeFile(join(folder, 'a.txt'), ['new', 'lines', ...lines].join('\n').replace('300', 'last'));
  await app.evaluate(() => void dispatchEvent(new Event('focus')));
  await expect.poll(async () => (await shownText()).at(-1)).toBe('line last');
  expect(await edits()).toBe(before);
  // The caret is still in the last line.
  await press('Home', '!');
  await expect.poll(async () => (await shownText()).at(-1)).toBe('!line last');
});

test('undo shows what it changes, which may be the agent’s work, and scrolls no further than that needs', async () => {
  const lines = Array.from({ length: 200 }, (_, line) => `line ${line + 1}`);
  const { folder, read } = await showFolder({ 'a.txt': [...lines, 'wide '.repeat(99)].join('\n') });
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('Control+End', '!', 'Control+s');
  await expect.poll(() => read('a.txt')).toMatch(/!$/);
  const place = () =>
    app.evaluate(() => {
      const { scrollLeft, scrollTop } = document.querySelector('.cm-scroller')!;
      return [scrollLeft, scrollTop];
    });
  const atCaret = await place();
  expect(Math.min(...atCaret)).toBeGreaterThan(0);
  /** As another program does it. */
  const change = async (old: string, text: string) => {
    await writeFile(join(folder, 'a.txt'), (await read('a.txt')).replace(old, text));
    await app.evaluate(() => void dispatchEvent(new Event('focus')));
  };
  const hasLines = (count: number) =>
    app.waitUntil(
      count => document.querySelector('.cm-lineNumbers')!.lastElementChild!.textContent === `${count}`,
      count,
    );

  // In the line of the caret there is nothing to be shown.
  await change('\nwide', '\n\nWIDE');
  await hasLines(202);
  await press('Control+z');
  await hasLines(201);
  expect(await place()).toEqual(atCaret);
  await press('Control+s');
  await expect.poll(() => read('a.txt')).not.toContain('WIDE');

  await change('line 3\n', 'line 3\nmore\n');
  await hasLines(202);
  await press('Control+z');
  await expect.poll(shownText).toContain('line 3');
  expect(await shownText()).not.toContain('more');
  await press('Control+z');
  await expect.poll(async () => (await shownText()).at(-1)).toMatch(/wide$/);
});

test('a document stays where it is read when its file changes further up', async () => {
  const sections = Array.from({ length: 80 }, (_, number) => `## Part ${number}\n\nWords.\n`).join('\n');
  const { folder } = await showFolder({ 'a.md': sections });
  await app.click('treeitem', 'a.md');
  await app.waitFor('heading', 'Part 40');
  const top = () =>
    app.evaluate(() => {
      const headings = Array.from(document.querySelectorAll('.markdown-preview h2'));
      return headings.find(heading => heading.textContent === 'Part 40')!.getBoundingClientRect().top;
    });
  await app.evaluate(() => {
    document.querySelectorAll('.markdown-preview h2')[40]!.scrollIntoView({ block: 'center' });
  });
  const before = await top();
  await writeFile(join(folder, 'a.md'), `New words.\n\n## New part\n\nMore.\n\n${sections}`);
  await app.evaluate(() => void dispatchEvent(new Event('focus')));
  await app.waitFor('heading', 'New part');
  await expect.poll(top).toBeCloseTo(before, 0);
});

test('a new line after a long one is shown from its beginning', async () => {
  await showFolder({ 'a.txt': `    ${'long '.repeat(100)}` });
  const left = () => app.evaluate(() => document.querySelector('.cm-scroller')!.scrollLeft);
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('End');
  await expect.poll(left).toBeGreaterThan(1000);
  await press('Enter', 'x');
  await expect.poll(left).toBe(0);
});

test('the filter keeps the chosen file in view, and finds anew what it has found before', async () => {
  const files = Array.from({ length: 50 }, (_, index) => [`found-${index + 10}.ts`, '']);
  await showFolder(Object.fromEntries(files));
  await app.type('textbox', 'Filter files by name', 'found');
  await app.waitFor('option', 'found-10.ts');
  await press('ArrowUp');
  const isInView = () =>
    app.evaluate(() => {
      const { top, bottom } = document
        .querySelector('[role=option][aria-selected=true]')!
        .getBoundingClientRect();
      return top > 0 && bottom <= innerHeight;
    });
  await expect.poll(isInView).toBe(true);
  expect(await app.findAll('option', 'found-59.ts')).toMatchObject([{ selected: true }]);

  // Which then leads the list, so that the same words find something else first.
  await press('Enter');
  await app.waitFor('textbox', 'found-59.ts');
  await app.click('textbox', 'Filter files by name');
  await press('ArrowDown', 'Escape');
  await app.click('treeitem', 'found-30.ts');
  await app.waitFor('textbox', 'found-30.ts');
  await app.click('textbox', 'Filter files by name');
  await press(...'found', 'Enter');
  await app.waitFor('textbox', 'found-59.ts');
});

test('files are created, renamed and found where the user works', async () => {
  const { read } = await showFolder({ 'src/old.ts': 'needle\n', 'b.txt': 'needle' });
  await expect.poll(names).toEqual(['src', 'b.txt']);
  await app.click('treeitem', 'src');
  await app.click('button', 'New file');
  await press(...'lib/new.ts', 'Enter');
  await app.waitFor('textbox', 'src/lib/new.ts');
  await expect.poll(names).toEqual(['src', 'lib', 'new.ts', 'old.ts', 'b.txt']);
  expect(await read('src/lib/new.ts')).toBe('');

  await app.click('treeitem', 'old.ts', { button: 'right' });
  await app.click('menuitem', 'Rename');
  await press('b', 'Control+a', ...'../b.ts', 'Enter');
  await app.waitFor('alert');
  expect(await app.text('alert')).toBe('Enter a name without slashes.');
  await press('Control+a', ...'found.ts', 'Enter');
  await app.waitForGone('dialog');
  await expect.poll(() => app.findAll('treeitem', 'found.ts')).toMatchObject([{ focused: true }]);

  await app.type('textbox', 'Filter files by name', 'fou');
  await press('Enter');
  await app.waitFor('textbox', 'src/found.ts');
  await app.click('button', 'Search inside files');
  await app.fill('textbox', 'Search inside files', 'needle');
  await expect.poll(() => app.within('region', 'Files').text('status')).toBe('2 matching lines in 2 files');
});

test('a line that was found is selected where it stands by now, and none in place of one that is deleted or isn’t shown', async () => {
  await showFolder({
    'a.txt': 'one\ntwo\nebb here\nfour',
    'b.txt': 'tide here\nlast',
    'long.txt': `flow here\n${'more\n'.repeat(120_000)}flow there`,
  });
  const selected = () => app.evaluate(() => getSelection()!.toString());
  await app.click('treeitem', 'a.txt');
  await app.click('textbox', 'a.txt');
  await press('Control+Home', 'x', 'Enter', 'ArrowDown', 'ArrowDown', 'y', 'Enter');
  await app.click('button', 'Search inside files');
  await app.fill('textbox', 'Search inside files', 'ebb');
  await app.click('button', /ebb here/);
  await expect.poll(selected).toBe('ebb here');
  await press('!');
  await expect.poll(shownText).toEqual(['x', 'one', 'two', 'y', '!', 'four']);

  await app.fill('textbox', 'Search inside files', 'tide');
  await app.click('button', /tide here/);
  await expect.poll(selected).toBe('tide here');
  await press('Control+Shift+k');
  await app.click('button', /tide here/);
  await press('!');
  await expect.poll(shownText).toEqual(['!last']);

  await app.fill('textbox', 'Search inside files', 'flow');
  await app.click('button', /flow here/);
  await expect.poll(selected).toBe('flow here');
  await app.click('button', /flow there/);
  await expect.poll(selected).toBe('');
});

test('the arrow keys lead through the tree, and each row tells its place, however many are out of view', async () => {
  const names = Array.from({ length: 300 }, (_, index) => `file-${index + 100}.txt`);
  await showFolder(Object.fromEntries([...names, 'src/lib/a.ts', 'src/b.ts'].map(name => [name, ''])));
  const walk = async (keys: string[], place: string) => {
    await press(...keys);
    await expect.poll(placeOfFocused).toBe(place);
  };
  await app.click('treeitem', 'src');
  await app.waitFor('treeitem', 'lib');
  await walk(['ArrowDown', 'ArrowRight'], 'lib, level 2, 1 of 2, open');
  await app.waitFor('treeitem', 'a.ts');
  await walk(['ArrowRight'], 'a.ts, level 3, 1 of 1');
  await walk(['End'], 'file-399.txt, level 1, 301 of 301');
  await walk(['Home', 'ArrowLeft', 'ArrowDown'], 'file-100.txt, level 1, 2 of 301');
});

const placeOfFocused = () =>
  app.evaluate(() => {
    const { textContent, ariaLevel, ariaPosInSet, ariaSetSize, ariaExpanded } = document.activeElement!;
    const isOpen = ariaExpanded === 'true' ? ', open' : '';
    return `${textContent}, level ${ariaLevel}, ${ariaPosInSet} of ${ariaSetSize}${isOpen}`;
  });

test('a file found by its name is in view once the tree is shown again', async () => {
  const names = Array.from({ length: 300 }, (_, index) => `file-${index}.txt`);
  await showFolder(Object.fromEntries(names.map(name => [name, ''])));
  await app.waitFor('treeitem', 'file-0.txt');
  await app.type('textbox', 'Filter files by name', 'file-250');
  await app.waitFor('option', /file-250/);
  await press('Enter');
  await app.waitFor('textbox', 'file-250.txt');
  await app.fill('textbox', 'Filter files by name', '');
  await expect
    .poll(() =>
      app.evaluate(() => {
        const row = document.querySelector('.file-tree-row[aria-selected="true"]');
        const place = row?.getBoundingClientRect();
        return place ? row!.contains(document.elementFromPoint(place.x + 40, place.y + 10)) : false;
      }),
    )
    .toBe(true);
});
