/*
 * Lays a sidebar, a centre, a right pane and a bottom panel out in one grid whose sizes and
 * visibility come from the layout hook. The chosen conversation goes to that hook, to the overview
 * column and to the transcript, so that all three change together. Sample controls in the panes
 * report through setMessage, and the header shows the last message. One error boundary stands
 * around everything, and a control in the right pane can make the centre fail in order to try it.
 */
import { useState } from 'react';
import { PanelLeft, PanelRight, SquareTerminal, TableOfContents } from 'lucide-react';
import { useOverlayPane } from '../../src/page/app/shell/useOverlayPane.ts';
import { useOverviewColumn } from '../../src/page/app/shell/useOverviewColumn.ts';
import { usePaneLayout } from '../../src/page/app/shell/usePaneLayout.ts';
import { IconButton } from '../../src/page/kit/controls/Button.tsx';
import { classNames } from '../../src/page/kit/react/classNames.ts';
import { Icon } from '../../src/page/kit/controls/Icon.tsx';
import { PanelErrorBoundary } from '../../src/page/kit/controls/PanelErrorBoundary.tsx';
import { MenuItem, PopupMenu } from '../../src/page/kit/overlays/PopupMenu.tsx';
import { Splitter } from '../../src/page/kit/controls/Splitter.tsx';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { useContextMenu } from '../../src/page/kit/overlays/useContextMenu.ts';
import { useElementRef } from '../../src/page/kit/react/useElementRef.ts';
import { Controls } from './Controls.tsx';
import { Menus } from './Menus.tsx';
import { Transcript } from './Transcript.tsx';
import './Gallery.css';

/**
 * Each name serves as the session's id, its key and its heading alike, so the names have to
 * differ.
 */
const conversations = ['Alpha', 'Beta'];

