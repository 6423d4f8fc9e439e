/** One field of the block at the top of a markdown file. */
export interface FrontMatterEntry {
  /** None for a comment, or another line that is no field. */
  key?: string;
  /** What stands behind the colon. */
  value: string;
  /** The whole of it as written, with the lines that continue it. */
  lines: string[];
}

interface MarkdownParts {
  /** Null for a text without such a block. */
  entries: FrontMatterEntry[] | null;
  body: string;
}

/** Not all of YAML: whatever isn't understood stays as lines, so that a rewritten file can keep it. */
export function splitFrontMatter(text: string): MarkdownParts {
  const [whole, block] = /^---\r?\n(?!---)([\s\S]*?)\r?\n---(?:\r?\n)?/.exec(text) ?? [];
  if (whole === undefined) return { entries: null, body: text };
  const entries = parseEntries(block!);
  // Text may stand between two such lines, too: its headings look like comments, and it may have colons.
  const hasField = entries.some(({ key }) => key !== undefined && !/\s/.test(key));
  if (entries.length > 0 && !hasField) return { entries: null, body: text };
  return { entries, body: text.slice(whole.length) };
}

/** The text of a value that may go on in the lines below it. `isBlock` tells that quotes in it are part of it. */
export function readWholeValue(entry: FrontMatterEntry): { text: string; isBlock: boolean } {
  const { lines } = entry;
  const value = withoutComment(entry.value);
  const below = lines
    .slice(1)
    .map(line => line.trim())
    .filter(Boolean);
  if (/^[>|][+-]?$/.test(value)) return { text: below.join(' '), isBlock: true };
  const isList = below[0]?.startsWith('- ');
  return { text: isList ? value : [value, ...below].join(' ').trim(), isBlock: false };
}

/** A sign with a word right behind it, such as "#12", is taken for text. */
function withoutComment(value: string): string {
  const [quoted] = /^("(\\.|[^"\\])*"|'(''|[^'])*'|true|false)(?=\s+#)/.exec(value) ?? [];
  if (quoted !== undefined) return quoted;
  return /^["']/.test(value) ? value : value.replace(/\s+#(\s.*)?$/, '');
}

/** The text of a value, whatever quotes stand around it. */
export function readTextValue(entry: FrontMatterEntry): string {
  const { text, isBlock } = readWholeValue(entry);
  return isBlock ? text : unquote(text);
}

/** Reads what stands between quotes as it was meant. */
export function unquote(text: string): string {
  const [, quote, quoted] = /^(["'])([\s\S]*)\1$/.exec(text) ?? [];
  if (quoted === undefined) return text;
  if (quote === "'") return unescapeQuoted(quoted).replaceAll("''", "'");
  return parseJsonString(text) ?? unescapeQuoted(quoted);
}

function parseJsonString(text: string): string | null {
  try {
    return JSON.parse(text);
  } catch {
    // Written by hand, such as a Windows path between double quotes.
    return null;
  }
}

function unescapeQuoted(text: string) {
  return text.replaceAll('\\n', '\n').replaceAll('\\"', '"');
}

function parseEntries(block: string): FrontMatterEntry[] {
  const entries: FrontMatterEntry[] = [];
  let indentation = 0;
  let blankLines: string[] = [];
  for (const line of block.split(/\r?\n/)) {
    const text = line.trim();
    if (!text) {
      blankLines.push('');
      continue;
    }
    const ownIndentation = line.search(/\S/);
    const above = entries.at(-1);
    const isListItem = text === '-' || text.startsWith('- ');
    if (above && (ownIndentation > indentation || (ownIndentation === indentation && isListItem))) {
      above.lines.push(...blankLines, line.slice(indentation));
    } else {
      indentation = ownIndentation;
      entries.push({ ...readField(text), lines: [line.slice(indentation).trimEnd()] });
    }
    blankLines = [];
  }
  return entries;
}

function readField(text: string): Pick<FrontMatterEntry, 'key' | 'value'> {
  const colon = text.indexOf(':');
  if (/^(#|- )/.test(text) || colon < 1) return { value: '' };
  return { key: text.slice(0, colon).trim(), value: text.slice(colon + 1).trim() };
}
