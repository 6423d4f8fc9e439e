/*
 * Shows one workspace folder through the desktop bridge. A file picked in the explorer, followed
 * by a link or found by a search goes through open, which reads it on first use and keeps its tab
 * under its relative path. Typing changes the tab's content while savedContent stays behind, and
 * the difference between the two is what marks unsaved work. Saving brings them level again. When
 * the window gains focus, the explorer gets a new refresh token and tabs without unsaved work are
 * read again.
 */
import { useCallback, useEffect, useReducer, useRef, useState } from 'react';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { fileTab, type FileTab } from '../../src/page/state/data/workbenchTabs.ts';
import type { EditorLocation } from '../../src/page/workbench/editor/FileEditor.ts';
import { FilePreviewPane } from '../../src/page/workbench/editor/FilePreviewPane.tsx';
import { FileExplorer } from '../../src/page/workbench/files/FileExplorer.tsx';
import './Files.css';

/** The files of the folder that, URI-encoded, follows "files/" in the address, one of them open at a time. Those that
 *  were open before keep what was typed. */
export function Files() {
  // Splitting comes before decoding, so that the encoded strokes of the folder stay within one
  // part: "#files/%2Fhome%2Fme%2Fharbour/alone" gives the root "/home/me/harbour" and the state
  // "alone", which leaves out the explorer.
  const [, workspaceRoot = '', state = ''] = location.hash.split('/').map(decodeURIComponent);
  const workspace = { workspaceRoot, workspaceName: workspaceRoot.slice(workspaceRoot.lastIndexOf('/') + 1) };
  const [tabs, setTabs] = useState<Record<string, FileTab>>({});
  const [activePath, setActivePath] = useState('');
  const [line, setLine] = useState<EditorLocation>();
  const [refreshToken, refresh] = useReducer((count: number) => count + 1, 0);
  const [editCount, countEdit] = useReducer((count: number) => count + 1, 0);
  // Brought up to date on every render, so that functions which have waited for the disk see the
  // tabs as they are now and not as they were when the wait began.
  const known = useRef(tabs);
  known.current = tabs;
  const tab = tabs[activePath];

  // The path must have a tab already: the changes are laid over what is there, and without it a
  // tab with nothing but the changes would arise.
  const change = (path: string, changes: Partial<FileTab>) =>
    setTabs(tabs => ({ ...tabs, [path]: { ...tabs[path]!, ...changes } }));
  const read = useCallback(
    (relativePath: string) => orvanteelDesktop.readWorkspaceFile({ workspaceRoot, relativePath }),
    [workspaceRoot],
  );
  const open = async (relativePath: string, line?: number) => {
    if (!known.current[relativePath]) {
      const preview = await read(relativePath);
      setTabs(tabs => ({ ...tabs, [relativePath]: fileTab(workspace, relativePath, preview) }));
    }
    // Comes after the read, so that the former file stays in view until the new one is there, and
    // also if reading fails.
    setActivePath(relativePath);
    if (line) {
      change(relativePath, { mode: 'source' });
      // A new object with its own time for each request, so that asking for the same line twice is
      // still a change for the pane.
      setLine({ line, askedAt: performance.now() });
    }
  };
  // As the window does when something has changed on the disk.
  useEffect(() => {
    const readAgain = async () => {
      refresh();
      for (const path of Object.keys(known.current)) {
        const preview = await read(path);
        const { content } = preview;
        // Looked up after the read and not before it, so that a file in which something was typed
        // in the meantime keeps that text.
        if (known.current[path]!.content !== known.current[path]!.savedContent) continue;
        setTabs(tabs => ({ ...tabs, [path]: { ...tabs[path]!, preview, content, savedContent: content } }));
      }
    };
    const onFocus = () => void readAgain();
    addEventListener('focus', onFocus);
    return () => removeEventListener('focus', onFocus);
  }, [read]);

  return (
    <div className="gallery-files">
      <main>
        <header>
          {Object.values(tabs).map(({ preview: { relativePath }, content, savedContent }) => (
            <button
              type="button"
              role="tab"
              aria-selected={relativePath === activePath}
              key={relativePath}
              onClick={() => setActivePath(relativePath)}
            >
              {relativePath}
              {content !== savedContent && ' ●'}
            </button>
          ))}
          {tab && (
            <button
              type="button"
              onClick={() => change(activePath, { mode: tab.mode === 'source' ? 'preview' : 'source' })}
            >
              Other view
            </button>
          )}
          <output>{editCount} edits</output>
        </header>
        {tab && (
          <FilePreviewPane
            {...tab}
            location={line}
            onContentChange={content => {
              countEdit();
              change(activePath, { content });
            }}
            onOpenLink={({ path }) => void open(path)}
            onSave={async () => {
              // Taken before the write begins. What is typed while it runs changes content but not
              // this copy, so the tab still counts as unsaved afterwards.
              const { content } = known.current[activePath]!;
              const file = { workspaceRoot, relativePath: activePath, content };
              change(activePath, {
                preview: await orvanteelDesktop.writeWorkspaceFile(file),
                savedContent: content,
              });
            }}
          />
        )}
      </main>
      {state !== 'alone' && (
        <FileExplorer
          {...workspace}
          selectedPath={activePath}
          revealToken={0}
          refreshToken={refreshToken}
          onSelectFile={({ relativePath }) => void open(relativePath)}
          onOpenCreatedFile={path => void open(path)}
          onEntryRenamed={() => {}}
          onEntryDeleted={() => setActivePath('')}
          onOpenMatch={(path, line) => void open(path, line)}
          onReveal={relativePath =>
            void orvanteelDesktop.openPath({ workspaceRoot, relativePath, reveal: true })
          }
          onFailed={error => console.error(error)}
        />
      )}
      <TooltipLayer />
    </div>
  );
}
