import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserCdpMethod } from '../../src/core/browser/cdpArguments.ts';
import { runBrowserCdpCommand } from '../../src/core/browser/runBrowserCdpCommand.ts';
import { openPlainBrowser, type PlainPage } from '../plainBrowser.ts';
import { startSite, type Site } from '../site.ts';

const parts = `<!doctype html><title>Parts</title><body style="margin: 0">
  <script>globalThis.atStart = globalThis.MOCK; globalThis.seen = [];
    globalThis.inFrame = new Promise(resolve => addEventListener('message', ({ data }) => resolve(data)));</script>
  <x-button>Slotted</x-button>
  <iframe title="Elsewhere" src="http://localhost:PORT/frame"></iframe>
  <div style="position: relative"><button onclick="seen.push('covered')">Covered</button>
    <div style="position: absolute; inset: 0; background: silver"></div></div>
  <a href="mailto:someone@app.invalid">Mail</a> <a href="/file" download>Download</a>
  <label>Upload <input type="file"></label>
  <input aria-label="Search"> <input type="email" aria-label="Address"> <input readonly aria-label="Fixed">
  <textarea aria-label="Text">old</textarea>
  <select aria-label="Twice"><option value="a">1<option value="a">2</select>
  <p style="width: 100px; margin: 0"><span style="display: inline-block; width: 60px">In</span>
    <a href="#" onclick="seen.push('wrapped')">two lines</a> of text</p>
  <div id="list"></div>
  <div role="group" aria-label="Rows" style="height: 50px; overflow: auto"><p style="height: 500px">Row</div>
  <div role="group" aria-label="Clipped" style="height: 50px; overflow: hidden"><p style="height: 500px">Row</div>
  <div style="height: 2000px"></div><button onclick="seen.push('far')">Far below</button>
  <script>
    customElements.define('x-button', class extends HTMLElement {
      constructor() {
        super();
        const inside = this.attachShadow({ mode: 'closed' });
        inside.innerHTML = '<button style="padding: 9px"><slot></slot></button>';
        inside.firstChild.onclick = () => seen.push('slotted');
      }
    });
    // The same elements in other rows, as lists that keep their elements do.
    globalThis.draw = names => {
      while (list.children.length < names.length) list.append(document.createElement('button'));
      names.forEach((name, n) => Object.assign(list.children[n], { textContent: name, onclick: () => seen.push(name) }));
    };
    draw(['Keep', 'Delete']);
    for (const type of ['beforeinput', 'input', 'change', 'keydown', 'keyup']) {
      addEventListener(type, event => seen.push(type + ' ' + (event.data ?? event.key ?? '')), true);
    }
  </script>`;

const answer: RequestListener = (request, response) => {
  const html = {
    '/parts': parts,
    '/frame': `<script>parent.postMessage(String(globalThis.MOCK), '*')</script><button>Inner</button>`,
  };
  const page = html[request.url as '/parts']?.replace('PORT', String(site.port));
  const text = request.url === '/forms.js' ? forms : page;
  const type = request.url === '/forms.js' ? 'text/javascript' : 'text/html';
  response.writeHead(200, { 'content-type': `${type}; charset=utf-8` });
  response.end(text ?? '<!doctype html><div id="root"></div><script src="/forms.js"></script>');
};
let site: Site;
let forms: string;
let address: string;
let browser: Awaited<ReturnType<typeof openPlainBrowser>>;
beforeAll(async () => {
  const built = await build({
    entryPoints: [join(import.meta.dirname, 'browserPages/forms.tsx')],
    bundle: true,
    write: false,
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
  });
  forms = built.outputFiles[0]!.text;
  site = await startSite(answer);
  address = site.address;
  browser = await openPlainBrowser();
});
afterAll(async () => {
  await browser.close();
  await site.stop();
});

