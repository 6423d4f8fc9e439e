// Absent where tests run.
const userAgent = globalThis.navigator?.userAgent ?? '';

export const isMacPlatform = userAgent.includes('Macintosh');

// What stands before the key in menus and tooltips.
export const PRIMARY_SHORTCUT_PREFIX = isMacPlatform ? '⌘' : 'Ctrl+';
export const ALT_SHORTCUT_PREFIX = isMacPlatform ? '⌥⌘' : 'Ctrl+Alt+';
export const CONTROL_SHORTCUT_PREFIX = isMacPlatform ? '⌃' : 'Ctrl+';
export const SEARCH_FILES_SHORTCUT_LABEL = isMacPlatform ? '⇧⌘F' : 'Ctrl+Shift+F';
