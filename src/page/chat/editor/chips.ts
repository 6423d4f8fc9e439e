import type { MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import { cutText, isObject, parseJsonObject } from '../../../protocol/values/values.ts';
import { fileIconUrl } from '../../kit/controls/fileIcon.ts';
import { revealSigns } from '../../kit/text/revealHidden.ts';
import { carryOut } from '../../kit/requests/pageActions.ts';
import '../../kit/text/RevealedName.css';
import './chips.css';

/** A slash action that waits in the editor for the text it is given. It is never stored or sent. */
export interface ActionReference {
  kind: 'action';
  slug: string;
  label?: string;
}
export type ChipReference = MessageReference | ActionReference;

/** What a chip needs of its reference; which of it there is depends on the kind. */
interface ChipFields {
  slug: string;
  id?: unknown;
  element?: unknown;
  quote?: unknown;
}

interface ChipKind {
  /** How assistive technology calls it, before its label. */
  name: string;
  /** Stands before its label. */
  mark: '/' | '';
  /** What its attributes hold beside slug and label. */
  write(reference: ChipFields): DOMStringMap;
  read(data: DOMStringMap): Record<string, unknown>;
  /** Shows the file that it comes from, if any. */
  open?(reference: ChipFields): void;
}

const command: ChipKind = { name: 'Command /', mark: '/', write: () => ({}), read: () => ({}) };

export const chipByKind: Record<ChipReference['kind'], ChipKind> = {
  action: command,
  command: { ...command, open: ({ slug }) => carryOut({ type: 'openCommand', slug }) },
  skill: {
    name: 'Skill ',
    mark: '',
    write: ({ id }) => ({ skillId: String(id) }),
    read: ({ skillId }) => ({ id: skillId }),
    open: ({ id }) => carryOut({ type: 'openSkill', id }),
  },
  element: {
    name: 'Element ',
    mark: '',
    write: ({ id, element }) => ({ elementId: String(id), element: JSON.stringify(element ?? {}) }),
    read: ({ elementId, element }) => ({ id: elementId, element: parseJsonObject(element) ?? {} }),
  },
  quote: {
    name: 'Quoted text ',
    mark: '',
    write: ({ id, quote }) => ({ quoteId: String(id), quote: JSON.stringify(quote ?? {}) }),
    read: ({ quoteId, quote }) => ({ id: quoteId, quote: parseJsonObject(quote) ?? {} }),
  },
};

const QUOTE_TOOLTIP_LENGTH = 280;

/** An element that stands for a reference; its attributes hold all that the reference needs. */
export function createReferenceChip(reference: ChipReference): HTMLElement {
  const { kind } = reference;
  const { name, mark, write, open } = chipByKind[kind];
  const slug = reference.slug.replace(/^\//, '').trim();
  const label = reference.label || slug;
  const chip = createChip(`mention-chip ${kind === 'action' ? 'command' : kind}-chip`);
  const data = { referenceKind: kind, referenceSlug: slug, referenceLabel: label };
  Object.assign(chip.dataset, data, write(reference));
  if (reference.kind === 'quote') chip.title = quoteTooltip(reference);
  if (open) chip.dataset.chipAction = 'open';
  chip.ariaLabel = name + label;
  chip.append(
    createPart('chip-icon', mark),
    createPart('chip-label', label),
    createRemoveButton(kind === 'quote' ? 'quote' : mark + label),
  );
  return chip;
}

/** An element that stands for a mentioned file or folder. */
export function createMentionChip({ fileName, fullPath }: Pick<TabMention, 'fileName' | 'fullPath'>) {
  const chip = createChip('mention-chip file-chip');
  const path = fullPath || fileName;
  Object.assign(chip.dataset, { mentionLabel: fileName, mentionPath: path });
  chip.title = path;
  chip.ariaLabel = `${fileName.endsWith('/') ? 'Folder' : 'File'} ${fileName}`;
  const icon = document.createElement('img');
  icon.src = fileIconUrl(fileName);
  icon.alt = '';
  chip.append(
    createPart('chip-icon', '@'),
    icon,
    createNamePart('chip-label', fileName),
    createRemoveButton(fileName),
  );
  return chip;
}

/** Stands in front of every chip in the editor. Without it the browser has no place for the caret between the start of
 *  a line and a chip, and sets it into the chip, where nothing can be typed. */
export function createChipEdge(): HTMLElement {
  const edge = document.createElement('img');
  edge.className = 'chip-edge';
  edge.alt = '';
  return edge;
}

export function quoteTooltip({ quote }: MessageReference): string {
  const text = isObject(quote) && typeof quote.text === 'string' ? quote.text : '';
  return text.length > QUOTE_TOOLTIP_LENGTH ? `${cutText(text, QUOTE_TOOLTIP_LENGTH)}…` : text;
}

export function isChip(node: unknown): node is HTMLElement {
  return node instanceof HTMLElement && node.classList.contains('mention-chip');
}

export function isChipEdge(node: Node | null | undefined): node is HTMLElement {
  return node instanceof HTMLElement && node.classList.contains('chip-edge');
}

export function isReferenceChip(node: Node | null | undefined): node is HTMLElement {
  return isChip(node) && node.dataset.referenceKind !== undefined;
}

/** What the chip stands for in the message's text. */
export function chipText(chip: HTMLElement): string {
  const { referenceSlug, mentionLabel } = chip.dataset;
  return referenceSlug === undefined ? `@${mentionLabel ?? ''}` : `/${referenceSlug}`;
}

export function readReferenceChip(chip: HTMLElement): ChipReference {
  const { referenceKind, referenceSlug: slug = '', referenceLabel } = chip.dataset;
  const kind = referenceKind as ChipReference['kind'];
  return { kind, ...chipByKind[kind].read(chip.dataset), slug, label: referenceLabel || slug };
}

export function readMentionChip({ dataset }: HTMLElement): TabMention {
  return { fileName: dataset.mentionLabel ?? '', fullPath: dataset.mentionPath ?? '' };
}

function createChip(className: string) {
  const chip = document.createElement('span');
  chip.className = className;
  chip.contentEditable = 'false';
  chip.setAttribute('role', 'group');
  return chip;
}

function createPart(className: string, text: string) {
  const part = document.createElement('span');
  part.className = className;
  part.textContent = text;
  if (className === 'chip-icon') part.ariaHidden = 'true';
  return part;
}

/** The signs in a file's name that would make it look like another one are seen. */
function createNamePart(className: string, name: string) {
  const part = createPart(className, '');
  const parts = revealSigns(name).map(({ kind, text }) =>
    kind === 'mark' ? createPart('revealed-mark', text) : text,
  );
  part.append(...parts);
  return part;
}

function createRemoveButton(name: string) {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'chip-remove';
  button.tabIndex = -1;
  button.dataset.chipAction = 'remove';
  button.ariaLabel = `Remove ${name}`;
  button.textContent = '×';
  return button;
}
