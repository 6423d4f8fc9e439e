import type { LibraryKind } from '../../protocol/settings/settingsRequests.ts';
import { shortened } from '../../protocol/values/values.ts';
import {
  readWholeValue,
  splitFrontMatter,
  unquote,
  type FrontMatterEntry,
} from '../../protocol/values/frontMatter.ts';

const MAX_DERIVED_DESCRIPTION_LENGTH = 180;

type MetaValue = string | number | boolean | null;

export interface ItemText {
  /** The values of its front matter; the last one when a key is repeated. */
  meta: Map<string, MetaValue>;
  /** Everything below the front matter, trimmed. */
  body: string;
}

interface NewItemText {
  kind: LibraryKind;
  name: string;
  enabled: boolean;
  /** Only commands take it from here; a skill's stands in its content. */
  description?: string;
  content: string;
}

export function parseItem(text: string): ItemText {
  const { entries, body } = splitFrontMatter(text);
  const fields = (entries ?? []).flatMap(entry =>
    entry.key === undefined ? [] : [[entry.key, parseMetaValue(entry)] as const],
  );
  return { meta: new Map(fields), body: body.trim() };
}

/**
 * The file's new text. `present` is what the file holds now: the content of a rule or command comes without its front
 * matter, and what users have written there by hand stays.
 */
export function buildItemMarkdown(item: NewItemText, present = ''): string {
  const { kind } = item;
  // Front matter below a blank line would be none, and a second one would be put above it.
  const content = kind === 'skills' ? item.content.trimStart() : item.content;
  const presentItem = parseItem(present);
  // Such a body begins with a line of dashes itself, and what follows isn't front matter of the content.
  const isAllBody = kind !== 'skills' && splitFrontMatter(presentItem.body).entries !== null;
  const { meta, body } = isAllBody ? { meta: new Map(), body: content.trim() } : parseItem(content);
  const lines =
    kind === 'skills'
      ? skillLines({ ...item, content }, body)
      : ruleOrCommandLines(item, present, textOf(meta) ?? textOf(presentItem.meta));
  const text = [
    '---',
    ...lines,
    '---',
    '',
    body === presentItem.body ? indentedBody(present) : body,
    '',
  ].join('\n');
  return hasOnlyCrLf(present) ? text.replace(/\r?\n/g, '\r\n') : text;
}

/** The same text with the item switched on or off; all else stays as its author wrote it. */
export function switchItemText(text: string, enabled: boolean): string {
  const isDone = (candidate: string) => (parseItem(candidate).meta.get('enabled') !== false) === enabled;
  if (isDone(text)) return text;
  const lineEnd = hasOnlyCrLf(text) ? '\r\n' : '\n';
  const field = `enabled: ${enabled}`;
  if (!splitFrontMatter(text).entries) return ['---', field, '---', '', text].join(lineEnd);

  const lines = text.split(/(?<=\n)/);
  const end = lines.findIndex((line, index) => index > 1 && line.startsWith('---'));
  for (let index = end - 1; index > 0; index--) {
    const [, indentation] = /^(\s*)enabled\s*:/.exec(lines[index]!) ?? [];
    if (indentation === undefined) continue;
    const switched = lines.with(index, indentation + field + lineEnd).join('');
    // Another one may belong to a field that has fields of its own.
    if (isDone(switched)) return switched;
  }
  const indentations = lines.slice(1, end).flatMap(line => (line.trim() ? [line.search(/\S/)] : []));
  const indentation = ' '.repeat(indentations.length > 0 ? Math.min(...indentations) : 0);
  return lines.toSpliced(end, 0, indentation + field + lineEnd).join('');
}

/** A body may begin with a block of code, which is one by its indentation. */
function indentedBody(text: string) {
  return splitFrontMatter(text)
    .body.replace(/^(\s*\n)+/, '')
    .trimEnd();
}

/** So does a file that an editor on Windows wrote; a text field on the page gives back plain line feeds. */
function hasOnlyCrLf(text: string) {
  return text.includes('\r\n') && !/(^|[^\r])\n/.test(text);
}

function ruleOrCommandLines(
  { kind, name, enabled, description }: NewItemText,
  present: string,
  knownDescription: string | undefined,
) {
  const lines = [`name: ${quoteYamlString(name)}`, `enabled: ${enabled}`];
  const written = ['name', 'enabled'];
  if (kind === 'commands') {
    const text = description?.trim() ?? knownDescription;
    if (text) lines.push(`description: ${quoteYamlString(text)}`);
    // One that is no text, such as a number, stays as it was written.
    if (text !== undefined) written.push('description');
  }
  const others = (splitFrontMatter(present).entries ?? []).filter(({ key }) => !written.includes(key ?? ''));
  return [...lines, ...others.flatMap(entry => entry.lines)];
}

function skillLines({ name, enabled, content }: NewItemText, body: string) {
  const { entries } = splitFrontMatter(content);
  const description = textOf(parseItem(content).meta) || deriveSkillDescription(name, body);
  const own = [
    ['name', `name: ${quoteYamlString(name)}`],
    ['enabled', `enabled: ${enabled}`],
    ['description', `description: ${quoteYamlString(description)}`],
  ] as const;
  // A repeated key keeps its first place and its last value. Lines that are no fields are keyed by their number.
  const linesByKey = new Map<string | number, string[]>(
    (entries ?? []).map((entry, index) => [entry.key ?? index, formatEntry(entry)]),
  );
  for (const [key, line] of own) linesByKey.set(key, [line]);
  return [...linesByKey.values()].flat();
}

/** What can't be told as one text, or would change in double quotes, stays as it was written. */
function formatEntry(entry: FrontMatterEntry): string[] {
  const { key, value, lines } = entry;
  const isPlain = key !== undefined && lines.length === 1 && !/^($|[[{>|]|'.*(\\|''))|\s#/.test(value);
  const parsed = parseMetaValue(entry);
  if (!isPlain || !Number.isNaN(Number(value))) return lines;
  return [`${key}: ${typeof parsed === 'string' ? quoteYamlString(parsed) : parsed}`];
}

function parseMetaValue(entry: FrontMatterEntry): MetaValue {
  const { text, isBlock } = readWholeValue(entry);
  if (isBlock) return text;
  if (text === 'true' || text === 'false') return text === 'true';
  if (text === 'null') return null;
  if (/^-?\d+(\.\d+)?$/.test(text)) return Number(text);
  return unquote(text);
}

function quoteYamlString(text: string) {
  return JSON.stringify(text.trim());
}

function textOf(meta: ItemText['meta']): string | undefined {
  const description = meta.get('description');
  return typeof description === 'string' ? description.trim() : undefined;
}

function deriveSkillDescription(name: string, body: string): string {
  const line = body
    .split(/\r?\n/)
    .map(each => each.trim())
    .find(each => each && !/^[#*-]/.test(each));
  if (!line) return `Skill instructions for ${name.trim() || 'this skill'}.`;
  return shortened(line, MAX_DERIVED_DESCRIPTION_LENGTH);
}
