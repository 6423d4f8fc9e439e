import type { ChipEditor } from './ChipEditor.ts';

/** The "@" that is being typed, with its place in the text and what follows it. */
export function findMentionTrigger(editor: ChipEditor): { anchor: number; query: string } | null {
  const { caret, typedBeforeCaret: typed } = editor;
  // A chip's own "@" asks for nothing.
  const [, query] = /@([^@ \n]*)$/.exec(typed) ?? [];
  return caret === null || query === undefined ? null : { anchor: caret - query.length - 1, query };
}
