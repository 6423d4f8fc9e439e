/*
 * Works the sidebar, dialogs, menus and task list of the `GALLERY` program by keyboard and mouse,
 * and checks what they show and where the focus goes. A single running program serves all tests,
 * so each begins with a reload that clears the stored state and returns to the same view and size.
 * Small helpers read rows and focus from the page; most expectations poll them, because the page
 * may still be changing when a key press has returned.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp({ program: GALLERY });
});
afterAll(() => app.close());
beforeEach(async () => {
  // The order of the projects outlasts a plain reload, as the test about dragging shows. Without
  // clearing the storage, one test's changes would be the next one's starting point.
  await app.reload("localStorage.clear(), location.hash = 'surfaces'");
  await app.resize(1200, 800);
  await app.waitFor('button', 'New Agent');
});

const rows = () =>
  app.evaluate(() =>
    Array.from(
      document.querySelectorAll<HTMLElement>('.sidebar-row-main'),
      row => row.innerText.split('\n')[0],
    ),
  );
const projects = () =>
  app.evaluate(() =>
    Array.from(
      document.querySelectorAll<HTMLElement>('.project-row .sidebar-row-main'),
      row => row.innerText,
    ),
  );
/**
 * The label goes before the text, so a search field is known by its name although it has no text
 * content.
 */
const focused = () =>
  app.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
/**
 * One key at a time, since a key may depend on where the one before has moved the focus.
 */
async function press(...keys: string[]) {
  for (const key of keys) await app.press(key);
}

test('a refused title stays in its dialog, and the dialog is worked by keyboard', async () => {
  await app.click('button', 'Resume downloads too', { button: 'right' });
  // Three steps down reach the entry for renaming, so a new entry above it changes the count.
  await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter');
  await app.waitFor('dialog', 'Rename conversation');
  // The field is not emptied first. That it ends up holding just `Refused` shows that typing
  // replaced the old title.
  await press('R', 'e', 'f', 'u', 's', 'e', 'd', 'Enter');
  await app.waitFor('button', 'Rename');
  // While the request is still running the dialog is open anyway, so looking earlier would prove
  // nothing about the refusal.
  await app.waitUntil(() => !document.querySelector('[aria-busy]'));
  await expect.poll(() => app.findAll('textbox', 'Conversation title')).toMatchObject([{ value: 'Refused' }]);

  // Blanks alone do not count as a title.
  await app.fill('textbox', 'Conversation title', '  ');
  await expect.poll(() => app.findAll('button', 'Rename')).toMatchObject([{ disabled: true }]);
  await app.fill('textbox', 'Conversation title', ' Mine ');
  await press('Enter');
  await app.waitForGone('dialog');
  await app.waitFor('button', 'Mine');
});

test('searches all conversations without pages, and Escape leads back', async () => {
  await expect.poll(() => app.findAll('button', 'Look into report 9')).toEqual([]);
  await app.click('button', 'Search');
  // Capitals, to show that the search ignores case.
  await press('R', 'E', 'P', 'O');
  await app.waitFor('button', 'Look into report 9');
  await expect.poll(rows).toHaveLength(1 + 12);
  await press('Escape');
  await expect.poll(focused).toBe('Search');
  await app.click('button', 'Show 7 more');
  await app.waitFor('button', 'Show 3 more');
});

test('projects are dragged to another place, or moved by keyboard, and stay there', async () => {
  await expect
    .poll(projects)
    .toEqual(['harbour', 'field-notes', 'notes', 'a-project-with-quite-a-long-name-for-a-folder']);
  // At 0.8 of the target's height the project lands behind it, at 0.2, as further down, before it.
  await drag('field-notes', 'a-project-with-quite-a-long-name-for-a-folder', 0.8);
  const moved = ['harbour', 'notes', 'a-project-with-quite-a-long-name-for-a-folder', 'field-notes'];
  await expect.poll(projects).toEqual(moved);

  await drag('field-notes', 'harbour', 0.2);
  await expect.poll(async () => (await projects())[0]).toBe('field-notes');
  await app.evaluate(() => {
    const buttons = document.querySelectorAll<HTMLElement>('.project-row .sidebar-row-main');
    buttons[0]!.focus();
  });
  // The project is first of four, so three moves bring it to the end and the fourth has nowhere to
  // go. The order is then the same as `moved`, and the focus has travelled with the row.
  await press('Alt+ArrowDown', 'Alt+ArrowDown', 'Alt+ArrowDown', 'Alt+ArrowDown');
  await expect.poll(focused).toBe('field-notes');
  // This reload is given no script to clear the storage, so the order has to come from what was
  // stored.
  await app.reload();
  await app.waitFor('button', 'New Agent');
  await expect.poll(projects).toEqual(moved);
});

