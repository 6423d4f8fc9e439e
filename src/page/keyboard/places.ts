// The parts of the window, as the rules of the keyboard tell them apart.

/** A side chat looks like the centre, and is a tab of the right panel. */
export const PANE = '.sidebar, .center-pane:not(.side-chat), .overview-column, .right-pane, .bottom-panel';
/** A pane that isn't shown. */
export const HIDDEN = '[inert][aria-hidden="true"]';
/** Stand in a pane, and hide it. */
export const OWN_BUTTON = '.workbench-pane-actions > button, .terminal-dock-hide';

/** What shows something beside the chat, in tabs. */
export const TAB_PANEL = '.workbench, .terminal-dock';

/** Both kinds of conversation. */
export const CHAT = '.center-pane, .side-chat';

/** What can open one of these gets the focus back from it. */
export const LAYER = '.app-menu, dialog, [data-gives-focus-back]';
/** A hidden field whose keys are for what will open in a moment. */
export const AWAITING = '.keys-ahead';

/** These take all keys as long as they are open. */
export const OPEN_LAYER = '.app-menu, dialog[open]';
