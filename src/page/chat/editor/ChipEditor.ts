import { normalizeReferences } from '../../../protocol/conversation/messageReferences.ts';
import type { MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import { findSkillId } from '../../../protocol/settings/skillIds.ts';
import { isBusyOutside } from '../../keyboard/lastInput.ts';
import {
  chipByKind,
  chipText,
  createChipEdge,
  createMentionChip,
  createReferenceChip,
  isChip,
  isChipEdge,
  isReferenceChip,
  readMentionChip,
  readReferenceChip,
  type ChipReference,
} from './chips.ts';
import { findSlugPositions, splitMessageText } from './messageText.ts';
import { trustHtml } from './trustHtml.ts';

export interface ChipEditorEvents {
  /** The user has changed the content, or one of the methods has, except `fill` and `clear`. */
  onChange(): void;
  /** Never while an input method composes: its keys are not the editor's. What is left to the editor gets its usual
   *  effect there, such as Backspace behind a chip. */
  onKeyDown(event: KeyboardEvent): void;
  /** Files were pasted or dropped: whoever gives another kind than pictures is told that it can't be attached. */
  onImages(files: File[]): void;
  /** The focus has gone elsewhere in the window, and no key waits for what it is to do here. */
  onLeave(): void;
}

export interface EditorContent {
  text: string;
  mentions?: TabMention[];
  references?: MessageReference[];
}

/** What was copied last, here or in another editor. The clipboard itself keeps only the text: into anything beside it, any
 *  web page could write a quote that nobody sees. */
let copied: { text: string; references: MessageReference[] } | undefined;

type Position = [node: Node, offset: number];

/** A stretch of the text and the node that stands for it. */
interface Piece {
  /** A text, a chip or a line break. */
  node: Node;
  text: string;
  /** The line break between this node and a line before it that has an element of its own. */
  isLineStart?: true;
}

/**
 * The field in which a message is written: text, with chips for references and mentioned files. Its content is all its
 * state. Every offset counts in `text`, where a chip is as long as what it stands for.
 *
 * Whatever happens while the user writes goes through the browser's own editing commands, because its undo garbles a
 * text that anything else has changed. `fill` and `clear` begin a new history with a new element.
 */
export class ChipEditor {
  /** The field itself; a new one after `fill` and `clear`. */
  element: HTMLElement;
  events: Partial<ChipEditorEvents> = {};
  #changing = false;
  /** What was selected when the focus left the field. */
  #left: { start: number; end: number } | null = null;
  /** A key whose effect isn't known yet, and what was typed after it. */
  #putOff: (KeyboardEvent | string)[] = [];
  #isPutOff = false;

  constructor() {
    this.element = this.#createElement();
  }

  get text(): string {
    return piecesOf(this.element)
      .map(piece => piece.text)
      .join('');
  }

  /** The commands, skills, quotes and picked elements, each with its place in `text`. */
  get references(): MessageReference[] {
    return this.#referencesIn(0, this.text.length);
  }

  get hasReferenceChip(): boolean {
    return this.#chips().some(isReferenceChip);
  }

  get hasActionChip(): boolean {
    return this.#chips().some(chip => chip.dataset.referenceKind === 'action');
  }

  /** The files and folders that have a chip. Undo can bring back one that the message no longer mentions. */
  get mentions(): TabMention[] {
    return this.#chips()
      .filter(chip => !isReferenceChip(chip))
      .map(readMentionChip);
  }

  /** Where the caret stands, or the end of the selection; null when it is elsewhere. */
  get caret(): number | null {
    return this.#selection()?.caret ?? null;
  }

  set caret(offset: number) {
    this.#select(offset);
    this.#showCaret();
  }

  get selectedText(): string {
    const selection = this.#selection();
    return selection ? this.text.slice(selection.start, selection.end) : '';
  }

  /** The text in front of the caret that belongs to no chip. */
  get typedBeforeCaret(): string {
    const selection = this.#selection();
    if (!selection) return '';
    let typed = '';
    let position = 0;
    for (const { node, text } of piecesOf(this.element)) {
      if (position >= selection.caret) break;
      typed = isChip(node) ? '' : typed + text.slice(0, selection.caret - position);
      position += text.length;
    }
    return typed;
  }

  /** Replaces the content, puts the caret at its end and takes the focus, unless the user is busy elsewhere.
   *  Mentioned files that the text doesn't name are added behind it. */
  fill({ text, mentions = [], references = [] }: EditorContent, { takesFocus = true } = {}): void {
    const nodes: (Node | string)[] = [];
    const named = mentions.filter(({ fileName }) => fileName.trim());
    const placed = new Set<TabMention>();
    const segments = splitMessageText(text, references, named, { mentionsByPath: false });
    for (const segment of segments) {
      if (segment.type === 'text') nodes.push(segment.value);
      else if (segment.type === 'reference') nodes.push(createReferenceChip(segment.reference));
      else {
        placed.add(segment.mention);
        nodes.push(createMentionChip(segment.mention));
      }
    }
    for (const mention of named) {
      if (placed.has(mention)) continue;
      const before = nodes.at(-1);
      if (typeof before === 'string' ? /\S$/.test(before) : before) nodes.push(' ');
      nodes.push(createMentionChip(mention));
    }
    const last = nodes.at(-1);
    // Room for the caret.
    if (last instanceof Node) nodes.push(' ');
    else if (last?.endsWith('\n')) nodes.push('\n');
    this.#replaceElement(nodes);
    if (takesFocus && !isBusyOutside(this.element)) this.focus();
  }

  clear(): void {
    this.fill({ text: '' });
  }

  /** With the caret at the end. Nothing while the field can't be seen or a dialog is open. */
  focus(): void {
    if (!this.#takeFocus()) return;
    this.#select(this.text.length);
    this.element.scrollTop = this.element.scrollHeight;
  }

  /** Lets this key wait until `goOn`, and Enter and all text that is typed after it, too. */
  putOff(key: KeyboardEvent): void {
    key.preventDefault();
    key.stopPropagation();
    this.#putOff.unshift(key);
    this.#isPutOff = true;
  }

  /** Has all of it happen, in its order. `draw` shows what one thing has changed before the next, whose effect can depend on
   *  that. */
  goOn(draw: (change: () => void) => void): void {
    this.#isPutOff = false;
    // Another conversation may have been opened meanwhile.
    if (!this.element.isConnected) this.#putOff = [];
    while (!this.#isPutOff && this.#putOff.length > 0) {
      const next = this.#putOff.shift()!;
      // A message that was sent can open its conversation, whose field has the focus then.
      const field = this.element.isConnected ? this.element : (document.activeElement as HTMLElement);
      draw(() => {
        if (typeof next !== 'string') {
          field.dispatchEvent(new KeyboardEvent('keydown', next));
          return;
        }
        field.focus();
        this.#type(next);
      });
    }
  }

  /** Puts a chip and a blank in place of this part of the text. */
  insertReference(start: number, end: number, reference: ChipReference): void {
    this.#change(() => this.#insertChip(start, end, createReferenceChip(reference)));
  }

  insertMention(start: number, end: number, mention: TabMention): void {
    this.#change(() => this.#insertChip(start, end, createMentionChip(mention)));
  }

  /** Adds a quote or a picked element at the end, and what was written about it. */
  append(reference: ChipReference | undefined, text = ''): void {
    const lines = withLineFeeds(text.trim());
    const chip = reference && createReferenceChip(reference);
    this.#change(() => {
      const blank = /\S$/.test(this.text) ? ' ' : '';
      if (!this.#takeFocus()) {
        this.#appendUnseen([blank, ...(chip ? [chip, ' '] : []), lines]);
        return;
      }
      this.focus();
      if (blank) this.#type(blank);
      const end = this.text.length;
      if (chip) this.#insertChip(end, end, chip);
      this.#insertLines(lines);
    });
  }

  /** Dims the chips of commands and skills that are no longer among these, and answers what they are called. A list that
   *  is not given rules nothing out. */
  markUnavailable(commandSlugs: string[] | null, skillIds: string[] | null): string[] {
    const labels = new Set<string>();
    for (const chip of this.#chips()) {
      const { referenceKind, referenceSlug = '', skillId = '', referenceLabel = '' } = chip.dataset;
      if (referenceKind !== 'command' && referenceKind !== 'skill') continue;
      const isSkill = referenceKind === 'skill';
      const available = isSkill
        ? skillIds && findSkillId(skillIds, skillId) !== undefined
        : commandSlugs?.includes(referenceSlug);
      chip.classList.toggle('is-unavailable', available === false);
      if (available === false) labels.add(isSkill ? referenceLabel : `/${referenceSlug}`);
    }
    return [...labels];
  }

  #createElement() {
    const element = document.createElement('div');
    element.className = 'chat-input';
    element.contentEditable = 'true';
    element.role = 'textbox';
    element.ariaMultiLine = 'true';
    element.spellcheck = false;
    element.toggleAttribute('data-empty', true);
    element.addEventListener('beforeinput', event => this.#onBeforeInput(event));
    element.addEventListener('input', event => this.#onInput(event as InputEvent));
    element.addEventListener('keydown', event => this.#onKeyDown(event));
    element.addEventListener('mousedown', event => this.#onMouseDown(event));
    element.addEventListener('click', event => this.#onClick(event));
    element.addEventListener('blur', () => {
      this.#left = this.#selection();
      // While another window has the focus, it is still the active one in this.
      if (document.activeElement !== element && !this.#isPutOff) this.events.onLeave?.();
    });
    element.addEventListener('focus', () => {
      // The browser would begin at the start, once another field had the focus.
      if (this.#left) this.#select(this.#left.start, this.#left.end);
    });
    element.addEventListener('copy', event => void this.#copy(event));
    element.addEventListener('cut', event => {
      if (this.#copy(event)) document.execCommand('delete');
    });
    element.addEventListener('paste', event => this.#onPaste(event));
    element.addEventListener('dragover', event => this.#onDragOver(event));
    element.addEventListener('drop', event => this.#onDrop(event));
    return element;
  }

  #replaceElement(nodes: (Node | string)[]) {
    const old = this.element;
    this.element = this.#createElement();
    for (const { name, value } of old.attributes) {
      if (name.startsWith('aria-')) this.element.setAttribute(name, value);
    }
    for (const node of nodes) {
      if (isChip(node as Node) && !isChipEdge(this.element.lastChild)) this.element.append(createChipEdge());
      if (node !== '') this.element.append(node);
    }
    this.#showPlaceholder();
    old.replaceWith(this.element);
    const caret = this.text.length;
    this.#left = { start: caret, end: caret };
  }

  #showPlaceholder() {
    this.element.toggleAttribute('data-empty', this.text === '');
  }

  #onBeforeInput(event: InputEvent) {
    if (this.#putOff.length > 0 && event.inputType === 'insertText' && event.data && !event.isComposing) {
      event.preventDefault();
      this.#putOff.push(event.data);
      return;
    }
    // Bold and the like have no place in a message; text is not dragged into it.
    if (event.inputType.startsWith('format') || event.inputType === 'insertFromDrop') event.preventDefault();
    if (!event.isComposing) this.#leaveChips();
    if (event.inputType === 'insertParagraph') {
      event.preventDefault();
      document.execCommand('insertLineBreak');
    }
  }

  #onInput({ inputType, isComposing, currentTarget }: InputEvent) {
    if (this.#changing) return;
    // The browser has one history for the whole page, and undo also changes fields that have left it, unseen.
    if (!(currentTarget as HTMLElement).isConnected) return;
    this.#change(() => {
      if (inputType.startsWith('delete') && !isComposing) this.#deleteLastBlanks();
    });
  }

  /** Where a deletion leaves nothing but blanks, the field is empty. */
  #deleteLastBlanks() {
    if (this.text === '' || this.text.trim() !== '') return;
    document.execCommand('selectAll');
    document.execCommand('delete');
  }

  #onKeyDown(event: KeyboardEvent) {
    this.#leaveChips();
    if (event.keyCode === 229) return;
    if (this.#putOff.length > 0 && event.isTrusted && event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault();
      event.stopPropagation();
      this.#putOff.push(event);
      return;
    }
    // It can't wait in this order: the browser alone knows where it leads.
    if (this.#putOff.length > 0 && event.isTrusted && event.key === 'Tab') return;
    this.events.onKeyDown?.(event);
    if (event.defaultPrevented) return;
    const chip = this.#chipToDelete(event.key);
    if (chip) {
      event.preventDefault();
      this.#removeChip(chip);
    } else if (['ArrowLeft', 'Backspace'].includes(event.key)) this.#passChipEdges(-1);
    else if (['ArrowRight', 'Delete'].includes(event.key)) this.#passChipEdges(1);
  }

  /** The browser can set the caret into a chip, or between it and its edge. It belongs in front of both, or behind. */
  #leaveChips() {
    const selection = getSelection();
    if (!selection || !this.#selection()) return;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    const anchor = positionBesideChip(anchorNode!, anchorOffset);
    const focus = positionBesideChip(focusNode!, focusOffset);
    if (anchor || focus) {
      selection.setBaseAndExtent(
        ...(anchor ?? [anchorNode!, anchorOffset]),
        ...(focus ?? [focusNode!, focusOffset]),
      );
    }
  }

  /** So that no key seems to do nothing. */
  #passChipEdges(step: 1 | -1) {
    const selection = getSelection();
    if (!selection || !this.#selection()) return;
    for (;;) {
      const { focusNode, focusOffset } = selection;
      const edge = nodeBeside(focusNode!, focusOffset, step);
      if (!isChipEdge(edge)) return;
      const place: Position = [edge.parentNode!, indexOf(edge) + (step === 1 ? 1 : 0)];
      if (selection.isCollapsed) selection.collapse(...place);
      else selection.extend(...place);
    }
  }

  /** Pressing a chip moves neither the caret nor the focus. */
  #onMouseDown(event: MouseEvent) {
    const chip = chipAt(event.target);
    if (chip && (isReferenceChip(chip) || actionAt(event.target) === 'remove')) event.preventDefault();
  }

  #onClick(event: MouseEvent) {
    const chip = chipAt(event.target);
    if (!chip) return;
    const action = actionAt(event.target);
    if (action === 'remove') this.#removeChip(chip);
    if (action !== 'open') return;
    const reference = readReferenceChip(chip);
    chipByKind[reference.kind].open?.(reference);
  }

  /** Chips are copied as their text. Quotes and picked elements can't be typed again, so they come along. */
  #copy(event: ClipboardEvent): boolean {
    const selection = this.#selection();
    const text = this.selectedText;
    if (!selection || !text || !event.clipboardData) return false;
    const references = this.#referencesIn(selection.start, selection.end).filter(
      ({ kind }) => kind !== 'command' && kind !== 'skill',
    );
    event.clipboardData.setData('text/plain', text);
    copied = { text, references };
    event.preventDefault();
    return true;
  }

  #onPaste(event: ClipboardEvent) {
    event.preventDefault();
    const data = event.clipboardData;
    if (!data) return;
    const isTable = holdsCells(data);
    const images = [...data.items].filter(item => item.kind === 'file' && item.type.startsWith('image/'));
    if (images.length > 0 && !isTable) {
      this.events.onImages?.(images.map(item => item.getAsFile()).filter(file => file !== null));
      return;
    }
    const lines = withLineFeeds(data.getData('text/plain'));
    // Even a single cell ends its row.
    const text = isTable ? lines.replace(/\n$/, '') : lines;
    const references = copied?.text === text ? copied.references : undefined;
    this.#leaveChips();
    if (text) this.#change(() => this.#insertLines(text, references));
    else if (data.files.length > 0) this.events.onImages?.([...data.files]);
  }

  #onDragOver(event: DragEvent) {
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = carriesFiles(event) ? 'copy' : 'none';
  }

  #onDrop(event: DragEvent) {
    event.preventDefault();
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length > 0) this.events.onImages?.(files);
  }

  /** Tells of all that happens inside once. */
  #change(change: () => void) {
    this.#changing = true;
    try {
      change();
    } finally {
      this.#changing = false;
    }
    this.#showPlaceholder();
    this.events.onChange?.();
  }

  #insertChip(start: number, end: number, chip: HTMLElement) {
    this.element.focus();
    this.#select(start, end);
    this.#insertNodes([chip]);
  }

  /** In place of the selection. Behind a chip at the end comes a blank. */
  #insertNodes(nodes: (HTMLElement | string)[]) {
    const holder = document.createElement('div');
    for (const node of nodes) holder.append(...(isChip(node) ? [createChipEdge(), node] : [node]));
    const last = nodes.at(-1);
    if (isChip(last)) last.dataset.chipInserting = '';
    document.execCommand('insertHTML', false, trustHtml(holder.innerHTML));
    const inserted = this.element.querySelector<HTMLElement>('[data-chip-inserting]');
    if (!inserted) return;
    delete inserted.dataset.chipInserting;
    getSelection()!.collapse(inserted.parentNode, indexOf(inserted) + 1);
    this.#type(' ');
  }

  /** Editing commands reach only what has the focus. A field behind a pane that fills the window can't have it. */
  #appendUnseen(nodes: (Node | string)[]) {
    // The line break at the end that doesn't count would count now.
    const end = document.createRange();
    end.selectNodeContents(this.element);
    end.setStart(...this.#positionOf(this.text.length));
    end.deleteContents();
    this.#replaceElement([...this.element.childNodes, ...nodes]);
  }

  #takeFocus(): boolean {
    this.element.focus();
    return document.activeElement === this.element;
  }

  #removeChip(chip: HTMLElement) {
    const next = nodeBehind(chip);
    const withBlank = next instanceof Text && /^[^\S\n]/.test(next.data);
    this.#change(() => {
      this.element.focus();
      const range = document.createRange();
      range.setStartBefore(withEdge(chip));
      if (withBlank) range.setEnd(next, 1);
      else range.setEndAfter(chip);
      getSelection()!.setBaseAndExtent(
        range.startContainer,
        range.startOffset,
        range.endContainer,
        range.endOffset,
      );
      document.execCommand('delete');
      this.#deleteLastBlanks();
    });
  }

  /** The one right beside the caret that this key deletes. */
  #chipToDelete(key: string) {
    const selection = this.#selection();
    if (!selection || selection.start !== selection.end) return undefined;
    return this.#chips().find(chip => {
      const start = this.#offsetOf(chip);
      if (key === 'Delete') return start === selection.caret;
      return key === 'Backspace' && start + chipText(chip).length === selection.caret;
    });
  }

  #type(text: string) {
    document.execCommand('insertText', false, text);
  }

  /** Typing several lines at once would wrap each in an element. */
  #insertLines(text: string, references?: MessageReference[]) {
    let end = text.length;
    while (text[end - 1] === '\n') end--;
    if (end > 0) {
      const segments = splitMessageText(text.slice(0, end), references, []);
      this.#insertNodes(
        segments.map(segment => {
          if (segment.type === 'reference') return createReferenceChip(segment.reference);
          return segment.type === 'text' ? segment.value : segment.token;
        }),
      );
    }
    // The browser would drop those at the end.
    for (; end < text.length; end++) document.execCommand('insertLineBreak');
    this.#showCaret();
  }

  /** The browser scrolls to it only when a key has moved it. */
  #showCaret() {
    const { element, caret } = this;
    if (!caret) return;
    const written = document.createRange();
    written.setStart(...this.#positionOf(caret - 1));
    written.setEnd(...this.#positionOf(caret));
    const last = [...written.getClientRects()].at(-1);
    if (!last) return;
    const box = element.getBoundingClientRect();
    // Behind a line break it stands a line further down.
    const below =
      last.bottom + (this.text[caret - 1] === '\n' ? 2 * last.height : last.height / 2) - box.bottom;
    if (below > 0) element.scrollTop += below;
    else if (last.top < box.top) element.scrollTop -= box.top - last.top;
  }

  /** Those in this part of the text, with their places in it. */
  #referencesIn(start: number, end: number): MessageReference[] {
    const text = this.text.slice(start, end);
    const references = this.#chips()
      .filter(isReferenceChip)
      .map(chip => ({ chip, position: this.#offsetOf(chip) - start }))
      .filter(({ position }) => position >= 0 && position < text.length)
      .map(({ chip, position }) => {
        const reference = readReferenceChip(chip);
        const earlier = findSlugPositions(text, reference.slug).filter(other => other < position);
        return { ...reference, occurrence: earlier.length };
      });
    // Actions are none.
    return normalizeReferences(references);
  }

  #chips() {
    return [...this.element.querySelectorAll('.mention-chip')].filter(isChip);
  }

  /** Null unless the whole selection lies in the field. */
  #selection() {
    const selection = getSelection();
    const { anchorNode, focusNode } = selection ?? {};
    if (!selection || !this.element.contains(anchorNode!) || !this.element.contains(focusNode!)) return null;
    const offsetOf = (node: Node, offset: number) =>
      this.#offsetOf(...(positionBesideChip(node, offset) ?? ([node, offset] as const)));
    const anchor = offsetOf(anchorNode!, selection.anchorOffset);
    const caret = offsetOf(focusNode!, selection.focusOffset);
    return { start: Math.min(anchor, caret), end: Math.max(anchor, caret), caret };
  }

  #select(start: number, end = start) {
    getSelection()!.setBaseAndExtent(...this.#positionOf(start), ...this.#positionOf(end));
  }

  /** The place in the text of a node's start, or of a position in it, which is in no chip. */
  #offsetOf(node: Node, offset?: number): number {
    let position = 0;
    for (const { node: leaf, text, isLineStart } of piecesOf(this.element)) {
      if (!isLineStart) {
        if (leaf === node) return position + (leaf instanceof Text ? (offset ?? 0) : 0);
        if (offset !== undefined && isAtOrBehind(leaf, node, offset)) return position;
      }
      position += text.length;
    }
    return position;
  }

  #positionOf(offset: number): Position {
    let left = Math.max(offset, 0);
    for (const { node, text, isLineStart } of piecesOf(this.element)) {
      if (text.length >= left && !isLineStart) {
        if (node instanceof Text) return [node, left];
        if (left > 0) return [node.parentNode!, indexOf(node) + 1];
        return [node.parentNode!, indexOf(withEdge(node))];
      }
      left -= text.length;
    }
    return [this.element, this.element.childNodes.length];
  }
}