test('what is typed, chosen, dragged and clicked reaches the state of a React page', async () => {
  const page = await browser.openPage(`${address}/forms`);
  const state = async () => JSON.parse(await page.evaluate('document.querySelector("output").textContent'));
  await page.act('type', await page.find('textbox', 'Name'), { value: 'ann' });
  await page.act('fill', await page.find('textbox', 'Note'), { value: 'two\nlines' });
  await page.act('select', await page.find('combobox', 'Colour'), { value: 'blue' });
  await page.act('click', await page.find('button', 'Log in'));
  const destination = await page.find('region', 'done');
  await page.act('drag', await page.find('group', 'Paint'), { options: { destination } });
  expect(await state()).toEqual({
    name: 'ANN',
    note: 'two\nlines',
    colour: 'blue',
    cards: { todo: [], done: ['Paint'] },
    signedIn: true,
  });

  await expect(page.act('fill', await page.find('textbox', 'Password'), { value: 'x' })).rejects.toThrow(
    'Fill supports plain text inputs and textareas only.',
  );
  const name = await page.find('textbox', 'Name');
  await expect(page.act('type', name, { value: 'longer than that' })).rejects.toThrow(
    'The typed text exceeds the input length limit.',
  );
  await expect(page.act('select', await page.find('combobox', 'Colour'), { value: 'grey' })).rejects.toThrow(
    'The option is disabled.',
  );
});

test('an element that was given another meaning since the snapshot is not clicked, nor is anything else', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const keep = await page.find('button', 'Keep');
  await page.evaluate(`draw(['Delete', 'Keep'])`);
  await expect(page.act('click', keep)).rejects.toThrow(
    'The element changed since the snapshot. Take a fresh snapshot.',
  );
  await page.evaluate(`list.replaceChildren(), draw(['Keep'])`);
  await expect(page.act('click', keep)).rejects.toThrow('Take a fresh snapshot.');
  expect(await page.evaluate('seen')).toEqual([]);
});

test('clicks reach what is visible, and refuse what they cannot do safely', async () => {
  const page = await browser.openPage(`${address}/parts`);
  await page.act('click', await page.find('button', 'Slotted'));
  await page.act('click', await page.find('link', 'two lines'));
  await page.act('click', await page.find('button', 'Far below'));
  expect(await page.evaluate('seen')).toEqual(['slotted', 'wrapped', 'far']);
  for (const [role, name, message] of [
    ['button', 'Covered', 'Another element covers the target.'],
    ['link', 'Mail', 'This link requires user takeover;'],
    ['link', 'Download', 'This link requires user takeover;'],
    ['button', 'Upload', 'File upload requires user takeover.'],
    ['Iframe', 'Elsewhere', 'Frame interaction requires user takeover.'],
    ['option', '2', 'Options of a native list are chosen with browser_select_option'],
  ] as const) {
    await expect(page.act('click', await page.find(role, name)), name).rejects.toThrow(message);
  }
  const ownList = page.act('click', await page.find('combobox', 'Twice'));
  expect((await ownList).hint).toContain('browser_select_option');
  expect(await page.evaluate('seen')).toEqual(['slotted', 'wrapped', 'far']);
});

test('a click is all that a mouse does, and what it opens on the way gets none of it', async () => {
  const page = await browser.openPage(`${address}/parts`);
  await page.evaluate(`
    for (const type of ['pointerdown', 'mousedown', 'focus', 'pointerup', 'mouseup', 'click']) {
      addEventListener(type, ({ target }) => seen.push(type + ' ' + target.ariaLabel), true);
    }
    document.body.insertAdjacentHTML('afterbegin', \`<button aria-label="Menu">Menu</button>
      <a href="javascript:void(0)" aria-label="Idle">idle</a>
      <input type="checkbox" aria-label="Clear" style="opacity: 0">
      <input type="checkbox" id="box" style="position: absolute; clip-path: inset(50%); width: 1px">
      <label for="box" aria-label="Boxed">Boxed</label>
      <input aria-label="Unseen" style="opacity: 0">\`);
    document.querySelector('button').onmousedown = () => queueMicrotask(() => document.body.insertAdjacentHTML(
      'beforeend', '<div role="menu" aria-label="Opened" style="position: fixed; inset: 0">'));`);
  await page.act('click', await page.find('button', 'Menu'));
  const steps = ['pointerdown', 'mousedown', 'focus', 'pointerup', 'mouseup', 'click'];
  expect(await page.evaluate('seen.splice(0)')).toEqual(steps.map(step => `${step} Menu`));
  await page.evaluate(`document.querySelector('[role=menu]').remove()`);

  await page.act('click', await page.find('link', 'Idle'));
  expect(await page.evaluate('seen.splice(0)')).toContain('click Idle');
  await page.act('click', await page.find('checkbox', 'Clear'));
  await page.act('click', await page.find('checkbox', 'Boxed'));
  expect(await page.evaluate(`document.querySelectorAll(':checked[type=checkbox]').length`)).toBe(2);
  await expect(page.act('click', await page.find('textbox', 'Unseen'))).rejects.toThrow('hidden');
});

