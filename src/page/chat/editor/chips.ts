import type { MessageReference, TabMention } from '../../../protocol/messages.ts';
import { cutText, isObject, parseJsonObject } from '../../../protocol/values.ts';
import { fileIconUrl } from '../../kit/fileIcon.ts';
import { revealSigns } from '../../kit/revealHidden.ts';
import { carryOut } from '../../kit/pageActions.ts';
import '../../kit/RevealedName.css';
import './chips.css';

/** A slash action that waits in the editor for the text it is given. It is never stored or sent. */
export interface ActionReference {
  kind: 'action';
  slug: string;
  label?: string;
}
export type ChipReference = MessageReference | ActionReference;

const QUOTE_TOOLTIP_LENGTH = 280;

/** An element that stands for a reference; its attributes hold all that the reference needs. */
export function createReferenceChip(reference: ChipReference): HTMLElement {
  const kind = ['command', 'skill', 'element', 'quote', 'action'].includes(reference.kind)
    ? reference.kind
    : 'command';
  const slug = reference.slug.replace(/^\//, '').trim();
  const label = reference.label || slug;
  const chip = createChip(`mention-chip ${kind === 'action' ? 'command' : kind}-chip`);
  Object.assign(chip.dataset, { referenceKind: kind, referenceSlug: slug, referenceLabel: label });
  if (reference.kind === 'skill') chip.dataset.skillId = String(reference.id);
  if (reference.kind === 'element') {
    chip.dataset.elementId = String(reference.id);
    chip.dataset.element = JSON.stringify(reference.element ?? {});
  }
  if (reference.kind === 'quote') {
    chip.dataset.quoteId = String(reference.id);
    chip.dataset.quote = JSON.stringify(reference.quote ?? {});
    chip.title = quoteTooltip(reference);
  }
  if (kind === 'command' || kind === 'skill') chip.dataset.chipAction = 'open';
  chip.ariaLabel = chipName({ kind, label });
  const isCommand = kind === 'command' || kind === 'action';
  chip.append(
    createPart('chip-icon', isCommand ? '/' : ''),
    createPart('chip-label', label),
    createRemoveButton(kind === 'quote' ? 'quote' : `${isCommand ? '/' : ''}${label}`),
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

/** How assistive technology calls a reference. */
export function chipName({ kind, label }: { kind: string; label: string }): string {
  const kindName = { skill: 'Skill ', element: 'Element ', quote: 'Quoted text ' }[kind] ?? 'Command /';
  return kindName + label;
}

export function quoteTooltip({ quote }: MessageReference): string {
  const text = isObject(quote) && typeof quote.text === 'string' ? quote.text : '';
  return text.length > QUOTE_TOOLTIP_LENGTH ? `${cutText(text, QUOTE_TOOLTIP_LENGTH)}…` : text;
}

/** Shows the file that a command or skill comes from. The others have none. */
export function openReference({ kind, slug, id }: { kind: string; slug: string; id?: unknown }): void {
  if (kind === 'command') carryOut({ type: 'openCommand', slug });
  if (kind === 'skill') carryOut({ type: 'openSkill', id });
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
  const { referenceKind, referenceSlug: slug = '', referenceLabel, ...data } = chip.dataset;
  const common = { slug, label: referenceLabel || slug };
  switch (referenceKind) {
    case 'skill':
      return { kind: 'skill', id: data.skillId, ...common };
    case 'element':
      return { kind: 'element', id: data.elementId, ...common, element: parseJsonObject(data.element) ?? {} };
    case 'quote':
      return { kind: 'quote', id: data.quoteId, ...common, quote: parseJsonObject(data.quote) ?? {} };
    default:
      return { kind: referenceKind === 'action' ? 'action' : 'command', ...common };
  }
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
