/*
 * Keeps what the user has asked for apart from what the window has room for. Each render resolves
 * the wishes against the viewport width, the sidebar's width and what was docked before, then fits
 * the sizes to the result. The wishes change through one reducer by way of `dispatch`, the sizes
 * through the functions in `resizing`, and the bottom panel has a state of its own for each
 * conversation. This hook stores the sidebar's visibility and the sizes; the other wishes start
 * afresh with the component.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { remember } from '../../kit/storage/remember.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { useWindowSize } from '../../kit/overlays/useWindowSize.ts';
import {
  fitPaneSizes,
  overlayPaneWidth,
  PANE_SIZE_KEYS,
  paneLayoutReducer,
  readPaneSizes,
  resizePane,
  resolvePaneLayout,
  type PaneLayoutAction,
  type PaneLayoutState,
  type PaneSizes,
  type SidePane,
} from './paneLayout.ts';

const SIDEBAR_VISIBLE_KEY = 'orvanteel.sidebarVisible';

type Change<T> = T | ((current: T) => T);

/** Which panes are shown, where and how large; `sessionId` is the selected conversation's. */
export function usePaneLayout({ sessionId }: { sessionId: string | null | undefined }) {
  const viewport = useWindowSize();
  const [sizes, setSizes] = useState(() => readPaneSizes(localStorage));
  // Only the stored text 'false' hides the sidebar: with nothing stored, `getItem` gives null and
  // it is wanted.
  const [state, setState] = useState<PaneLayoutState>(() => ({
    sidebarWanted: localStorage.getItem(SIDEBAR_VISIBLE_KEY) !== 'false',
    rightWanted: false,
    overlay: null,
  }));
  // Set while rendering, so React renders again before it commits anything. The comparison below
  // ends this as soon as the docked panes equal those noted here.
  const [previous, setPrevious] = useState({ sidebar: state.sidebarWanted, right: state.rightWanted });
  const [bottomVisibleById, setBottomVisibleById] = useState<ReadonlyMap<string, boolean>>(new Map());

  const context = { viewportWidth: viewport.width, sidebarWidth: sizes.sidebar, previous };
  const { docked, overlay, sidebarShown, rightShown } = resolvePaneLayout(state, context);
  // What was shown decides at the limits whether a pane stays docked.
  if (docked.sidebar !== previous.sidebar || docked.right !== previous.right) setPrevious(docked);
  // Derived anew each time and never written back to `sizes`, so a pane that had to shrink can
  // have its chosen size again when there is room.
  const fitted = fitPaneSizes(sizes, { viewport, docked });

  // The callbacks read this when they run, so they needn't be made anew whenever the window or a
  // size changes.
  const latest = useLatest({ context, surroundings: { viewport, docked } });
  // The updater form lets several actions before one render build on each other's state, though
  // all of them see the context of the last render.
  const dispatch = useCallback(
    (action: PaneLayoutAction) =>
      setState(current => paneLayoutReducer(current, action, latest.current.context)),
    [latest],
  );
  const openPane = useCallback((pane: SidePane) => dispatch({ type: 'open', pane }), [dispatch]);
  const closePane = useCallback((pane: SidePane) => dispatch({ type: 'close', pane }), [dispatch]);
  const toggleSidebar = useCallback(() => dispatch({ type: 'toggle', pane: 'sidebar' }), [dispatch]);
  const dismissOverlay = useCallback(() => dispatch({ type: 'dismiss' }), [dispatch]);
  const setRightWanted = useCallback(
    (wanted: boolean) => dispatch({ type: 'restoreRight', wanted }),
    [dispatch],
  );

  useEffect(
    () => remember(localStorage, SIDEBAR_VISIBLE_KEY, String(state.sidebarWanted)),
    [state.sidebarWanted],
  );
  // The state can still hold an overlay that the resolved layout no longer shows; without this it
  // would stay there.
  useEffect(() => {
    if (state.overlay && !overlay) dispatch({ type: 'settle' });
  }, [state.overlay, overlay, dispatch]);
  // An overlay was opened for the conversation that was there.
  useLayoutEffect(() => dismissOverlay(), [sessionId, dismissOverlay]);

  // Several movements may come before the next drawing, and the end of the drag right after the last one.
  const latestSizes = useRef(sizes);
  // With two deltas of 10 before a render, the second starts from the ref, which has the first
  // already, and not from the older `sizes`. `setSizes` is called nowhere else, which keeps the
  // ref and the state in step.
  const resizing = useMemo(() => {
    const resize = (pane: keyof PaneSizes) => (delta: number) => {
      latestSizes.current = resizePane(latestSizes.current, pane, delta, latest.current.surroundings);
      setSizes(latestSizes.current);
    };
    // Movements alone store nothing. Whoever ends a drag must call the function of the same pane,
    // or its new size is lost with the page.
    const persist = (pane: keyof PaneSizes) => () =>
      remember(localStorage, PANE_SIZE_KEYS[pane], String(latestSizes.current[pane]));
    return {
      resizeSidebar: resize('sidebar'),
      resizeRight: resize('right'),
      resizeBottom: resize('bottom'),
      resizeFileTree: resize('fileTree'),
      persistSidebarWidth: persist('sidebar'),
      persistRightWidth: persist('right'),
      persistBottomHeight: persist('bottom'),
      persistFileTreeWidth: persist('fileTree'),
    };
  }, [latest]);

  const setBottomVisible = useCallback(
    (change: Change<boolean>) => {
      if (!sessionId) return;
      setBottomVisibleById(visibleById => {
        // A conversation without an entry counts as hidden, so `shown => !shown` stores true for
        // it the first time.
        const current = visibleById.get(sessionId) ?? false;
        const next = typeof change === 'function' ? change(current) : change;
        // The same map tells React that nothing has changed. A real change needs a new map, as
        // React compares by identity and wouldn't notice an entry set in the old one.
        return next === current ? visibleById : new Map(visibleById).set(sessionId, next);
      });
    },
    [sessionId],
  );

  return {
    sidebarWidth: fitted.sidebar,
    rightWidth: fitted.right,
    /** Once its neighbours have opened or closed, and while the right panel fills its room. */
    centreWidth: fitted.centre,
    overlayWidth: overlay ? overlayPaneWidth(overlay, sizes, viewport.width) : 0,
    fileTreeWidth: fitted.fileTree,
    sidebarDocked: docked.sidebar,
    rightDocked: docked.right,
    overlay,
    sidebarShown,
    rightShown,
    bottomVisible: bottomVisibleById.get(sessionId ?? '') ?? false,
    bottomHeight: fitted.bottom,
    openPane,
    closePane,
    dismissOverlay,
    toggleSidebar,
    setRightWanted,
    setBottomVisible,
    ...resizing,
  };
}

export type PaneLayout = ReturnType<typeof usePaneLayout>;
