/*
 * Shows one terminal and the context menu that belongs to it. An effect loads the surface code on
 * demand, builds a surface on the host element and puts it in state; the layout effects then tell
 * it whether it is active, may focus it and hand it to onReady. Until then the surface is null,
 * which the handlers here have to tolerate. Unmounting or another id disposes of it.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { TerminalRecord } from '../../../protocol/workspace/terminals.ts';
import { MenuItem, MenuSeparator, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { copyText } from '../../kit/text/useCopy.ts';
import { useAppStore } from '../../state/app/useApp.ts';
import type { TerminalSurface } from './TerminalSurface.ts';
import './TerminalView.css';

interface TerminalViewProps {
  terminal: TerminalRecord;
  /** The user sees it. */
  active: boolean;
  /** It can be written in. */
  onReady?: (surface: TerminalSurface) => void;
}

/** Brings much code, of which the window needs nothing to start. */
export const loadTerminalSurface = () => import('./TerminalSurface.ts');

export function TerminalView({ terminal: { id }, active, onReady }: TerminalViewProps) {
  const { workbench } = useAppStore();
  const hostRef = useRef<HTMLDivElement>(null);
  const [surface, setSurface] = useState<TerminalSurface | null>(null);
  /** With the text that was selected. */
  const menu = useContextMenu<string>();

  // The import may resolve after the cleanup has run. The flag then keeps a surface from being
  // built that nobody would dispose of; if one was already built, the cleanup finds it in opened.
  useEffect(() => {
    let opened: TerminalSurface | undefined;
    let isGone = false;
    void loadTerminalSurface().then(({ TerminalSurface }) => {
      if (!isGone) setSurface((opened = new TerminalSurface(id, hostRef.current!)));
    });
    return () => {
      isGone = true;
      opened?.dispose();
    };
  }, [id]);
  // At once, or the next key would go elsewhere.
  useLayoutEffect(() => {
    // Runs also when the surface arrives, so one that finishes loading while the terminal is
    // active can take the focus right then. An inactive terminal doesn't take it here.
    surface?.setActive(active);
    if (surface && active && workbench.takesFocus()) surface.focus();
  }, [workbench, surface, active]);
  // Going through the ref keeps onReady out of the dependencies below, so a parent that passes a
  // new function at each render doesn't get the same surface reported again.
  const ready = useLatest(onReady);
  useLayoutEffect(() => {
    if (surface) ready.current?.(surface);
  }, [ready, surface]);

  // Makes the click handler of a menu item. Paste, for example, closes the menu, starts the paste
  // and focuses the surface without waiting for the paste to end. Without a surface, the menu just
  // closes.
  const choose = (action: (surface: TerminalSurface) => void) => () => {
    menu.close();
    if (!surface) return;
    action(surface);
    surface.focus();
  };
  return (
    <>
      {/* No mouse and no Tab key come here, so whoever does needs it. */}
      <div
        className="sr-only"
        role="button"
        tabIndex={-1}
        onFocus={() => surface?.readAloud()}
        onClick={() => surface?.readAloud()}
      >
        Read the terminal’s output aloud
      </div>
      <div
        ref={hostRef}
        className="terminal-panel terminal-view"
        data-terminal-id={id}
        onContextMenu={event => menu.open(event, surface?.selection ?? '')}
      />
      {menu.state && (
        <PopupMenu
          {...menu.state}
          label="Terminal actions"
          width={208}
          estimatedHeight={190}
          onDismiss={menu.close}
        >
          <MenuItem
            label="Copy"
            disabled={!menu.state.target}
            onClick={choose(() => void copyText(menu.state!.target))}
          />
          <MenuItem label="Paste" onClick={choose(surface => void surface.paste())} />
          <MenuItem label="Select all" onClick={choose(surface => surface.selectAll())} />
          <MenuSeparator />
          <MenuItem label="Clear" onClick={choose(surface => surface.clear())} />
        </PopupMenu>
      )}
    </>
  );
}
