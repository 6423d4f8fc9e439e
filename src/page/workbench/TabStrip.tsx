import { useRef, type MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { Globe, Maximize2, MessageSquare, PanelRightClose, Plus } from 'lucide-react';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { FileTypeIcon } from '../kit/controls/FileTypeIcon.tsx';
import { ForeignPicture } from '../kit/controls/ForeignPicture.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { MenuItem, MenuSeparator, PopupMenu } from '../kit/overlays/PopupMenu.tsx';
import { ALT_SHORTCUT_PREFIX } from '../keyboard/shortcutLabels.ts';
import { returnToPrompt } from '../keyboard/stayAtPrompt.ts';
import { Spinner } from '../kit/controls/Spinner.tsx';
import { useContextMenu } from '../kit/overlays/useContextMenu.ts';
import { copyText } from '../kit/text/useCopy.ts';
import { currentSideChats, currentWorkbench, isCurrentRunning } from '../state/data/selectors.ts';
import type { AppStore } from '../state/app/appStore.ts';
import { useApp, useAppStore } from '../state/app/useApp.ts';
import { hasUnsavedChanges, type WorkbenchTab } from '../state/data/workbenchTabs.ts';
import { BrowserTakeOverButton } from './browser/BrowserTakeOver.tsx';
import { newTabs, TAB_ICONS } from './newTabs.ts';
import { PanelTab } from './PanelTab.tsx';
import { PanelTabList } from './PanelTabList.tsx';
import '../kit/controls/HeaderBar.css';
import './TabStrip.css';

interface TabStripProps {
  tabs: WorkbenchTab[];
  activeTabId: string;
}

export function TabStrip({ tabs, activeTabId }: TabStripProps) {
  const app = useAppStore();
  const sideChats = useApp(currentSideChats);
  const newTabMenu = useContextMenu();
  const tabMenu = useContextMenu<string>();
  // It may have gone while its menu was open.
  const menuTab = tabs.find(({ id }) => id === tabMenu.state?.target);

  return (
    <header className="header-bar workbench-tabs">
      <PanelTabList label="Open tabs" activeId={activeTabId} tabCount={tabs.length}>
        {tabs.map(tab => {
          const listed = tab.kind === 'side-chat' && sideChats.find(({ id }) => id === tab.id)?.title;
          const title = listed || tab.title;
          return (
            <PanelTab
              key={tab.id}
              id={tab.id}
              icon={<TabIcon tab={tab} />}
              label={title}
              tooltip={tab.kind === 'file' ? tab.preview.relativePath : title}
              closeTooltip={`Close ${title}`}
              selected={tab.id === activeTabId}
              hasUnsavedChanges={hasUnsavedChanges(tab)}
              onChoose={choice => app.workbench.chooseTab(tab.id, choice)}
              onClose={() => close(app, [tab])}
              onContextMenu={event => tabMenu.open(event, tab.id)}
            />
          );
        })}
      </PanelTabList>
      <IconButton
        name="New tab"
        aria-haspopup="menu"
        aria-expanded={newTabMenu.state !== null}
        onClick={event => newTabMenu.open(event, undefined, 'element')}
      >
        <Icon of={Plus} />
      </IconButton>
      <PaneActions />
      {newTabMenu.state && (
        <PopupMenu {...newTabMenu.state} label="New tab" width={196} onDismiss={newTabMenu.close}>
          <NewTabItems onChosen={newTabMenu.close} />
        </PopupMenu>
      )}
      {tabMenu.state && menuTab && (
        <PopupMenu
          {...tabMenu.state}
          label="Tab actions"
          estimatedHeight={menuTab.kind === 'file' ? 250 : 130}
          onDismiss={tabMenu.close}
        >
          <TabItems tab={menuTab} tabs={tabs} onChosen={tabMenu.close} />
        </PopupMenu>
      )}
    </header>
  );
}

function PaneActions() {
  const app = useAppStore();
  const isMaximized = useApp(state => state.rightMaximized);
  const isChatBusy = useApp(isCurrentRunning);
  const sessionId = useApp(state => state.currentConversation?.id) ?? '';
  const toggleRef = useRef<HTMLButtonElement>(null);
  const toggleMaximized = ({ detail }: MouseEvent) => {
    // The plugins may stand in the chat's place.
    const change = isMaximized ? { rightMaximized: false, pluginsOpen: false } : { rightMaximized: true };
    flushSync(() => app.set(change));
    const isByMouse = detail > 0;
    // Another button has taken the place of the one that was pressed, and the chat may be hidden with the keyboard in it.
    if (!document.activeElement!.closest('.workbench')) toggleRef.current!.focus();
    // After a press of the mouse, the first space of what is written would press it, too.
    if (isByMouse) toggleRef.current!.blur();
    // Whoever wants to see the chat goes on there.
    if (isByMouse && isMaximized) app.view.focusComposer();
  };
  return (
    <div className="workbench-pane-actions">
      <BrowserTakeOverButton sessionId={sessionId} />
      {isMaximized ? (
        <Button
          ref={toggleRef}
          title={isChatBusy ? 'Show the chat (the agent is working)' : 'Show the chat beside this panel'}
          onClick={toggleMaximized}
        >
          {isChatBusy ? <Spinner label="Agent working" /> : <Icon of={MessageSquare} />}
          Show chat
        </Button>
      ) : (
        <IconButton ref={toggleRef} name="Fill the window" onClick={toggleMaximized}>
          <Icon of={Maximize2} />
        </IconButton>
      )}
      <IconButton
        name="Hide panel"
        tooltip={`Hide panel (${ALT_SHORTCUT_PREFIX}B)`}
        onClick={() => app.workbench.setRightPaneVisible(false)}
      >
        <Icon of={PanelRightClose} />
      </IconButton>
    </div>
  );
}

function NewTabItems({ onChosen }: { onChosen(): void }) {
  const app = useAppStore();
  return useApp(newTabs).map(({ kind, label, disabled, open }) => (
    <MenuItem
      key={kind}
      icon={<Icon of={TAB_ICONS[kind]} />}
      label={label}
      disabled={disabled}
      onClick={() => {
        void open(app);
        onChosen();
      }}
    />
  ));
}

function close({ get, closing, workbench }: AppStore, tabs: WorkbenchTab[]) {
  const shownId = currentWorkbench(get())?.activeTabId;
  closing.closeTabs(tabs.map(({ id }) => id));
  // A web page that came in between would keep the keyboard.
  if (tabs.some(({ id }) => id === shownId) && returnToPrompt()) workbench.forgetAsked();
}

interface TabItemsProps {
  tab: WorkbenchTab;
  tabs: WorkbenchTab[];
  onChosen(): void;
}

function TabItems({ tab, tabs, onChosen }: TabItemsProps) {
  const app = useAppStore();
  const index = tabs.findIndex(({ id }) => id === tab.id);
  const choose = (closed: WorkbenchTab[]) => () => {
    // What had the keyboard has it again then.
    flushSync(onChosen);
    close(app, closed);
  };
  const copy = (text: string) => () => {
    onChosen();
    void copyText(text);
  };
  return (
    <>
      <MenuItem label="Close" onClick={choose([tab])} />
      <MenuItem
        label="Close others"
        disabled={tabs.length < 2}
        onClick={choose(tabs.filter(({ id }) => id !== tab.id))}
      />
      <MenuItem
        label="Close to the right"
        disabled={index === tabs.length - 1}
        onClick={choose(tabs.slice(index + 1))}
      />
      {tab.kind === 'file' && <MenuSeparator />}
      {tab.kind === 'file' && tab.externalPath && (
        <MenuItem label="Copy path" onClick={copy(tab.externalPath)} />
      )}
      {tab.kind === 'file' && !tab.externalPath && (
        <>
          <MenuItem label="Copy path" onClick={copy(`${tab.workspaceRoot}/${tab.preview.relativePath}`)} />
          <MenuItem label="Copy relative path" onClick={copy(tab.preview.relativePath)} />
          <MenuItem
            label="Reveal in Finder"
            onClick={() => {
              onChosen();
              void app.files.openOutside(tab.workspaceRoot, tab.preview.relativePath, { reveal: true });
            }}
          />
        </>
      )}
    </>
  );
}

function TabIcon({ tab }: { tab: WorkbenchTab }) {
  switch (tab.kind) {
    case 'file':
      return <FileTypeIcon name={tab.title} />;
    case 'browser':
      return <Favicon address={tab.favicon} />;
    default:
      return <Icon of={TAB_ICONS[tab.kind]} />;
  }
}

function Favicon({ address }: { address: string | undefined }) {
  const globe = <Icon of={Globe} />;
  return address ? <ForeignPicture src={address} alt="" width={16} height={16} instead={globe} /> : globe;
}