test('a failed branch switch is explained in the menu, which stays until the switch has ended', async () => {
  await app.click('button', /^Branch: /);
  await press('F', 'E', 'A', 'T');
  await expect
    .poll(async () => (await app.findAll('option')).map(({ name }) => name))
    .toEqual(['feature/x', 'my-FEATURE']);
  await app.waitFor('option', 'feature/x');
  // At once, so that the switch can't have ended between the two.
  await app.evaluate(async () => {
    const options = [...document.querySelectorAll<HTMLElement>('[role=option]')];
    options.find(({ textContent }) => textContent!.includes('feature/x'))!.click();
    // A timeout of zero lets the page deal with the click before Escape arrives. The menu has to
    // ignore the key then, or there would be no place for the alert.
    await new Promise(resolve => setTimeout(resolve));
    const escape = { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true };
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', escape));
  });
  await app.waitFor('alert');
  expect(await app.text('alert')).toBe('The branch is being rebased');

  await app.click('option', 'my-FEATURE');
  await app.waitForGone('menu');
  await app.waitFor('button', 'Branch: my-FEATURE');
  await app.waitUntil(() => document.querySelector('output')!.textContent === 'Branch changed');

  // Where another worktree has a branch, it can't be had here.
  await app.click('button', 'Branch: my-FEATURE');
  await expect
    .poll(() => app.findAll('option', /^nightly-import/))
    .toMatchObject([{ name: 'nightly-import In use by import', disabled: true }]);
});

test('a stopped task moves to the finished ones', async () => {
  await app.click('button', 'Stop Development server');
  await app.click('button', '9 finished');
  const finished = app.within('list', 'Finished background tasks');
  await finished.waitFor('button', 'Show output of Development server');
  // Nine tasks have finished but the list holds five buttons, so the place of the stopped one
  // matters: it has to come first.
  expect(await finished.findAll('button')).toHaveLength(5);
  expect((await finished.findAll('button'))[0]!.name).toBe('Show output of Development server');
});

test('the menu bar is reached by keyboard and gives the focus back', async () => {
  // Reads the menus asked for from the program's log, in order. `match` gives null when there are
  // none, hence the empty list.
  const menusAsked = () => app.logs().match(/menu \d/g) ?? [];
  await app.click('button', 'Search');
  await press('Alt+Shift+E');
  await expect.poll(menusAsked).toEqual(['menu 1']);
  await expect.poll(focused).toBe('Search conversations');
  // F10 must not be pressed while a menu still counts as open.
  await app.waitUntil(() => !document.querySelector('.title-bar [aria-expanded=true]'));

  // The arrows go round: from the first menu ArrowLeft leads to the last, the next key back to the
  // first, and the one after that to Edit.
  await press('F10', 'ArrowLeft', 'ArrowRight', 'ArrowRight');
  await expect.poll(focused).toBe('Edit');
  await press('Escape');
  await expect.poll(focused).toBe('Search conversations');
  await press('Escape');

  // While a dialog is open, the keys are its own.
  await press('Alt+h');
  await app.waitFor('dialog', 'About Orvanteel');
  await press('F10', 'Alt+f');
  await app.click('button', 'Copy version info');
  await app.waitUntil(
    () => document.querySelector('dialog [role=status]')!.textContent === 'Version info copied.',
  );
  await press('Escape');
  await app.waitForGone('dialog');
  // Alt+h has added `menu 4`, while Alt+f, pressed in the dialog, has left no entry.
  expect(menusAsked()).toEqual(['menu 1', 'menu 4']);
});

/** Drags a project onto another one's row, so far down in it. */
async function drag(name: string, target: string, part: number) {
  // Gives a point in the page, 60 pixels from the row's left edge: with a top of 100 and a height
  // of 30, a part of 0.8 means y = 124. Name and part are handed over as arguments because the
  // function runs in the page and can't see the test's variables.
  const middleOf = (name: string, part: number) =>
    app.evaluate(
      (name, part) => {
        const rows = [...document.querySelectorAll<HTMLElement>('.project-row')];
        const row = rows.find(({ innerText }) => innerText === name)!.getBoundingClientRect();
        return { x: row.left + 60, y: row.top + row.height * part };
      },
      name,
      part,
    );
  const { session } = app;
  // Both points are measured before the button goes down, while the rows are at rest.
  const from = await middleOf(name, 0.5);
  const to = await middleOf(target, part);
  // With this on, the browser reports the data of a drag instead of starting one with the system.
  // It has to precede the press, and the listener has to precede the move that sets off the drag.
  await session.send('Input.setInterceptDrags', { enabled: true });
  const intercepted = new Promise<{ data: unknown }>(resolve => session.on('Input.dragIntercepted', resolve));
  const mouse = (type: string, point: object, buttons: number) =>
    session.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', buttons, clickCount: 1 });
  await mouse('mouseMoved', from, 0);
  await mouse('mousePressed', from, 1);
  // Not awaited, since what the next step needs is the event that this move causes, not the
  // command's own answer.
  void mouse('mouseMoved', { x: from.x + 12, y: from.y }, 1);
  const { data } = await intercepted;
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await session.send('Input.dispatchDragEvent', { type, ...to, data });
  }
  await mouse('mouseReleased', to, 0);
  // Switched off again so that later mouse input behaves as usual; each call of `drag` turns it on
  // for itself.
  await session.send('Input.setInterceptDrags', { enabled: false });
}
