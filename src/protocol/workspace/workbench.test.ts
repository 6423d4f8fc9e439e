import { expect, test } from 'vitest';
import {
  createDefaultWorkbenchState,
  isSideChatId,
  normalizeStoredWorkbenchState,
  sanitizeWorkbenchState,
} from './workbench.ts';

const browser = (id: string) => ({ id, kind: 'browser', title: '', url: '' });
const file = { id: 'f', kind: 'file', title: 'a', workspaceRoot: '', workspaceName: '', relativePath: 'a' };

test('a stored panel keeps its first 100 usable tabs, and the active tab is one of them', () => {
  const tabs = [
    { id: 'out', kind: 'output', title: 'Task' },
    ...Array.from({ length: 101 }, (_, n) => browser(`b${n}`)),
  ];
  const state = normalizeStoredWorkbenchState({
    tabs,
    activeTabId: 'b100',
    visible: 'true',
    explorerVisible: 0,
  });
  expect(state?.tabs.map(tab => tab.id)).toEqual(Array.from({ length: 100 }, (_, n) => `b${n}`));
  expect(state).toMatchObject({ activeTabId: 'b99', visible: false, explorerVisible: true });
});

test.each([
  [file, false],
  [{ ...file, mode: 'source' }, true],
  [{ ...file, mode: 'source', relativePath: '' }, false],
  [{ id: 'side-chat', kind: 'side-chat', title: 'Side' }, true],
  [{ id: 'side', kind: 'side-chat', title: 'Side' }, false],
  [{ id: 't', kind: 'terminal', title: 'Terminal' }, false],
  [{ id: 'c', kind: 'changes', title: 'Changes', workspaceRoot: '/a', workspaceName: 'a', extra: 1 }, true],
  [null, false],
])('stored tab %j is kept: %s', (tab, kept) => {
  expect(normalizeStoredWorkbenchState({ tabs: [tab] })?.tabs).toEqual(kept ? [tab] : []);
});

test('only whole tabs of known kinds are kept of the panel', () => {
  const title = 'Tab';
  const workspace = { workspaceRoot: '', workspaceName: '' };
  const kept = [
    { id: 'web', kind: 'browser', title, url: '' },
    {
      id: 'outside',
      kind: 'file',
      title,
      ...workspace,
      relativePath: 'a',
      mode: 'source',
      externalPath: '/a',
    },
    { id: 'files', kind: 'files', title, ...workspace },
    { id: 'side-chat', kind: 'side-chat', title },
  ];
  const sent = [
    { ...kept[0], favicon: 'data:', isolatedSession: 'yes' },
    { ...kept[0], title: 'Second of the same id' },
    { ...kept[1], mode: 'both' },
    { ...kept[1], id: 'nowhere', externalPath: '' },
    { id: 'out', kind: 'output', title },
    { id: 'chat', kind: 'side-chat', title },
    { id: 'term', kind: 'terminal', title, terminalId: 4 },
    { ...kept[2], title: 5 },
    null,
    ...kept.slice(2),
  ];
  const state = { visible: 1, activeTabId: 'term', tabs: sent };
  expect(sanitizeWorkbenchState(state)).toEqual({
    visible: false,
    activeTabId: 'side-chat',
    explorerVisible: true,
    tabs: kept,
  });

  const many = Array.from({ length: 150 }, (_, index) => ({
    ...kept[0],
    id: `${index}`,
    title: 'x'.repeat(2000),
  }));
  const { tabs } = sanitizeWorkbenchState({ tabs: many })!;
  expect([tabs.length, tabs[0].title.length]).toEqual([100, 1024]);
});

test('a value that is no panel reads as none', () => {
  expect(normalizeStoredWorkbenchState({ visible: true })).toBeUndefined();
  expect(normalizeStoredWorkbenchState(null)).toBeUndefined();
});

test.each([
  ['/srv/my app', 'files:/srv/my app', 'my app'],
  ['C:\\code\\app', 'files:C:\\code\\app', 'app'],
  ['', 'files:none', ''],
])('a new conversation in %j opens on its files', (root, id, workspaceName) => {
  const state = createDefaultWorkbenchState(root);
  expect(state.activeTabId).toBe(id);
  expect(state.tabs).toMatchObject([{ id, workspaceName }]);
});

test.each([
  ['side-chat', true],
  ['side-chat-0f8fad5b-d9cb-469f-a165-70867728950e', true],
  ['side-chat-0F8FAD5B-D9CB-469F-A165-70867728950E', false],
  ['side-chat-../../x', false],
  ['side-chat\n', false],
])('side chat id %j: %s', (id, valid) => expect(isSideChatId(id)).toBe(valid));
