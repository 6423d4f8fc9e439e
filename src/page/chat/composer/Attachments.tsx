import { useRef } from 'react';
import { ImagePlus } from 'lucide-react';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { ImageRow } from '../editor/ImageRow.tsx';
import type { MessageEditor } from './useMessageEditor.ts';

interface AttachmentsProps {
  message: MessageEditor;
  images: InlineImage[];
  onRemove(index: number): void;
  onPreview?(image: InlineImage): void;
}

/** What stands above the field: why the message can't go, and its pictures. */
export function Attachments({ message, images, onRemove, onPreview }: AttachmentsProps) {
  const { editor, error, pending, pendingImages } = message;
  /** Otherwise the focus would go with the button, and what is typed next would go elsewhere. */
  const writeOn = () => editor.element.focus();
  return (
    <>
      {error && (
        <p className="composer-error" role="alert">
          {error}
        </p>
      )}
      <ImageRow
        images={images}
        pendingImages={pendingImages}
        onRemove={index => {
          pending.cancelDeferred();
          onRemove(index);
          writeOn();
        }}
        onRemovePending={id => {
          pending.remove(id);
          writeOn();
        }}
        onPreview={onPreview}
      />
    </>
  );
}

interface AttachButtonProps {
  name: string;
  className?: string;
  onFiles(files: File[]): void;
}

/** Lets the user choose pictures. */
export function AttachButton({ name, className, onFiles }: AttachButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton name={name} className={className} onClick={() => input.current!.click()}>
        <Icon of={ImagePlus} />
      </IconButton>
      <input
        ref={input}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          // So that the same file can be chosen again.
          target.value = '';
        }}
      />
    </>
  );
}
