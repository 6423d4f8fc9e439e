/** An empty element with this class stands for text that is folded; the attribute "data-text" holds it. */
const FOLDED = '.folded-text';

/** The selected words, whole, whatever of them is folded in view. */
export const selectedText = (selection: Selection) => unfolded(selection, () => selection.toString());

/** While `read` runs, nothing of the selected text is folded. */
export function unfolded<Result>(selection: Selection, read: () => Result): Result {
  const places = [...document.querySelectorAll<HTMLElement>(FOLDED)].filter(place =>
    selection.containsNode(place),
  );
  for (const place of places) place.textContent = place.dataset.text!;
  try {
    return read();
  } finally {
    for (const place of places) place.textContent = '';
  }
}
