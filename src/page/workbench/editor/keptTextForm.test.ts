/*
 * Checks that lines keep their own ends, `\n`, `\r\n` or `\r`, through edits, undoing, redoing and
 * loading, although the editor's text has breaks of one kind only. `EditedText` splits a text into
 * what is shown and its form, lets commands work on the state, and puts both together again in
 * `saved`. Single edits come first, then a long random run that is compared with a plain list of
 * lines, and finally the numbers of lines as another program counts them.
 */
import { history, insertNewlineAndIndent, moveLineDown, moveLineUp, redo, undo } from '@codemirror/commands';
import {
  EditorSelection,
  EditorState,
  type ChangeSpec,
  type StateCommand,
  type Transaction,
} from '@codemirror/state';
import { expect, test } from 'vitest';
import { changeTextForm, keptTextForm } from './keptTextForm.ts';
import { fileText, shownLineNumber, shownText, textFormOf } from './textForm.ts';

/**
 * With `state` and `dispatch` it is all that a `StateCommand` asks for, so `undo(text)` works
 * without a view. States never change; each method puts a new one in place of the old.
 */
class EditedText {
  state: EditorState;
  constructor(text: string) {
    const form = textFormOf(text);
    // The field must start with the form just read, as its default knows only `\n`. A delay of 0
    // keeps edits apart in the history, so that one `undo` takes back one step.
    this.state = EditorState.create({
      doc: shownText(text, form),
      extensions: [keptTextForm.init(() => form), history({ newGroupDelay: 0 })],
    });
  }
  get saved() {
    return fileText(this.state.doc, this.state.field(keptTextForm));
  }
  /**
   * Commands take `dispatch` out of the object before they call it. An arrow function keeps its
   * `this` even then.
   */
  dispatch = (transaction: Transaction) => void (this.state = transaction.state);
  /** The caret or the selection stands in these lines. */
  run(command: StateCommand, line = 1, lastLine = line) {
    const { doc } = this.state;
    // The selection reaches the end of the last line, as moving lines leaves out one where the
    // selection only touches the beginning.
    this.state = this.state.update({
      selection: EditorSelection.range(doc.line(line).to, doc.line(lastLine).to),
    }).state;
    command(this);
    return this;
  }
  replace(from: number, to: number, insert: string) {
    return this.change({ from, to, insert });
  }
  change(changes: ChangeSpec) {
    this.state = this.state.update({ changes }).state;
    return this;
  }
  /** As when the file has been changed on the disk. */
  load(text: string) {
    const form = textFormOf(text);
    const changes = { from: 0, to: this.state.doc.length, insert: shownText(text, form) };
    // Text and form come in one transaction: the field then takes this form instead of working one
    // out from the change.
    this.state = this.state.update({ changes, effects: changeTextForm.of(form) }).state;
    return this;
  }
}

// Places count in the shown text, where each break is one character: in the row with `replace(1,
// 3, '')`, that is the break after `a` and the letter `b`.
test.each<[string, string, (text: EditedText) => unknown, string]>([
  ['a last line without an end moves up', 'a\r\nb\nc', text => text.run(moveLineUp, 3), 'a\r\nc\nb'],
  ['a line moves with its end', 'a\r\nb\nc\n', text => text.run(moveLineUp, 2), 'b\na\r\nc\n'],
  ['lines move down', 'a\r\nb\nc\rd\n', text => text.run(moveLineDown, 1, 2), 'c\ra\r\nb\nd\n'],
  [
    'a new line ends as the one that it came from',
    'a\r\nb\n',
    text => text.run(insertNewlineAndIndent),
    'a\r\n\r\nb\n',
  ],
  ['a line goes with the break before it', 'a\r\nb\nc\n', text => text.replace(1, 3, ''), 'a\r\nc\n'],
  ['lines are joined', 'a\r\nb\nc\n', text => text.replace(1, 2, ''), 'ab\nc\n'],
  ['a line is pasted', 'a\r\nb\nc\n', text => text.replace(4, 4, 'x\r\ny\r\n'), 'a\r\nb\nx\ny\nc\n'],
  ['new text for all', 'a\r\nb\n', text => text.replace(0, 4, '').replace(0, 0, 'x\ny\n'), 'x\r\ny\r\n'],
  ['what parts two ends is deleted', 'a\rb\nc', text => text.replace(2, 3, ''), 'a\r\r\nc'],
])('line ends of two kinds: %s, and undoing brings back all', (_, before, edit, after) => {
  const text = new EditedText(before);
  expect(text.saved).toBe(before);
  edit(text);
  expect(text.saved).toBe(after);
  // `undo` answers false once nothing is left, so rows with two edits are taken back entirely,
  // too.
  while (undo(text));
  expect(text.saved).toBe(before);
});

