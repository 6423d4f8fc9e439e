import { useLayoutEffect, useRef, useState } from 'react';
import { KeysAhead, type TypedAhead } from '../../keyboard/KeysAhead.ts';
import { hasGoneOn } from '../../keyboard/lastInput.ts';
import { lastPlace } from '../../keyboard/lastPlaces.ts';
import { NOTICING_MS } from '../../keyboard/pressOnce.ts';
import type { GitReview } from './GitReview.ts';

/** Whoever has asked for the changes writes the commit's message from then on. Until they are read, a hidden field keeps it. */
export function useAwaitedMessage(
  request: { askedAt: number } | undefined,
  review: GitReview,
  isRead: boolean,
) {
  const [keys] = useState(() => {
    const isKept = (event: KeyboardEvent) => event.key === 'Enter' || mayCommit(event);
    return new KeysAhead({ label: 'Commit message', className: 'awaited-message', isKept });
  });
  const before = useRef<HTMLElement>(undefined);
  useLayoutEffect(() => {
    if (!request || hasGoneOn(request.askedAt)) return;
    before.current = lastPlace();
    // It goes with its tab.
    keys.takeKeyboard(document.querySelector<HTMLElement>('.workbench-passing-surface')!);
  }, [request, keys]);
  useLayoutEffect(() => {
    if (!isRead) return;
    const field = document.querySelector<HTMLTextAreaElement>('.commit-message textarea');
    // There is nothing to commit.
    if (!field && keys.typed.length > 0) return keys.fail();
    const enter = () => {
      if (!field) return before.current?.focus({ preventScroll: true });
      field.focus();
      field.setSelectionRange(field.value.length, field.value.length);
      commitNothingUnseen(field);
      leaveToRead(field);
    };
    // Whoever has left meanwhile finds it there already.
    void keys.handOver(typed => field?.isConnected && write(review, typed), enter, field ?? undefined);
  }, [request, isRead, keys, review]);
  // Whoever leaves before that finds it there later.
  useLayoutEffect(() => () => write(review, keys.typed), [keys, review]);
}

function write(review: GitReview, typed: TypedAhead[]) {
  const text = typed.map(key => (typeof key === 'string' ? key : mayCommit(key) ? '' : '\n')).join('');
  if (text) review.setCommitMessage(review.get().commitMessage + text);
}

/** Or leads to a button that does. */
const mayCommit = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  key === 'Tab' || (key === 'Enter' && (ctrlKey || metaKey));

/** It takes all files where none is staged, and nobody can have noticed yet which they are. */
function commitNothingUnseen(message: HTMLTextAreaElement) {
  let noticedAt = Infinity;
  const onKey = (event: KeyboardEvent) => {
    // A busy page hears of a key later than it was pressed.
    if (event.timeStamp > noticedAt) return message.removeEventListener('keydown', onKey);
    if (!message.value.trim() || !mayCommit(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  message.addEventListener('keydown', onKey);
  // From the next frame on.
  requestAnimationFrame(() => setTimeout(() => (noticedAt = performance.now() + NOTICING_MS)));
}

/** Whoever opens a file there before they have written anything has come to read, and goes on with the agent. */
function leaveToRead(message: HTMLTextAreaElement) {
  const waiting = new AbortController();
  const { signal } = waiting;
  message.addEventListener('input', () => waiting.abort(), { signal });
  const onPress = ({ target }: PointerEvent) => {
    const opensFile = (target as Element).closest('.review-file-toggle') !== null;
    if (opensFile && !message.value) message.blur();
    if (opensFile || target === message || !message.isConnected) waiting.abort();
  };
  addEventListener('pointerdown', onPress, { capture: true, signal });
}
