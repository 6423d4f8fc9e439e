/** Characters, each counted as often as it may be drawn. A browser does that many within a moment. */
const MAX_DRAWN_LENGTH = 2_000_000;

/**
 * Whether a browser is sure to draw the picture soon. Parts that refer to other parts many times over, and those to
 * others again, would keep the window busy for years, though the file is small.
 */
export function isSoonDrawn(svg: string): boolean {
  const text = withoutEscapes(svg);
  // Text that is put together only while it is read, and pictures within the picture.
  if (/<!entity|\x1b/i.test(text) || /data:image\/svg/i.test(text.replace(/\s+/g, ''))) return false;
  const definitions = countById(text, /id\s*=\s*["']([^"']+)/gi);
  // These hold only colours, and may be used any number of times.
  const gradients = countById(text, /<(?:\w+:)?(?:linear|radial)gradient\s[^<>]*?\bid\s*=\s*["']([^"']+)/gi);
  const references = countById(text, /#([^"'()\s;<>]+)/g);
  let drawnLength = text.length;
  for (const [id, count] of references) {
    const isPart = definitions.has(id) && definitions.get(id) !== gradients.get(id);
    // At worst each part is in the one before it.
    if (isPart) drawnLength *= count;
  }
  return drawnLength <= MAX_DRAWN_LENGTH;
}

/** The same name can be written in several ways. */
function withoutEscapes(svg: string): string {
  const character = (code: number) => (code <= 0x10ffff ? String.fromCodePoint(code) : '');
  return svg
    .replace(/&#x([0-9a-f]+);/gi, (_, digits) => character(parseInt(digits, 16)))
    .replace(/&#(\d+);/g, (_, digits) => character(Number(digits)))
    .replace(/%([0-9a-f]{2})/gi, (_, digits) => character(parseInt(digits, 16)))
    .replace(/\\([0-9a-f]{1,6})\s?/gi, (_, digits) => character(parseInt(digits, 16)))
    .replaceAll('\\', '');
}

function countById(text: string, pattern: RegExp): Map<string, number> {
  const counts = new Map<string, number>();
  for (const [, id] of text.matchAll(pattern)) counts.set(id!, (counts.get(id!) ?? 0) + 1);
  return counts;
}
