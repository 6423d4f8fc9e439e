/*
 * Draws the thumbnails of a message's pictures: first the attached ones, then those still pending,
 * each with a button that removes it. It holds no state; removals and previews go to the owner
 * through callbacks. An attached picture is told by its index and a pending one by its id, because
 * pending ones leave their list as they get attached.
 */
import { X } from 'lucide-react';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import type { PendingImage } from './PendingImages.ts';
import './ImageRow.css';

interface ImageRowProps {
  images: InlineImage[];
  pendingImages: PendingImage[];
  /**
   * The index counts within `images` alone, so the owner must apply it to the same array that it
   * passed in.
   */
  onRemove(index: number): void;
  onRemovePending(id: string): void;
  /** With it the pictures can be clicked. */
  onPreview?(image: InlineImage): void;
}

/** The pictures of a message that is being written. Nothing while it has none. */
export function ImageRow({ images, pendingImages, onRemove, onRemovePending, onPreview }: ImageRowProps) {
  if (images.length + pendingImages.length === 0) return null;
  return (
    <div className="image-row">
      {images.map((image, index) => (
        <div key={index} className="image-thumb" title={image.name || 'image'}>
          <AttachedImage image={image} onPreview={onPreview} />
          <RemoveButton onClick={() => onRemove(index)} />
        </div>
      ))}
      {pendingImages.map(image => (
        <PendingImageThumb key={image.id} image={image} onRemove={() => onRemovePending(image.id)} />
      ))}
    </div>
  );
}

interface AttachedImageProps {
  image: InlineImage;
  /** With it the picture can be clicked. */
  onPreview?: (image: InlineImage) => void;
}

export function AttachedImage({ image, onPreview }: AttachedImageProps) {
  const { name, data } = image;
  // Without data there is nothing to preview, so this text stands alone, even when `onPreview` is
  // given. A picture named "a.png" reads "a.png: its file was lost."
  if (!data) return <span className="image-lost">{name || 'A picture'}: its file was lost.</span>;
  const picture = (
    <ForeignPicture
      src={data}
      alt={name || 'attachment'}
      instead={<span className="image-lost">{name || 'A picture'}: it can't be shown.</span>}
    />
  );
  // Without a handler the bare picture is returned, so that no button takes the focus for nothing.
  if (!onPreview) return picture;
  return (
    <button
      type="button"
      aria-label={name ? `Preview ${name}` : 'Preview attached image'}
      title={name || 'image'}
      onClick={() => onPreview(image)}
    >
      {picture}
    </button>
  );
}

function PendingImageThumb({ image, onRemove }: { image: PendingImage; onRemove(): void }) {
  // The attachment decides between picture and spinner, not `status`. A picture that is ready can
  // stay here for a while, since `PendingImages` holds it back until those before it are done. It
  // can be removed in either case.
  const { attachment, name } = image;
  return (
    <div className="image-thumb" title={name || 'image'} aria-busy={!attachment}>
      {attachment ? (
        <img src={attachment.data} alt={name || 'attachment'} />
      ) : (
        <Spinner label="Processing image" />
      )}
      <RemoveButton onClick={onRemove} />
    </div>
  );
}

function RemoveButton({ onClick }: { onClick(): void }) {
  return (
    <button
      type="button"
      className="image-remove"
      aria-label="Remove image"
      title="Remove image"
      onClick={onClick}
    >
      <Icon of={X} size={12} />
    </button>
  );
}
