import { appendFileSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import { GALLERY } from '../driver.ts';
import { repositoryWith } from '../gitRepository.ts';

async function openReview(files: Record<string, string>) {
  const repository = await repositoryWith(files);
  const app = await sharedApp({ program: GALLERY });
  await app.resize(1000, 700);
  const show = () =>
    app.evaluate(root => void (location.hash = `review/${encodeURIComponent(root)}`), repository.root);
  return { app, show, ...repository };
}

test('a commit takes what was staged, and a discarded file is as it was', async () => {
  const { app, show, root, sh } = await openReview({ 'a.ts': 'let a = 1;\n', 'b.ts': 'let b = 1;\n' });
  for (const name of ['a.ts', 'b.ts']) appendFileSync(join(root, name), `// ${name}\n`);
  writeFileSync(join(root, 'c.ts'), 'new\n');
  await show();
  const b = app.within('region', 'b.ts');
  await b.click('button', 'Stage b.ts');
  await app.waitFor('button', 'Commit 1 file');
  // The Tab key comes there before all that each file has.
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="More actions"]')!.focus());
  await app.press('Tab');
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Commit message');
  await app.type('textbox', 'Commit message', 'Only b');
  await app.press('Tab');
  await app.press('Enter');
  await expect.poll(() => sh('git show --format=%s --name-only')).toBe('Only b\n\nb.ts\n');
  // The button can't be pressed any more, and must not keep the focus from whoever works by keyboard.
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Commit message');
  expect(sh('git status --short')).toBe(' M a.ts\n?? c.ts\n');

  await app.within('region', 'a.ts').click('button', 'Discard all changes to a.ts');
  await app.click('button', 'Discard');
  await app.waitForGone('alertdialog');
  expect(sh('git status --short')).toBe('?? c.ts\n');
  // Its row is gone, and whoever works by keyboard goes on with the next.
  await expect.poll(() => app.evaluate(() => document.activeElement!.textContent)).toBe('c.ts');
});

test('changed words can be read in dark high contrast', async () => {
  const { app, show, root } = await openReview({ 'a.ts': 'let a = 1;\n' });
  writeFileSync(join(root, 'a.ts'), 'let a = 2;\n');
  const features = [
    { name: 'forced-colors', value: 'active' },
    { name: 'prefers-color-scheme', value: 'dark' },
  ];
  await app.session.send('Emulation.setEmulatedMedia', { features });
  await show();
  const colours = () =>
    app.evaluate(() =>
      [...document.querySelectorAll('.diff-word')].map(word => getComputedStyle(word).color),
    );
  await expect.poll(colours).toEqual(['rgb(255, 255, 255)', 'rgb(255, 255, 255)']);
});

test('files that are staged in a row are all in the commit that follows at once', async () => {
  const { app, show, sh } = await openReview({ a: '1\n', b: '1\n', c: '1\n', d: '1\n' });
  sh('for file in a b c d; do echo 2 > $file; done');
  await show();
  await app.type('textbox', 'Commit message', 'Three');
  await app.evaluate(() => {
    for (const file of ['a', 'b', 'c'])
      document.querySelector<HTMLElement>(`[aria-label="Stage ${file}"]`)!.click();
  });
  await app.press('Control+Enter');
  await expect.poll(() => sh('git show --format=%s --name-only')).toBe('Three\n\na\nb\nc\n');
});

test('files keep their places while one after another is pressed, also when a note above them goes', async () => {
  const { app, show, sh } = await openReview({ a: '1\n', b: '1\n', c: '1\n', d: '1\n' });
  sh('for file in a b c d; do echo 2 > $file; done; git add a; echo 3 > a');
  await show();
  await app.waitUntil(() => document.querySelector('.commit-note') !== null);
  await app.waitUntil(() => document.querySelectorAll('.change-tree-file').length === 4);
  // All is in its place then.
  await app.hover('treeitem', /^a/);
  const buttons = await app.evaluate(() =>
    [...document.querySelectorAll('.change-tree-file')].map(row => {
      const { right, y, height } = row.getBoundingClientRect();
      return { x: right - 13, y: y + height / 2 };
    }),
  );
  for (const place of buttons.slice(0, 2)) {
    const mouse = (type: string, rest = {}) =>
      app.session.send('Input.dispatchMouseEvent', { type, ...place, ...rest });
    const isButton = () =>
      app.evaluate(({ x, y }) => document.elementFromPoint(x, y)?.closest('button') != null, place);
    // They come with the pointer.
    await expect.poll(() => mouse('mouseMoved').then(isButton)).toBe(true);
    for (const type of ['mousePressed', 'mouseReleased'])
      await mouse(type, { button: 'left', clickCount: 1 });
    await app.waitUntil(() => document.querySelector('.commit-note') === null);
  }
  await expect.poll(() => sh('git status --short')).toBe('M  a\nM  b\n M c\n M d\n');
});

