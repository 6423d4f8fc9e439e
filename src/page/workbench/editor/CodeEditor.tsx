import { useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../kit/react/useLatest.ts';
import {
  FileEditor,
  type EditedFile,
  type EditorHost,
  type EditorLocation,
  type SavedText,
} from './FileEditor.ts';

interface CodeEditorProps extends EditedFile, EditorHost, SavedText {
  /** Undo, selection and place belong to it, and last as long as this object. */
  editorKey: object;
  location?: EditorLocation;
}

const editors = new WeakMap<object, FileEditor>();

export function CodeEditor(props: CodeEditorProps) {
  const { editorKey, content, relativePath, editable, location } = props;
  const parentRef = useRef<HTMLDivElement>(null);
  const latest = useLatest<EditorHost & SavedText>(props);

  useLayoutEffect(() => {
    const file = { content, relativePath, editable };
    const editor = editors.get(editorKey);
    if (editor) editor.update(file);
    else editors.set(editorKey, new FileEditor(file));
  }, [editorKey, content, relativePath, editable]);
  useLayoutEffect(() => {
    const editor = editors.get(editorKey)!;
    editor.show(parentRef.current!, {
      onChange: (text, before) => latest.current.onChange(text, before),
      onSave: () => latest.current.onSave(),
    });
    return () => editor.hide();
  }, [editorKey, latest]);
  useLayoutEffect(() => {
    if (location) editors.get(editorKey)!.showLine(location, latest.current);
  }, [editorKey, location, latest]);

  return <div ref={parentRef} className="code-editor" />;
}