test('a click at a place hits that place, also inside a component', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const button = await page.find('button', 'Slotted');
  const { bounds } = await page.act('bounds', button);
  const { x, y } = { x: bounds!.x + 2, y: bounds!.y + 2 };
  await page.act('click-xy', button, { options: { x, y } });
  expect(await page.evaluate('seen')).toEqual(['slotted']);
  await expect(page.act('click-xy', button, { options: { x: x - 3, y } })).rejects.toThrow(
    'Coordinates must be inside the referenced element',
  );
});

test('typing sends one pair of events a character; keys do nothing but tell the page', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const eventsOf = async (work: () => Promise<unknown>) => {
    await page.evaluate('seen.length = 0');
    const answer = await work();
    return { answer, events: await page.evaluate('seen') };
  };
  const text = await page.find('textbox', 'Text');
  const typed = await eventsOf(() => page.act('type', text, { value: 'a😀\r\n', options: { clear: true } }));
  expect(typed.answer).toEqual({ ok: true, typing: { charactersDispatched: 3 } });
  expect(typed.events).toEqual(['a', '😀', '\n'].flatMap(each => [`beforeinput ${each}`, `input ${each}`]));
  expect(await page.evaluate('document.querySelector("textarea").value')).toBe('a😀\n');

  const pressed = await eventsOf(() => page.act('key', text, { value: 'Space' }));
  expect(pressed).toEqual({
    answer: { ok: true, key: { defaultPrevented: false, nativeDefaultExecuted: false } },
    events: ['keydown  ', 'keyup  '],
  });
  // Most pages know Enter by its number, some in a "keypress" alone; and no form is sent.
  await page.evaluate(`document.querySelector('[aria-label=Search]').outerHTML = '<form><input aria-label="Search"></form>';
    document.forms[0].onsubmit = () => seen.push('submit');
    for (const type of ['keydown', 'keypress', 'keyup'])
      addEventListener(type, ({ keyCode, which }) => seen.push(keyCode + ' ' + which))`);
  const entered = await eventsOf(async () =>
    page.act('key', await page.find('textbox', 'Search'), { value: 'Enter' }),
  );
  expect(entered.events).toEqual(['keydown Enter', '13 13', '13 13', 'keyup Enter', '13 13']);

  for (const [name, value, message] of [
    ['Search', 'a\n', 'Single-line inputs cannot receive line breaks.'],
    ['Address', 'a', 'Type supports text/search/tel/url inputs and textareas.'],
    ['Fixed', 'a', 'The input is read-only or disabled.'],
  ] as const) {
    const field = await page.find('textbox', name);
    const refused = await eventsOf(() => expect(page.act('type', field, { value })).rejects.toThrow(message));
    expect(refused.events, name).toEqual([]);
  }
  await expect(page.act('select', await page.find('combobox', 'Twice'), { value: 'a' })).rejects.toThrow(
    'The option value is missing or ambiguous.',
  );
});

test('a highlight outlines the element for a moment and leaves its style alone', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const text = await page.find('textbox', 'Text');
  expect(await page.act('highlight', text)).toEqual({ ok: true, durationMs: 1200 });
  expect(await page.evaluate(`getComputedStyle(document.querySelector('textarea')).outlineWidth`)).toBe(
    '2px',
  );
  expect(await page.evaluate(`document.querySelector('textarea').hasAttribute('style')`)).toBe(false);
  await expect.poll(() => page.evaluate('document.getAnimations().length')).toBe(0);
});

test('scrolls the page and what scrolls in it', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const down = { options: { direction: 'down' } } as const;
  expect(await page.act('scroll', undefined, down)).toEqual({
    ok: true,
    scroll: { x: 0, y: 300, moved: true },
  });
  await page.act('scroll', undefined, { options: { direction: 'down', amount: 5000 } });
  expect(await page.act('scroll', undefined, down)).toMatchObject({ scroll: { moved: false } });

  const rows = await page.find('group', 'Rows');
  await expect(page.act('scroll', rows, down)).rejects.toThrow(
    'The element is outside the visible viewport.',
  );
  await page.act('scroll', rows, { options: { scrollIntoView: true } });
  expect(await page.act('scroll', rows, down)).toMatchObject({ scroll: { y: 300, moved: true } });
  await expect(page.act('scroll', await page.find('group', 'Clipped'), down)).rejects.toThrow(
    'The referenced element is not a scrollable container on this axis.',
  );
});

