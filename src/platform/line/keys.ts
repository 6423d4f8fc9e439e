// Key presses as the menu and the browser understand them. Used by the main process and by the scripts in pages.

/** A keydown event, or what a guest page tells about one. */
export interface PressedKey {
  code: string;
  /** What the key writes; a guest may not know it. */
  key?: string;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
}

/** `key` is what the key writes without modifiers, in lower case, or its name: "n", ",", "+", "f5", "delete". */
export interface Accelerator {
  key: string;
  ctrl: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}

const modifierNames: Record<string, (mac: boolean) => 'ctrl' | 'alt' | 'shift' | 'meta'> = {
  cmdorctrl: mac => (mac ? 'meta' : 'ctrl'),
  commandorcontrol: mac => (mac ? 'meta' : 'ctrl'),
  cmd: () => 'meta',
  command: () => 'meta',
  super: () => 'meta',
  meta: () => 'meta',
  ctrl: () => 'ctrl',
  control: () => 'ctrl',
  alt: () => 'alt',
  option: () => 'alt',
  shift: () => 'shift',
};

const keyNames: Record<string, string> = {
  plus: '+',
  space: ' ',
  esc: 'escape',
  return: 'enter',
  del: 'delete',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
};

/** What a key of the usual layout writes, for layouts whose own letters no accelerator names. */
const keyByCode: Record<string, string> = {
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backslash: '\\',
  Minus: '-',
  Equal: '=',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
  Space: ' ',
  NumpadAdd: '+',
  NumpadSubtract: '-',
  NumpadEnter: 'enter',
};

/** Reads "CmdOrCtrl+Shift+P". */
export function parseAccelerator(text: string, mac: boolean): Accelerator {
  const accelerator: Accelerator = { key: '', ctrl: false, alt: false, shift: false, meta: false };
  const names = text.endsWith('++') ? [...text.slice(0, -2).split('+'), '+'] : text.split('+');
  for (const name of names.map(part => part.trim().toLowerCase())) {
    const modifier = modifierNames[name]?.(mac);
    if (modifier) accelerator[modifier] = true;
    else if (accelerator.key || !name) throw new Error(`"${text}" is no accelerator.`);
    else accelerator.key = keyNames[name] ?? name;
  }
  if (!accelerator.key) throw new Error(`"${text}" is no accelerator.`);
  return accelerator;
}

export function isPressed(accelerator: Accelerator, pressed: PressedKey): boolean {
  const { key, ctrl, alt, shift, meta } = accelerator;
  if (ctrl !== pressed.ctrlKey || alt !== pressed.altKey || meta !== pressed.metaKey) return false;
  const written = writtenKey(pressed);
  // On many layouts a sign needs Shift, which then says nothing about the accelerator.
  const isSign = key.length === 1 && !/[a-z0-9 ]/.test(key);
  return written === key && (isSign || shift === pressed.shiftKey);
}

/** The accelerator as the menu shows it. */
export function acceleratorLabel({ key, ctrl, alt, shift, meta }: Accelerator, mac: boolean): string {
  const name =
    key === ' ' ? 'Space' : key.length === 1 ? key.toUpperCase() : key[0]!.toUpperCase() + key.slice(1);
  if (mac) return `${ctrl ? '⌃' : ''}${alt ? '⌥' : ''}${shift ? '⇧' : ''}${meta ? '⌘' : ''}${name}`;
  return [ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Super', name].filter(Boolean).join('+');
}

const editingKeys = new Set(
  'a c v x z y backspace delete insert enter home end arrowleft arrowright arrowup arrowdown'.split(' '),
);
/** Together with Shift these open developer tools, search the tabs or clear what was stored. */
const browserKeysWithShift = new Set(['a', 'c', 'delete']);
const browserFunctionKeys = new Set('f1 f3 f5 f6 f7 f10 f12'.split(' '));
/** With the primary modifier these zoom, which is the browser's to do. */
const zoomKeys = new Set(['=', '+', '-', '0']);
/** macOS itself acts on these: hide, minimise, next window. */
const macSystemKeys = new Set(['h', 'm', '`', 'tab', ' ']);

/** True when the browser would do something of its own on this key, such as reload, close, print or search. What
 *  edits text, moves the caret, zooms or shows the window on the full screen is none of these. */
export function isBrowserKey(pressed: PressedKey, mac: boolean): boolean {
  const key = writtenKey(pressed);
  const { ctrlKey, altKey, shiftKey, metaKey } = pressed;
  if (key.startsWith('browser') || key.startsWith('launch')) return true;
  if (browserFunctionKeys.has(key)) return !(key === 'f10' && shiftKey); // Shift+F10 is the context menu's key.
  if (key === 'escape') return shiftKey;
  if (isModifier(key)) return false;
  if ((mac ? metaKey : ctrlKey) && !altKey && zoomKeys.has(key)) return false;
  if ((mac ? metaKey : ctrlKey) && !altKey && shiftKey && browserKeysWithShift.has(key)) return true;
  if (mac) return metaKey && !editingKeys.has(key) && !macSystemKeys.has(key) && !(ctrlKey && key === 'f');
  // Both together write a third sign on some keyboards.
  if (ctrlKey && altKey) return /^[a-z]$/.test(key) && /^[a-z]?$/i.test(pressed.key ?? '');
  if (ctrlKey) return !editingKeys.has(key);
  return altKey && ['arrowleft', 'arrowright', 'home', 'd', 'e', 'f'].includes(key);
}

/** Other keys have no left and right, so that it marks those that a web page was not to hear of, and that come again. */
export const LEFT = 1;
export const isPressedAgain = ({ key, location }: KeyboardEvent) => location === LEFT && !isModifier(key);

export function isModifier(key: string): boolean {
  return /^(control|alt|altgraph|shift|meta|capslock|numlock|fn|dead|process|unidentified)$/i.test(key);
}

function writtenKey({ key, code }: PressedKey): string {
  // Letters of other scripts, and what Option writes on a Mac, stand for the key of the usual layout.
  if (key && /^[\x20-\x7e]+$/.test(key)) return key.toLowerCase();
  if (/^Key[A-Z]$/.test(code)) return code.slice(3).toLowerCase();
  if (/^(Digit|Numpad)\d$/.test(code)) return code.slice(-1);
  return keyByCode[code] ?? code.toLowerCase();
}
