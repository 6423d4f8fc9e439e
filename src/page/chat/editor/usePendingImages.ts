import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import type { InlineImage } from '../../../protocol/messages.ts';
import { PendingImages } from './PendingImages.ts';

/**
 * The pictures that are being prepared for a message.
 * @param onReady gets them one by one, in the order in which they were added
 */
export function usePendingImages<Submission>(
  onReady: (image: InlineImage, context: string | null) => void,
  { dedupeByData = false } = {},
) {
  const [pending] = useState(() => new PendingImages<Submission>());
  const { images: pendingImages, isSubmitDeferred } = useSyncExternalStore(pending.subscribe, pending.get);

  useLayoutEffect(() => {
    pending.commit = onReady;
    pending.dedupeByData = dedupeByData;
  });
  useEffect(() => () => pending.reset(), [pending]);

  return { pending, pendingImages, isSubmitDeferred };
}
