/** An empty element with this class stands for text that is folded; the attribute "data-text" holds it. */
const FOLDED = '.folded-text';
/** Of an item in a list: the letter that says what its icon does, for programs that don't get the icon. */
const SIGN = 'data-sign';

/** The selected words, whole, whatever of them is folded in view. */
export const selectedText = (selection: Selection) => unfolded(selection, () => selection.toString());

/** While `read` runs, nothing of the selected text is folded, and items have their signs. */
export function unfolded<Result>(selection: Selection, read: () => Result): Result {
  const places = [...document.querySelectorAll<HTMLElement>(FOLDED)].filter(place =>
    selection.containsNode(place),
  );
  for (const place of places) place.textContent = place.dataset.text!;
  const signs = signsOf(selection);
  // Where an item's first letter is the first that is selected, the selection has the sign as well.
  for (const { text, start, sign } of signs) text.insertData(start, sign);
  try {
    return read();
  } finally {
    for (const place of places) place.textContent = '';
    for (const { text, start, sign } of signs) text.deleteData(start, sign.length);
  }
}

function signsOf(selection: Selection) {
  const { commonAncestorContainer } = selection.getRangeAt(0);
  return [...document.querySelectorAll(`[${SIGN}]`)].flatMap(item => {
    // Whoever selects words of a single item wants only them.
    if (item.contains(commonAncestorContainer) || !selection.containsNode(item, true)) return [];
    const text = document.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode() as Text | null;
    if (!text) return [];
    return [{ text, start: text.data.search(/\S|$/), sign: `${item.getAttribute(SIGN)} ` }];
  });
}
