import { existsSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import { compareNames } from '../../../protocol/values/nameOrder.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type {
  LinePreview,
  TextSearchFile,
  TextSearchResult,
} from '../../../protocol/workspace/workspaceFiles.ts';
import { inspectRipgrepBinary, startRipgrep } from '../../ripgrep.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { LineSplitter } from '../../tools/search/ripgrepSearch.ts';
import { toPosix } from '../../tools/toolPaths.ts';
import { findSearchRules } from '../files/generatedFolders.ts';

const MAX_MATCHES = 500;
const MAX_MATCHES_PER_FILE = 20;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_ERROR_CHARS = 2000;
const SORTED_SEARCH_LIMIT_MS = 500;
const PREVIEW_CHARS = 160;
/** A match further along the line than this would hardly be seen; the preview then starts shortly before it. */
const FAR_MATCH_CHARS = 96;
const CHARS_BEFORE_FAR_MATCH = 24;

/** The search under way. There is one at a time, whatever the workspace. */
let running: AbortController | undefined;

/** Finds a literal text. Small letters also stand for capitals unless the query holds a capital. */
export async function searchWorkspaceText(workspaceRoot: string, query: string): Promise<TextSearchResult> {
  running?.abort(new Error('Search was replaced by a newer one.'));
  running = undefined;
  if (!query.trim()) return new MatchCollector().result();
  const search = (running = new AbortController());
  try {
    const ripgrep = await inspectRipgrepBinary();
    search.signal.throwIfAborted();
    if (!ripgrep) throw searchError('ripgrep is missing');
    const args = await textSearchArgs(workspaceRoot, query);
    search.signal.throwIfAborted();
    const find = (signal: AbortSignal, options: string[] = []) =>
      collectMatches(ripgrep.path, workspaceRoot, [...options, ...args], signal);
    const found = await find(search.signal);
    if (found.matchCount < MAX_MATCHES) return found;
    // Which matches came first was chance. Mostly as many are found quickly in order, too.
    const limited = signalWithTimeout(search.signal, SORTED_SEARCH_LIMIT_MS);
    try {
      return await find(limited, ['--sort', 'path']);
    } catch (error) {
      if (search.signal.aborted || error !== limited.reason) throw error;
      return found;
    }
  } finally {
    if (running === search) running = undefined;
  }
}

export async function textSearchArgs(workspaceRoot: string, query: string): Promise<string[]> {
  const { leftOut, options } = await findSearchRules(workspaceRoot);
  return [
    '--json',
    '--fixed-strings',
    '--smart-case',
    '--hidden',
    ...options,
    // One more than are kept, which tells that there are more.
    '--max-count',
    String(MAX_MATCHES_PER_FILE + 1),
    '--max-columns',
    '400',
    '--max-columns-preview',
    '--max-filesize',
    '2M',
    ...[...leftOut, '.git'].flatMap(folder => ['--glob', `!**/${folder}/**`]),
    '--',
    query,
    '.',
  ];
}

function collectMatches(
  ripgrepPath: string,
  workspaceRoot: string,
  args: string[],
  signal: AbortSignal,
): Promise<TextSearchResult> {
  return new Promise((resolve, reject) => {
    const child = startRipgrep(ripgrepPath, args, workspaceRoot);
    const collector = new MatchCollector();
    const decoder = new StringDecoder('utf8');
    let hasEnough = false;
    let receivedBytes = 0;
    let errors = '';

    const stop = () => {
      child.stdout.removeAllListeners('data').resume();
      child.kill();
    };
    const finish = () => {
      hasEnough = true;
      stop();
      resolve(collector.result());
    };
    const replace = () => {
      stop();
      reject(signal.reason);
    };
    signal.addEventListener('abort', replace, { once: true });

    const lines = new LineSplitter(line => {
      if (!hasEnough && !collector.add(line)) finish();
    });
    child.stdout.on('data', (chunk: Buffer) => {
      receivedBytes += chunk.length;
      lines.push(decoder.write(chunk));
      if (!hasEnough && receivedBytes > MAX_OUTPUT_BYTES) {
        collector.truncated = true;
        finish();
      }
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (errors.length < MAX_ERROR_CHARS) errors += text;
    });
    child.once('error', error => {
      // The system reports a missing folder as if the program were missing.
      reject(searchError(existsSync(workspaceRoot) ? error.message : `there is no folder ${workspaceRoot}`));
    });
    child.once('close', (code, endSignal) => {
      signal.removeEventListener('abort', replace);
      if (hasEnough) return;
      if (endSignal) return reject(new Error('Search was replaced by a newer one.'));
      // 2 means that some files could not be read; what the others hold is still good.
      if (code !== 0 && code !== 1 && code !== 2) {
        return reject(searchError(errors.trim().split(/\r?\n/)[0] || `ripgrep exited with ${code}`));
      }
      lines.end(decoder.end());
      resolve(collector.result());
    });
  });
}

