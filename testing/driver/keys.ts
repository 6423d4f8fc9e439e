/** What the protocol wants to know about one press of a key. */
export interface KeyPress {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  modifiers: number;
  text?: string;
}

const modifierBits: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** Virtual key codes of the keys whose name is also their code. */
const namedKeys: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  Meta: 91,
  ContextMenu: 93,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`F${n + 1}`, 112 + n])),
};

const codesWithSide = new Set(['Shift', 'Control', 'Alt', 'Meta']);

/** Code, virtual key code, and the characters without and with Shift, on a US keyboard. */
const characterKeys: [code: string, keyCode: number, characters: string][] = [
  ['Space', 32, '  '],
  ...Array.from('0123456789', (digit, n): [string, number, string] => [
    `Digit${digit}`,
    48 + n,
    digit + ')!@#$%^&*('[n],
  ]),
  ...Array.from('abcdefghijklmnopqrstuvwxyz', (letter, n): [string, number, string] => [
    `Key${letter.toUpperCase()}`,
    65 + n,
    letter + letter.toUpperCase(),
  ]),
  ['Semicolon', 186, ';:'],
  ['Equal', 187, '=+'],
  ['Comma', 188, ',<'],
  ['Minus', 189, '-_'],
  ['Period', 190, '.>'],
  ['Slash', 191, '/?'],
  ['Backquote', 192, '`~'],
  ['BracketLeft', 219, '[{'],
  ['Backslash', 220, '\\|'],
  ['BracketRight', 221, ']}'],
  ['Quote', 222, '\'"'],
];

/** "Enter", "a", "Control+Shift+P", "Control++". */
export function parseKeys(keys: string): KeyPress {
  const [, prefix = '', name] = /^((?:(?:Alt|Control|Meta|Shift)\+)*)(.+)$/s.exec(keys) ?? [];
  const modifiers = prefix
    .split('+')
    .filter(Boolean)
    .reduce((bits, modifier) => bits | modifierBits[modifier], 0);
  const press = name === undefined ? null : keyPress(name, modifiers);
  if (!press) throw new Error(`"${keys}" is not a key. Write "Enter", "a" or "Control+Shift+P".`);
  return press;
}

/** Null when a US keyboard has no key for the character. */
export function keyPress(name: string, modifiers = 0): KeyPress | null {
  const shift = modifierBits.Shift;
  // With Control, Alt or Meta a key is a command and writes nothing.
  const writes = (modifiers & ~shift) === 0;
  if (name in namedKeys) {
    const code = codesWithSide.has(name) ? `${name}Left` : name;
    const text = name === 'Enter' && writes ? { text: '\r' } : {};
    return { key: name, code, windowsVirtualKeyCode: namedKeys[name], modifiers, ...text };
  }
  const found = characterKeys.find(([, , characters]) => name.length === 1 && characters.includes(name));
  if (!found) return null;
  const [code, windowsVirtualKeyCode, [plain, shifted]] = found;
  // "Control+C" is written as menus write it, and means the key alone.
  const isMenuStyle = !writes && code.startsWith('Key');
  if (name === shifted && name !== plain && !isMenuStyle) modifiers |= shift;
  const key = modifiers & shift ? shifted : plain;
  return { key, code, windowsVirtualKeyCode, modifiers, ...(writes ? { text: key } : {}) };
}