function command(page: PlainPage, method: BrowserCdpMethod, args: object = {}): Promise<any> {
  const signal = new AbortController().signal;
  const options = { remainingMs: 20_000, signal, waitForLoad: async () => {} };
  return page.run(debug => runBrowserCdpCommand(debug, method, args, options), { persist: true, method });
}

test('every node that an inspection names can be inspected further, until the page reloads', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const { root } = await command(page, 'DOM.getDocument', { depth: 3 });
  const body = root.children[1].children[1];
  expect(body).toMatchObject({ nodeName: 'BODY', attributes: [{ name: 'style', value: 'margin: 0' }] });
  const list = await command(page, 'DOM.querySelector', { nodeId: body.nodeId, selector: '#list' });
  const { node } = await command(page, 'DOM.describeNode', { nodeId: list.nodeId, depth: 1 });
  // Asking for the document again must leave these names alone.
  expect((await command(page, 'DOM.getDocument')).root.nodeId).toBe(root.nodeId);
  const markup = await Promise.all(
    node.children.map(({ nodeId }: any) => command(page, 'DOM.getOuterHTML', { nodeId })),
  );
  expect(markup.map(({ outerHTML }) => outerHTML)).toEqual([
    '<button>Keep</button>',
    '<button>Delete</button>',
  ]);
  expect(await command(page, 'CSS.getMatchedStylesForNode', { nodeId: body.nodeId })).toMatchObject({
    inline: expect.arrayContaining([{ name: 'margin', value: '0', important: false }]),
  });

  await command(page, 'Page.reload');
  await expect(command(page, 'DOM.getOuterHTML', { nodeId: list.nodeId })).rejects.toThrow(
    'Stale or foreign',
  );
});

test('pre-load scripts run before the page, on the origins named and nowhere else', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const add = (source: string, ...authorizedOrigins: string[]) =>
    command(page, 'Page.addScriptToEvaluateOnNewDocument', { source, authorizedOrigins });
  for (const source of ['} globalThis.MOCK = 2; {', '#!\nglobalThis.MOCK = 2', 'globalThis.MOCK = 2; /*']) {
    await expect(add(source, address), source).rejects.toThrow('SyntaxError');
  }
  const { scriptId } = await add('globalThis.MOCK = 1 // without a line break', address);
  await add('globalThis.MOCK = 3', 'http://app.invalid', 'about:blank');
  await command(page, 'Page.reload');
  expect(await page.evaluate('atStart')).toBe(1);
  expect(await page.evaluate('inFrame')).toBe('undefined');
  // A blank frame has the origin of its page, but no address of its own.
  const inBlankFrame = `document.body.append(Object.assign(document.createElement('iframe'), { id: 'blank' })),
    document.getElementById('blank').contentWindow.MOCK`;
  expect(await page.evaluate(inBlankFrame)).toBe(3);
  const answerOfWorker = `new Promise(resolve => {
    const script = URL.createObjectURL(new Blob(['postMessage(5)']));
    new Worker(script).onmessage = ({ data }) => resolve(data);
  })`;
  expect(await page.evaluate(answerOfWorker)).toBe(5);

  await command(page, 'Page.removeScriptToEvaluateOnNewDocument', { scriptId });
  await add('globalThis.MOCK = 4', address.replace('127.0.0.1', 'localhost'));
  await command(page, 'Page.reload');
  expect(await page.evaluate('typeof atStart')).toBe('undefined');
  expect(await page.evaluate('inFrame')).toBe('4');
});

test('evaluations end in time and say what went wrong', async () => {
  const page = await browser.openPage(`${address}/parts`);
  const evaluate = (expression: string, awaitPromise = false) =>
    command(page, 'Runtime.evaluate', { expression, awaitPromise });
  expect(await evaluate('Promise.resolve([1, { a: 2 }])', true)).toMatchObject({
    result: { value: [1, { a: 2 }] },
  });
  await expect(evaluate('nothing.there')).rejects.toThrow(
    /^Page evaluation failed: ReferenceError: nothing is not defined.*Effects may already have occurred/s,
  );
  await expect(evaluate('for (;;);')).rejects.toThrow();
  expect(await evaluate('"x".repeat(30_000)')).toMatchObject({ truncated: true, omittedByLimit: true });
});
