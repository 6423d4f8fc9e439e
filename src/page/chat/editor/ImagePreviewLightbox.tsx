/*
 * Shows one picture in a modal dialog that is rendered into the document's body, with buttons to
 * copy it, download it or close. The owner decides whether it is open: Escape, a click beside the
 * picture and the close button merely call `onClose`, and the dialog goes once the owner stops
 * passing an image. Copying keeps its own short-lived state, which picks the button's name and
 * icon.
 */
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { Check, CircleAlert, Copy, Download, X } from 'lucide-react';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { showModal } from '../../kit/overlays/showModal.ts';
import { dataUrlToPngBlob, downloadName } from './imageAttachment.ts';
import '../../kit/overlays/ModalDialog.css';
import './ImagePreviewLightbox.css';

const RESULT_SHOWN_MS = 1500;
const COPY_STATES = {
  idle: { name: 'Copy image', icon: Copy },
  copied: { name: 'Image copied', icon: Check },
  failed: { name: "Couldn't copy image", icon: CircleAlert },
};

interface ImagePreviewLightboxProps {
  /** A data URL; nothing is shown without one. */
  image: string | undefined;
  fileName?: string;
  onClose(): void;
}

/** A picture over the whole window. */
export function ImagePreviewLightbox({ image, ...props }: ImagePreviewLightboxProps) {
  // The key gives another picture a fresh dialog, so a "copied" or "failed" shown for the last one
  // isn't carried over.
  return image ? createPortal(<Lightbox key={image} image={image} {...props} />, document.body) : null;
}

function Lightbox({ image, fileName, onClose }: ImagePreviewLightboxProps & { image: string }) {
  const dialog = useRef<HTMLDialogElement>(null);

  // A layout effect, so the dialog is opened as modal before the browser paints; unmounting runs
  // the closing function that `showModal` returned.
  useLayoutEffect(() => {
    const close = showModal(dialog.current!);
    return () => void close();
  }, []);

  return (
    <dialog
      ref={dialog}
      className="modal-backdrop lightbox"
      aria-label="Attached image preview"
      onCancel={event => {
        // Without this the browser would close the dialog by itself while the owner still believes
        // it is open.
        event.preventDefault();
        onClose();
      }}
      onKeyDown={event => event.stopPropagation()}
      onClick={event => {
        // React passes events of a portal on to its React ancestors, so a click in here would
        // otherwise reach handlers around the owner.
        event.stopPropagation();
        // A target equal to the dialog itself means that neither the picture nor a button was hit.
        if (event.target === event.currentTarget) onClose();
      }}
    >
      <ForeignPicture src={image} alt="attachment preview" instead={<p>This picture can't be shown.</p>} />
      <div className="lightbox-buttons">
        {'ClipboardItem' in window && <CopyButton image={image} />}
        <LightboxButton name="Download image" onClick={() => download(image, downloadName(image, fileName))}>
          <Icon of={Download} />
        </LightboxButton>
        <LightboxButton name="Close preview" onClick={onClose}>
          <Icon of={X} />
        </LightboxButton>
      </div>
    </dialog>
  );
}

function CopyButton({ image }: { image: string }) {
  const [state, setState] = useState<keyof typeof COPY_STATES>('idle');
  useEffect(() => {
    if (state === 'idle') return;
    // The third argument is handed to `setState`, so the button returns to "idle" after 1500 ms.
    // The cleanup stops the timer when the state changes or the button goes.
    const timer = setTimeout(setState, RESULT_SHOWN_MS, 'idle');
    return () => clearTimeout(timer);
  }, [state]);

  const copy = async () => {
    try {
      const blob = await dataUrlToPngBlob(image);
      await navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]);
      setState('copied');
    } catch (error) {
      console.warn('Could not copy the image:', error);
      setState('failed');
    }
  };
  const { name, icon } = COPY_STATES[state];
  return (
    <LightboxButton name={name} onClick={() => void copy()}>
      <Icon of={icon} />
    </LightboxButton>
  );
}

function LightboxButton({ name, onClick, children }: { name: string; onClick(): void; children: ReactNode }) {
  return (
    <button type="button" className="lightbox-button" aria-label={name} title={name} onClick={onClick}>
      {children}
    </button>
  );
}

function download(image: string, name: string) {
  // The link never enters the document; its `download` attribute makes the click save the data URL
  // under `name` instead of opening it.
  const link = document.createElement('a');
  link.href = image;
  link.download = name;
  link.click();
}