function piecesOf(editor: HTMLElement): Piece[] {
  const pieces: Piece[] = [];
  let startsLine = false;
  /** Before a line with an element of its own, a line break is not seen. */
  let isAfterBreak = false;
  const add = (node: Node, text: string) => {
    if (startsLine && pieces.length > 0 && !isAfterBreak)
      pieces.push({ node, text: '\n', isLineStart: true });
    startsLine = false;
    isAfterBreak = text.endsWith('\n');
    pieces.push({ node, text });
  };
  const visit = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) add(node, node.data);
      else if (isChip(node)) add(node, chipText(node));
      else if (isChipEdge(node)) {
        // Deleting a word can take the chip alone. What is left keeps its line open.
        if (!isChip(nodeBehind(node))) add(node, '');
      }
      // Alone in its line, it only keeps the line open.
      else if (node instanceof HTMLBRElement)
        add(node, parent !== editor && parent.childNodes.length === 1 ? '' : '\n');
      else {
        // Dictation and the like can bring several lines at once; the browser wraps each in an element.
        const isLine = node instanceof HTMLDivElement || node instanceof HTMLParagraphElement;
        startsLine ||= isLine;
        visit(node);
        startsLine ||= isLine;
      }
    }
  };
  visit(editor);
  // The last line break is never seen: the browser keeps one behind an empty line and where everything was deleted.
  const last = pieces.findLast(({ node }) => !(node instanceof Text && node.data === ''));
  if (last && !isChip(last.node)) last.text = last.text.replace(/\n$/, '');
  return pieces;
}

