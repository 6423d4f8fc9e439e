import type { Edges } from './placement.ts';
import { selectedText } from '../text/selectedText.ts';

/** Selected text that can be quoted: all of it lies in one message. */
export interface TranscriptQuote {
  text: string;
  messageId: string;
  role: 'user' | 'assistant';
  /** Where the selection was in the window. */
  rect: Edges;
}

const QUOTABLE_TYPES = ['ask', 'llm_message', 'plan_stream'];
const KEY_PREFIX = 'id:';

export function transcriptSelectionQuote(
  transcript: HTMLElement | null,
  selection: Selection | null,
): TranscriptQuote | null {
  if (!transcript || !selection || selection.isCollapsed || selection.rangeCount === 0) return null;
  const text = selectedText(selection);
  const range = selection.getRangeAt(0).cloneRange();
  const row = rowOf(range.startContainer);
  if (!text.trim() || !row || !transcript.contains(row)) return null;
  // Whole lines end for the browser where the next text begins, which may be in another message or below all of them.
  if (!row.contains(range.endContainer)) {
    const others = range.cloneRange();
    others.setStartAfter(row);
    // A message that was out of view begins with a line for screen readers, which nobody can select.
    const unseen = rowOf(range.endContainer)?.querySelector(':scope > .sr-only')?.textContent;
    if (!['', unseen].includes(others.toString())) return null;
    // Its buttons stand behind the text, in an element of their own.
    const textElement = [...row.children].find(child => child.contains(range.startContainer));
    range.setEndAfter(textElement ?? row.lastChild!);
  }
  const { messageKey = '', messageType = '' } = row.dataset;
  const messageId = messageKey.startsWith(KEY_PREFIX) ? messageKey.slice(KEY_PREFIX.length) : '';
  if (!messageId || !QUOTABLE_TYPES.includes(messageType)) return null;

  const { top, bottom, left, right, width, height } = range.getBoundingClientRect();
  if (width === 0 && height === 0) return null;
  const role = messageType === 'ask' ? 'user' : 'assistant';
  return { text, messageId, role, rect: { top, bottom, left, right } };
}

export function hasQuotedRow(transcript: HTMLElement, { messageId }: TranscriptQuote): boolean {
  return transcript.querySelector(`[data-message-key="${CSS.escape(KEY_PREFIX + messageId)}"]`) !== null;
}

function rowOf(node: Node) {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest<HTMLElement>('[data-message-key]') ?? null;
}
