/*
 * Shows message boxes and the about panel as dialogs on the stage and waits until they are closed.
 * Each passes the stage a key handler for what the browser does not do by itself, then focuses a
 * button, which works only once the dialog is shown. In a message box the buttons and Escape all
 * go through `press`, which notes the index before it closes the dialog.
 */
import type { AboutPanel, MessageBox } from '../../line/drawn.ts';
import { button, icon, make, onUser } from './dom.ts';
import { panel, type Stage } from './stage.ts';

const signs = { info: 'Information', question: 'Question', warning: 'Warning', error: 'Error' };

/** Resolves with the index of the button pressed. */
export async function showMessageBox(stage: Stage, box: MessageBox): Promise<number> {
  // Stands if the dialog is closed without `press`, so that counts as cancelling.
  let answer = box.cancelId;
  const press = (index: number) => {
    answer = index;
    dialog.close();
  };
  const buttons = box.buttons.map((label, index) => {
    // Filled is the one thing to do next; a way out that is chosen beforehand only has the focus.
    const isNext = index === box.defaultId && (index !== box.cancelId || box.buttons.length === 1);
    // With default 0 and cancel 1 the first button is filled. With both at 1 of two buttons none
    // is; a single button is filled even if it is both.
    return button(label, isNext ? 'button primary' : 'button', () => press(index));
  });
  const sign = make(
    'span',
    { role: 'img', 'aria-label': signs[box.type], class: `sign ${box.type}` },
    icon(box.type),
  );
  const texts = make(
    'div',
    { class: 'texts', tabindex: -1 },
    make('h2', { id: 'message' }, box.message),
    box.detail && make('p', { id: 'detail' }, box.detail),
  );
  const dialog = panel(
    'alertdialog',
    'message',
    make('div', { class: 'words' }, sign, texts),
    make('div', { class: 'actions' }, ...buttons),
  );
  // The ids are looked up within the stage's shadow root, apart from those of the page.
  dialog.setAttribute('aria-labelledby', 'message');
  if (box.detail) dialog.setAttribute('aria-describedby', 'detail');

  const closed = stage.show(dialog, event => {
    const focused = buttons.indexOf(stage.focused as HTMLButtonElement);
    if (event.key === 'Escape') {
      event.preventDefault();
      press(box.cancelId);
    } else if (event.key === 'Enter' || event.key === ' ') {
      // A focused button is pressed by the browser itself; pressing it here too would answer
      // twice. Enter counts for the default button only when no button has the focus.
      if (event.key === 'Enter' && focused < 0) press(box.defaultId);
    } else if (event.key === 'ArrowRight' || event.key === 'ArrowLeft') {
      // A step back is written as length - 1, to stay positive: from 0 of 3, (0 + 2) % 3 = 2.
      const step = event.key === 'ArrowRight' ? 1 : buttons.length - 1;
      buttons[(Math.max(focused, 0) + step) % buttons.length]?.focus();
      event.preventDefault();
    }
  });
  buttons[box.defaultId]?.focus({ focusVisible: true } as FocusOptions);
  if (box.isAlone) {
    // Adds up the height hidden by scrolling in both parts. If the dialog lacks 40 and the texts
    // nothing, and the window is 800 wide outside but 400 inside, it grows by 40 * 2 = 80.
    const missing = [dialog, texts].reduce((sum, part) => sum + part.scrollHeight - part.clientHeight, 0);
    // The window has units of its own, which the page's zoom does not change.
    resizeBy(0, missing * (outerWidth / innerWidth));
  }
  await closed;
  return answer;
}

export async function showAbout(stage: Stage, about: AboutPanel, openWebsite: () => void) {
  const close = () => dialog.close();
  const ok = button('OK', 'button primary', close);
  const link = make('button', { type: 'button', class: 'link', role: 'link' }, about.website);
  // Opening the website leaves the panel open.
  onUser(link, 'click', openWebsite);
  const dialog = panel(
    'dialog',
    'about',
    make('h2', { id: 'name' }, about.name),
    make('p', {}, `Version ${about.version}`),
    ...(about.website ? [link] : []),
    make('div', { class: 'actions' }, ok),
  );
  dialog.setAttribute('aria-label', `About ${about.name}`);
  const closed = stage.show(dialog, event => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    close();
  });
  ok.focus();
  await closed;
}