/** Undefined where the position is in no chip and not between one and its edge. */
function positionBesideChip(node: Node, offset: number): Position | undefined {
  const inside = chipAt(node);
  const between = isChipEdge(node.childNodes[offset - 1]) ? node.childNodes[offset] : null;
  const chip = inside ?? (isChip(between) ? between : null);
  if (!chip) return undefined;
  const before = document.createRange();
  before.setStart(chip, 0);
  if (inside) before.setEnd(node, offset);
  if (before.toString() !== '') return [chip.parentNode!, indexOf(chip) + 1];
  return [chip.parentNode!, indexOf(withEdge(chip))];
}

/** Undefined in the middle of a text. */
function nodeBeside(node: Node, offset: number, step: 1 | -1): Node | null | undefined {
  if (!(node instanceof Text)) return node.childNodes[step === 1 ? offset : offset - 1];
  if (step === 1) return offset === node.length ? node.nextSibling : undefined;
  return offset === 0 ? node.previousSibling : undefined;
}

function nodeBehind(node: Node): Node | null {
  let next = node.nextSibling;
  // Deleting leaves empty texts.
  while (next instanceof Text && next.data === '') next = next.nextSibling;
  return next;
}

/** Where a chip begins. */
function withEdge(node: Node): Node {
  return isChip(node) && isChipEdge(node.previousSibling) ? node.previousSibling : node;
}

function withLineFeeds(text: string) {
  return text.replace(/\r\n?/g, '\n');
}

function isAtOrBehind(leaf: Node, container: Node, offset: number) {
  const child = container.childNodes[offset];
  const follows =
    ((child ?? container).compareDocumentPosition(leaf) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  return child ? child === leaf || follows : follows && !container.contains(leaf);
}

function indexOf(node: Node) {
  return Array.prototype.indexOf.call(node.parentNode!.childNodes, node);
}

function chipAt(target: EventTarget | null): HTMLElement | null {
  const chip = elementAt(target)?.closest('.mention-chip');
  return isChip(chip) ? chip : null;
}

function actionAt(target: EventTarget | null) {
  return elementAt(target)?.closest<HTMLElement>('[data-chip-action]')?.dataset.chipAction;
}

function elementAt(target: EventTarget | null) {
  return target instanceof Element ? target : target instanceof Node ? target.parentElement : null;
}

/** Spreadsheets add a picture of the cells to their text. */
function holdsCells(data: DataTransfer) {
  return /<table\b/i.test(data.getData('text/html')) && data.getData('text/plain').trim() !== '';
}

function carriesFiles({ dataTransfer }: DragEvent) {
  return dataTransfer?.types.includes('Files') ?? false;
}
