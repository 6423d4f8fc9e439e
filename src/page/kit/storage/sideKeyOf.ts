/** What the page stores of a side chat begins with this. */
export function sideKeyOf(parentId: string, child: string): string {
  return child === 'side-chat' ? `side-chat:${parentId}` : `side-chat:${parentId}:${child}`;
}
