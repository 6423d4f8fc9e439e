/*
 * Works out which side panes stand beside the centre, which one lies over it, and how large the
 * panes are. The state holds what the user wants; what is shown is derived from it, the window
 * width and the docking shown last, so a pane that had to give way comes back when there is room.
 * The reducer changes the wishes and the overlay, and asks the same docking rule whether a pane
 * needs to be an overlay. Sizes work alike: the user's sizes are kept as set and fitted to the
 * window for display. Nothing here touches the DOM, and storage is only read.
 */
import type { Size } from '../../kit/overlays/placement.ts';

export type SidePane = 'sidebar' | 'right';

/**
 * Wanted does not mean visible: a wanted pane without room is hidden unless it is the overlay.
 */
export interface PaneLayoutState {
  sidebarWanted: boolean;
  rightWanted: boolean;
  /** The side pane that lies over the centre because the window is too narrow to put it beside. */
  overlay: SidePane | null;
}

/** Which side panes stand beside the centre. */
export interface PaneDocking {
  sidebar: boolean;
  right: boolean;
}

interface PaneLayoutContext {
  viewportWidth: number;
  /** As the user has set it, whatever the window has room for. */
  sidebarWidth: number;
  /** Of the last layout that was shown. */
  previous: PaneDocking;
}

/**
 * Dismiss hides the overlay but leaves its pane wanted, while close ends the wish as well. Settle
 * brings the stored overlay in line with the layout after the width has changed.
 */
export type PaneLayoutAction =
  | { type: 'open' | 'close' | 'toggle'; pane: SidePane }
  | { type: 'dismiss' | 'settle' }
  | { type: 'restoreRight'; wanted: boolean };

const CENTRE_MIN = 360;
const SPLITTER = 4;
const SIDEBAR = { min: 180, max: 480 };
const RIGHT_MIN = 280;
const FILE_TREE = { min: 120, max: 400 };
const BOTTOM = { min: 140, max: 720 };
/** A pane that was not docked needs this much more, so that it doesn't flicker at the limit. */
const NEWLY_DOCKING = 24;
/** What an overlay leaves of the centre, to press on. */
const OVERLAY_MARGIN = 48;

export function resolvePaneDocking({
  viewportWidth,
  sidebarWanted,
  rightWanted,
  sidebarWidth,
  previous,
}: PaneLayoutContext & Pick<PaneLayoutState, 'sidebarWanted' | 'rightWanted'>): PaneDocking {
  // In order of preference. When both are wanted the right pane gives way first, and it is not
  // tried alone.
  const candidates = [
    { sidebar: sidebarWanted, right: rightWanted },
    ...(sidebarWanted && rightWanted ? [{ sidebar: true, right: false }] : []),
  ];
  const fits = (docking: PaneDocking) => {
    // One newly docked pane is enough to ask for the extra width, even if the other was docked
    // before. With a sidebar of 248, both stay down to 896 px but come back only from 920.
    const isNew = (docking.sidebar && !previous.sidebar) || (docking.right && !previous.right);
    return dockedWidthNeeded(docking, sidebarWidth) + (isNew ? NEWLY_DOCKING : 0) <= viewportWidth;
  };
  return candidates.find(fits) ?? { sidebar: false, right: false };
}

function dockedWidthNeeded({ sidebar, right }: PaneDocking, sidebarWidth: number) {
  // Alone, the sidebar gives way down to its minimum; beside the right pane it keeps its width.
  const sidebarNeeds = right ? clamp(sidebarWidth, SIDEBAR.min, SIDEBAR.max) : SIDEBAR.min;
  return CENTRE_MIN + (sidebar ? sidebarNeeds + SPLITTER : 0) + (right ? RIGHT_MIN + SPLITTER : 0);
}

/**
 * An overlay in the state counts only while its pane is wanted and not docked, so a state that has
 * not been settled yet still gives a correct layout.
 */
