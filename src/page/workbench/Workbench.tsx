import {
  memo,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { flushSync } from 'react-dom';
import { FolderOpen } from 'lucide-react';
import { PictureChanges } from '../chat/markdown/TextPicture.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { comesUnasked } from '../keyboard/pressOnce.ts';
import { swallowWords } from '../keyboard/swallowWords.ts';
import { hasGoneOn } from '../keyboard/lastInput.ts';
import { PanelErrorBoundary } from '../kit/controls/PanelErrorBoundary.tsx';
import { useIsLate } from '../kit/react/useIsLate.ts';
import { PanelNote } from '../kit/controls/PanelNote.tsx';
import { OPEN_LAYER } from '../keyboard/places.ts';
import { isMacPlatform } from '../keyboard/shortcutLabels.ts';
import { Spinner } from '../kit/controls/Spinner.tsx';
import { Splitter } from '../kit/controls/Splitter.tsx';
import {
  currentWorkbench,
  isProjectRunning,
  unsavedPathsIn,
  workbenchId,
  workspaceName,
  workspaceRoot,
} from '../state/data/selectors.ts';
import { HeldContext, useApp, useAppStore } from '../state/app/useApp.ts';
import type { Line } from '../state/workbench/workbench.ts';
import {
  activeTab,
  changeTab,
  hasUnsavedChanges,
  type BrowserTab,
  type FileSearchRequest,
  type FileTab,
  type TerminalTab,
  type WorkbenchTab,
  type WorkbenchTabs,
  type WorkspaceTab,
} from '../state/data/workbenchTabs.ts';
import { BrowserTabSurface } from './browser/BrowserTabSurface.tsx';
import { FilePreviewPane } from './editor/FilePreviewPane.tsx';
import { FileExplorer, type FileExplorerProps } from './files/FileExplorer.tsx';
import { FileToolbar } from './FileToolbar.tsx';
import { GitReviewPanel } from './gitReview/GitReviewPanel.tsx';
import { WorkbenchLauncher } from './launcher/WorkbenchLauncher.tsx';
import { TaskOutputView } from './output/TaskOutputView.tsx';
import { SideChatPane } from './SideChatPane.tsx';
import { TabStrip } from './TabStrip.tsx';
import { TerminalView } from './terminals/TerminalView.tsx';
import { useAwaitedTerminal } from './terminals/useAwaitedTerminal.ts';
import './Workbench.css';

/** Hardly any conversation takes so long to show its tabs. */
const LATE_MS = 400;
const NO_TABS: WorkbenchTab[] = [];

interface WorkbenchProps extends TreeSize {
  /** The user sees the panel. */
  visible: boolean;
}

interface TreeSize {
  treeWidth: number;
  /** So many pixels to the right. */
  onTreeResize(delta: number): void;
  onTreeResizeEnd(): void;
}

/** The panel beside the chat: files, changes, web pages, terminals and side chats, as tabs. */
export function Workbench({ visible, ...treeSize }: WorkbenchProps) {
  const app = useAppStore();
  useEffect(() => app.set({ rightPaneShown: visible }), [app, visible]);
  const isRestoring = useApp(state => !currentWorkbench(state));
  const isLate = useIsLate(isRestoring, LATE_MS);
  // One panel takes the place of the other at once, without an empty one between them.
  const isHeld = isRestoring && !isLate;
  /** The shown file is saved from its tree, its search and its preview, too. */
  const onKeyDown = (event: ReactKeyboardEvent) => {
    const isPrimary = isMacPlatform ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
    if (!isPrimary || event.altKey || event.shiftKey || event.key.toLowerCase() !== 's') return;
    const workbench = currentWorkbench(app.get());
    const active = workbench && activeTab(workbench);
    if (active?.kind !== 'file' || event.defaultPrevented) return;
    event.preventDefault();
    void app.files.saveOrAsk(active.id);
  };
  useSearchKey(visible && !isHeld);
  return (
    <HeldContext value={isHeld}>
      <div className="workbench" inert={isHeld} onKeyDown={onKeyDown}>
        <Panel visible={visible} {...treeSize} />
      </div>
    </HeldContext>
  );
}

/** Whoever has only looked at a file, or writes a message about it, searches there: nothing else takes the key. */
function useSearchKey(isActive: boolean) {
  const { workbench } = useAppStore();
  useEffect(() => {
    if (!isActive) return;
    const onKey = (event: KeyboardEvent) => {
      const { code, shiftKey, altKey, defaultPrevented } = event;
      const isPrimaryHeld = isMacPlatform ? event.metaKey : event.ctrlKey;
      if (code !== 'KeyF' || !isPrimaryHeld || shiftKey || altKey || defaultPrevented) return;
      if (document.querySelector(OPEN_LAYER)) return;
      if (flushSync(workbench.searchInFile)) event.preventDefault();
    };
    addEventListener('keydown', onKey);
    return () => removeEventListener('keydown', onKey);
  }, [workbench, isActive]);
}

function Panel({ visible, ...treeSize }: WorkbenchProps) {
  const isHeld = useContext(HeldContext);
  // Web pages that were opened before their conversation could be loaded begin anew with it, or the agent can't use them.
  const key = useApp(state => `${workbenchId(state)} ${state.currentConversation !== null}`);
  const workbench = useApp(currentWorkbench);
  const { tabs = NO_TABS, activeTabId = '', error } = workbench ?? {};
  return (
    <>
      <TabStrip tabs={tabs} activeTabId={activeTabId} />
      {workbench ? (
        <Surfaces key={key} workbench={workbench} visible={visible} {...treeSize} />
      ) : (
        !isHeld && (
          <PanelNote icon={<Spinner />} title="Restoring workbench">
            <p>Reopening this conversation’s tabs.</p>
          </PanelNote>
        )
      )}
      {error && (
        <p className="workbench-error" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

interface SurfacesProps {
  workbench: WorkbenchTabs;
  visible: boolean;
}

function Surfaces({ workbench, visible, ...treeSize }: SurfacesProps & TreeSize) {
  const sessionId = useApp(state => state.currentConversation?.id) ?? '';
  const { tabs, explorerVisible, covered, refused } = workbench;
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!covered || hasGoneOn(covered.at)) return;
    const panel = panelOf(covered.byTabId, ref.current!);
    // Whoever is back in their text goes on there.
    if (panel && !panel.contains(document.activeElement)) swallowWords(panel);
  }, [covered]);
  useLayoutEffect(() => {
    if (!refused || hasGoneOn(refused.at)) return;
    const panel = panelOf(refused.byTabId, ref.current!);
    if (panel) swallowWords(panel);
  }, [refused]);
  useWhatComesUnasked(workbench, ref);
  const onTerminalReady = useAwaitedTerminal(workbench, ref);
  const active = activeTab(workbench);
  const openRoot = useApp(workspaceRoot);
  const openName = useApp(workspaceName);
  const isExternal = active?.kind === 'file' && active.externalPath !== undefined;
  const isFile = active?.kind === 'file' || active?.kind === 'files';
  return (
    <>
      {isFile && <FileToolbar tab={active} isTreeShown={explorerVisible} />}
      <div className="workbench-body" data-kind={active?.kind}>
        <div ref={ref} className="workbench-surfaces">
          <PanelErrorBoundary key={active?.id} label={active?.title || 'This tab'}>
            {active ? (
              active.kind !== 'browser' &&
              active.kind !== 'terminal' && (
                <div
                  className="workbench-passing-surface"
                  role="tabpanel"
                  aria-label={active.title}
                  data-tab-panel={active.id}
                >
                  <PassingSurface
                    tab={active}
                    workbench={workbench}
                    sessionId={sessionId}
                    visible={visible}
                  />
                </div>
              )
            ) : (
              <Launcher />
            )}
          </PanelErrorBoundary>
          {/* Pages go on running and terminals keep their screens while others are shown. Their order never changes:
              the browser loads a page anew when its element is moved. */}
          {tabs.map(tab => {
            const isShown = tab === active;
            if (tab.kind === 'browser') {
              return (
                <LastingSurface key={tab.id} tab={tab} isShown={isShown}>
                  <BrowserTabSurface
                    key={tab.pageCount}
                    tab={tab}
                    sessionId={sessionId}
                    active={visible && isShown}
                  />
                </LastingSurface>
              );
            }
            return (
              tab.kind === 'terminal' && (
                <LastingSurface key={tab.id} tab={tab} isShown={isShown}>
                  <TerminalView
                    terminal={tab.terminal}
                    active={visible && isShown}
                    onReady={surface => onTerminalReady(tab.terminal.id, surface)}
                  />
                </LastingSurface>
              )
            );
          })}
        </div>
        {isFile && explorerVisible && (
          <Explorer
            // A file from elsewhere stands beside the open workspace.
            workspaceRoot={isExternal ? openRoot : active.workspaceRoot}
            workspaceName={isExternal ? openName : active.workspaceName}
            selectedPath={active.kind === 'file' && !isExternal ? active.preview.relativePath : ''}
            revealCount={workbench.revealCount ?? 0}
            folderToShow={workbench.folderToShow}
            searchRequest={workbench.searchRequest}
            {...treeSize}
          />
        )}
      </div>
    </>
  );
}

/** In the place of a page that has closed itself, unless that is the page that had opened it: whoever signs in knows that, and
 *  presses on there. */
function useWhatComesUnasked(workbench: WorkbenchTabs, ref: RefObject<HTMLElement | null>) {
  // Several pages may close in one moment: what was in view counts.
  const shown = useRef(workbench);
  useLayoutEffect(() => {
    const before = shown.current;
    shown.current = workbench;
    const { closedItself, activeTabId } = workbench;
    if (closedItself === before.closedItself || activeTabId === before.activeTabId) return;
    const left = activeTab(before);
    if (left?.kind !== 'browser' || left.openerId !== activeTabId)
      comesUnasked(ref.current!.closest<HTMLElement>('.workbench')!);
  }, [workbench, ref]);
}

const panelOf = (tabId: string, surfaces: HTMLElement) =>
  surfaces.querySelector<HTMLElement>(`[data-tab-panel="${CSS.escape(tabId)}"]`);

interface ExplorerProps extends TreeSize, Pick<FileExplorerProps, 'workspaceRoot' | 'workspaceName'> {
  selectedPath: string;
  revealCount: number;
  folderToShow: WorkbenchTabs['folderToShow'];
  searchRequest: FileSearchRequest | undefined;
}

/** Nothing in it changes while the user types into a file. */
const Explorer = memo(function Explorer(props: ExplorerProps) {
  const { workspaceRoot, workspaceName, treeWidth, onTreeResize, onTreeResizeEnd } = props;
  const { files, workbench } = useAppStore();
  const open = (path: string, line?: Line) =>
    void workbench.openWorkspaceFile(path, line, { workspaceRoot, workspaceName });
  return (
    <>
      <Splitter
        className="splitter-file-tree"
        label="Resize file tree"
        value={treeWidth}
        onResize={onTreeResize}
        onResizeEnd={onTreeResizeEnd}
      />
      <div className="workbench-tree" style={{ '--file-tree-w': `${treeWidth}px` }}>
        <FileExplorer
          workspaceRoot={workspaceRoot}
          workspaceName={workspaceName}
          selectedPath={props.selectedPath}
          revealToken={props.revealCount}
          folderToShow={props.folderToShow}
          refreshToken={useApp(state => state.workspaceVersion)}
          searchRequest={props.searchRequest}
          onSelectFile={({ relativePath }, { takesFocus }) =>
            open(relativePath, takesFocus ? 'last' : undefined)
          }
          // To be written, not to be read: a line is shown in the text.
          onOpenCreatedFile={path => open(path, 'new')}
          onOpenMatch={(path, line) => open(path, line ?? 'last')}
          onEntryRenamed={(path, newPath) => files.follow(workspaceRoot, path, newPath)}
          onEntryDeleted={path => files.follow(workspaceRoot, path)}
          onReveal={path => void files.openOutside(workspaceRoot, path, { reveal: true })}
          onFailed={error => {
            if (error === null) workbench.change(shown => ({ ...shown, error: undefined }));
            else workbench.fail(error, 'The files could not be listed.');
          }}
        />
      </div>
    </>
  );
});

function LastingSurface({
  tab,
  isShown,
  children,
}: {
  tab: WorkbenchTab;
  isShown: boolean;
  children: ReactNode;
}) {
  return (
    <div
      className="workbench-surface"
      role="tabpanel"
      aria-label={tab.title}
      data-tab-panel={tab.id}
      data-kind={tab.kind}
      data-active={isShown || undefined}
    >
      <PanelErrorBoundary label={tab.title}>{children}</PanelErrorBoundary>
    </div>
  );
}

interface PassingSurfaceProps extends SurfacesProps {
  tab: Exclude<WorkbenchTab, BrowserTab | TerminalTab>;
  sessionId: string;
}

/** Of the tabs that begin anew each time they are shown. */
function PassingSurface({ tab, workbench, sessionId, visible }: PassingSurfaceProps) {
  switch (tab.kind) {
    case 'files':
      return (
        <PanelNote icon={<Icon of={FolderOpen} size={24} />} title="Open file">
          <p>Select a file from the workspace tree.</p>
        </PanelNote>
      );
    case 'file':
      return <File tab={tab} lineToShow={workbench.lineToShow} />;
    case 'changes':
      return <Changes tab={tab} workbench={workbench} />;
    case 'output':
      return (
        <TaskOutputView
          key={tab.taskId}
          sessionId={sessionId}
          taskId={tab.taskId}
          command={tab.command}
          active={visible}
        />
      );
    case 'side-chat':
      return <SideChatPane key={tab.id} sessionId={sessionId} child={tab.id} />;
    default:
      return tab satisfies never;
  }
}

function File({ tab, lineToShow }: { tab: FileTab } & Pick<WorkbenchTabs, 'lineToShow'>) {
  const { files, workbench } = useAppStore();
  return (
    <PictureChanges value={files.onDiskChange}>
      <FilePreviewPane
        {...tab}
        location={lineToShow?.tabId === tab.id ? lineToShow : undefined}
        onContentChange={(text, before) => files.edit(tab.id, text, before)}
        onSave={() => void files.saveOrAsk(tab.id)}
        onShowText={() => workbench.change(shown => changeTab(shown, 'file', tab.id, { mode: 'source' }))}
        onOpenLink={link => workbench.openLinkInDocument(tab, link)}
      />
    </PictureChanges>
  );
}

function Changes({ tab, workbench }: { tab: WorkspaceTab; workbench: WorkbenchTabs }) {
  const { files, workbench: opening } = useAppStore();
  const { workspaceRoot, workspaceName } = tab;
  // As a text it is the same as long as they are.
  const unsaved = useApp(state => unsavedPathsIn(state, workspaceRoot).join('\0'));
  return (
    <GitReviewPanel
      workspaceRoot={workspaceRoot}
      workspaceName={workspaceName}
      refreshToken={useApp(state => state.changesVersion)}
      agentRunning={useApp(isProjectRunning)}
      hasUnsavedEditorChanges={workbench.tabs.some(
        other => other.kind === 'file' && other.workspaceRoot === workspaceRoot && hasUnsavedChanges(other),
      )}
      unsavedPaths={unsaved ? unsaved.split('\0') : []}
      onOpenFile={path => void opening.openWorkspaceFile(path, 'last', tab)}
      onFilesDiscarded={paths => void files.reloadDiscarded(workspaceRoot, paths)}
      onWorkingTreeChanged={() => files.reload({ root: workspaceRoot })}
      onRepositoryInitialized={files.watchWorkspace}
      messageRequest={workbench.messageRequest}
    />
  );
}

function Launcher() {
  const { workbench, browserTabs } = useAppStore();
  const root = useApp(workspaceRoot);
  return (
    <WorkbenchLauncher
      key={root}
      workspaceRoot={root}
      refreshToken={useApp(state => state.changesVersion)}
      onOpenUrl={url => browserTabs.open({ url })}
      onOpenFile={path => void workbench.openWorkspaceFile(path, 'last')}
      onSearchInFiles={workbench.searchInFiles}
    />
  );
}
