import { EditorSelection, EditorState, type Extension } from '@codemirror/state';
import { Decoration, EditorView } from '@codemirror/view';

/** For a text with both kinds of line breaks, where "\r\n" is two characters to the editor: neither the caret nor an edit
 *  comes between them. */
export const mixedLineBreaks: Extension = [
  EditorState.lineSeparator.of('\n'),
  EditorView.clipboardInputFilter.of(text => text.replaceAll('\r\n', '\n')),
  EditorView.atomicRanges.of(({ state, visibleRanges }) => {
    const breaks = [];
    for (const { from, to } of visibleRanges) {
      const text = state.sliceDoc(from, to);
      for (const { index } of text.matchAll(/\r\n/g)) {
        breaks.push(Decoration.mark({}).range(from + index, from + index + 2));
      }
    }
    return Decoration.set(breaks);
  }),
  EditorState.transactionFilter.of(transaction => {
    if (!transaction.selection) return transaction;
    const { newDoc, newSelection } = transaction;
    const beforeBreak = (at: number) => (newDoc.sliceString(at - 1, at + 1) === '\r\n' ? at - 1 : at);
    const ranges = newSelection.ranges.map(({ anchor, head }) =>
      EditorSelection.range(beforeBreak(anchor), beforeBreak(head)),
    );
    const selection = EditorSelection.create(ranges, newSelection.mainIndex);
    return selection.eq(newSelection) ? transaction : [transaction, { selection, sequential: true }];
  }),
];
