import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { MAX_READ_FILE_CHARS } from '../../storage/conversations/toolOutputs.ts';
import { readImageFile } from './readImageFile.ts';
import { seeFile, type Show } from './seenFiles.ts';
import { findToolPath } from '../toolPaths.ts';

const BLOCK_BYTES = 1024 * 1024;
/** Some files that the system makes up, like /proc/kmsg, would wait for more to come, and quitting for them. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

interface ReadFileResult {
  content: string;
  images?: InlineImage[];
}

/** The tool "read_file": a text with numbered lines, or a picture. Trouble with the file is told as content. */
export async function readFileHandler(
  args: any,
  workspaceRoot: string,
  sessionId?: string,
  stopSignal?: AbortSignal,
): Promise<ReadFileResult> {
  const { target_file, offset, limit } = Object(args);
  if (typeof target_file !== 'string') throw new Error('target_file is required');
  try {
    const path = await findToolPath(workspaceRoot, target_file);
    return await seeFile(sessionId, path, async showPart => {
      const show: Show = (start, end) => {
        // The agent has been told by then that it gets no answer.
        if (!stopSignal?.aborted) showPart(start, end);
      };
      const image = await readImageFile(path);
      if (image) {
        show(0, Infinity);
        return image;
      }
      return { content: await extractTextFromFile(path, numberOr(1, offset), numberOr(0, limit), show) };
    });
  } catch (error) {
    if (isMissingFileError(error)) return { content: 'File not found.' };
    return { content: `Error reading file: ${(error as Error).message || 'Unknown error'}` };
  }
}

/** The lines from `offset` on, the first being 1; all of them unless `limit` is above 0. */
async function extractTextFromFile(path: string, offset: number, limit: number, show: Show): Promise<string> {
  const found = await stat(path);
  // A device may never end, and a pipe would wait for whoever writes to it.
  if (!found.isFile() && !found.isDirectory()) throw new Error('Not a regular file.');
  const firstLine = Math.max(1, Math.floor(offset));
  const lines = new LineReader(firstLine - 1, limit > 0 ? Math.ceil(limit) : Infinity);
  const file = await open(path, WITHOUT_WAITING);
  for await (const block of file.createReadStream({ highWaterMark: BLOCK_BYTES })) {
    if (isBinaryBuffer(block)) return '[binary file omitted]';
    if (!lines.add(block)) break;
  }
  lines.end();
  if (lines.isEmpty) return lines.reached ? `The file ends at line ${lines.reached}.` : 'File is empty.';
  const width = String(firstLine + lines.lineBreaks).length;
  const characterCount = lines.characterCount + (lines.lineBreaks + 1) * (width + ' | '.length);
  if (characterCount <= MAX_READ_FILE_CHARS) {
    show(lines.skippedBytes, lines.skippedBytes + lines.takenBytes);
    return addLineNumbers(lines.text, firstLine);
  }
  const tooLarge = buildReadFileTooLargeMessage(characterCount);
  return lines.lineBreaks > 0
    ? tooLarge
    : `${tooLarge}\nThis is a single line. Read parts of it with run_terminal_cmd, such as "cut -c".`;
}

/** Each line with its number before it, all numbers equally wide. */
export function addLineNumbers(text: string, firstLine = 1): string {
  const lines = text.split(/\r?\n/);
  const width = String(firstLine + lines.length - 1).length;
  return lines.map((line, index) => `${String(firstLine + index).padStart(width)} | ${line}`).join('\n');
}

function isBinaryBuffer(bytes: Uint8Array): boolean {
  return bytes.includes(0);
}

function buildReadFileTooLargeMessage(characterCount: number) {
  return [
    `File content (${characterCount} characters) exceeds maximum allowed characters (${MAX_READ_FILE_CHARS} characters).`,
    "Please use offset and limit parameters to read specific portions of the file, or use the 'grep' tool to search for specific content.",
  ].join('\n');
}

/** Takes some lines out of a file that comes in blocks. A file may be larger than memory, so a text that is too long to
 *  be answered is only counted. */
class LineReader {
  /** As far as it is short enough. */
  text = '';
  /** Between the lines taken. */
  lineBreaks = 0;
  /** Of the lines taken, with one for each line break. */
  characterCount = 0;
  isEmpty = true;
  /** The number of the line at which the skipping has arrived; 0 in an empty file. */
  reached = 0;
  skippedBytes = 0;
  /** With the line feed after them. */
  takenBytes = 0;

  readonly #decoder = new StringDecoder('utf8');
  #linesToSkip: number;
  readonly #wantedLines: number;
  #lastByte = 0;

  constructor(linesToSkip: number, wantedLines: number) {
    this.#linesToSkip = linesToSkip;
    this.#wantedLines = wantedLines;
  }

  /** False once all wanted lines are there. */
  add(block: Buffer): boolean {
    let start = 0;
    this.reached ||= 1;
    for (; this.#linesToSkip > 0; this.#linesToSkip--, this.reached++) {
      const next = block.indexOf(LINE_FEED, start) + 1;
      this.skippedBytes += (next || block.length) - start;
      if (next === 0) return true;
      start = next;
    }
    this.isEmpty = false;
    for (let at = start; (at = block.indexOf(LINE_FEED, at)) >= 0; at++) {
      const isAfterReturn = (at > 0 ? block[at - 1] : this.#lastByte) === CARRIAGE_RETURN;
      if (isAfterReturn) this.characterCount--;
      if (this.lineBreaks + 1 === this.#wantedLines) {
        this.#take(block.subarray(start, at));
        this.takenBytes++;
        if (isAfterReturn) this.text = this.text.replace(/\r$/, '');
        return false;
      }
      this.lineBreaks++;
    }
    this.#take(block.subarray(start));
    this.#lastByte = block.at(-1)!;
    return true;
  }

  /** To be called after the last block: a character may have been cut off. */
  end() {
    this.#keep(this.#decoder.end());
  }

  #take(bytes: Buffer) {
    this.takenBytes += bytes.length;
    this.#keep(this.#decoder.write(bytes));
  }

  #keep(text: string) {
    this.characterCount += text.length;
    if (this.characterCount <= MAX_READ_FILE_CHARS) this.text += text;
  }
}

/** Some models write numbers as texts. */
function numberOr(fallback: number, value: unknown): number {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && !Number.isNaN(number) ? number : fallback;
}
