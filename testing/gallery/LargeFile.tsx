/*
 * Puts the same large text into the application's file pane or into a plain CodeMirror editor, so
 * that the two can be compared. Two global functions do the switching; each first takes away what
 * is there, then opens its editor and resolves after a frame has gone by.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { javascript } from '@codemirror/lang-javascript';
import { basicSetup } from 'codemirror';
import { EditorView } from '@codemirror/view';
import { fileTab, type FileTab } from '../../src/page/state/data/workbenchTabs.ts';
import { FilePreviewPane } from '../../src/page/workbench/editor/FilePreviewPane.tsx';
import { largeFile } from './largeFileText.ts';

const newTab = () =>
  fileTab({ workspaceRoot: '/harbour', workspaceName: 'harbour' }, 'ships.ts', {
    path: '/harbour/ships.ts',
    relativePath: 'ships.ts',
    content: largeFile,
    truncated: false,
    binary: false,
  });

/** A large file in our editor; `openLargeFile` opens it anew, and `openBareEditor` the bare one with the same text. */
export function LargeFile() {
  const [tab, setTab] = useState<FileTab | null>(newTab);
  // The flush puts the empty bare-editor element into the document before open looks for it. A
  // timeout that is set once the frame's callback has run normally fires after that frame is
  // painted, so the promise covers drawing too.
  const opened = (open: () => () => void) => async () => {
    flushSync(() => setTab(null));
    const close = open();
    await new Promise(requestAnimationFrame);
    await new Promise(resolve => setTimeout(resolve));
    close();
  };
  Object.assign(globalThis, {
    openLargeFile: opened(() => {
      flushSync(() => setTab(newTab()));
      // Nothing to close: the file stays open after the measurement.
      return () => {};
    }),
    openBareEditor: opened(() => {
      const parent = document.querySelector<HTMLElement>('.bare-editor')!;
      const view = new EditorView({
        doc: largeFile,
        extensions: [
          basicSetup,
          javascript({ typescript: true }),
          EditorView.theme({ '&': { height: '100%' } }),
        ],
        parent,
      });
      // Taken down again at the end, since React knows nothing of this view and would not clean it
      // up.
      return () => view.destroy();
    }),
  });
  return (
    <>
      {tab ? (
        <FilePreviewPane
          key={tab.id}
          {...tab}
          onContentChange={content => setTab(tab => tab && { ...tab, content })}
          onSave={() => {}}
          onOpenLink={() => {}}
        />
      ) : (
        <div className="bare-editor" style={{ height: '100%' }} />
      )}
    </>
  );
}
