/** What HTML consists of. Text and values are as written, with their entities. */
export type HtmlPart =
  | { type: 'text'; text: string }
  | { type: 'start'; name: string; attribute(name: string): string | undefined }
  | { type: 'end'; name: string };

/** What is in them is no text. */
const silent =
  /^(?:script|style|svg|math|template|title|textarea|select|iframe|object|noembed|noframes|noscript)$/;

const part =
  /(?<text>[^<]+)|<!--[^]*?(?:-->|$)|<[!?][^>]*(?:>|$)|<(?<slash>\/?)(?<name>[a-z][a-z\d-]*)(?<attributes>(?:[^>"']|"[^"]*"|'[^']*')*)>|</giy;

/** Takes a time that grows with the length, whatever is written there. */
export function* readHtml(html: string): Generator<HtmlPart> {
  part.lastIndex = 0;
  let around = '';
  for (let at = 0; at < html.length;) {
    part.lastIndex = at;
    const found = part.exec(html)!;
    const { text, slash, attributes } = found.groups!;
    const name = found.groups!.name?.toLowerCase();
    at = part.lastIndex;
    if (name && around) {
      if (slash && name === around) around = '';
    } else if (name && silent.test(name)) {
      around = slash ? '' : name;
    } else if (name) {
      yield slash ? { type: 'end', name } : { type: 'start', name, attribute: attributeIn(attributes!) };
    } else if (!around && (text || found[0] === '<')) {
      // A tag without an end would be looked for again and again.
      const isTorn = !text && /[a-z/]/i.test(html[at] ?? '');
      if (isTorn) at = html.length;
      yield { type: 'text', text: isTorn ? html.slice(found.index) : found[0] };
    }
  }
}

const attributeIn = (attributes: string) => (name: string) => {
  for (const [, found, inDouble, inSingle, plain] of attributes.matchAll(
    /([^\s=>"'/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/g,
  )) {
    if (found!.toLowerCase() === name) return inDouble ?? inSingle ?? plain ?? '';
  }
  return undefined;
};
