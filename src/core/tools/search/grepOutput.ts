import { resolve } from 'node:path';
import { cutText, isFilledText, textOf } from '../../../protocol/values/values.ts';
import { sortPaths, toWorkspaceRelativePath } from '../toolPaths.ts';

/** As the model wrote them; nothing about them is certain. */
export interface GrepToolArgs {
  pattern?: unknown;
  path?: unknown;
  paths?: unknown;
  /** "content" when missing, "files_with_matches" or "count". */
  output_mode?: unknown;
  '-i'?: unknown;
  '-A'?: unknown;
  '-B'?: unknown;
  '-C'?: unknown;
  multiline?: unknown;
  glob?: unknown;
  type?: unknown;
  head_limit?: unknown;
  offset?: unknown;
}

export interface GrepToolResult extends Partial<LimitedRows> {
  /** The rows, one a line. */
  output: string;
  pattern: string;
  /** The places that were searched, as the model named them. */
  path: string;
  error?: string;
  /** Names what had to be left out. */
  note?: string;
  engine?: 'ovsearch' | 'ripgrep' | 'legacy_js';
  rg_source?: 'bundled' | 'path';
}

const OUTPUT_MODES = ['content', 'files_with_matches', 'count'];

/** An answer without rows would else read as if nothing was found. */
export function answerToMistake({ pattern, output_mode }: GrepToolArgs): GrepToolResult | undefined {
  const answer = (note: string) => ({ output: '', pattern: textOf(pattern), path: '.', note });
  if (!isFilledText(pattern)) return answer('Nothing was searched: pattern is missing.');
  if (!isFilledText(output_mode) || OUTPUT_MODES.includes(output_mode)) return undefined;
  return answer(`Nothing was searched: output_mode must be one of ${OUTPUT_MODES.join(', ')}.`);
}

interface LimitedRows {
  /** Only when it left something out. */
  applied_limit?: number;
  applied_offset?: number;
  truncated?: true;
}

const DEFAULT_HEAD_LIMIT = 250;
const MAX_ROW_CHARS = 500;
const MAX_OUTPUT_CHARS = 20_000;
const ROW_CUT = ' ... [line truncated]';
const OUTPUT_CUT = '\n... [grep output truncated to 20000 chars]';

/** From this number of rows on, more of them can't change what the model gets. */
export function countOfRowsThatMatter({ head_limit, offset }: GrepToolArgs): number {
  const limit = headLimit(head_limit);
  // Without a limit the characters decide, and each row takes two of them or more.
  return rowsToSkip(offset) + (limit > 0 ? limit : MAX_OUTPUT_CHARS / 2) + 1;
}

export function formatLimitedGrepOutput(
  allRows: string[],
  { head_limit, offset }: GrepToolArgs,
): LimitedRows & { output: string } {
  const { rows, ...limited } = applyGrepHeadLimit(allRows, { head_limit, offset });
  const isCut = rows.some(row => row.length > MAX_ROW_CHARS);
  const output = rows
    .map(row => (row.length > MAX_ROW_CHARS ? cutText(row, MAX_ROW_CHARS - ROW_CUT.length) + ROW_CUT : row))
    .join('\n');
  if (output.length <= MAX_OUTPUT_CHARS) return { output, ...limited, ...(isCut && { truncated: true }) };
  const kept = cutText(output, MAX_OUTPUT_CHARS - OUTPUT_CUT.length).trimEnd();
  return { output: kept + OUTPUT_CUT, ...limited, truncated: true };
}

export function applyGrepHeadLimit(
  allRows: string[],
  { head_limit, offset }: GrepToolArgs,
): LimitedRows & { rows: string[] } {
  const limit = headLimit(head_limit);
  const skipped = rowsToSkip(offset);
  const applied = skipped > 0 ? { applied_offset: skipped } : {};
  const rows = allRows.slice(skipped);
  if (limit <= 0 || rows.length <= limit) return { rows, ...applied };
  return { rows: rows.slice(0, limit), applied_limit: limit, ...applied, truncated: true };
}

function headLimit(value: unknown): number {
  return typeof value === 'number' ? Math.trunc(value) : DEFAULT_HEAD_LIMIT;
}

