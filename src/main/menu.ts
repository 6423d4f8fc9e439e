/*
 * Builds the application menu for the system it runs on and keeps its update item current.
 * Installing leaves behind a closure over the platform's menu, the callbacks and the system; each
 * later update state goes through it and installs the whole template again with another update
 * item. Choices meant for the page leave through send as a kind and a word, while the update item
 * calls its own callback directly. Sending to a window is separate and shares no state with the
 * menu.
 */
import type { MenuAction, PaneAction } from '../protocol/workspace/paneShortcuts.ts';
import { WEBSITE_URL } from '../protocol/settings/publisherAddresses.ts';
import type { UpdateState } from '../protocol/bridge/updates.ts';
import type { MenuItem, Platform, TopMenu } from '../platform/platform.ts';

/** Takes what the page is to do. */
type SendMenuChoice = (
  ...choice: [kind: 'pane', action: PaneAction] | [kind: 'action', action: MenuAction]
) => void;

interface UpdateItem {
  label: string;
  enabled: boolean;
}

/**
 * Keyed by every status, so a new status without a row here doesn't compile. An item is disabled
 * while a click could start nothing useful, as during a check or a download.
 */
const updateItems: Record<UpdateState['status'], UpdateItem> = {
  disabled: { label: 'Check for Updates…', enabled: false },
  idle: { label: 'Check for Updates…', enabled: true },
  checking: { label: 'Checking for Updates…', enabled: false },
  downloading: { label: 'Downloading Update…', enabled: false },
  ready: { label: 'Restart to Update', enabled: true },
  error: { label: 'Check for Updates…', enabled: true },
};

/**
 * Undefined until the menu is installed. Installing again replaces it, so later states reach the
 * newest menu only.
 */
let installWith: ((updateItem: UpdateItem) => void) | undefined;

export function installApplicationMenu(
  platform: Platform,
  send: SendMenuChoice,
  checkForUpdates: () => void,
  os: NodeJS.Platform = process.platform,
): void {
  const { app, menu } = platform;
  menu.setAboutPanel({ name: 'Orvanteel', version: app.build, website: WEBSITE_URL });
  installWith = updateItem => {
    // The click is the same in every state: "Check for Updates…" and "Restart to Update" both call
    // checkForUpdates, which has to tell them apart itself.
    const update = { id: 'desktop-update', ...updateItem, click: checkForUpdates };
    menu.install(menuTemplate(os, send, update));
  };
  // Until the first state arrives the item is shown but can't be clicked.
  installWith(updateItems.disabled);
}

/** The menu shows how far an update is. */
export function updateApplicationMenuState({ status }: UpdateState): void {
  // A state that comes before the menu is installed is dropped, not kept for later.
  installWith?.(updateItems[status]);
}

/** To the window that the user works in; without one, to the first. */
export function sendToFocusedWindow(platform: Platform, channel: string, payload: unknown): void {
  // The first window stands in only when none has the focus. If the chosen one is destroyed, the
  // message is dropped and no other window gets it.
  const window = platform.focusedWindow() ?? platform.windows().at(0);
  if (window && !window.destroyed) window.page.send(channel, payload);
}

/**
 * The update item, the settings and quitting move with the system: on macOS they stand in the
 * application's own menu, elsewhere under Help and File. Each template must hold the update item
 * once, or its state would show twice or nowhere.
 */
function menuTemplate(os: NodeJS.Platform, send: SendMenuChoice, update: MenuItem): TopMenu[] {
  const isMac = os === 'darwin';
  const separator: MenuItem = { separator: true };
  const pane = (label: string, accelerator: string, action: PaneAction): MenuItem => ({
    label,
    accelerator,
    click: () => send('pane', action),
  });
  const action = (label: string, accelerator: string | undefined, word: MenuAction): MenuItem => ({
    label,
    accelerator,
    click: () => send('action', word),
  });
  const settings = action('Settings…', 'CmdOrCtrl+,', 'settings');

  const application: TopMenu = {
    label: 'Orvanteel',
    items: [{ role: 'about' }, update, separator, settings, separator, { role: 'quit' }],
  };
  return [
    ...(isMac ? [application] : []),
    {
      label: 'File',
      items: [
        action('New Chat', 'CmdOrCtrl+N', 'newChat'),
        action('Open Folder…', 'CmdOrCtrl+O', 'openFolder'),
        pane('Quick Open…', 'CmdOrCtrl+P', 'quickOpen'),
        separator,
        // Everywhere else this key closes what one is looking at, never a whole application with all that runs in it.
        { ...pane('Close Tab', 'CmdOrCtrl+W', 'closeTab'), hidden: true },
        { role: 'close' },
        ...(isMac ? [] : [separator, settings, separator, { role: 'quit' } as const]),
      ],
    },
    {
      label: 'Edit',
      items: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'delete' },
        separator,
        { role: 'selectAll' },
        separator,
        pane('Search in Files', 'CmdOrCtrl+Shift+F', 'searchFiles'),
      ],
    },
    {
      label: 'View',
      items: [
        pane('Toggle Sidebar', 'CmdOrCtrl+B', 'sidebar'),
        pane('Toggle Right Panel', 'Alt+CmdOrCtrl+B', 'workbench'),
        // Works in a terminal, too, where Ctrl+J is Enter for the shell: pressed to put that away, it would run half a command.
        pane('Toggle Terminal', 'Ctrl+`', 'terminal'),
        { ...pane('Toggle Terminal', 'CmdOrCtrl+J', 'terminal'), hidden: true },
        separator,
        { role: 'zoomIn' },
        { role: 'zoomOut' },
        { role: 'resetZoom', label: 'Actual Size' },
      ],
    },
    { label: 'Window', items: [{ role: 'minimize' }, { role: 'maximize' }, { role: 'close' }] },
    {
      label: 'Help',
      items: [
        ...(os === 'win32' ? [action('About Orvanteel', undefined, 'about')] : []),
        ...(isMac ? [] : [update, separator]),
        action('Documentation', undefined, 'documentation'),
        action('What’s New', undefined, 'whatsNew'),
      ],
    },
  ];
}
