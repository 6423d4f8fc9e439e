import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { PendingImages } from './PendingImages.ts';

/**
 * The pictures that are being prepared for a message.
 * @param onReady gets them one by one, in the order in which they were added
 * @param options.finishesAlone `onReady` is of use after the component has gone, too
 */
export function usePendingImages<Submission>(
  onReady: (image: InlineImage, context: string | null) => void,
  { dedupeByData = false, finishesAlone = false } = {},
) {
  const [pending] = useState(() => new PendingImages<Submission>());
  const { images: pendingImages, isSubmitDeferred } = useSyncExternalStore(pending.subscribe, pending.get);

  useLayoutEffect(() => {
    pending.commit = onReady;
    pending.dedupeByData = dedupeByData;
  });
  useEffect(() => {
    pending.comeBack();
    return () => (finishesAlone ? pending.leave() : pending.reset());
  }, [pending, finishesAlone]);

  return { pending, pendingImages, isSubmitDeferred };
}