function rowsToSkip(offset: unknown): number {
  return typeof offset === 'number' ? Math.max(Math.trunc(offset), 0) : 0;
}

/** With "/" between the names; the whole path when it lies outside the workspace. */
export function formatPath(path: string, workspaceRoot: string): string {
  return toWorkspaceRelativePath(workspaceRoot, path) ?? path;
}

function formatContentRow(path: string, line: number, text: string, isMatch: boolean): string {
  const sign = isMatch ? ':' : '-';
  const row = `${path}${sign}${line}${sign}${text}`;
  if (row.length <= MAX_ROW_CHARS) return row;
  // Enough to see later that it was too long. As a copy, or the short text would keep the long one in memory.
  return Buffer.from(row.slice(0, MAX_ROW_CHARS + 1), 'utf16le').toString('utf16le');
}

function parseEvent(line: string): { type?: string; data?: any } {
  try {
    return JSON.parse(line);
  } catch {
    // One damaged line says nothing about the others.
    return {};
  }
}

/** Makes rows of what ripgrep prints: paths when it lists files, else events, those of a file always together. */
export class GrepRows {
  /** By the file's path as shown. */
  readonly rowsByFile = new Map<string, string[]>();
  count = 0;

  readonly #outputMode: string;
  readonly #workspaceRoot: string;
  readonly #isIgnored: (relativePath: string) => boolean;
  /** Null while nothing about the file is wanted. */
  #file: string | null = null;
  #matchCount = 0;

  constructor(outputMode: string, workspaceRoot: string, isIgnored: (relativePath: string) => boolean) {
    this.#outputMode = outputMode;
    this.#workspaceRoot = workspaceRoot;
    this.#isIgnored = isIgnored;
  }

  /** Sorted by file, so that the same search gives the same rows again. */
  all(): string[] {
    return sortPaths(this.rowsByFile.keys()).flatMap(file => this.rowsByFile.get(file)!);
  }

  readLine(line: string): void {
    if (!line) return;
    if (this.#outputMode === 'files_with_matches') {
      const file = this.#wantedFile(line);
      if (file !== null) this.#add(file, file);
      return;
    }
    // Lock files and the like can match a million times; their events aren't worth parsing.
    if (this.#file === null && !line.startsWith('{"type":"begin"')) return;
    const { type, data } = parseEvent(line);
    if (type === 'begin') {
      // A name that isn't valid text has no "text"; nobody could open the file by what we'd show.
      this.#file = data.path?.text ? this.#wantedFile(data.path.text) : null;
      this.#matchCount = 0;
    } else if (type === 'match' || type === 'context') {
      this.#readEvent(this.#file!, type === 'match', data);
    }
  }

  #readEvent(file: string, isMatch: boolean, { lines, line_number: firstLine, submatches }: any) {
    if (this.#outputMode === 'count') {
      this.#matchCount += Math.max(submatches.length, 1);
      const row = `${file}:${this.#matchCount}`;
      const rows = this.rowsByFile.get(file);
      if (rows) rows[0] = row;
      else this.#add(file, row);
    } else if (this.#outputMode === 'content') {
      const text: string = lines.text ?? Buffer.from(lines.bytes, 'base64').toString();
      const texts = text.replaceAll('\r', '').replace(/\n$/, '').split('\n');
      for (const [index, line] of texts.entries()) {
        this.#add(file, formatContentRow(file, firstLine + index, line, isMatch));
      }
    }
  }

  /** Null for an ignored file, and for one that we know already because searched folders overlap. */
  #wantedFile(path: string): string | null {
    const fullPath = resolve(this.#workspaceRoot, path);
    const relativePath = toWorkspaceRelativePath(this.#workspaceRoot, fullPath);
    if (relativePath !== null && this.#isIgnored(relativePath)) return null;
    const file = relativePath ?? fullPath;
    return this.rowsByFile.has(file) ? null : file;
  }

  #add(file: string, row: string) {
    const rows = this.rowsByFile.get(file);
    if (rows) rows.push(row);
    else this.rowsByFile.set(file, [row]);
    this.count++;
  }
}
