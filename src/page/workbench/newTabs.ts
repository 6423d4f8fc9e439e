import {
  Folder,
  FolderGit2,
  Globe,
  MessagesSquare,
  ScrollText,
  SquareTerminal,
  type LucideIcon,
} from 'lucide-react';
import { flushSync } from 'react-dom';
import type { AppStore } from '../state/app/appStore.ts';
import { currentWorkbench, derive, workspaceRoot } from '../state/data/selectors.ts';
import type { NewTabKind, WorkbenchTab } from '../state/data/workbenchTabs.ts';

/** Files and web pages have icons of their own. */
export const TAB_ICONS: Record<Exclude<WorkbenchTab['kind'], 'file'>, LucideIcon> = {
  files: Folder,
  changes: FolderGit2,
  browser: Globe,
  terminal: SquareTerminal,
  output: ScrollText,
  'side-chat': MessagesSquare,
};

interface NewTab {
  label: string;
  /** The launcher of an empty panel shows what is most wanted there first. */
  launcherPlace: number;
  disabled?: boolean;
  /** What the launcher says beside it. */
  detail?: string;
  /** A menu closes after it. */
  open(app: AppStore): unknown;
}

/** All that the panel offers to open, in the order of the "New tab" menu. */
export const newTabs = derive(
  [
    state => state.currentConversation !== null,
    state => currentWorkbench(state)?.isCreatingTerminal === true,
    workspaceRoot,
  ],
  (hasConversation, isCreatingTerminal, root) => {
    const canOpenTerminal = hasConversation && !isCreatingTerminal;
    // The menu gives the keyboard back unless that is elsewhere by then, and a web page, though covered, keeps the next keys.
    const tabs: Record<NewTabKind, NewTab> = {
      files: { label: 'Files', launcherPlace: 2, open: app => flushSync(app.workbench.openFiles) },
      terminal: {
        label: 'Terminal',
        launcherPlace: 4,
        disabled: !canOpenTerminal,
        detail: canOpenTerminal ? undefined : 'After the first message',
        open: app => app.workbench.createTerminal(),
      },
      changes: {
        label: 'Changes',
        launcherPlace: 1,
        disabled: !root,
        open: app => flushSync(app.workbench.openChanges),
      },
      browser: { label: 'Browser', launcherPlace: 3, open: app => app.browserTabs.open() },
      'side-chat': {
        label: 'Side chat',
        launcherPlace: 5,
        disabled: !hasConversation,
        open: app => app.workbench.openSideChat(),
      },
    };
    return (Object.keys(tabs) as NewTabKind[]).map(kind => ({ kind, ...tabs[kind] }));
  },
);
