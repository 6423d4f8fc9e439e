/*
 * Checks the installed menu against a platform that merely records the template. The helper
 * installs the menu for a given system and returns the spies with a lookup by label; the tests
 * click what they find or push an update state and look again. Each state installs a whole new
 * template, so an item found earlier stays as it was.
 */
import { expect, test, vi } from 'vitest';
import type { MenuItem, Platform, TopMenu } from '../platform/platform.ts';
import { installApplicationMenu, updateApplicationMenuState } from './menu.ts';

function installOn(os: NodeJS.Platform) {
  let tops: TopMenu[] = [];
  const platform = {
    app: { version: '1.2.3' },
    menu: { install: (menu: TopMenu[]) => (tops = menu), setAboutPanel() {} },
    windows: () => [],
  } as unknown as Platform;
  const send = vi.fn();
  const checkForUpdates = vi.fn();
  installApplicationMenu(platform, send, checkForUpdates, os);
  // Goes through the latest template at every call. Separators and roles have no click and drop
  // out; the rest carry the label of their top menu, so a test can tell where an item sits.
  const choices = () =>
    tops.flatMap(top => top.items.flatMap(item => ('click' in item ? [{ top: top.label, ...item }] : [])));
  const find = (label: string) => choices().find(item => item.label === label)!;
  return { send, checkForUpdates, find, tops: () => tops };
}

test('Windows has the parts in the order in which the page asks for them, and an About item of the page', () => {
  const { tops, find, send } = installOn('win32');
  expect(tops().map(top => top.label)).toEqual(['File', 'Edit', 'View', 'Window', 'Help']);
  find('About Orvanteel').click();
  expect(send).toHaveBeenCalledExactlyOnceWith('action', 'about');
});

test.each([
  ['darwin', 'Orvanteel'],
  ['linux', 'Help'],
] as const)('on %s the menu "%s" shows how far an update is', (os, top) => {
  const { find, checkForUpdates } = installOn(os);
  expect(find('Check for Updates…')).toMatchObject({ top, enabled: false });
  updateApplicationMenuState({ status: 'downloading', version: '2.0.0' });
  expect(find('Downloading Update…').enabled).toBe(false);
  updateApplicationMenuState({ status: 'ready', version: '2.0.0' });
  const restart = find('Restart to Update');
  expect(restart).toMatchObject({ top, enabled: true } satisfies Partial<MenuItem> & { top: string });
  restart.click();
  expect(checkForUpdates).toHaveBeenCalledOnce();
});
