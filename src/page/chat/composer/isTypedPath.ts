/** Whether a word of the path begins as what was typed. */
export function isTypedPath(path: string, query: string): boolean {
  const [text, wanted] = [path, query].map(each => each.toLowerCase().normalize()) as [string, string];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (at === 0 || !/[\p{L}\p{M}\p{N}]/u.test(text[at - 1]!)) return true;
  }
  return false;
}
