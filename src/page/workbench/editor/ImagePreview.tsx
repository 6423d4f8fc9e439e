/*
 * Shows one picture with its type, pixel dimensions and byte size, or a note in its place. The
 * note appears when there is no data URL, or when `isSoonDrawnAt` turns the drawing down.
 * Otherwise the picture sits in a button that switches between fitted and actual size, and its
 * load event supplies the dimensions for the caption.
 */
import { useMemo, useState } from 'react';
import type { FilePreview } from '../../../protocol/workspace/workspaceFiles.ts';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { isSoonDrawnAt } from '../../kit/controls/isSoonDrawnAt.ts';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import './ImagePreview.css';

export type PreviewedImage = NonNullable<FilePreview['image']>;

interface ImagePreviewProps {
  image: PreviewedImage;
  name: string;
}

export function ImagePreview({ image, name }: ImagePreviewProps) {
  const { mime, size, dataUrl } = image;
  const [isActualSize, setActualSize] = useState(false);
  // Kept with the URL it was measured from, so that dimensions of an earlier picture never stand
  // beside a new one.
  const [measured, setMeasured] = useState<{ dataUrl: string; text: string }>();
  // Stands above the early returns because hooks must run in the same order on every render.
  const isSoonDrawn = useMemo(() => !dataUrl || isSoonDrawnAt(dataUrl), [dataUrl]);
  const labels = [imageTypeLabel(mime), formatFileSize(size)];
  if (!dataUrl) {
    return (
      <PanelNote>
        <p>
          This {labels[0]} is {labels[1]}, too large to show here. Open it in its default app instead.
        </p>
      </PanelNote>
    );
  }
  if (!isSoonDrawn) {
    return (
      <PanelNote>
        <p>
          This drawing repeats its parts so often that it would keep the window busy. Its source can be read.
        </p>
      </PanelNote>
    );
  }
  // Goes between type and size once loaded, as in "PNG · 640 × 480 · 12 KB".
  if (measured?.dataUrl === dataUrl) labels.splice(1, 0, measured.text);
  return (
    <div className="image-preview" data-actual-size={isActualSize || undefined}>
      <button
        type="button"
        title={isActualSize ? 'Fit to the panel' : 'Show at actual size'}
        onClick={() => setActualSize(!isActualSize)}
      >
        <ForeignPicture
          src={dataUrl}
          alt={name}
          instead={name}
          draggable={false}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setMeasured({ dataUrl, text: `${naturalWidth} × ${naturalHeight}` })
          }
        />
      </button>
      <p>{labels.join(' · ')}</p>
    </div>
  );
}

function imageTypeLabel(mime: string): string {
  if (mime === 'image/svg+xml') return 'SVG';
  if (mime === 'image/x-icon') return 'ICO';
  // "image/png" gives "PNG"; a type without a slash gives "IMAGE".
  return (mime.split('/')[1] || 'image').toUpperCase();
}

function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
