/*
 * Checks how accelerators written as text are parsed, matched against key presses and labelled,
 * and which presses count as the browser's own. Presses are written as short texts that one helper
 * turns into key objects, so a table row holds a whole case. The flag given to the parser, the
 * labels and the browser check selects the Mac's rules.
 */
import { describe, expect, test } from 'vitest';
import { acceleratorLabel, isBrowserKey, isPressed, parseAccelerator, type PressedKey } from './keys.ts';

/** Reads "ctrl shift KeyF F": modifiers, code, and what the key writes when that is known. */
function press(text: string): PressedKey {
  const words = text.split(' ');
  const has = (name: string) => words.includes(name);
  // The order of modifiers doesn't matter, but the code must precede the written key. "ctrl KeyN"
  // leaves the key undefined, as for a press in a guest.
  const [code = '', key] = words.filter(word => !['ctrl', 'alt', 'shift', 'meta'].includes(word));
  return {
    code,
    key,
    ctrlKey: has('ctrl'),
    altKey: has('alt'),
    shiftKey: has('shift'),
    metaKey: has('meta'),
  };
}

// A written Latin letter outweighs the code: "ctrl KeyL n" matches N, "ctrl KeyN b" doesn't. Where
// the key is missing or not Latin, the code decides. Modifiers must agree, except that Plus
// accepts the Shift needed to write it.
test.each([
  ['CmdOrCtrl+N', 'ctrl KeyN n', true],
  ['CmdOrCtrl+N', 'ctrl shift KeyN N', false],
  ['CmdOrCtrl+N', 'ctrl KeyN', true], // a guest knows only the code
  ['CmdOrCtrl+N', 'ctrl KeyN т', true], // Cyrillic layout
  ['CmdOrCtrl+N', 'ctrl KeyL n', true], // Dvorak: the letter counts
  ['CmdOrCtrl+N', 'ctrl KeyN b', false],
  ['Shift+Ctrl+F', 'ctrl shift KeyF F', true],
  ['Ctrl+,', 'ctrl Comma ,', true],
  ['CmdOrCtrl+Plus', 'ctrl shift Equal +', true],
  ['CmdOrCtrl++', 'ctrl NumpadAdd +', true],
  ['Alt+Ctrl+B', 'ctrl KeyB b', false],
])('%s and the key press "%s": %s', (accelerator, pressed, expected) => {
  expect(isPressed(parseAccelerator(accelerator, false), press(pressed))).toBe(expected);
});

// Option makes B write ∫, so the match has to come from the code KeyB.
test('on a Mac the command key leads, and Option does not change the letter', () => {
  const accelerator = parseAccelerator('Alt+CmdOrCtrl+B', true);
  expect(isPressed(accelerator, press('meta alt KeyB ∫'))).toBe(true);
  expect(acceleratorLabel(accelerator, true)).toBe('⌥⌘B');
  expect(acceleratorLabel(parseAccelerator('Alt+CmdOrCtrl+B', false), false)).toBe('Ctrl+Alt+B');
});

// In turn: nothing, a modifier without a key, two keys, and a plus with nothing after it. The
// doubled plus in the table above is valid.
test.each(['', 'Ctrl', 'Ctrl+A+B', 'Ctrl+'])('"%s" is refused as an accelerator', text => {
  expect(() => parseAccelerator(text, false)).toThrow('is no accelerator');
});

describe('keys that the browser would act on', () => {
  test.each([
    ...['ctrl KeyR r', 'ctrl KeyW w', 'ctrl shift KeyT T', 'ctrl KeyP p', 'ctrl KeyF f', 'ctrl Tab Tab'],
    ...[
      'F5 F5',
      'F12 F12',
      'shift Escape Escape',
      'ctrl shift KeyC C',
      'alt ArrowLeft ArrowLeft',
      'ctrl Digit1 1',
    ],
  ])('%s is one', pressed => expect(isBrowserKey(press(pressed), false)).toBe(true));
  // Besides text editing, this holds a modifier pressed alone, and Ctrl with Alt where it writes a
  // character, as AltGr does on Windows. Digit0 is none, though Digit1 is one.
  test.each([
    ...[
      'KeyR r',
      'ctrl KeyC c',
      'ctrl KeyV v',
      'ctrl shift KeyZ Z',
      'ctrl ArrowLeft ArrowLeft',
      'Escape Escape',
    ],
    ...[
      'ctrl ControlLeft Control',
      'ctrl alt KeyQ @',
      'ctrl alt Digit7 {',
      'shift F10 F10',
      'F11 F11',
      'shift KeyA A',
      'ctrl Equal =',
      'ctrl Digit0 0',
    ],
  ])('%s is none', pressed => expect(isBrowserKey(press(pressed), false)).toBe(false));
  test('a Mac keeps its text keys with Control and its own with Command', () => {
    // The answers keep this order: the first three are left alone, while Command with R and W
    // belongs to the browser.
    const answers = ['ctrl KeyF f', 'meta KeyH h', 'meta ArrowLeft ArrowLeft', 'meta KeyR r', 'meta KeyW w'];
    expect(answers.map(pressed => isBrowserKey(press(pressed), true))).toEqual([
      false,
      false,
      false,
      true,
      true,
    ]);
  });
});
