import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { OrvanteelDesktop, OrvanteelHost } from '../../src/protocol/bridge/desktopApi.ts';
import { sharedApp } from '../appForTest.ts';
import { projectFolder } from '../openProject.ts';

declare const orvanteelDesktop: OrvanteelDesktop;
declare const orvanteelHost: OrvanteelHost;

test('the page has its own state and hears what the menu and its own messages say', async () => {
  const app = await sharedApp();
  expect(
    await app.evaluate(() => [
      document.documentElement.dataset.desktopPlatform,
      typeof orvanteelHost.getState(),
      orvanteelHost.setState('draft'),
      orvanteelHost.getState(),
    ]),
  ).toEqual([process.platform, 'undefined', 'draft', 'draft']);

  expect(
    await app.evaluate(
      () =>
        new Promise(resolve => {
          addEventListener('message', ({ data, source }) => resolve([data, source === window]));
          orvanteelHost.postMessage({ type: 'openFile', path: 'a.md' });
        }),
    ),
  ).toEqual([{ type: 'openFile', path: 'a.md' }, true]);

  await app.evaluate(() => {
    const heard: string[] = ((globalThis as any).heard = []);
    orvanteelDesktop.onMenuAction(action => heard.push(action));
    const off = orvanteelDesktop.onPaneShortcut(() => heard.push('too late'));
    orvanteelDesktop.onPaneShortcut(action => heard.push(action));
    off();
  });
  for (const [key, shown] of [
    ['F10', 'New Chat'],
    ['ArrowRight', 'Undo'],
    ['ArrowRight', 'Toggle Sidebar'],
  ] as const) {
    await app.press(key);
    await app.waitFor('menuitem', shown);
  }
  await app.click('menuitem', 'Toggle Sidebar');
  await app.waitUntil('heard.length === 1');
  await app.press('F10');
  await app.click('menuitem', 'New Chat');
  await app.waitUntil('heard.length === 2');
  expect(await app.evaluate('heard')).toEqual(['sidebar', 'newChat']);
  // A new chat needs a project; the question for one would outlive the page.
  await app.within('dialog', 'Open repository').click('button', 'Cancel');
  await app.waitForGone('dialog');
});

test('a file outside the project opens once for each click of the user on its link in a reply', async () => {
  const app = await sharedApp();
  const project = await projectFolder(app, 'harbour');
  const file = join(dirname(project), 'tide table.md');
  await writeFile(file, 'High water at six');
  const session = await app.evaluate(async workspaceRoot => {
    const { id } = await orvanteelDesktop.createSession({ workspaceRoot });
    const add = (parent: Element, className: string) => {
      const child = parent.appendChild(document.createElement('div'));
      child.className = className;
      return child;
    };
    const addLink = (parent: Element, text: string) => {
      const link = parent.appendChild(document.createElement('a'));
      link.textContent = text;
      link.href = '../tide%20table.md#L1';
    };
    const pane = add(document.body, 'center-pane');
    pane.style.cssText = 'position: fixed; inset: 0; z-index: 1000';
    pane.dataset.previewSession = id;
    addLink(add(pane, 'prose'), 'in the reply');
    addLink(pane, 'beside it');
    return id;
  }, project);
  const read = (sessionId = session) =>
    app.evaluate(
      (sessionId, path) =>
        // @ts-expect-error Which link was clicked is not for the page to say.
        orvanteelDesktop.readReferenceFile({ sessionId, path }, path).then(
          ({ content, readOnly }) => `${content}, ${readOnly ? 'read-only' : 'editable'}`,
          error => error.message.split('Error: ').at(-1),
        ),
      sessionId,
      file,
    );
  const refusal = 'Open this file from its conversation link.';

  await app.click('link', 'in the reply');
  expect(await read()).toBe('High water at six, read-only');
  expect(await read()).toBe(refusal);

  await app.evaluate(() => document.querySelector<HTMLElement>('.prose a')!.click());
  expect(await read()).toBe(refusal);
  await app.click('link', 'in the reply');
  await app.click('link', 'beside it');
  expect(await read()).toBe(refusal);
  await app.click('link', 'in the reply');
  await app.click('link', 'in the reply', { button: 'middle' });
  expect(await read()).toBe(refusal);
  await app.click('link', 'in the reply');
  expect(await read('desktop-session-other')).toMatch(/^Session not found/);
  expect(await read()).toBe(refusal);

  // Whatever a script in the page has replaced, it can't say which link that was.
  await app.evaluate(path => {
    const { slice } = Array.prototype;
    Array.prototype.slice = function (...range) {
      const isRequest = this.length === 2 && this[0]?.path === path;
      return isRequest ? [this[0], path] : slice.apply(this, range);
    };
    Object.defineProperty(Array.prototype, 1, {
      configurable: true,
      set(value) {
        const isPath = value === undefined && this[0]?.path === path;
        const descriptor = { writable: true, enumerable: true, configurable: true };
        Object.defineProperty(this, 1, { value: isPath ? path : value, ...descriptor });
      },
    });
  }, file);
  expect(await read()).toBe(refusal);
  await app.evaluate(path => {
    const { getAttribute } = Element.prototype;
    Element.prototype.getAttribute = function (name) {
      return name === 'href' ? path : getAttribute.call(this, name);
    };
    document.querySelector('.prose a')!.setAttribute('href', 'harbour.md');
  }, file);
  await app.click('link', 'in the reply');
  expect(await read()).toBe(refusal);
});
