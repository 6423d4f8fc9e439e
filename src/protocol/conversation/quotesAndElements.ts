/*
 * Reads the two kinds of reference that carry content of their own, quotes and picked browser
 * elements, and words the refusals for quotes. Both readers need an id and return null without
 * one. They treat excess differently: an element's label, texts and attributes are cut to fixed
 * limits while being read, whereas a quote keeps its full text and `describeQuoteLimit` reports
 * when it is too long.
 */
import { normalizeCommandSlug, occurrenceOf, type MarkedReference } from './referenceMarkers.ts';
import { cutText, isFilledText, isObject, objectsIn, onOneLine, trimmedText } from '../values/values.ts';

export const QUOTE_SLUG = 'quote';
const MAX_QUOTES_PER_MESSAGE = 4;
const MAX_QUOTE_TEXT_LENGTH = 4000;
export const MAX_BROWSER_ELEMENTS_PER_MESSAGE = 10;

const QUOTE_LABEL_LENGTH = 32;
const UNREADABLE_QUOTE_MESSAGE = 'This quote could not be read. Remove it and add it again.';
const ELEMENT_LABEL_LENGTH = 60;
const TEXT_LIMITS = {
  pageUrl: 500,
  tag: 60,
  selector: 400,
  domPath: 600,
  className: 300,
  text: 240,
};
const MAX_ATTRIBUTES = 24;
const MAX_ATTRIBUTE_NAME_LENGTH = 60;
const MAX_ATTRIBUTE_VALUE_LENGTH = 200;

/** An excerpt of an earlier message. */
export interface QuoteReference extends MarkedReference {
  kind: 'quote';
  id: string;
  label: string;
  quote: { text: string; sessionId?: string; messageId?: string; role?: string };
}

/** An element that the user picked in a page of the built-in browser. */
export interface BrowserElementReference extends MarkedReference {
  kind: 'element';
  id: string;
  label: string;
  element: BrowserElementDetails;
}

/** What the page said of the element. */
interface BrowserElementDetails {
  pageUrl?: string;
  tag?: string;
  selector?: string;
  domPath?: string;
  className?: string;
  text?: string;
  /** In CSS pixels. */
  rect?: { x: number; y: number; width: number; height: number };
  attributes?: Record<string, string>;
}

/** Null when it can't be read. */
export function readQuote(fields: Record<string, any>): QuoteReference | null {
  const { label, quote } = fields;
  const id = trimmedText(fields.id);
  // Without a text there is nothing to quote, so the whole reference goes. Blanks around the text
  // don't matter here and are kept: ' x ' stays as it is, and only the label made from it becomes
  // 'x'.
  if (!id || !isObject(quote) || !isFilledText(quote.text)) return null;
  return {
    kind: 'quote',
    id,
    slug: QUOTE_SLUG,
    label: trimmedText(label) || quoteChipLabel(quote.text),
    quote: {
      text: quote.text,
      ...filledText('sessionId', quote.sessionId),
      ...filledText('messageId', quote.messageId),
      ...filledText('role', quote.role),
    },
    ...occurrenceOf(fields),
  };
}

export function quoteChipLabel(text: string): string {
  const line = onOneLine(text);
  // A line of 32 characters stays whole; one of 33 is cut. Trimming the end keeps a cut that falls
  // behind a word from leaving a blank before the ellipsis.
  return line.length > QUOTE_LABEL_LENGTH ? `${cutText(line, QUOTE_LABEL_LENGTH).trimEnd()}…` : line;
}

/** Why the message can't be sent, or an empty text. A damaged quote must not vanish without a word. */
export function describeUnreadableQuote(references: unknown): string {
  // This has to look at the raw references, because `normalizeReferences` has already dropped the
  // unreadable quotes from its result. `readQuote` serves as the test, its null counting as a
  // failure; with no quotes at all, `every` holds and the answer is empty.
  const quotes = objectsIn(references).filter(({ kind }) => kind === 'quote');
  return quotes.every(readQuote) ? '' : UNREADABLE_QUOTE_MESSAGE;
}

/** Why these are too many or too long for one message, or an empty text. */
export function describeQuoteLimit(quotes: QuoteReference[]): string {
  if (quotes.length > MAX_QUOTES_PER_MESSAGE) {
    return `Add up to ${MAX_QUOTES_PER_MESSAGE} quotes to one message.`;
  }
  // The limit applies to each quote by itself, not to their sum, and counts UTF-16 units: 4000
  // pass, 4001 don't.
  if (quotes.some(({ quote }) => quote.text.length > MAX_QUOTE_TEXT_LENGTH)) {
    const limit = MAX_QUOTE_TEXT_LENGTH.toLocaleString();
    return `A quote can be up to ${limit} characters. Select a shorter excerpt.`;
  }
  return '';
}

/** Null when it stands for nothing. */
export function readBrowserElement(fields: Record<string, any>): BrowserElementReference | null {
  const id = trimmedText(fields.id);
  if (!id) return null;
  const slug = normalizeCommandSlug(fields.slug) || 'element';
  return {
    kind: 'element',
    id,
    slug,
    label: cutText(trimmedText(fields.label), ELEMENT_LABEL_LENGTH) || slug,
    element: normalizeBrowserElementDetails(fields.element),
    ...occurrenceOf(fields),
  };
}

export function normalizeBrowserElementDetails(value: unknown): BrowserElementDetails {
  // Damaged details don't cost the user the reference: the element stays, with an empty object in
  // their place.
  if (!isObject(value)) return {};
  const details: BrowserElementDetails = {};
  for (const [field, limit] of Object.entries(TEXT_LIMITS) as [keyof typeof TEXT_LIMITS, number][]) {
    // Line breaks are folded before the cut, so the limit applies to the text as it is kept.
    const text = typeof value[field] === 'string' ? onOneLine(value[field]) : '';
    if (text) details[field] = cutText(text, limit);
  }
  if (isObject(value.rect)) {
    // A rectangle is kept with all four numbers or not at all: { x: 5, width: NaN } becomes x 5
    // and y, width and height 0.
    const { x, y, width, height } = value.rect;
    details.rect = {
      x: finiteOrZero(x),
      y: finiteOrZero(y),
      width: finiteOrZero(width),
      height: finiteOrZero(height),
    };
  }
  // Filtering comes before the slice, so nameless or non-text attributes don't use up any of the
  // 24 places. Names that become equal by being cut end up as one entry, with the later value.
  const attributes = Object.entries(isObject(value.attributes) ? value.attributes : {})
    .filter(([name, text]) => name !== '' && typeof text === 'string')
    .slice(0, MAX_ATTRIBUTES)
    .map(([name, text]) => [
      cutText(name, MAX_ATTRIBUTE_NAME_LENGTH),
      cutText(text, MAX_ATTRIBUTE_VALUE_LENGTH),
    ]);
  if (attributes.length > 0) details.attributes = Object.fromEntries(attributes);
  return details;
}

/**
 * Unlike `trimmedText`, this leaves the string as it is, and anything but a string is left out: a
 * `messageId` of 5 yields no key.
 */
function filledText<Field extends string>(field: Field, value: unknown): { [Name in Field]?: string } {
  return typeof value === 'string' && value ? ({ [field]: value } as { [Name in Field]: string }) : {};
}

function finiteOrZero(value: unknown) {
  // `Number.isFinite` converts nothing, so the text '5' also gives 0.
  return Number.isFinite(value) ? (value as number) : 0;
}
