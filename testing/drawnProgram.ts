// A small application of its own that lets tests ask the window layer for menus, message boxes and folders.
import { createPlatform } from '../src/platform/index.ts';
import type { TopMenu } from '../src/platform/platform.ts';

const { app, channels, dialogs, menu, openWindow, system, windows } = createPlatform();
app.setName('Drawn');
app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR!;

/** Labels of the menu items chosen since they were last asked for. */
const chosen: string[] = [];
/**
 * The shortcut doubles as the item's id, so an item without one has no id unless the caller adds
 * it, as the update item does.
 */
const item = (label: string, accelerator?: string, enabled = true) => ({
  id: accelerator,
  label,
  accelerator,
  enabled,
  // Choosing an item only notes its label, which a test collects later through `chosen`.
  click: () => void chosen.push(label),
});
/**
 * Builds the whole menu for one variable label, so relabelling means installing a complete new
 * menu.
 */
const menuWith = (updateLabel: string): TopMenu[] => [
  {
    label: 'File',
    items: [
      item('New Chat', 'CmdOrCtrl+N'),
      item('Open Folder…', 'CmdOrCtrl+O'),
      item('Not Now', 'CmdOrCtrl+P', false),
      { separator: true },
      item('Settings…', 'Ctrl+,'),
      { separator: true },
      { role: 'quit' },
    ],
  },
  {
    label: 'Edit',
    items: [
      { role: 'undo' },
      { separator: true },
      { role: 'copy' },
      { role: 'paste' },
      { role: 'selectAll' },
    ],
  },
  {
    label: 'View',
    items: [{ role: 'zoomIn' }, { role: 'zoomOut' }, { role: 'resetZoom', label: 'Actual Size' }],
  },
  { label: 'Window', items: [{ role: 'minimize' }, { role: 'maximize' }, { role: 'close' }] },
  {
    label: 'Help',
    items: [{ ...item(updateLabel), id: 'update' }, { separator: true }, { role: 'about' }],
  },
];
menu.install(menuWith('Check for Updates…'));
menu.setAboutPanel({ name: 'Drawn', version: '1.2.3', website: 'https://drawn.test/' });

/**
 * What a test can ask for by name from the page. Those that use the first window need one to be
 * open.
 */
const actions = {
  message: (options: Parameters<typeof dialogs.message>[0]) => dialogs.message(options),
  pickFolder: (title: string) => dialogs.pickFolder({ title, parent: windows()[0]! }),
  popup: (top: number, x: number, y: number) => menu.popup(top, windows()[0]!, x, y),
  relabel: (label: string) => menu.install(menuWith(label)),
  copyText: (text: string) => system.copyText(text),
  // Returns the labels and empties the list in one step, so each choice is reported once.
  chosen: () => chosen.splice(0),
  /** The answer is printed: no page is left to get it. */
  askOnceClosed: (options: Parameters<typeof dialogs.message>[0]) => {
    // The box is asked for only after the window has closed. The number of windows is read after
    // the answer, and quitting waits for both.
    const askAndQuit = async () => {
      console.log(`answer without a window: ${await dialogs.message(options)}, windows: ${windows().length}`);
      app.quit();
    };
    windows()[0]!.onClosed(() => void askAndQuit());
  },
};
// The page sends the action's name first and its arguments after it; the sender is dropped. The
// cast is needed because the actions take different parameters.
channels.handle('do', (_from, action: keyof typeof actions, ...args: unknown[]) =>
  (actions[action] as (...args: unknown[]) => unknown)(...args),
);

await app.whenReady();
/**
 * The bridge is source text that runs for the page, not here. It offers a single function that
 * forwards its arguments to the `do` handler, which is registered before the window opens.
 */
const window = openWindow({
  width: 1000,
  height: 700,
  minWidth: 480,
  minHeight: 320,
  title: 'Drawn',
  backgroundColor: '#16191f',
  bridge: `bridgeContext.expose('orvanteelDesktop', { do: (...args) => bridgeContext.invoke('do', ...args) });`,
});
await window.load({ file: process.env.ORVANTEEL_TEST_PAGE! });
