import { expect, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import { AppEndedError } from '../driver.ts';

async function launch() {
  const app = await sharedApp();
  // In place of the application's page: fields and buttons that note what really reaches them.
  await app.evaluate(() => {
    const add = (tag: string, name: string, style = '') => {
      const element = document.createElement(tag);
      if (tag === 'button') element.textContent = name;
      else element.setAttribute('aria-label', name);
      element.style.cssText = `position: fixed; left: 100px; width: 100px; height: 20px; ${style}`;
      element.onclick = event => {
        if (event.isTrusted) document.title += `${name}.`;
      };
      return document.body.appendChild(element);
    };
    document.title = '';
    document.body.replaceChildren();
    add('button', 'Late', 'top: 20px').setAttribute('disabled', '');
    add('button', 'Sliding', 'top: 50px').animate([{ left: '600px' }, { left: '100px' }], 300);
    add('button', 'Covered', 'top: 80px');
    add('div', 'Curtain', 'top: 80px').setAttribute('role', 'note');
    add('button', 'Twin', 'top: 110px');
    add('button', 'Twin', 'top: 140px');
    add('input', 'Name', 'top: 170px');
    add('textarea', 'Note', 'top: 200px; height: 60px');
  });
  return app;
}

test('a click waits until the user could click there', async () => {
  const app = await launch();
  await app.click('button', 'Sliding');
  for (const [name, obstacle, remove] of [
    ['Late', 'it is disabled', () => document.querySelector('[disabled]')!.removeAttribute('disabled')],
    ['Covered', 'it is covered by <div>', () => document.querySelector('[role=note]')!.remove()],
  ] as const) {
    await expect(app.click('button', name, { timeout: 100 })).rejects.toThrow(obstacle);
    const click = app.click('button', name);
    await app.evaluate(remove);
    await click;
  }
  await expect(app.click('button', 'Twin', { timeout: 100 })).rejects.toThrow('there are 2 of them');
  await expect(app.click('button', /^Mis/, { timeout: 100 })).rejects.toThrow(/not there[^]*textbox "Note"/);
  expect(await app.evaluate('document.title')).toBe('Sliding.Late.Covered.');
});

test('text arrives as it was written, at the end or in place of the old', async () => {
  const app = await launch();
  const text = 'Grüße 😀 "a" & <b>\n~C:\\x';
  await app.fill('textbox', 'Note', 'one');
  await app.type('textbox', 'Note', text);
  expect(await app.waitFor('textbox', 'Note')).toMatchObject({ value: `one${text}`, focused: true });
  await app.fill('textbox', 'Note', '');
  expect(await app.waitFor('textbox', 'Note')).toMatchObject({ value: '' });
  await app.type('textbox', 'Name', 'ab');
  for (const keys of ['Shift+ArrowLeft', 'Control+X', 'Home', 'Control+V']) await app.press(keys);
  expect(await app.waitFor('textbox', 'Name')).toMatchObject({ value: 'ba' });
});

test('when the application dies, whoever waits learns it at once', async () => {
  const app = await launch();
  const waiting = app.waitFor('button', 'Never');
  const failure = expect(waiting).rejects.toThrow(AppEndedError);
  expect(await app.kill()).toEqual({ code: null, signal: 'SIGKILL' });
  await failure;
});
