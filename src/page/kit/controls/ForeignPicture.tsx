import { useMemo, useState, type ComponentProps, type ReactNode } from 'react';
import { isSoonDrawnAt } from './isSoonDrawnAt.ts';

interface ForeignPictureProps extends Omit<ComponentProps<'img'>, 'onError'> {
  src: string;
  /** Shown when the picture can't be had, or would keep the window busy. */
  instead: ReactNode;
}

/** A picture that somebody else has made. Every one of them is shown by this, and by nothing else. */
export function ForeignPicture({ src, instead, ...props }: ForeignPictureProps) {
  const isDrawn = useMemo(() => isSoonDrawnAt(src), [src]);
  const [missing, setMissing] = useState('');
  if (!isDrawn || src === missing) return instead;
  return <img {...props} src={src} onError={() => setMissing(src)} />;
}