export function resolvePaneLayout(state: PaneLayoutState, context: PaneLayoutContext) {
  const docked = resolvePaneDocking({ ...context, ...state });
  const overlay =
    state.overlay && isWanted(state, state.overlay) && !docked[state.overlay] ? state.overlay : null;
  return {
    docked,
    overlay,
    sidebarShown: docked.sidebar || overlay === 'sidebar',
    rightShown: docked.right || overlay === 'right',
  };
}

/**
 * Hands back the same object when nothing changes, except for open, which makes a new one.
 */
export function paneLayoutReducer(
  state: PaneLayoutState,
  action: PaneLayoutAction,
  context: PaneLayoutContext,
): PaneLayoutState {
  switch (action.type) {
    case 'open': {
      // The docking is tried without an overlay; if the pane finds no room, it becomes the overlay
      // and replaces the other one.
      const opened = { ...withWanted(state, action.pane, true), overlay: null };
      if (!resolvePaneDocking({ ...context, ...opened })[action.pane]) {
        return { ...opened, overlay: action.pane };
      }
      // The pane docks, so its own overlay ends. The other pane's stays: at 700 px the sidebar can
      // dock while the right pane still lies over the centre.
      return { ...opened, overlay: state.overlay === action.pane ? null : state.overlay };
    }
    case 'close':
      return withoutOverlay(withWanted(state, action.pane, false), action.pane);
    case 'toggle': {
      // Goes by what is visible, not by what is wanted. A dismissed pane is still wanted, and
      // toggling it has to open it.
      const { sidebarShown, rightShown } = resolvePaneLayout(state, context);
      const shown = action.pane === 'sidebar' ? sidebarShown : rightShown;
      return paneLayoutReducer(state, { type: shown ? 'close' : 'open', pane: action.pane }, context);
    }
    case 'dismiss':
      return withoutOverlay(state, state.overlay);
    // Without this, a pane that was an overlay, then docked, would lie over the centre again as
    // soon as the window got narrow.
    case 'settle': {
      const { overlay } = resolvePaneLayout(state, context);
      return overlay === state.overlay ? state : { ...state, overlay };
    }
    case 'restoreRight':
      // Drops the right overlay even when the pane is wanted, so restoring never covers the
      // centre: the pane docks or stays hidden.
      return withoutOverlay(withWanted(state, 'right', action.wanted), 'right');
  }
}

function isWanted(state: PaneLayoutState, pane: SidePane) {
  return pane === 'sidebar' ? state.sidebarWanted : state.rightWanted;
}

function withWanted(state: PaneLayoutState, pane: SidePane, wanted: boolean): PaneLayoutState {
  if (isWanted(state, pane) === wanted) return state;
  return { ...state, [pane === 'sidebar' ? 'sidebarWanted' : 'rightWanted']: wanted };
}

function withoutOverlay(state: PaneLayoutState, pane: SidePane | null): PaneLayoutState {
  return pane && state.overlay === pane ? { ...state, overlay: null } : state;
}

// ------------------------------------------------------------ sizes

/** As the user has set them. What is shown is fitted to the window. */
export interface PaneSizes {
  sidebar: number;
  right: number;
  fileTree: number;
  bottom: number;
}

interface Surroundings {
  viewport: Size;
  docked: PaneDocking;
}

export const PANE_SIZE_KEYS: Record<keyof PaneSizes, string> = {
  sidebar: 'orvanteel.sidebarWidth',
  right: 'orvanteel.rightPaneWidth',
  fileTree: 'orvanteel.fileTreeWidth',
  bottom: 'orvanteel.bottomPanelHeight',
};

export function readPaneSizes(storage: Pick<Storage, 'getItem'>): PaneSizes {
  return {
    sidebar: clamp(readStoredNumber(storage, PANE_SIZE_KEYS.sidebar, 248), SIDEBAR.min, SIDEBAR.max),
    right: Math.max(readStoredNumber(storage, PANE_SIZE_KEYS.right, 680), RIGHT_MIN),
    fileTree: clamp(readStoredNumber(storage, PANE_SIZE_KEYS.fileTree, 200), FILE_TREE.min, FILE_TREE.max),
    bottom: clamp(readStoredNumber(storage, PANE_SIZE_KEYS.bottom, 260), BOTTOM.min, BOTTOM.max),
  };
}

