import { expect, onTestFinished, test } from 'vitest';
import { launchApp, type RunningApp } from '../driver.ts';
import { openProject } from '../openProject.ts';

async function openTerminal() {
  const app = await launchApp();
  onTestFinished(() => app.close());
  await openProject(app, 'harbour');
  await app.press('Control+`');
  await app.waitFor('tab', 'harbour');
  await expect.poll(() => shown(app)).toMatch(/[$#] /);
  return app;
}

/** The rows of the terminal that is in view. */
const shown = (app: RunningApp) =>
  app.evaluate(() => document.querySelector<HTMLElement>('.xterm-rows')?.innerText ?? '');

/** To the terminal, which has the focus. */
const write = (app: RunningApp, text: string) => app.session.send('Input.insertText', { text });

test('a terminal opens in the project, takes what is typed and ends with its shell', async () => {
  const app = await openTerminal();
  await write(app, 'echo "$((6*7)) in ${PWD##*/}"');
  await app.press('Enter');
  await expect.poll(() => shown(app)).toContain('42 in harbour');
  await write(app, 'exit');
  await app.press('Enter');
  await app.waitForGone('tab', 'harbour');
});
