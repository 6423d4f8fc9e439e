import { lazy, Suspense, useRef, useState, type ReactNode } from 'react';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import type { ResponseFileLink } from '../../../protocol/conversation/responseFileLink.ts';
import type { FilePreview } from '../../../protocol/workspace/workspaceFiles.ts';
import { classifyContextTarget, type ContextTarget } from '../../kit/overlays/contextTarget.ts';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { TextContextMenu } from '../../kit/overlays/TextContextMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { isMarkdownPath } from '../../state/data/workbenchTabs.ts';
import type { EditorLocation } from './FileEditor.ts';
import { ImagePreview, type PreviewedImage } from './ImagePreview.tsx';
import { useAskedFocus } from '../../keyboard/askedFocus.ts';
import './FilePreviewPane.css';

// Both bring much code, of which the window needs nothing to start.
type EditorCode = { default: typeof import('./CodeEditor.tsx').CodeEditor };
let editorCode: EditorCode | undefined;
/** For whoever is about to write in a file. */
export const loadCodeEditor = async () =>
  (editorCode = { default: (await import('./CodeEditor.tsx')).CodeEditor });
const CodeEditor = lazy(() => {
  const loaded = editorCode;
  // What comes with a promise is shown 300 ms later at the earliest, though it is all there.
  return loaded ? ({ then: take => take!(loaded) } as Promise<EditorCode>) : loadCodeEditor();
});
const MarkdownPreview = lazy(async () => ({
  default: (await import('./MarkdownPreview.tsx')).MarkdownPreview,
}));

/** Stands for letters in another encoding. Files outside the project are read-only as well. */
const UNREADABLE = '\ufffd';

interface FilePreviewPaneProps {
  preview: FilePreview;
  workspaceRoot: string;
  /** What stands in the tab, with what was typed. */
  content?: string;
  error?: string;
  mode: 'preview' | 'source';
  location?: EditorLocation;
  /** The tab's. */
  editorKey: object;
  onContentChange(text: string, before: string): void;
  onSave(): void;
  /** Whoever has only seen the document or the picture writes in its text. */
  onShowText?: () => void;
  /** A link in a document leads to a file. */
  onOpenLink(link: ResponseFileLink): void;
}

/** A file as a picture, a document, or a text to edit. */
export function FilePreviewPane(props: FilePreviewPaneProps) {
  const { preview, content = preview.content, error, mode, location, editorKey } = props;
  const { relativePath, truncated, binary, readOnly } = preview;
  const menu = useContextMenu<ContextTarget>();
  const [menuError, setMenuError] = useState('');
  const image = shownImage(preview, content, mode);
  const body = () => {
    if (image || binary) {
      const name = lastPathSegment(relativePath);
      return (
        <Unwritable name={name} location={location} onShowText={binary ? undefined : props.onShowText}>
          {image ? (
            <ImagePreview image={image} name={name} />
          ) : (
            <PanelNote>
              <p>Binary files cannot be previewed or edited here.</p>
            </PanelNote>
          )}
        </Unwritable>
      );
    }
    if (isMarkdownPath(relativePath) && mode === 'preview') {
      return (
        <MarkdownPreview
          content={content}
          placeKey={editorKey}
          workspaceRoot={props.workspaceRoot}
          relativePath={relativePath}
          location={location}
          onShowText={props.onShowText}
          onOpenLink={props.onOpenLink}
        />
      );
    }
    return (
      <CodeEditor
        editorKey={editorKey}
        content={content}
        savedContent={preview.content}
        truncated={truncated}
        relativePath={relativePath}
        editable={!truncated && !readOnly}
        location={location}
        onChange={props.onContentChange}
        onSave={props.onSave}
      />
    );
  };
  return (
    <div className="file-preview">
      <div
        className="file-preview-body"
        onContextMenu={event => {
          const target = classifyContextTarget(event.target, event.currentTarget, getSelection());
          setMenuError('');
          if (target) menu.open(event, target);
        }}
      >
        <Suspense fallback={<PanelNote icon={<Spinner label="Loading" />} />}>{body()}</Suspense>
      </div>
      {truncated && !image && (
        <p role="status" className="file-preview-line">
          Preview truncated. Editing is disabled.
        </p>
      )}
      {readOnly && !truncated && !binary && !image && (
        <p role="status" className="file-preview-line">
          {preview.content.includes(UNREADABLE)
            ? 'This file is not UTF-8 text. Editing is disabled.'
            : 'This file is open read-only.'}
        </p>
      )}
      {(error || menuError) && (
        <p role="alert" className="file-preview-line">
          {error || menuError}
        </p>
      )}
      {menu.state && (
        <TextContextMenu
          position={menu.state.position}
          target={menu.state.target}
          onDismiss={menu.close}
          onError={setMenuError}
        />
      )}
    </div>
  );
}

/** Takes the keyboard as a text does, so that whoever has asked for the file is there. */
function Unwritable(props: {
  name: string;
  location?: EditorLocation;
  onShowText?: () => void;
  children: ReactNode;
}) {
  const { name, location, onShowText, children } = props;
  const ref = useRef<HTMLDivElement>(null);
  useAskedFocus(ref, location, useLatest(onShowText));
  return (
    <div ref={ref} className="file-preview-unwritable" role="group" aria-label={name} tabIndex={-1}>
      {children}
    </div>
  );
}

function shownImage(
  { image, binary, truncated, content: savedContent }: FilePreview,
  content: string,
  mode: 'preview' | 'source',
): PreviewedImage | undefined {
  if (!image || (!binary && mode !== 'preview')) return undefined;
  if (binary || truncated || content === savedContent) return image;
  // A drawing shows what was typed before it is saved. What can't be written as UTF-8 would fail to be encoded.
  const bytes = new TextEncoder().encode(content);
  const text = new TextDecoder().decode(bytes);
  const dataUrl = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`;
  return { mime: image.mime, size: bytes.length, dataUrl };
}