test('while a commit runs, its message keeps the keyboard, and a file is staged for the next', async () => {
  const { app, show, root, sh } = await openReview({ 'a.ts': '1\n', 'b.ts': '1\n' });
  const hook = '#!/bin/sh\ntouch .git/waits; while [ -e .git/waits ]; do sleep 0.05; done\n';
  writeFileSync(join(root, '.git/hooks/pre-commit'), hook, { mode: 0o755 });
  sh('echo 2 > a.ts; git add .; echo 2 > b.ts');
  await show();
  await app.type('textbox', 'Commit message', 'Only a');
  await app.press('Control+Enter');
  await expect.poll(() => existsSync(join(root, '.git/waits'))).toBe(true);
  await app.within('region', 'b.ts').click('button', 'Stage b.ts');
  await app.waitUntil(() => document.body.innerText.includes('Staged after this commit.'));
  await app.press('x');
  expect(await app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Commit message');
  rmSync(join(root, '.git/waits'));
  await expect.poll(() => sh('git status --short')).toBe('M  b.ts\n');
  expect(sh('git show --format=%s --name-only')).toBe('Only a\n\na.ts\n');
});

test('whoever commits what somebody else has just committed is told so, and where a commit would go', async () => {
  const { app, show, sh } = await openReview({ a: '1\n' });
  sh('git branch other; echo 2 > a');
  await show();
  await app.type('textbox', 'Commit message', 'Mine');
  sh('git switch -q other');
  await app.press('Control+Enter');
  await expect.poll(() => app.text('alert')).toContain('“other” is checked out now');
  sh('git commit -qam Theirs');
  await app.press('Control+Enter');
  await expect.poll(() => app.text('alert')).toContain('nothing to commit');
  expect(sh('git log --all --topo-order --format=%s')).toBe('Theirs\nStart\n');
});

test('who opens the menu to push sends nothing of a branch that an agent switches to meanwhile', async () => {
  const { app, show, sh } = await openReview({ a: '1\n' });
  sh(`git init -q --bare ../remote; git remote add origin ../remote; git push -qu origin main
    git commit -q --allow-empty -m Mine; git branch draft; git config push.default current`);
  await show();
  await app.click('button', '↑1');
  await app.waitFor('menuitem', 'Push 1 commit');
  sh('git switch -q draft');
  await app.evaluate(() => void dispatchEvent(new Event('focus')));
  await app.waitFor('button', 'draft');
  await app.click('menuitem', 'Push 1 commit');
  await expect.poll(() => app.text('alert')).toContain('“draft” is checked out now');
  expect(sh('git -C ../remote branch')).not.toContain('draft');
});

test('of a refused commit, the end of the hook’s words is in view, which gives the reason', async () => {
  const { app, show, root } = await openReview({ 'a.ts': '1\n' });
  const hook = '#!/bin/sh\nseq 200 >&2; echo "No title." >&2; exit 1\n';
  writeFileSync(join(root, '.git/hooks/pre-commit'), hook, { mode: 0o755 });
  appendFileSync(join(root, 'a.ts'), '2\n');
  await show();
  // The commit box lies above the list then, and below it there is little room.
  await app.resize(500, 400);
  await app.type('textbox', 'Commit message', 'Two');
  await app.press('Control+Enter');
  await app.waitFor('alert');
  const lastLine = () =>
    app.evaluate(() => {
      const words = document.querySelector('.review-error')!;
      const box = words.getBoundingClientRect();
      const place = document.caretPositionFromPoint(box.left + 20, box.bottom - 6)!;
      if (!words.contains(place.offsetNode)) return 0;
      const before = new Range();
      before.setStart(words, 0);
      before.setEnd(place.offsetNode, place.offset);
      return before.toString().split('\n').length;
    });
  const lines = (await app.text('alert')).split('\n').length;
  expect(lines).toBeGreaterThan(100);
  await expect.poll(lastLine).toBe(lines);
});

test('the reason why a hook has refused can be read with the mouse still on the button', async () => {
  const { app, show, root } = await openReview({ a: '1\n' });
  const hook = '#!/bin/sh\nwhile [ ! -e .git/go ]; do sleep 0.05; done; exit 1\n';
  writeFileSync(join(root, '.git/hooks/pre-commit'), hook, { mode: 0o755 });
  appendFileSync(join(root, 'a'), '2\n');
  await show();
  await app.type('textbox', 'Commit message', 'Two');
  await app.click('button', 'Commit all 1');
  const look = () =>
    app.evaluate(() => getComputedStyle(document.querySelector('.commit-message textarea')!).opacity);
  // As long as it takes no letters.
  await expect.poll(look).not.toBe('1');
  writeFileSync(join(root, '.git/go'), '');
  await app.waitFor('alert');
  expect(await look()).toBe('1');
  await new Promise(resolve => setTimeout(resolve, 700));
  expect(await app.findAll('tooltip')).toEqual([]);
  await app.hover('textbox', 'Commit message');
  await app.hover('button', 'Commit all 1');
  await app.waitFor('tooltip');
});

test('a conflict with a deletion says so, and what becomes of the file', async () => {
  const { app, show, sh } = await openReview({ 'a.ts': '1\n', 'b.ts': '1\n' });
  sh(`git switch -qc other; git rm -q a.ts; echo 2 > b.ts; git commit -qam Theirs
    git switch -q main; git rm -q b.ts; echo 2 > a.ts; git commit -qam Mine; git merge -q other || true`);
  await show();
  const isTold = (text: string) => app.waitUntil(text => document.body.innerText.includes(text), text);
  await isTold('The other side has deleted this file, and you have changed it. “Mark as resolved” keeps it');
  // The next file stands still then.
  await app.waitUntil(() => document.querySelector('.git-diff-loading') === null);
  await app.within('region', 'b.ts').click('button', 'b.ts');
  await isTold('You have deleted this file, and the other side has changed it. “Mark as resolved” keeps it');
});

test('what has changed in a file since it was staged is told before a commit and before a discard', async () => {
  const { app, show, sh } = await openReview({ 'a.ts': '1\n' });
  sh('echo ======= >> a.ts; git add .; echo 1 > a.ts');
  await show();
  const isTold = (text: string) => app.waitUntil(text => document.body.innerText.includes(text), text);
  await isTold('What has changed in “a.ts” since it was staged stays out until you stage it again.');
  await app.click('button', 'Discard all changes to a.ts');
  await isTold('This takes what is staged and what isn’t.');
  await app.click('button', 'Cancel');
  await app.click('button', 'Uncommitted');
  await app.click('menuitemradio', /^Unstaged/);
  await app.click('button', 'Discard all changes to a.ts');
  expect(await app.text('alertdialog')).not.toContain('This takes');
  await app.click('button', 'Discard');
  await app.waitForGone('alertdialog');
  expect(sh('cat a.ts')).toBe('1\n=======\n');
});

test('a file that was only taken out of Git has a row of its own', async () => {
  const { app, show, sh } = await openReview({ '.env': 'example\n' });
  sh('git rm -q --cached .env; echo real > .env');
  await show();
  await app.waitUntil(() => document.querySelectorAll('.review-file').length === 2);
  await app.waitUntil(() => document.querySelector('.review-file')!.textContent!.includes('example'));
  await app.evaluate(() => document.querySelectorAll<HTMLElement>('.review-file-toggle')[1]!.click());
  await app.waitUntil(() => document.querySelectorAll('.review-file')[1]!.textContent!.includes('real'));
  await app.evaluate(() =>
    document.querySelector<HTMLElement>('[aria-label="Discard all changes to .env"]')!.click(),
  );
  await app.click('button', 'Discard');
  await app.waitForGone('alertdialog');
  expect(sh('cat .env; git status --short')).toBe('real\n M .env\n');
});

test('deep folders leave room for names, and writing takes none from a long hint', async () => {
  const { app, show, root, sh } = await openReview({ 'a.ts': '' });
  sh('git switch -qc a-branch-whose-name-goes-on-and-on');
  const folder = join(root, 'src/main/java/com/example/inventory/service/impl');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'Stock.java'), '1\n');
  await show();
  await app.waitFor('treeitem', /Stock.java/);
  const names = await app.evaluate(() =>
    [...document.querySelectorAll('.change-tree-name > span:not([class])')].map(name => ({
      left: name.getBoundingClientRect().left,
      isCut: name.scrollWidth > name.clientWidth,
    })),
  );
  expect(names).toHaveLength(9);
  expect(names.filter(({ isCut }) => isCut)).toEqual([]);
  const folders = names.slice(0, -1).map(({ left }) => left);
  expect(folders).toEqual([...new Set(folders)].sort((a, b) => a - b));

  const linesOfField = () =>
    app.evaluate(() => {
      const field = document.querySelector('.commit-message textarea')!;
      return Math.floor(field.clientHeight / parseFloat(getComputedStyle(field).lineHeight));
    });
  expect(await linesOfField()).toBe(3);
  await app.type('textbox', 'Commit message', 'Mend');
  expect(await linesOfField()).toBe(3);
});

