import type { ChipEditor } from './ChipEditor.ts';

/** Letters that end a word only with a blank, unlike those of Chinese, Japanese or Thai. */
const INSIDE_WORD = String.raw`(?![\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}])[\p{L}\p{M}\p{N}_]`;
/** The one of an address or of a version, as in "react@18", mentions nothing. */
const TYPED_MENTION = new RegExp(`(?<!${INSIDE_WORD})@([^@ \\n]*)$`, 'u');

/** The "@" that is being typed, with its place in the text and what follows it. */
export function findMentionTrigger(editor: ChipEditor): { anchor: number; query: string } | null {
  const { caret, typedBeforeCaret: typed } = editor;
  // A chip's own "@" asks for nothing.
  const [, query] = TYPED_MENTION.exec(typed) ?? [];
  return caret === null || query === undefined ? null : { anchor: caret - query.length - 1, query };
}
