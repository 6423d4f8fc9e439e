import type { EditorState } from '@codemirror/state';
import { keymap } from '@codemirror/view';

/**
 * In a table whose columns stand between tabs, Tab types one: indenting the row would leave two cells as a single one.
 * `indentation` is that of the file.
 */
export const tabInTables = (relativePath: string, indentation = '') =>
  keymap.of([
    {
      key: 'Tab',
      run({ state, dispatch }) {
        const { ranges } = state.selection;
        const isInRow = ranges.every(({ from, to }) => state.doc.lineAt(from).to >= to);
        const isInTable = /\.(tsv|tab)$/i.test(relativePath) || isBesideColumns(state, indentation);
        if (state.readOnly || !isInRow || !isInTable) return false;
        dispatch(
          state.update(state.replaceSelection('\t'), { scrollIntoView: true, userEvent: 'input.type' }),
        );
        return true;
      },
    },
  ]);

/** A new row is still without a tab, so those around it count, too. */
function isBesideColumns({ doc, selection }: EditorState, indentation: string) {
  const { from } = selection.main;
  const line = doc.lineAt(from);
  // A script may have a remark behind a tab. The line below it is still indented.
  const isAtBeginning = doc.sliceString(line.from, from).trim() === '';
  if (isAtBeginning && indentation.startsWith(' ')) return false;
  return [line.number - 1, line.number, line.number + 1].some(
    number => number >= 1 && number <= doc.lines && hasColumns(doc.line(number).text),
  );
}

/** What is indented belongs to a program, and the first tab of a list stands behind its mark. */
const hasColumns = (line: string) => /^\S.*\t/.test(line.replace(/^([-*+•]|\d+[.)])\t/, ''));