test('a branch can’t pass for another one where it is shown, chosen and committed to', async () => {
  const { app, show, sh } = await openReview({ 'a.ts': '' });
  sh('git branch -m main; git branch "rel/\u202Eniam"; git switch -qc "ma\u200Bin"; echo 1 > a.ts');
  await show();
  await app.click('button', 'maU+200Bin');
  for (const name of [/^maU\+200Bin /, /^rel\/U\+202Eniam /, /^main /]) await app.waitFor('option', name);
  await app.press('Escape');
  const hint = () => document.querySelector<HTMLTextAreaElement>('.commit-message textarea')!.placeholder;
  expect(await app.evaluate(hint)).toContain('“ma[U+200B]in”');

  sh('git switch -q main');
  await app.type('textbox', 'Commit message', 'One');
  await app.press('Control+Enter');
  await expect.poll(() => app.text('alert')).toContain('U+200B');
});

test('the line that is being read stays where it is while the file grows', async () => {
  const lines = Array.from({ length: 3000 }, (_, index) => `const item${index} = "${'long '.repeat(30)}";\n`);
  const { app, show, root } = await openReview({ 'a.ts': '' });
  writeFileSync(join(root, 'a.ts'), lines.join(''));
  await show();
  await app.waitUntil(() => document.querySelector('.git-diff-row .line') !== null);
  const lineInView = () =>
    app.evaluate(() => {
      const row = document.elementFromPoint(20, 400)!.closest('.git-diff-row');
      return Number((row?.firstElementChild as HTMLElement | null)?.innerText);
    });
  await app.evaluate(() => document.querySelector('.review-column')!.scrollTo(0, 30_000));
  await expect.poll(lineInView).toBeGreaterThan(100);
  const line = await lineInView();

  writeFileSync(join(root, 'a.ts'), [...lines, 'export {};\n'].join(''));
  await app.click('button', 'Refresh changes');
  await app.waitUntil(() => document.body.innerText.includes('+3001'));
  await expect.poll(lineInView).toBe(line);
  // There are only so many lines in the page.
  expect(await app.evaluate(() => document.querySelectorAll('.git-diff-row').length)).toBeLessThan(300);
});

test('a line without end is wrapped, and all of it can be read', async () => {
  const { app, show, root } = await openReview({ 'a.js': '' });
  writeFileSync(join(root, 'a.js'), `${'x'.repeat(4000)}\n${'x'.repeat(12_000)}\n`);
  await show();
  await app.waitUntil(() => document.querySelectorAll('.git-diff-row').length === 2);
  const heights = () =>
    app.evaluate(() => [...document.querySelectorAll('.git-diff-row')].map(row => row.clientHeight));
  const [short, long] = await heights();
  expect(long! / short!).toBeCloseTo(3, 0);
});
