import { expect, test } from 'vitest';
import { isEditingKey, matchPaneShortcut } from './paneShortcuts.ts';

// Where a key is pressed: on a Mac, elsewhere, and elsewhere with the focus in the terminal.
test.each([
  ['ctrl KeyB', undefined, 'sidebar', undefined],
  ['ctrl KeyJ', undefined, 'terminal', undefined],
  ['ctrl KeyP', undefined, 'quickOpen', 'quickOpen'],
  ['ctrl alt KeyB', undefined, 'workbench', 'workbench'],
  ['ctrl alt KeyP', undefined, undefined, undefined],
  ['ctrl shift KeyF', undefined, 'searchFiles', 'searchFiles'],
  ['ctrl shift KeyB', undefined, undefined, undefined],
  ['ctrl alt shift KeyF', undefined, undefined, undefined],
  ['ctrl Backquote', 'terminal', 'terminal', 'terminal'],
  ['ctrl shift Backquote', undefined, undefined, undefined],
  ['meta Backquote', undefined, undefined, undefined],
  ['meta KeyB', 'sidebar', undefined, undefined],
  ['meta alt KeyB', 'workbench', undefined, undefined],
  ['meta ctrl KeyB', undefined, undefined, undefined],
  ['meta ctrl Backquote', undefined, undefined, undefined],
  ['composing ctrl KeyB', undefined, undefined, undefined],
  ['KeyB', undefined, undefined, undefined],
])('%s', (press, onMac, elsewhere, inTerminal) => {
  const words = press.split(' ');
  const key = {
    code: words.at(-1)!,
    metaKey: words.includes('meta'),
    ctrlKey: words.includes('ctrl'),
    altKey: words.includes('alt'),
    shiftKey: words.includes('shift'),
    isComposing: words.includes('composing'),
  };
  expect([
    matchPaneShortcut(key, true, true),
    matchPaneShortcut(key, false),
    matchPaneShortcut(key, false, true),
  ]).toEqual([onMac, elsewhere, inTerminal]);
});

test('with Dvorak the key of "B" cuts', () => {
  expect(['x', 'X', 'b', 'Enter', ''].filter(key => isEditingKey({ key }))).toEqual(['x', 'X']);
});
