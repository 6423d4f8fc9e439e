/** What a reference in a snapshot stands for. Role and name tell whether the element is still the same. */
export interface ElementTarget {
  /** The element's number in the page's DevTools Protocol, which lasts as long as the element. */
  nodeId: number;
  role: string;
  name: string;
}
