import { invertedEffects } from '@codemirror/commands';
import { StateEffect, StateField, type Text, type Transaction } from '@codemirror/state';
import type { LineEnds, TextForm } from './textForm.ts';

/** The text was changed elsewhere, and now has this form. */
export const changeTextForm = StateEffect.define<TextForm>();

/** Part of undoing a change. It holds only for the form which that change has left. */
const restoreTextForm = StateEffect.define<{ left: TextForm; restored: TextForm }>();

/** The form of the editor's text, which holds line breaks of one kind only: each line's own end follows the line. */
export const keptTextForm = StateField.define<TextForm>({
  create: () => ({ byteOrderMark: '', lineEnds: '\n' }),
  update(form, transaction) {
    let restored: TextForm | undefined;
    for (const effect of transaction.effects) {
      if (effect.is(changeTextForm)) return effect.value;
      // Several changes that are undone at once come one after the other.
      if (effect.is(restoreTextForm) && effect.value.left === (restored ?? form)) {
        restored = effect.value.restored;
      }
    }
    if (restored) return restored;
    if (typeof form.lineEnds === 'string') return form;
    const lineEnds = lineEndsAfter(transaction, form.lineEnds);
    return lineEnds === form.lineEnds ? form : { ...form, lineEnds };
  },
  provide: field =>
    invertedEffects.of(({ docChanged, startState, state }) => {
      const [restored, left] = [startState.field(field), state.field(field)];
      return docChanged && left !== restored ? [restoreTextForm.of({ left, restored })] : [];
    }),
});

/** Lines that have come or gone, with those beside them. All are numbers of lines, the last one included. */
interface ChangedLines {
  first: number;
  last: number;
  newFirst: number;
  newLast: number;
}

/** A line that only moves keeps its end, and any other gets that of the line in whose place it comes. */
function lineEndsAfter(transaction: Transaction, ends: readonly string[]): LineEnds {
  const { newDoc, startState } = transaction;
  const parts = changedLines(transaction).map(part => ({
    ...part,
    ...unchangedLines(startState.doc, newDoc, part),
  }));
  if (parts.length === 0) return ends;

  // What goes in one place may come in another. Of lines with the same text, the first one is the last in its list: taking
  // it from the front of a long one would move all others, each time.
  const endsOfGone = new Map<string, (string | undefined)[]>();
  for (const { first, last, same, sameAtEnd } of parts.toReversed()) {
    for (let number = last - sameAtEnd; number >= first + same; number--) {
      const { text } = startState.doc.line(number);
      const known = endsOfGone.get(text);
      if (known) known.push(ends[number - 1]);
      else endsOfGone.set(text, [ends[number - 1]]);
    }
  }
  const next: (string | undefined)[] = [];
  let passed = 0;
  for (const { first, last, newFirst, newLast, same, sameAtEnd } of parts) {
    for (; passed < first - 1; passed++) next.push(ends[passed]);
    for (let number = newFirst; number <= newLast; number++) {
      const [fromStart, toEnd] = [number - newFirst, newLast - number];
      const isSame = fromStart < same || toEnd < sameAtEnd;
      const moved = isSame ? undefined : endsOfGone.get(newDoc.line(number).text);
      // The break after all that has changed is still the one of the last line there.
      const isAtEnd = fromStart >= same && toEnd < Math.max(sameAtEnd, 1);
      const replaced = isAtEnd ? last - toEnd : Math.min(first + fromStart, last);
      next.push(moved?.length ? moved.pop() : ends[replaced - 1]);
    }
    passed = last;
  }
  for (; passed < startState.doc.lines; passed++) next.push(ends[passed]);
  // The last line needs none. One that was there before gets it.
  const spare = next.pop() ?? ends.at(-1)!;
  // What is written next into a text without line breaks gets those that it had.
  return next.length > 0 ? next.map(end => end ?? spare) : ends[0]!;
}

function changedLines({ startState: { doc }, newDoc, changes }: Transaction): ChangedLines[] {
  const parts: ChangedLines[] = [];
  changes.iterChanges((from, to, newFrom, newTo) => {
    const [first, last] = [doc.lineAt(from).number, doc.lineAt(to).number];
    const [newFirst, newLast] = [newDoc.lineAt(newFrom).number, newDoc.lineAt(newTo).number];
    if (first === last && newFirst === newLast) return;
    const before = parts.at(-1);
    if (before && before.last >= first) Object.assign(before, { last, newLast });
    else parts.push({ first, last, newFirst, newLast });
  });
  return parts;
}

/** How many lines at both ends of a part are as they were. */
function unchangedLines(doc: Text, newDoc: Text, { first, last, newFirst, newLast }: ChangedLines) {
  const isSame = (number: number, newNumber: number) => doc.line(number).text === newDoc.line(newNumber).text;
  const shorter = Math.min(last - first, newLast - newFirst) + 1;
  let same = 0;
  while (same < shorter && isSame(first + same, newFirst + same)) same++;
  let sameAtEnd = 0;
  while (sameAtEnd < shorter - same && isSame(last - sameAtEnd, newLast - sameAtEnd)) sameAtEnd++;
  return { same, sameAtEnd };
}
