/*
 * Checks the pane layout as pure functions, without a DOM: first which panes dock at a width, then
 * how actions change the state, and last how sizes are fitted, dragged and read back. Most cases
 * sit right at a limit, so a changed constant in the layout shows up here as a shifted number.
 */
import { describe, expect, test } from 'vitest';
import {
  fitPaneSizes,
  overlayPaneWidth,
  paneLayoutReducer,
  readPaneSizes,
  resizePane,
  resolvePaneDocking,
  resolvePaneLayout,
  type PaneDocking,
  type PaneLayoutAction,
  type PaneLayoutState,
} from './paneLayout.ts';

const [neither, sidebarOnly, rightOnly, both] = [
  { sidebar: false, right: false },
  { sidebar: true, right: false },
  { sidebar: false, right: true },
  { sidebar: true, right: true },
];
const sizes = { sidebar: 248, right: 680, fileTree: 200, bottom: 260 };
/**
 * The previous docking matters in each case, since a pane that was not docked needs 24 px more.
 */
const at = (viewportWidth: number, previous: PaneDocking) => ({ viewportWidth, sidebarWidth: 248, previous });
const state = (change: Partial<PaneLayoutState> = {}): PaneLayoutState => ({
  sidebarWanted: true,
  rightWanted: true,
  overlay: null,
  ...change,
});

// Both panes need 360 + 252 + 284 = 896 px, or 920 if one of them is new. The sidebar alone needs
// 360 + 184 = 544, or 568 when new, which is why 567 is still too narrow.
test.each([
  // width, wanted, docked before, docked now
  [896, both, both, both],
  [895, both, both, sidebarOnly],
  [919, both, sidebarOnly, sidebarOnly],
  [920, both, sidebarOnly, both],
  [544, sidebarOnly, sidebarOnly, sidebarOnly],
  [543, sidebarOnly, sidebarOnly, neither],
  [567, sidebarOnly, neither, neither],
  [644, rightOnly, rightOnly, rightOnly],
  // Never the right pane alone while both are wanted.
  [700, both, neither, sidebarOnly],
  [480, both, both, neither],
])('at %i px with %o wanted and %o docked, %o dock', (width, wanted, previous, docked) => {
  const { sidebar: sidebarWanted, right: rightWanted } = wanted;
  expect(resolvePaneDocking({ ...at(width, previous), sidebarWanted, rightWanted })).toEqual(docked);
});

describe('the right pane', () => {
  // 900 px would hold both panes if they were docked already, but the right one is new here and
  // needs 920.
  const narrow = at(900, sidebarOnly);
  const open: PaneLayoutAction = { type: 'open', pane: 'right' };

  test('opens over the centre where it has no room, and docks when it gets some', () => {
    const opened = paneLayoutReducer(state({ rightWanted: false }), open, narrow);
    expect(opened).toEqual(state({ overlay: 'right' }));
    // The state still names the overlay at this point. The layout ignores it once the pane docks,
    // and settle then removes it from the state.
    const wide = at(1000, sidebarOnly);
    expect(resolvePaneLayout(opened, wide)).toMatchObject({ docked: both, overlay: null, rightShown: true });
    expect(paneLayoutReducer(opened, { type: 'settle' }, wide)).toEqual(state());
  });

  // Dismissing clears the overlay alone, so the pane can dock by itself when the window grows.
  test('is still wanted after it was dismissed', () => {
    const dismissed = paneLayoutReducer(state({ overlay: 'right' }), { type: 'dismiss' }, narrow);
    expect(dismissed).toEqual(state());
    expect(resolvePaneLayout(dismissed, narrow).rightShown).toBe(false);
  });

  test('gives way to the sidebar as the overlay', () => {
    const action: PaneLayoutAction = { type: 'toggle', pane: 'sidebar' };
    const before = state({ overlay: 'right' });
    // At 480 px not even the sidebar docks, and there is one overlay at most, so the right pane
    // loses its place.
    expect(paneLayoutReducer(before, action, at(480, neither)).overlay).toBe('sidebar');
  });

  test('is closed with its overlay', () => {
    const before = state({ overlay: 'right' });
    for (const action of [
      { type: 'close', pane: 'right' },
      { type: 'restoreRight', wanted: false },
    ] as const) {
      expect(paneLayoutReducer(before, action, narrow)).toEqual(state({ rightWanted: false }));
    }
  });
});

test('what changes nothing keeps the state', () => {
  const before = state({ rightWanted: false });
  for (const action of [
    { type: 'dismiss' },
    { type: 'settle' },
    { type: 'close', pane: 'right' },
    { type: 'restoreRight', wanted: false },
  ] as const) {
    // Compares identity, not content: the reducer has to hand back the very same object.
    expect(paneLayoutReducer(before, action, at(1000, sidebarOnly))).toBe(before);
  }
});

// At 1000 px, 1000 - 4 - 360 leaves 636, and the sidebar with its splitter takes 252 of it, so 384
// remain for the right pane. At 560 px the sidebar alone gets 560 - 4 - 360 = 196.
test.each([
  [1000, both, { sidebar: 248, right: 384 }],
  [1440, both, { sidebar: 248, right: 680 }],
  [560, sidebarOnly, { sidebar: 196 }],
])('panes docked at %i px are fitted', (width, docked, fitted) => {
  expect(fitPaneSizes(sizes, { viewport: { width, height: 700 }, docked })).toMatchObject(fitted);
});

// 48 px of the centre stay free as long as the pane keeps its minimum: 480 gives 432, but 300
// gives 280 instead of 252. A window narrower than the minimum is filled.
test.each([
  ['sidebar', 480, 248],
  ['right', 480, 432],
  ['right', 900, 680],
  ['right', 300, 280],
  ['right', 250, 250],
] as const)('the %s pane over a window of %i px is %i px wide', (pane, windowWidth, width) => {
  expect(overlayPaneWidth(pane, sizes, windowWidth)).toBe(width);
});

// Moving right widens the sidebar and narrows the right pane and the file tree; moving down lowers
// the bottom panel. Results stop at the limits, such as 700 - 220 = 480 for the bottom.
test.each([
  [1440, 'sidebar', 30, 278],
  [1440, 'sidebar', -100, 180],
  [1440, 'right', -500, 824],
  // From the 600 that are shown, not from the 680 that are wanted.
  [1216, 'right', 10, 590],
  [1440, 'fileTree', 100, 120],
  [1440, 'bottom', -1000, 480],
] as const)('in a window of %i px, moving the splitter of %s by %i px makes it %i px', (...row) => {
  const [width, pane, delta, size] = row;
  const viewport = { width, height: 700 };
  expect(resizePane(sizes, pane, delta, { viewport, docked: both })[pane]).toBe(size);
});

test('stored sizes are read within their bounds', () => {
  const read = (stored: Record<string, string>) => readPaneSizes({ getItem: key => stored[key] ?? null });
  expect(read({})).toEqual(sizes);
  // Text that is no number, and empty text, count as not stored.
  expect(read({ 'orvanteel.sidebarWidth': 'abc', 'orvanteel.bottomPanelHeight': '' })).toEqual(sizes);
  const extreme = { 'orvanteel.sidebarWidth': '1000', 'orvanteel.rightPaneWidth': '100' };
  expect(read(extreme)).toMatchObject({ sidebar: 480, right: 280 });
});
