import { CHAT } from './places.ts';
import { leftMessage } from './pressInPassing.ts';

const PART_OF_VIEW = 0.875;

/** Where the last key leads, as long as it is on its way there: the next one leads on from that place. */
let aim: { transcript: Element; top: number } | null = null;

/** Whoever writes a message reads the conversation above it with PageUp and PageDown, unless the text itself has more to show. */
export function scrollFromMessage() {
  addEventListener('keydown', onKey, true);
}

function onKey(event: KeyboardEvent) {
  const { key, isTrusted, repeat, shiftKey, ctrlKey, altKey, metaKey } = event;
  if (!isTrusted || (key !== 'PageUp' && key !== 'PageDown')) return;
  const message = document.activeElement;
  if (!message?.matches('.chat-input') || shiftKey || ctrlKey || altKey || metaKey) return;
  // Whoever has just pressed something of the conversation reads that.
  if (message !== leftMessage && message.scrollHeight > message.clientHeight) return;
  const transcript = message.closest(CHAT)?.querySelector('.transcript');
  if (!transcript) return;
  event.preventDefault();
  event.stopPropagation();
  // It has to know who scrolls.
  transcript.dispatchEvent(new KeyboardEvent('keydown', { key }));
  const page = transcript.clientHeight * PART_OF_VIEW;
  const from = aim?.transcript === transcript ? aim.top : transcript.scrollTop;
  const end = transcript.scrollHeight - transcript.clientHeight;
  const top = Math.min(Math.max(from + (key === 'PageUp' ? -page : page), 0), end);
  aim = { transcript, top };
  transcript.addEventListener('scrollend', () => (aim = null), { once: true });
  transcript.scrollTo({ top, behavior: repeat ? 'instant' : 'smooth' });
}
