import { expect, test, vi } from 'vitest';
import type { DrawnMenu } from '../line/drawn.ts';
import { ApplicationMenu } from './menu.ts';
import type { KeyInput, TopMenu } from '../platform.ts';
import type { WindowHost } from './windowHost.ts';

function menuOn(platform: NodeJS.Platform, tops: TopMenu[]) {
  const handlers = new Map<string, (...args: any[]) => unknown>();
  // `call` has to return a promise, because `install` attaches a `catch` to its result.
  const host = {
    isOpen: true,
    link: { handle: (name: string, fn: () => unknown) => handlers.set(name, fn), call: async () => {} },
  } as unknown as WindowHost;
  const quit = vi.fn();
  const menu = new ApplicationMenu({
    platform,
    name: () => 'App',
    hosts: () => [host],
    quit,
    openExternal: async () => {},
  });
  // `connect` fills `handlers`; `menu:get` is read below only after `install`, as it answers null
  // until then.
  menu.connect(host);
  menu.install(tops);
  const press = (code: string, o: Partial<KeyInput> = {}) =>
    menu.handleAccelerator(host, {
      ...{ code, repeat: false, isComposing: false },
      ...{ ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, ...o },
    });
  return {
    menu,
    quit,
    press,
    drawn: handlers.get('menu:get')!() as DrawnMenu,
    choose: handlers.get('menu:choose')!,
  };
}

/**
 * The trim drops the space left by an item with an empty shortcut, such as `Zoom`.
 */
const labels = (drawn: DrawnMenu, top = 0) =>
  drawn.tops[top]!.items.map(item => ('separator' in item ? '-' : `${item.label} ${item.shortcut}`.trim()));

test('a Mac gets its own names and signs', () => {
  const items: TopMenu['items'] = [{ role: 'about' }, { separator: true }, { role: 'redo' }];
  const tops: TopMenu[] = [
    { label: 'App', items },
    { label: 'Window', items: [{ role: 'minimize' }, { role: 'maximize' }, { role: 'close' }] },
  ];
  const { drawn } = menuOn('darwin', tops);
  expect(labels(drawn)).toEqual(['About App', '-', 'Redo ⇧⌘Z']);
  expect(labels(drawn, 1)).toEqual(['Minimize ⌘M', 'Zoom', 'Close Window ⇧⌘W']);
  expect(menuOn('win32', tops).drawn.bar).toBe(false);
});

test('a key left over by a guest page acts once, and only on what is enabled', () => {
  const click = vi.fn();
  const { press, quit } = menuOn('linux', [
    {
      label: 'File',
      items: [
        { label: 'New', accelerator: 'CmdOrCtrl+N', click },
        { label: 'Off', accelerator: 'Ctrl+P', enabled: false, click },
        { role: 'quit' },
        { role: 'copy' },
      ],
    },
  ]);
  // All three keys count as taken, but a repeat or a disabled item never gets as far as `#choose`,
  // which leaves one click.
  expect([press('KeyN'), press('KeyN', { repeat: true }), press('KeyP')]).toEqual([true, true, true]);
  // Nothing to await: `#choose` runs up to `click()` before `press` returns.
  expect(click).toHaveBeenCalledTimes(1);
  // Copying is the browser's, in the guest itself.
  expect([press('KeyC'), press('KeyN', { isComposing: true })]).toEqual([false, false]);
  expect(press('KeyQ')).toBe(true);
  expect(quit).toHaveBeenCalledOnce();
});

test('a choice made just before the menu is replaced still means the same item, unless it is disabled now', () => {
  const click = vi.fn();
  const update = (label: string, enabled: boolean): TopMenu[] => [
    { label: 'Help', items: [{ id: 'update', label, enabled, click: () => click(label) }] },
  ];
  const { menu, choose } = menuOn('linux', update('Check for Updates…', true));
  // Both labels share the key `0/update`, made of the menu's index and the item's id, so the
  // choice runs the new item's click.
  menu.install(update('Restart to Update', true));
  choose('0/update');
  menu.install(update('Checking…', false));
  choose('0/update');
  expect(click.mock.calls).toEqual([['Restart to Update']]);
});