const searchError = (reason: string) => new Error(`Could not search files: ${reason}`);

/** Makes the result of what ripgrep prints with "--json". */
class MatchCollector {
  truncated = false;
  #matchCount = 0;
  readonly #fileByPath = new Map<string, TextSearchFile>();

  /** Takes one line of the output; false once no more can be kept. */
  add(line: string): boolean {
    if (!line.startsWith('{"type":"match"')) return true;
    if (this.#matchCount === MAX_MATCHES) {
      this.truncated = true;
      return false;
    }
    const { path, lines, line_number, submatches } = parseMatch(line);
    // A path that is not UTF-8 has no text; nobody could open it by that.
    if (typeof path?.text !== 'string' || typeof line_number !== 'number') return true;

    const relativePath = toPosix(path.text).replace(/^\.\//, '');
    let file = this.#fileByPath.get(relativePath);
    if (file?.matches.length === MAX_MATCHES_PER_FILE) {
      this.truncated = true;
      return true;
    }
    if (!file) this.#fileByPath.set(relativePath, (file = { relativePath, matches: [] }));
    const found = Array.isArray(submatches) ? submatches : [];
    const preview =
      typeof lines?.bytes === 'string'
        ? previewBytes(Buffer.from(lines.bytes, 'base64'), found)
        : previewLine(typeof lines?.text === 'string' ? lines.text : '', found);
    file.matches.push({ line: line_number, ...preview });
    this.#matchCount++;
    return true;
  }

  result(): TextSearchResult {
    return {
      files: [...this.#fileByPath.values()].sort((left, right) =>
        compareNames(left.relativePath, right.relativePath),
      ),
      matchCount: this.#matchCount,
      fileCount: this.#fileByPath.size,
      truncated: this.truncated,
    };
  }
}

function parseMatch(line: string): Record<string, any> {
  try {
    const { data } = JSON.parse(line);
    return isObject(data) ? data : {};
  } catch {
    return {};
  }
}

/** For a line that is not valid UTF-8. What can't be shown becomes a replacement character, which takes more bytes. */
function previewBytes(line: Buffer, submatches: { start?: unknown; end?: unknown }[]): LinePreview {
  const place = (byte: unknown) =>
    typeof byte === 'number' ? Buffer.byteLength(line.toString('utf8', 0, byte)) : byte;
  return previewLine(
    line.toString(),
    submatches.map(({ start, end }) => ({ start: place(start), end: place(end) })),
  );
}

/** A short piece of a line that shows what matched. The submatches tell bytes of the line's UTF-8 form. */
export function previewLine(raw: string, submatches: { start?: unknown; end?: unknown }[]): LinePreview {
  const line = raw.replace(/\r?\n$/, '');
  const charAt = charPositions(line);
  const indentation = line.length - line.trimStart().length;
  let windowStart = indentation;
  const found: [number, number][] = [];
  for (const { start, end } of submatches) {
    if (typeof start !== 'number' || typeof end !== 'number') continue;
    const first = charAt(start);
    if (found.length === 0 && first - indentation > FAR_MATCH_CHARS) {
      windowStart = first - CHARS_BEFORE_FAR_MATCH;
      if (isSecondHalf(line, windowStart)) windowStart++;
    }
    if (first - windowStart >= PREVIEW_CHARS) break;
    found.push([first, charAt(end)]);
  }

  let windowEnd = windowStart + PREVIEW_CHARS;
  if (isSecondHalf(line, windowEnd)) windowEnd--;
  const text = line.slice(windowStart, windowEnd);
  const ellipsis = windowStart > indentation ? '…' : '';
  const ranges = found
    .map(([start, end]) => [start - windowStart, Math.min(end - windowStart, text.length)])
    .filter(([start, end]) => start >= 0 && end > start)
    .map(([start, end]): [number, number] => [start + ellipsis.length, end + ellipsis.length]);
  return { text: (ellipsis + text).trimEnd(), ranges };
}

/** Answers the character at a byte of the UTF-8 form. Goes on from the last answer, as matches come in order. */
function charPositions(line: string): (byte: number) => number {
  let position = 0;
  let bytes = 0;
  return byte => {
    if (byte < bytes) position = bytes = 0;
    while (bytes < byte && position < line.length) {
      const code = line.codePointAt(position)!;
      bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
      position += code < 0x10000 ? 1 : 2;
    }
    return position;
  };
}

/** Whether a cut here would split a character that takes two units. */
function isSecondHalf(text: string, position: number): boolean {
  return /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(position - 1, position + 1));
}