test('whatever is done to the lines, each keeps its end', () => {
  let seed = 1;
  // The fixed seed makes a failure come again in the same round and step. The first value is
  // 48271, and 48271 % 6 is 1, so the first round has 7 lines.
  const below = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit;
  let names = 0;
  const name = () => `line ${++names}.`;
  const end = () => ['\n', '\r\n', '\r'][below(3)]!;
  type Line = [text: string, end: string];
  const joined = (lines: Line[]) => lines.flat().join('');
  /** Only the last line has no end; one that was the last takes that of the line which now is. */
  const ended = (lines: Line[], spare = lines.at(-1)![1]) =>
    lines.map(([text, end], index): Line => [text, index === lines.length - 1 ? '' : end || spare]);

  for (let round = 0; round < 200; round++) {
    let lines = ended(Array.from({ length: 6 + below(6) }, () => [name(), end()]));
    // Otherwise the first change would not know of two kinds.
    lines[0]![1] = '\r\n';
    lines[1]![1] = '\n';
    const text = new EditedText(joined(lines));
    const done: Line[][] = [];
    const undone: Line[][] = [];
    for (let step = 0; step < 30; step++) {
      const { doc } = text.state;
      // Never the last line: the steps below need a break after the chosen line, or a line under
      // it.
      const index = below(lines.length - 1);
      const line = doc.line(index + 1);
      const after = lines.slice();
      const added = name();
      const steps: Record<string, () => unknown> = {
        type() {
          after[index] = [added + after[index]![0], after[index]![1]];
          text.replace(line.from, line.from, added);
        },
        add() {
          after.splice(index + 1, 0, [added, after[index]![1]]);
          text.replace(line.to, line.to, `\n${added}`);
        },
        delete() {
          after.splice(index, 1);
          text.replace(line.from, line.to + 1, '');
        },
        join() {
          after.splice(index, 2, [after[index]![0] + after[index + 1]![0], after[index + 1]![1]]);
          text.replace(line.to, line.to + 1, '');
        },
        moveUp() {
          const last = index + 1 + below(lines.length - index - 1);
          after.splice(last, 0, ...after.splice(index, 1));
          text.run(moveLineUp, index + 2, last + 1);
        },
        moveDown() {
          const last = index + below(lines.length - index - 1);
          after.splice(index, 0, ...after.splice(last + 1, 1));
          text.run(moveLineDown, index + 1, last + 1);
        },
        drag() {
          const target = below(lines.length - 1);
          const { from } = doc.line(target + 1);
          const [moved] = after.splice(index, 1);
          // Taking the line out moves all behind it up by one, so a target further down is one
          // less.
          after.splice(target > index ? target - 1 : target, 0, moved!);
          text.change([
            { from: line.from, to: line.to + 1 },
            { from, insert: `${line.text}\n` },
          ]);
        },
        changeAll() {
          after.forEach((each, at) => (after[at] = [`${each[0]},`, each[1]]));
          text.change(after.map((_, at) => ({ from: doc.line(at + 1).to, insert: ',' })));
        },
        load() {
          after.splice(index, 1, [added, end()], [name(), end()]);
          text.load(joined(ended(after)));
        },
      };
      // Lines go only while there are more than four, so a round never runs out of them.
      const kinds = Object.keys(steps).filter(kind => lines.length > 4 || !/delete|join/.test(kind));
      const kind = ['undo', 'redo', ...kinds][below(kinds.length + 2)]!;
      if (kind === 'undo' || kind === 'redo') {
        const [from, to] = kind === 'undo' ? [done, undone] : [undone, done];
        if (from.length > 0) {
          to.push(lines);
          lines = from.pop()!;
        }
        // It also runs when the list is empty, and must then leave the text alone.
        (kind === 'undo' ? undo : redo)(text);
      } else {
        steps[kind]!();
        done.push(lines);
        undone.length = 0;
        lines = ended(after);
      }
      expect(text.saved, `${kind} at ${index}, round ${round}, step ${step}`).toBe(joined(lines));
    }
  }
});

test('a line found by another program is the same one here', () => {
  const lineNumbers = (text: string) => [1, 2, 3, 9].map(line => shownLineNumber(line, textFormOf(text)));
  expect(lineNumbers('a\nb\r\nc')).toEqual([1, 2, 3, 3]);
  expect(lineNumbers('10%\r20%\nb\nc')).toEqual([1, 3, 4, 4]);
});
