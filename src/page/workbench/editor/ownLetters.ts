import { EditorView } from '@codemirror/view';

/**
 * The browser has one list of all that it has written in the page, and undoes the last of it wherever the keyboard is: in a
 * message, Ctrl+Z would take lines out of the file. So what is typed here comes into the text without the browser, whose
 * list goes on with the other fields.
 */
export const ownLetters = EditorView.domEventHandlers({
  beforeinput({ data, inputType, isComposing, isTrusted }, view) {
    const { contentDOM, root, state } = view;
    if (inputType.startsWith('history') && root.activeElement !== contentDOM) {
      // Input methods still write through the browser. It forgets what it has written in an element that leaves the page,
      // and the next press reaches what was written before.
      contentDOM.replaceWith(contentDOM);
      return true;
    }
    if (inputType !== 'insertText' || !data || isComposing || view.compositionStarted) return false;
    // What was typed before the file was there may come while the keyboard is elsewhere.
    if (isTrusted && !knowsSelection(view)) return false;
    const { from, to } = state.selection.main;
    const typed = state.update(state.replaceSelection(data), {
      userEvent: 'input.type',
      scrollIntoView: true,
    });
    // These close brackets, for one. The editor gives them what it reads from the page in the same way.
    const handlers = state.facet(EditorView.inputHandler);
    if (!handlers.some(handle => handle(view, from, to, data, () => typed))) view.dispatch(typed);
    return true;
  },
});

/** Some systems select the letter before the caret, to put another in its place. Only the browser can tell what becomes of
 *  it, and the editor reads that from the page. */
function knowsSelection(view: EditorView) {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!;
  const { anchor, head } = view.state.selection.main;
  return (
    view.posAtDOM(anchorNode!, anchorOffset) === anchor && view.posAtDOM(focusNode!, focusOffset) === head
  );
}
