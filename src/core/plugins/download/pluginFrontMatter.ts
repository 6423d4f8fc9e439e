interface Field {
  /** One for each line, none of them empty. */
  texts: string[];
  /** Begun with ">" or "|": "#" and quotes are part of the text then. */
  isBlock: boolean;
}

const BLOCK_SIGN = /^[>|][-+]?$/;
const BYTE_ORDER_MARK = /^\uFEFF/;

/**
 * The fields at the top of a plugin's markdown file, by their name in lower case. Plugins are written for other tools,
 * so this reads what it can: a value of several lines becomes one line, and lists aren't read as such. Takes time in
 * proportion to the text whatever stands in it, since nobody has looked at it yet.
 */
export function frontMatter(markdown: string): Map<string, string> {
  const fields = new Map<string, Field>();
  let field: Field | undefined;
  for (const line of frontMatterLines(markdown)) {
    const [, key, rest] = /^["']?([\w-]+)["']?:([^]*)$/.exec(line) ?? [];
    if (key !== undefined) {
      const value = rest!.trim();
      field = { texts: [], isBlock: /^[>|]/.test(value) };
      addText(field, withoutComment(value));
      fields.set(key.toLowerCase(), field);
    } else if (field && /^\s/.test(line)) {
      const text = line.trim();
      addText(field, field.isBlock || isInsideQuotes(field) ? text : withoutComment(text));
    }
  }
  return new Map([...fields].map(([key, { texts }]) => [key, unquoted(texts.join(' '))]));
}

/** Whether the file asks for programs to be run while it is used, however that is written. */
export function declaresHooks(markdown: string): boolean {
  const lines = frontMatterLines(markdown);
  if (lines.some(line => /^["']?hooks["']?\s*:/i.test(line))) return true;
  return (
    (lines
      .find(line => line.trim())
      ?.trim()
      .startsWith('{') ??
      false) &&
    /hooks/i.test(lines.join('\n'))
  );
}

/** Without the indentation that all of it has. */
function frontMatterLines(markdown: string): string[] {
  const text = markdown.replace(BYTE_ORDER_MARK, '');
  const [opening] = /^---[ \t]*\r?\n/.exec(text) ?? [];
  if (!opening) return [];
  // The line break of the opening line may be the one before the closing line.
  const end = text.indexOf('\n---', opening.length - 1);
  if (end < opening.length) return [];
  const lines = text.slice(opening.length, end).split(/\r?\n/);
  const first = lines.find(line => /^ *[^\s#]/.test(line));
  const indentation = /^ */.exec(first ?? '')![0];
  return lines.map(line => (line.startsWith(indentation) ? line.slice(indentation.length) : line));
}

function addText(field: Field, text: string) {
  if (!text) return;
  if (field.texts.length === 1 && BLOCK_SIGN.test(field.texts[0]!)) field.texts = [];
  field.texts.push(text);
}

function isInsideQuotes({ texts }: Field) {
  const quote = texts[0]?.[0];
  if (quote !== '"' && quote !== "'") return false;
  const last = texts.at(-1)!;
  return !last.endsWith(quote) || (texts.length === 1 && last.length === 1);
}

/** The value is trimmed. */
function withoutComment(value: string): string {
  if (value.startsWith('#')) return '';
  const quote = value[0];
  if (quote === '"' || quote === "'") {
    const end = endOfQuoted(value, quote);
    return /^\s+#/.test(value.slice(end)) ? value.slice(0, end) : value;
  }
  for (let at = value.indexOf('#'); at > 0; at = value.indexOf('#', at + 1)) {
    if (/\s/.test(value[at - 1]!)) return value.slice(0, at).trimEnd();
  }
  return value;
}

/** Where the quoted text ends that the value begins with; its length when the closing quote is missing. */
function endOfQuoted(value: string, quote: string): number {
  for (let at = 1; at < value.length; at++) {
    if (quote === '"' && value[at] === '\\') at++;
    else if (value[at] === quote) {
      if (quote === '"' || value[at + 1] !== quote) return at + 1;
      at++;
    }
  }
  return value.length;
}

function unquoted(value: string): string {
  if (BLOCK_SIGN.test(value)) return '';
  const quote = value[0];
  if (value.length < 2 || !value.endsWith(quote!)) return value;
  const inner = value.slice(1, -1);
  if (quote === "'") return inner.replaceAll("''", "'");
  if (quote === '"')
    return inner.replace(/\\(["\\/nrt])/g, (_, sign: string) => (/[nrt]/.test(sign) ? ' ' : sign));
  return value;
}
