import { useCallback, useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { ChevronDown, Plus, SquareTerminal } from 'lucide-react';
import type { TerminalRecord } from '../../../protocol/workspace/terminals.ts';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { classNames } from '../../kit/react/classNames.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { remember } from '../../kit/storage/remember.ts';
import { MenuItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useAppStore } from '../../state/app/useApp.ts';
import { PanelTab } from '../PanelTab.tsx';
import { PanelTabList } from '../PanelTabList.tsx';
import { AwaitedTerminal } from './AwaitedTerminal.ts';
import { isLightTheme } from './terminalTheme.ts';
import type { TerminalSurface } from './TerminalSurface.ts';
import { TerminalView } from './TerminalView.tsx';
import './TerminalDock.css';

interface TerminalDockProps {
  /** Empty when there is no conversation. */
  sessionId: string;
  /** The panel is open. */
  visible: boolean;
  workspaceName: string;
  onHide: () => void;
}

interface DockState {
  terminals: TerminalRecord[];
  activeId: string;
  /** What it is busy with. */
  busy: 'restoring' | 'creating' | null;
  error: string;
}

const SHELL_NAMES = /^(zsh|bash|sh|fish|pwsh)$/i;
const LONGEST_SHOWN_TITLE = 22;

/** The terminals at the bottom of the window, as tabs. Each conversation has a dock of its own: give it the id as key. */
export function TerminalDock({ sessionId, visible, workspaceName, onHide }: TerminalDockProps) {
  const dock = useDockTerminals({ sessionId, visible, onHide });
  const { terminals, activeId, busy, error, create, choose, close } = dock;
  const menu = useContextMenu<string>();
  const closeFromMenu = (ids: (chosen: string) => string[]) => () => {
    close(ids(menu.state!.target));
    menu.close();
  };

  return (
    <div className="terminal-dock">
      <div className="terminal-dock-bar">
        <PanelTabList label="Terminals" activeId={activeId} tabCount={terminals.length}>
          {terminals.map(terminal => (
            <PanelTab
              key={terminal.id}
              id={terminal.id}
              icon={<Icon of={SquareTerminal} size={14} />}
              label={terminalDockTabTitle(terminal, workspaceName)}
              tooltip={tooltip(terminal, terminalDockTabTitle(terminal, workspaceName))}
              selected={terminal.id === activeId}
              onChoose={choice => choose(terminal.id, choice)}
              onClose={() => close([terminal.id])}
              onContextMenu={event => menu.open(event, terminal.id)}
            />
          ))}
        </PanelTabList>
        <IconButton name="New terminal" disabled={busy === 'creating' || !sessionId} onClick={create}>
          <Icon of={Plus} />
        </IconButton>
        {error && (
          <p className="terminal-dock-error" role="alert">
            {error}
          </p>
        )}
        <IconButton name="Hide terminal panel" className="terminal-dock-hide" onClick={onHide}>
          <Icon of={ChevronDown} />
        </IconButton>
      </div>
      <div ref={dock.bodyRef} className="terminal-dock-body">
        {terminals.length === 0 && <p className="terminal-dock-note">{emptyText(sessionId, error)}</p>}
        {terminals.map(terminal => (
          <div
            key={terminal.id}
            className={classNames('terminal-dock-surface', terminal.id === activeId && 'active')}
            role="tabpanel"
            aria-label={terminalDockTabTitle(terminal, workspaceName)}
            data-tab-panel={terminal.id}
          >
            <TerminalView
              terminal={terminal}
              active={visible && terminal.id === activeId}
              onReady={surface => dock.onReady(terminal.id, surface)}
            />
          </div>
        ))}
      </div>
      {menu.state && terminals.some(({ id }) => id === menu.state!.target) && (
        <PopupMenu
          {...menu.state}
          label="Terminal tab actions"
          width={196}
          estimatedHeight={92}
          onDismiss={menu.close}
        >
          <MenuItem label="Close" onClick={closeFromMenu(id => [id])} />
          <MenuItem
            label="Close others"
            disabled={terminals.length < 2}
            onClick={closeFromMenu(chosen => terminals.map(({ id }) => id).filter(id => id !== chosen))}
          />
        </PopupMenu>
      )}
    </div>
  );
}

function emptyText(sessionId: string, error: string) {
  if (!sessionId) return 'Open a conversation to start a terminal.';
  return error ? 'No terminal is running.' : 'Starting a terminal…';
}

/** A shell's bare name says less than where it runs. */
function terminalDockTabTitle({ title }: Pick<TerminalRecord, 'title'>, workspaceName: string): string {
  const own = title.trim();
  const saysLittle = !own || own === 'Terminal' || SHELL_NAMES.test(own);
  return (saysLittle && workspaceName) || own || 'Terminal';
}

function tooltip({ shell, cwd }: TerminalRecord, label: string) {
  if (/\.exe$/i.test(shell)) return `${cwd}\n${lastPathSegment(shell.replaceAll('\\', '/'))}`;
  return label.length > LONGEST_SHOWN_TITLE ? label : undefined;
}

/** The dock's own terminals: it starts the first one by itself, and hides once the last one has gone. */
function useDockTerminals({
  sessionId,
  visible,
  onHide,
}: Pick<TerminalDockProps, 'sessionId' | 'visible' | 'onHide'>) {
  const [state, change] = useReducer(
    (state: DockState, change: Partial<DockState> | ((state: DockState) => Partial<DockState>)) => ({
      ...state,
      ...(typeof change === 'function' ? change(state) : change),
    }),
    null,
    () => emptyDock(sessionId),
  );
  const { terminals, activeId, busy } = state;
  /** What has come of the panel since it was last opened. */
  const history = useRef<'new' | 'has started a terminal' | 'has shown terminals'>('new');

  const { noteAsked, noteClosing, takesFocus } = useAppStore().workbench;
  const bodyRef = useRef<HTMLDivElement>(null);
  const [awaited] = useState(() => new AwaitedTerminal());
  const remove = useCallback(
    (ids: string[]) => {
      noteClosing(ids);
      if (ids.includes(awaited.id)) awaited.fail();
      change(without(ids));
    },
    [noteClosing, awaited],
  );
  useLayoutEffect(() => {
    // One that was there already has taken the focus.
    if (visible && sessionId && takesFocus()) awaited.takeKeyboard(bodyRef.current!);
  }, [visible, sessionId, takesFocus, awaited]);
  useLayoutEffect(() => {
    if (!busy) awaited.id ||= activeId;
  }, [visible, busy, activeId, awaited]);

  useEffect(() => {
    const ended = new Set<string>();
    const stopListening = orvanteelDesktop.onTerminalEvent(event => {
      if (event.type !== 'exit') return;
      ended.add(event.id);
      remove([event.id]);
    });
    if (sessionId) {
      const isOver = ({ busy }: DockState) => ({ busy: busy === 'restoring' ? null : busy });
      orvanteelDesktop.listTerminals({ sessionId, placement: 'dock' }).then(
        listed =>
          change(state => {
            // The user may have started one meanwhile, and others may have ended.
            const started = state.terminals.filter(({ id }) => !listed.some(other => other.id === id));
            const terminals = [...listed.filter(({ id }) => !ended.has(id)), ...started];
            const lastId = sessionStorage.getItem(lastTerminalKey(sessionId));
            const last = terminals.find(({ id }) => id === lastId) ?? terminals[0];
            return { ...isOver(state), terminals, activeId: state.activeId || (last?.id ?? '') };
          }),
        error =>
          change(state => ({
            ...isOver(state),
            error: invokeErrorMessage(error, 'Failed to restore terminals.'),
          })),
      );
    }
    return stopListening;
  }, [sessionId, remove]);

  useEffect(() => {
    if (activeId) remember(sessionStorage, lastTerminalKey(sessionId), activeId);
  }, [activeId, sessionId]);

  useEffect(() => {
    if (!visible) history.current = 'new';
    else if (terminals.length > 0) history.current = 'has shown terminals';
  }, [visible, terminals]);

  const create = async () => {
    if (!sessionId || busy === 'creating') return;
    change({ busy: 'creating', error: '' });
    if (history.current === 'new') history.current = 'has started a terminal';
    try {
      const colorScheme = isLightTheme() ? 'light' : 'dark';
      const { terminal } = await orvanteelDesktop.createTerminal({
        sessionId,
        placement: 'dock',
        colorScheme,
      });
      // Its shell may end before it is drawn.
      history.current = 'has shown terminals';
      change(({ terminals }) => ({
        terminals: [...terminals, terminal],
        activeId: terminal.id,
        busy: null,
      }));
    } catch (error) {
      awaited.fail();
      change({ busy: null, error: invokeErrorMessage(error, 'Failed to open a terminal.') });
    }
  };

  const isIdleAndEmpty = visible && Boolean(sessionId) && !busy && terminals.length === 0;
  useEffect(() => {
    if (!isIdleAndEmpty) return;
    if (history.current === 'has shown terminals') onHide();
    else if (history.current === 'new') void create();
    // Both are to happen once, when the dock comes to be empty.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [isIdleAndEmpty]);

  return {
    ...state,
    bodyRef,
    onReady(id: string, surface: TerminalSurface) {
      if (id === awaited.id) void awaited.handOver(surface);
    },
    create() {
      awaited.takeKeyboard(bodyRef.current!);
      void create();
    },
    choose(activeId: string, { takesFocus }: { takesFocus: boolean }) {
      if (takesFocus) noteAsked();
      change({ activeId });
    },
    close(ids: string[]) {
      remove(ids);
      for (const id of ids) void orvanteelDesktop.killTerminal({ id });
    },
  };
}

/** Several may have the same name, and the next key goes to the one that is shown. */
const lastTerminalKey = (sessionId: string) => `orvanteel.lastTerminal:${sessionId}`;

const emptyDock = (sessionId: string): DockState => ({
  terminals: [],
  activeId: '',
  busy: sessionId ? 'restoring' : null,
  error: '',
});

const without =
  (ids: string[]) =>
  ({ terminals, activeId }: DockState): Partial<DockState> => {
    const left = terminals.filter(({ id }) => !ids.includes(id));
    return { terminals: left, activeId: ids.includes(activeId) ? (left[0]?.id ?? '') : activeId };
  };
