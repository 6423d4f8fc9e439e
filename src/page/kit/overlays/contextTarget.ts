import { isEditable, isTextField } from '../../keyboard/textFields.ts';
import { isWebAddress } from '../requests/openExternal.ts';
import { selectedText } from '../text/selectedText.ts';

/** A selection to come back to: in a text field as offsets, elsewhere as a range of the document. */
type SavedSelection = { kind: 'offsets'; start: number; end: number } | { kind: 'range'; range: Range };

/** What a right click hit, as far as there is something to do with it. */
export type ContextTarget =
  | { kind: 'editable'; element: HTMLElement; selectedText: string; selection: SavedSelection | null }
  | { kind: 'link'; href: string; selectedText: string }
  /** An editor that is only read draws a part of a long text, so that it must copy the selected text itself. */
  | { kind: 'selection'; selectedText: string; editor?: HTMLElement };

const EDITABLE_TARGET_SELECTOR =
  '[contenteditable]:not([contenteditable="false"]), textarea, input[type="text"], input[type="search"], input:not([type])';

export function classifyContextTarget(
  node: EventTarget | null,
  centrePane: HTMLElement,
  selection: Selection | null,
): ContextTarget | null {
  if (!(node instanceof Element) || !centrePane.contains(node)) return null;
  const element = node.closest<HTMLElement>(EDITABLE_TARGET_SELECTOR);
  if (element && isEditable(element)) return editableTarget(element, selection);

  const range = filledRange(selection);
  const isSelected =
    range && centrePane.contains(range.commonAncestorContainer) && range.intersectsNode(node);
  const text = isSelected ? selectedText(selection!) : '';
  const href = node.closest('a[href]')?.getAttribute('href')?.trim() ?? '';
  if (isWebAddress(href)) return { kind: 'link', href, selectedText: text };
  const editor = node.closest<HTMLElement>('[role="textbox"]') ?? undefined;
  return text ? { kind: 'selection', selectedText: text, editor } : null;
}

function editableTarget(element: HTMLElement, selection: Selection | null): ContextTarget {
  if (isTextField(element)) {
    const [start, end] = [element.selectionStart ?? 0, element.selectionEnd ?? 0];
    const selectedText = element.value.slice(start, end);
    return { kind: 'editable', element, selectedText, selection: { kind: 'offsets', start, end } };
  }
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const isInside = range !== null && element.contains(range.commonAncestorContainer);
  return {
    kind: 'editable',
    element,
    selectedText:
      filledRange(selection) && element.contains(selection!.anchorNode) ? selection!.toString() : '',
    selection: isInside ? { kind: 'range', range: range.cloneRange() } : null,
  };
}

/** Puts focus and selection back, and tells whether they are there: editing commands act on both. */
export function restoreEditableSelection(element: HTMLElement, saved: SavedSelection | null): boolean {
  if (!element.isConnected || !isEditable(element)) return false;
  if (saved?.kind === 'range' && !element.contains(saved.range.commonAncestorContainer)) return false;
  element.focus({ preventScroll: true });
  if (saved?.kind === 'offsets' && isTextField(element)) {
    const { length } = element.value;
    element.setSelectionRange(Math.min(saved.start, length), Math.min(saved.end, length));
  } else if (saved?.kind === 'range') {
    const selection = getSelection();
    selection?.removeAllRanges();
    selection?.addRange(saved.range);
  }
  return true;
}

function filledRange(selection: Selection | null): Range | null {
  return selection && !selection.isCollapsed && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
}