/** All controls in panes laid out as the application's are. */
export function Gallery() {
  const [sessionId, setSessionId] = useState('Alpha');
  // What was asked for, not what is seen: the overview hook gets it along with the width of the
  // centre and answers separately whether the column is mounted, shown or takes room from the
  // transcript.
  const [overviewWanted, setOverviewWanted] = useState(false);
  const [message, setMessage] = useState('');
  // Lives in Gallery, above the error boundary, so that it outlasts the boundary's replacement of
  // the panes and can be reset while the error is on display.
  const [broken, setBroken] = useState(false);
  // There is one menu for the whole window, so it is opened with undefined as its target; its
  // state tells whether it is open and where.
  const menu = useContextMenu();
  // The one source of pane sizes and visibility. The grid, the splitters, the header buttons and
  // both hooks below read from this object, so they agree within a render.
  const layout = usePaneLayout({ sessionId });
  useOverlayPane(layout);
  const centrePaneRef = useElementRef();
  // Has to follow the layout, since the width of the centre that it is given comes from there.
  const overview = useOverviewColumn({
    sessionId,
    centrePane: centrePaneRef.current,
    paneWidth: layout.centreWidth,
    wanted: overviewWanted,
    setWanted: setOverviewWanted,
    workspaceSelected: true,
  });

  // The grid keeps five columns and three rows whatever is open: a pane that is not docked has its
  // own track and its splitter's set to zero instead of removed, so the tracks after it keep their
  // numbers. With a docked sidebar of 240 and no docked right pane the columns are "240px 4px
  // minmax(0, 1fr) 0 0". A pane that lies over the others takes its width from overlayWidth
  // instead. Hidden panes stay mounted and keep their state, and inert keeps focus and clicks out
  // of them.
  return (
    <PanelErrorBoundary label="Gallery">
      <div
        className="gallery"
        onContextMenu={event => menu.open(event, undefined)}
        style={{
          gridTemplateColumns: [
            layout.sidebarDocked ? `${layout.sidebarWidth}px 4px` : '0 0',
            'minmax(0, 1fr)',
            layout.rightDocked ? `4px ${layout.rightWidth}px` : '0 0',
          ].join(' '),
          gridTemplateRows: `minmax(0, 1fr) ${layout.bottomVisible ? `4px ${layout.bottomHeight}px` : '0 0'}`,
        }}
      >
        <aside
          className={classNames('sidebar', layout.overlay === 'sidebar' && 'overlay')}
          aria-label="Sidebar"
          inert={!layout.sidebarShown}
          style={layout.overlay === 'sidebar' ? { width: layout.overlayWidth } : undefined}
        >
          <nav>
            {conversations.map(name => (
              <button
                type="button"
                key={name}
                aria-current={name === sessionId || undefined}
                onClick={() => setSessionId(name)}
              >
                {name}
              </button>
            ))}
          </nav>
          <Menus onChoose={setMessage} />
        </aside>
        <Splitter
          className="splitter-sidebar"
          label="Resize sidebar"
          value={layout.sidebarWidth}
          onResize={layout.resizeSidebar}
          onResizeEnd={layout.persistSidebarWidth}
        />
        <main ref={centrePaneRef} className={classNames(overview.reservesRoom && 'with-overview')}>
          <header>
            <IconButton
              name={layout.sidebarShown ? 'Hide sidebar' : 'Show sidebar'}
              data-pane-toggle="sidebar"
              onClick={layout.toggleSidebar}
            >
              <Icon of={PanelLeft} />
            </IconButton>
            <h1>{sessionId}</h1>
            <output>{message}</output>
            <IconButton
              name={overview.shown ? 'Hide overview' : 'Show overview'}
              data-overview-toggle
              onClick={overview.toggle}
            >
              <Icon of={TableOfContents} />
            </IconButton>
            <IconButton name="Toggle bottom panel" onClick={() => layout.setBottomVisible(shown => !shown)}>
              <Icon of={SquareTerminal} />
            </IconButton>
            <IconButton
              name={layout.rightShown ? 'Hide right panel' : 'Show right panel'}
              data-pane-toggle="right"
              onClick={() => (layout.rightShown ? layout.closePane('right') : layout.openPane('right'))}
            >
              <Icon of={PanelRight} />
            </IconButton>
          </header>
          {broken && <Broken />}
          <Transcript sessionId={sessionId} centrePaneRef={centrePaneRef} onMessage={setMessage} />
          {overview.mounted && (
            <aside className={overview.columnClass} aria-label="Overview" inert={!overview.shown}>
              Overview
            </aside>
          )}
        </main>
        <Splitter
          className="splitter-right"
          label="Resize right panel"
          value={layout.rightWidth}
          onResize={layout.resizeRight}
          onResizeEnd={layout.persistRightWidth}
        />
        <aside
          className={classNames('right-pane', layout.overlay === 'right' && 'overlay')}
          aria-label="Right panel"
          inert={!layout.rightShown}
          style={layout.overlay === 'right' ? { width: layout.overlayWidth } : undefined}
        >
          <Controls onMessage={setMessage} onBreak={() => setBroken(true)} />
        </aside>
        <Splitter
          orientation="horizontal"
          className="splitter-bottom"
          label="Resize bottom panel"
          value={layout.bottomHeight}
          onResize={layout.resizeBottom}
          onResizeEnd={layout.persistBottomHeight}
        />
        <section className="bottom-panel" aria-label="Bottom panel" inert={!layout.bottomVisible} />
      </div>
      {menu.state && (
        <PopupMenu
          label="Window actions"
          position={menu.state.position}
          trigger={menu.state.trigger}
          onDismiss={menu.close}
        >
          <MenuItem label="Do nothing" onClick={menu.close} />
        </PopupMenu>
      )}
      <TooltipLayer />
    </PanelErrorBoundary>
  );

  /** Fails once; what is built after "Try again" is whole. */
  function Broken(): never {
    // Set before the throw, which ends the function. The timer runs once the failed render is over
    // and clears the flag in Gallery, so that the next attempt leaves this component out. Clearing
    // it directly would change state in the middle of rendering.
    setTimeout(() => setBroken(false));
    throw new Error('boom');
  }
}
