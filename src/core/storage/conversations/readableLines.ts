/** A program's answer on one line can't be read in parts. */
const LONGEST_LINE = 1000;
/** What lies deeper stays on the line: an answer may consist of brackets. */
const DEEPEST_INDENT = 20;

/** Gives a JSON text with long lines a line for each value. Long texts inside stand below it with lines of their own, as
 *  they were before they were put into JSON. Every other text stays as it is. */
export function withReadableLines(text: string): { text: string; hasTextsBelow: boolean } {
  if (longestLineOf(text) <= LONGEST_LINE || !isJson(text)) return { text, hasTextsBelow: false };
  const textsBelow: string[] = [];
  const json = layOut(text, textsBelow);
  const below = textsBelow.map((each, index) => `\n\n--- text ${index + 1} ---\n${each}`);
  return { text: json + below.join(''), hasTextsBelow: below.length > 0 };
}

export function longestLineOf(text: string): number {
  let longest = 0;
  for (let start = 0; start <= text.length;) {
    const found = text.indexOf('\n', start);
    const end = found < 0 ? text.length : found;
    longest = Math.max(longest, end - start);
    start = end + 1;
  }
  return longest;
}

function isJson(text: string): boolean {
  if (!/^\s*[[{]/.test(text)) return false;
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** Sign by sign: parsed and written anew, long numbers would be others. */
function layOut(json: string, textsBelow: string[]): string {
  const parts: string[] = [];
  let depth = 0;
  const breakLine = () => {
    if (depth <= DEEPEST_INDENT) parts.push('\n', '  '.repeat(depth));
  };
  const tokens = /[^\s"[\]{},:]+|["[\]{},:]/g;
  let last = '';
  for (let found = tokens.exec(json); found; found = tokens.exec(json)) {
    const [token] = found;
    const closes = token === '}' || token === ']';
    if (closes) depth--;
    if (closes ? last !== '{' && last !== '[' : last === '{' || last === '[') breakLine();
    if (token === '"') {
      tokens.lastIndex = endOfString(json, found.index);
      parts.push(layOutString(json.slice(found.index, tokens.lastIndex), textsBelow));
    } else parts.push(token);
    if (token === '{' || token === '[') depth++;
    if (token === ',') breakLine();
    if (token === ':') parts.push(' ');
    last = token;
  }
  return parts.join('');
}

function endOfString(json: string, start: number): number {
  let end = start + 1;
  while (json[end] !== '"') end += json[end] === '\\' ? 2 : 1;
  return end + 1;
}

function layOutString(quoted: string, textsBelow: string[]): string {
  if (quoted.length <= LONGEST_LINE) return quoted;
  const text: string = JSON.parse(quoted);
  const isInside = isJson(text);
  if (!isInside && !text.includes('\n')) return quoted;
  const index = textsBelow.push('') - 1;
  textsBelow[index] = isInside ? layOut(text, textsBelow) : text;
  return `"(text ${index + 1} below)"`;
}
