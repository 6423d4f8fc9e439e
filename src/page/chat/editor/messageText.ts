import { normalizeReferences } from '../../../protocol/conversation/messageReferences.ts';
import type { MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';

interface Span {
  start: number;
  end: number;
}

type TextSegment = { type: 'text'; value: string };
type ReferenceSegment = { type: 'reference'; reference: MessageReference };
export type MentionSegment = {
  type: 'mention';
  /** With its "@". */
  token: string;
  /** The file or folder; a folder's ends in "/". */
  path: string;
  mention: TabMention;
};

/** A message's text with its references and mentioned files where they stand. At least one segment. Files may also be
 *  named by their whole path, unless told otherwise. */
export function splitMessageText(
  text: string,
  references: unknown,
  mentions: TabMention[],
  { mentionsByPath = true } = {},
): (TextSegment | ReferenceSegment | MentionSegment)[] {
  const placedReferences = locateReferences(text, references);
  const placed = [
    ...placedReferences.map(({ start, end, reference }) => ({
      start,
      end,
      segment: { type: 'reference', reference } as ReferenceSegment,
    })),
    ...locateMentions(text, mentions, { taken: placedReferences, byPath: mentionsByPath }).map(
      ({ start, end, mention }) => ({
        start,
        end,
        segment: {
          type: 'mention',
          token: text.slice(start, end),
          path: mention.fullPath.trim() || mentionName(mention),
          mention,
        } as MentionSegment,
      }),
    ),
  ].sort((a, b) => a.start - b.start);

  const segments: (TextSegment | ReferenceSegment | MentionSegment)[] = [];
  let position = 0;
  for (const { start, end, segment } of placed) {
    if (start > position) segments.push({ type: 'text', value: text.slice(position, start) });
    segments.push(segment);
    position = end;
  }
  if (position < text.length || segments.length === 0) {
    segments.push({ type: 'text', value: text.slice(position) });
  }
  return segments;
}

/** Where the text has the markers (a slash and the slug) of the references, in the order of the text. */
export function locateReferences(
  text: string,
  references: unknown,
): (Span & { reference: MessageReference })[] {
  const normalized = normalizeReferences(references);
  const placed: (Span & { reference: MessageReference })[] = [];
  const place = (reference: MessageReference, start: number | undefined) => {
    if (start === undefined) return;
    const span = { start, end: start + reference.slug.length + 1 };
    if (!overlapsAny(span, placed)) placed.push({ ...span, reference });
  };
  for (const reference of normalized) {
    if (reference.occurrence === undefined) continue;
    place(reference, findSlugPositions(text, reference.slug)[reference.occurrence]);
  }
  const unplaced = normalized.filter(reference => reference.occurrence === undefined);
  const tokens = unplaced.length > 0 ? scanSlashTokens(text) : [];
  for (const reference of unplaced) {
    place(
      reference,
      tokens.find(token => token.slug === reference.slug && !overlapsAny(token, placed))?.start,
    );
  }
  return placed.sort((a, b) => a.start - b.start);
}

/** Everywhere that a slash and the slug stand, also in the middle of a word. */
export function findSlugPositions(text: string, slug: string): number[] {
  const positions: number[] = [];
  for (let at = text.indexOf(`/${slug}`); at !== -1; at = text.indexOf(`/${slug}`, at + 1))
    positions.push(at);
  return positions;
}

/** The slashes with a slug that are typed as a word of their own. */
function scanSlashTokens(text: string): (Span & { slug: string })[] {
  return [
    ...text.matchAll(
      /(?<!\S)\/([\p{Ll}\p{Lo}\p{Lm}\p{N}][\p{Ll}\p{Lo}\p{Lm}\p{M}\p{N}-]*)(?=$|[\s.,!?;:)\]])/gu,
    ),
  ].map(match => ({
    slug: match[1]!,
    start: match.index,
    end: match.index + match[0].length,
  }));
}

/**
 * Where the text names the mentioned files. Names may hold blanks, and one may begin like another, so the longest that
 * fits counts. Files of the same name take their places in turn.
 */
function locateMentions(
  text: string,
  mentions: TabMention[],
  { taken = [], byPath = false }: { taken?: Span[]; byPath?: boolean } = {},
): (Span & { mention: TabMention })[] {
  const mentionsByName = new Map<string, TabMention[]>();
  const addName = (name: string, mention: TabMention) => {
    const known = mentionsByName.get(name) ?? [];
    if (name && !known.includes(mention)) mentionsByName.set(name, [...known, mention]);
  };
  for (const mention of mentions) addName(mentionName(mention), mention);
  if (byPath) for (const mention of mentions) addName(mention.fullPath.trim(), mention);
  const names = [...mentionsByName.keys()].sort((a, b) => b.length - a.length);
  if (names.length === 0) return [];

  const placed: (Span & { mention: TabMention })[] = [];
  const used = new Set<TabMention>();
  const place = (fits: (name: string, end: number) => boolean) => {
    for (let start = text.indexOf('@'); start !== -1; start = text.indexOf('@', start + 1)) {
      const name = names.find(
        name => text.startsWith(name, start + 1) && fits(name, start + 1 + name.length),
      );
      if (!name) continue;
      const span = { start, end: start + 1 + name.length };
      if (overlapsAny(span, taken) || overlapsAny(span, placed)) continue;
      const same = mentionsByName.get(name)!;
      const mention = same.find(mention => !used.has(mention)) ?? same.at(-1)!;
      used.add(mention);
      placed.push({ ...span, mention });
    }
  };
  place((_name, end) => !/^(?:[\p{L}\p{N}_/\\-]|\.[\p{L}\p{N}])/u.test(text.slice(end, end + 3)));
  // Something may have been written right behind a file's name. That counts where the file stands nowhere else.
  place(name => mentionsByName.get(name)!.some(mention => !used.has(mention)));
  return placed.sort((a, b) => a.start - b.start);
}

/** What follows the "@" of a mentioned file or folder. */
function mentionName({ fileName, fullPath }: TabMention): string {
  return fileName.trim() ? fileName : (/[^/\\]+[/\\]?$/.exec(fullPath.trim())?.[0] ?? '');
}

function overlapsAny({ start, end }: Span, spans: Span[]) {
  return spans.some(span => start < span.end && span.start < end);
}
