import { useLayoutEffect, useRef } from 'react';
import { classNames } from '../../kit/react/classNames.ts';
import type { ChipEditor, ChipEditorEvents } from './ChipEditor.ts';
import './ChipEditorField.css';

interface ChipEditorFieldProps extends ChipEditorEvents {
  /** Kept by the owner: `const [editor] = useState(() => new ChipEditor())`. */
  editor: ChipEditor;
  /** Also the field's accessible name. */
  placeholder: string;
  /** Its --editor-min-height and --editor-max-height say how far the field grows before it scrolls. */
  className?: string;
}

/** Shows an editor. */
export function ChipEditorField({ editor, placeholder, className, ...events }: ChipEditorFieldProps) {
  const place = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    editor.events = events;
  });
  useLayoutEffect(() => {
    editor.element.ariaLabel = placeholder;
    editor.element.ariaPlaceholder = placeholder;
  }, [editor, placeholder]);
  useLayoutEffect(() => {
    place.current!.append(editor.element);
    return () => editor.element.remove();
  }, [editor]);

  return <div ref={place} className={classNames('chip-editor', className)} />;
}
