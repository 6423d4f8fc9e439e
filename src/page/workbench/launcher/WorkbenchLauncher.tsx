/*
 * Shows one field that finds files, addresses and text, with rows to open below it. What is typed
 * goes through the file search and launcherRows, and comes back as rows with a selected index;
 * while the field is blank, the kinds of tabs and the recent files take their place. Either way
 * the entries become the same kind of row, drawn by one section component that only needs to call
 * its action. Focus stays in the field, which handles the arrow keys, Enter and Escape for the
 * results.
 */
import { useEffect, useId, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { Globe, Search } from 'lucide-react';
import type { GitLineStats } from '../../../protocol/workspace/git.ts';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { classNames } from '../../kit/react/classNames.ts';
import { DiffStats } from '../../kit/controls/DiffStats.tsx';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { oneAtATime } from '../../kit/requests/oneAtATime.ts';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import { totalStats } from '../../kit/controls/totalStats.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';
import { readQuickOpenRecents, rememberQuickOpenRecent } from '../files/quickOpenRecents.ts';
import { useSearch } from '../files/useSearch.ts';
import { newTabs, TAB_ICONS } from '../newTabs.ts';
import { launcherRows, type FoundRow } from './launcherRows.ts';
import './WorkbenchLauncher.css';

const LAUNCHER_FILE_LIMIT = 8;
const LAUNCHER_RECENT_LIMIT = 5;
const SEARCH_DELAY_MS = 45;

interface WorkbenchLauncherProps {
  /** Absolute; empty without a project. */
  workspaceRoot: string;
  /** Another number whenever the workspace may have changed. */
  refreshToken: number;
  onOpenUrl(url: string): void;
  onOpenFile(relativePath: string): void;
  onSearchInFiles(query: string): void;
}

/**
 * The common shape of found entries, tabs and recent files. What a row opens is known to its run
 * alone.
 */
interface Row {
  key: string;
  icon: ReactNode;
  label: string;
  detail?: ReactNode;
  disabled?: boolean;
  run: () => void;
}

/** Where a panel without tabs begins: one field for files and addresses, and all that can be opened. */
export function WorkbenchLauncher(props: WorkbenchLauncherProps) {
  const { workspaceRoot, onOpenUrl, onSearchInFiles } = props;
  const [typed, setTyped] = useState('');
  // The search, the rows and the comparisons below use the trimmed text, so blanks alone count as
  // nothing typed.
  const text = typed.trim();
  const id = useId();
  const changes = useChangesSummary(workspaceRoot, props.refreshToken);
  const { outcome } = useSearch({
    question: text && workspaceRoot ? text : null,
    delay: SEARCH_DELAY_MS,
    search: () =>
      orvanteelDesktop.searchWorkspaceFiles({
        workspaceRoot,
        query: text,
        recentPaths: readQuickOpenRecents(workspaceRoot),
        limit: LAUNCHER_FILE_LIMIT,
      }),
    failure: '',
  });
  // Where the search fails, the other rows still lead somewhere.
  const files = outcome?.question === text ? (outcome.found ?? []) : undefined;
  // Only a wish: launcherRows makes selectedIndex of it, and a negative one means that no row is
  // selected.
  const [wantedIndex, setWantedIndex] = useState(0);
  const type = (value: string) => {
    setTyped(value);
    // A blank added at the end asks the same question, so the selection stays where it is.
    if (value.trim() !== text) setWantedIndex(0);
  };
  // While the outcome still answers an earlier text, files is undefined; after a failed search it
  // is an empty list. That keeps waiting apart from having found nothing.
  const { rows: found, selectedIndex } = launcherRows(
    text,
    { hasWorkspace: workspaceRoot !== '', files },
    wantedIndex,
  );

  const openFile = (relativePath: string) => {
    // Results and recent files both open through here, so either way the file is remembered for
    // this project.
    rememberQuickOpenRecent(workspaceRoot, relativePath);
    props.onOpenFile(relativePath);
  };
  const rowFor = (row: FoundRow): Row => {
    switch (row.kind) {
      case 'url':
        return {
          key: `url:${row.url}`,
          icon: <Icon of={Globe} />,
          label: `Open ${row.url.replace(/^https?:\/\//i, '')}`,
          detail: 'Browser',
          // Only the label loses its http or https. What opens is the whole address.
          run: () => onOpenUrl(row.url),
        };
      case 'file':
        return {
          key: `file:${row.file.relativePath}`,
          icon: <FileTypeIcon name={row.file.name} />,
          label: row.file.name,
          detail: row.file.directory,
          run: () => openFile(row.file.relativePath),
        };
      case 'search':
        return {
          key: 'search-in-files',
          icon: <Icon of={Search} />,
          label: `Search in files for “${text}”`,
          run: () => onSearchInFiles(text),
        };
    }
  };
  // Without text there are no rows, so the arrow keys and Enter find nothing to act on.
  const rows = text ? found.map(rowFor) : [];
  /** Enter, pressed before the files were there, is about what will be found. */
  const enteredText = useRef('');
  // It has no dependencies on purpose of use: it runs after each render and so sees the current
  // rows. Enter on “ab” before any row is selected stores “ab”; once a row is selected for that
  // same text, it runs and the ref is emptied, so that the next render doesn't run it again.
  // Typing something else in between drops the request.
  useEffect(() => {
    if (enteredText.current === text && selectedIndex >= 0) rows[selectedIndex]?.run();
    if (enteredText.current !== text || selectedIndex >= 0) enteredText.current = '';
  });
  const rowsRef = useRef<HTMLDivElement>(null);
  // A new outcome can put other rows around the same index, so the index alone wouldn't be enough
  // to keep the selected row in view.
  useEffect(() => {
    rowsRef.current!.querySelector('.is-selected')?.scrollIntoView({ block: 'nearest' });
  }, [outcome, selectedIndex]);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Escape in an empty field is left to whoever else listens, as are the arrow keys while there
    // are no rows.
    if (event.key === 'Escape' && typed) {
      type('');
    } else if (step && rows.length > 0) {
      // Without a selection, up has to lead to the last row. With five rows and an index of -1, up
      // counts from 0 and gives (0 - 1 + 5) % 5 = 4, while down gives (-1 + 1 + 5) % 5 = 0.
      const from = selectedIndex < 0 && step < 0 ? 0 : selectedIndex;
      setWantedIndex((from + step + rows.length) % rows.length);
    } else if (event.key === 'Enter') {
      if (text && selectedIndex < 0) enteredText.current = text;
      else rows[selectedIndex]?.run();
    } else {
      return;
    }
    // Only keys that were handled get here. The arrow keys would otherwise also move the caret in
    // the field.
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div className="workbench-launcher">
      <TextField
        icon={<Icon of={Search} />}
        placeholder="Search files or enter a URL"
        role="combobox"
        aria-label="Search files or enter a URL"
        aria-expanded={rows.length > 0}
        aria-controls={rows.length > 0 ? id : undefined}
        aria-activedescendant={rows[selectedIndex] && `${id}-${selectedIndex}`}
        value={typed}
        onChange={event => type(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div ref={rowsRef}>
        {!text && (
          <Places
            workspaceRoot={workspaceRoot}
            refreshToken={props.refreshToken}
            changes={changes}
            openFile={openFile}
          />
        )}
        {rows.length > 0 && <LauncherSection label="Results" rows={rows} list={{ id, selectedIndex }} />}
        {text && rows.length === 0 && <p className="launcher-empty">No files match “{text}”.</p>}
      </div>
    </div>
  );
}

interface PlacesProps extends Pick<WorkbenchLauncherProps, 'workspaceRoot' | 'refreshToken'> {
  /** How much there is to review. */
  changes: ReactNode;
  openFile(relativePath: string): void;
}

/** What there is to open before anything is typed. */
function Places({ workspaceRoot, refreshToken, changes, openFile }: PlacesProps) {
  const app = useAppStore();
  const recents = useRecentFiles(workspaceRoot, refreshToken);
  // toSorted makes a copy, so the list that newTabs gives keeps its own order.
  const placeRows = useApp(newTabs)
    .toSorted((left, right) => left.launcherPlace - right.launcherPlace)
    .map(({ kind, label, disabled, detail, open }): Row => ({
      key: kind,
      icon: <Icon of={TAB_ICONS[kind]} />,
      label,
      detail: kind === 'changes' ? changes : detail,
      disabled,
      run: () => void open(app),
    }));
  // The directory is the path without its name and the slash before it: “src/page/app.ts” gives
  // “src/page”. For a file at the root the slice is empty, and the row shows no detail.
  const recentRows = recents.map((path): Row => {
    const name = lastPathSegment(path);
    return {
      key: `recent:${path}`,
      icon: <FileTypeIcon name={name} />,
      label: name,
      detail: path.slice(0, -name.length - 1),
      run: () => openFile(path),
    };
  });
  return (
    <>
      <LauncherSection label="Open" rows={placeRows} />
      {recentRows.length > 0 && <LauncherSection label="Recent" rows={recentRows} />}
    </>
  );
}

/** Those that are still there. */
function useRecentFiles(workspaceRoot: string, refreshToken: number): string[] {
  // They may be others by then.
  // eslint-disable-next-line react-hooks/exhaustive-deps
  const remembered = useMemo(() => readQuickOpenRecents(workspaceRoot), [workspaceRoot, refreshToken]);
  // The token serves as the question, so that a change in the workspace asks again about the same
  // paths.
  const { outcome } = useSearch({
    question: remembered.length > 0 ? `${refreshToken}` : null,
    delay: 0,
    search: () =>
      orvanteelDesktop.searchWorkspaceFiles({
        workspaceRoot,
        query: '',
        recentPaths: remembered,
        limit: LAUNCHER_RECENT_LIMIT,
      }),
    failure: '',
  });
  // Undefined until there is an answer, and also without one after a failure. The remembered files
  // are then shown unchecked rather than not at all.
  const existing = outcome?.found?.map(({ relativePath }) => relativePath);
  // Filtering the remembered paths, not taking the found ones, keeps the order in which they were
  // remembered.
  return remembered.filter(path => !existing || existing.includes(path)).slice(0, LAUNCHER_RECENT_LIMIT);
}

interface LauncherSectionProps {
  label: string;
  rows: Row[];
  /** For rows that are worked from the field, which keeps the focus and names the selected one. */
  list?: { id: string; selectedIndex: number };
}

/**
 * With a list the rows become options of a listbox. Their ids must stay the list's id, a hyphen
 * and the index, because the field names the selected one that way in aria-activedescendant.
 * Without a list they are plain buttons and none is selected.
 */
function LauncherSection({ label, rows, list }: LauncherSectionProps) {
  return (
    <section aria-label={label}>
      <h2>{label}</h2>
      <div {...(list && { id: list.id, role: 'listbox', 'aria-label': label })}>
        {rows.map(({ key, icon, label, detail, disabled, run }, index) => (
          <button
            key={key}
            type="button"
            {...(list && {
              id: `${list.id}-${index}`,
              role: 'option',
              'aria-selected': index === list.selectedIndex,
            })}
            className={classNames('launcher-row', index === list?.selectedIndex && 'is-selected')}
            disabled={disabled}
            onClick={run}
          >
            {icon}
            <span className="launcher-label">
              <RevealedName name={label} />
            </span>
            {detail && (
              <span className="launcher-detail">
                {typeof detail === 'string' ? <RevealedName name={detail} /> : detail}
              </span>
            )}
          </button>
        ))}
      </div>
    </section>
  );
}

/** How much there is to review. */
function useChangesSummary(workspaceRoot: string, refreshToken: number): ReactNode {
  const [fileCount, setFileCount] = useState(0);
  const [stats, setStats] = useState<GitLineStats | null>(null);
  // One function for each project. Made anew on each render, it would set off the effect below
  // every time and read the changes again and again.
  const refresh = useMemo(
    () =>
      oneAtATime(async () => {
        if (!workspaceRoot) return;
        try {
          const { entries } = await orvanteelDesktop.getGitChanges({ workspaceRoot });
          setFileCount(entries.length);
          setStats(
            totalStats(entries.flatMap(({ stagedStats, unstagedStats }) => [stagedStats, unstagedStats])),
          );
        } catch {
          // The tab itself tells why.
          setStats(null);
        }
      }),
    [workspaceRoot],
  );
  // void keeps the result from React, which would take what an effect returns for its cleanup.
  useEffect(() => void refresh(), [refresh, refreshToken]);
  // Counted lines say more than the number of files, which stands in where no lines were counted.
  // With neither, the result is false and the row shows no detail.
  if (stats && (stats.additions > 0 || stats.deletions > 0)) return <DiffStats stats={stats} />;
  return fileCount > 0 && `${fileCount} ${fileCount === 1 ? 'file' : 'files'}`;
}