function readStoredNumber(storage: Pick<Storage, 'getItem'>, key: string, fallback: number): number {
  const text = storage.getItem(key);
  // Number('') is 0, which would pass as a stored size and end up at the minimum, so empty text is
  // sorted out first.
  const value = text ? Number(text) : NaN;
  return Number.isFinite(value) ? value : fallback;
}

/** The sizes that the window has room for. */
export function fitPaneSizes(sizes: PaneSizes, { viewport, docked }: Surroundings) {
  // What a single docked pane can take, its own splitter already deducted.
  const room = viewport.width - SPLITTER - CENTRE_MIN;
  // Reckoned with the sidebar as set, so the right pane shrinks first. The sidebar gets what the
  // fitted right pane leaves, which is why the order matters.
  const rightMax = Math.max(room - (docked.sidebar ? sizes.sidebar + SPLITTER : 0), RIGHT_MIN);
  const right = Math.min(sizes.right, rightMax);
  const sidebarMax = clamp(room - (docked.right ? right + SPLITTER : 0), SIDEBAR.min, SIDEBAR.max);
  const sidebar = Math.min(sizes.sidebar, sidebarMax);
  const besideCentre = (docked.sidebar ? sidebar + SPLITTER : 0) + (docked.right ? right + SPLITTER : 0);
  const bottomMax = maxBottomPanelHeight(viewport.height);
  // The centre takes the rest, but at least 360 px, or the whole window if that is narrower.
  return {
    sidebar,
    sidebarMax,
    right,
    rightMax,
    centre: Math.max(viewport.width - besideCentre, Math.min(CENTRE_MIN, viewport.width)),
    fileTree: sizes.fileTree,
    bottom: clamp(sizes.bottom, BOTTOM.min, bottomMax),
    bottomMax,
  };
}

function maxBottomPanelHeight(windowHeight: number): number {
  // A window 700 px high allows 480; below 360 the limit stays at 140, above 940 at 720.
  return clamp(windowHeight - 220, BOTTOM.min, BOTTOM.max);
}

export function overlayPaneWidth(pane: SidePane, sizes: PaneSizes, viewportWidth: number): number {
  const min = pane === 'sidebar' ? SIDEBAR.min : RIGHT_MIN;
  return Math.max(Math.min(sizes[pane], viewportWidth - OVERLAY_MARGIN), Math.min(min, viewportWidth));
}

/** Moves the splitter of a pane by so many pixels, to the right or downwards. */
export function resizePane(
  sizes: PaneSizes,
  pane: keyof PaneSizes,
  delta: number,
  surroundings: Surroundings,
): PaneSizes {
  // Dragging starts from the size on screen. From a stored 680 shown as 600, the splitter would
  // not move for the first 80 px.
  const fitted = fitPaneSizes(sizes, surroundings);
  // The other panes lie right of their splitter, or below it.
  const size = pane === 'sidebar' ? fitted.sidebar + delta : fitted[pane] - delta;
  const [min, max] = {
    sidebar: [SIDEBAR.min, fitted.sidebarMax],
    right: [RIGHT_MIN, fitted.rightMax],
    fileTree: [FILE_TREE.min, FILE_TREE.max],
    bottom: [BOTTOM.min, fitted.bottomMax],
  }[pane];
  // The other panes keep their set sizes, not the fitted ones, so they regain them in a wider
  // window.
  return { ...sizes, [pane]: clamp(size, min!, max!) };
}

function clamp(value: number, min: number, max: number) {
  // If min were above max, max would win. The computed limits above are held at or over the
  // minimum, so the two don't cross.
  return Math.min(Math.max(value, min), max);
}
