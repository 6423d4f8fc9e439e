export type PaneAction = 'quickOpen' | 'searchFiles' | 'sidebar' | 'workbench' | 'terminal' | 'closeTab';
/** Commands of the application menu that the page carries out. */
export type MenuAction = 'settings' | 'newChat' | 'openFolder' | 'documentation' | 'whatsNew' | 'about';

/** A KeyboardEvent has these. */
interface PaneKey {
  /** Of the physical key: shortcuts stay where they are on every keyboard layout. */
  code: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  isComposing: boolean;
  /** What it types. */
  key?: string;
}

/** On some keyboard layouts a shortcut's key is the one that cuts or copies, which whoever edits a text means. */
export const isEditingKey = ({ key = '' }: Pick<PaneKey, 'key'>) => /^[acvxyz]$/i.test(key);

/** The pane that a key press is meant for, wherever in the application the focus is. */
export function matchPaneShortcut(
  { code, metaKey, ctrlKey, altKey, shiftKey, isComposing }: PaneKey,
  isMac: boolean,
  terminalFocused = false,
): PaneAction | undefined {
  if (isComposing) return undefined;
  const primary = isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey;
  if (shiftKey) return primary && !altKey && code === 'KeyF' ? 'searchFiles' : undefined;
  if (code === 'Backquote' && ctrlKey && !metaKey && !altKey) return 'terminal';
  if (!primary) return undefined;
  if (code === 'KeyP' && !altKey) return 'quickOpen';
  if (altKey) return code === 'KeyB' ? 'workbench' : undefined;
  // Shells and editors have uses of their own for these; on a Mac they take Control, not Command.
  if (terminalFocused && !isMac) return undefined;
  if (code === 'KeyB') return 'sidebar';
  if (code === 'KeyJ') return 'terminal';
  return undefined;
}
