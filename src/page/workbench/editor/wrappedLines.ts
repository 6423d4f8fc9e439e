import { StateField, type Text } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** No paragraph, but a picture that is written out as data: it would take up many screens. */
const TOO_LONG_TO_WRAP = 5000;

/** For prose: its paragraphs are lines that end far outside of the view. */
export const wrappedLines = StateField.define<boolean>({
  create: ({ doc }) => !hasTooLongLine(doc),
  update(wraps, { docChanged, changes, newDoc }) {
    if (!docChanged) return wraps;
    if (!wraps) return !hasTooLongLine(newDoc);
    // A paragraph that grows by typing stays as its writer sees it.
    let isTooLong = false;
    changes.iterChanges((_fromA, _toA, _fromB, _toB, inserted) => {
      isTooLong ||= hasTooLongLine(inserted);
    });
    return !isTooLong;
  },
  provide: field =>
    // As `EditorView.lineWrapping` does it, which is for good.
    EditorView.contentAttributes.from(field, wraps => ({ class: wraps ? 'cm-lineWrapping' : '' })),
});

function hasTooLongLine(text: Text) {
  for (const line of text.iterLines()) if (line.length >= TOO_LONG_TO_WRAP) return true;
  return false;
}
