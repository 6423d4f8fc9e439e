import { readFile, stat } from 'node:fs/promises';
import type { InlineImage } from '../../protocol/messages.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { readImageFile } from './readImageFile.ts';
import { resolveToolPath } from './toolPaths.ts';

export const MAX_READ_FILE_CHARS = 60_000;

export interface ReadFileResult {
  content: string;
  images?: InlineImage[];
}

/** The tool "read_file": a text with numbered lines, or a picture. Trouble with the file is told as content. */
export async function readFileHandler(args: any, workspaceRoot: string): Promise<ReadFileResult> {
  const { target_file, offset, limit } = Object(args);
  if (typeof target_file !== 'string') throw new Error('target_file is required');
  const path = resolveToolPath(workspaceRoot, target_file);
  try {
    const image = await readImageFile(path);
    if (image) return image;
    return { content: await extractTextFromFile(path, numberOr(1, offset), numberOr(0, limit)) };
  } catch (error) {
    if (isMissingFileError(error)) return { content: 'File not found.' };
    return { content: `Error reading file: ${(error as Error).message || 'Unknown error'}` };
  }
}

/** The lines from `offset` on, the first being 1; all of them unless `limit` is above 0. */
export async function extractTextFromFile(path: string, offset = 1, limit = 0): Promise<string> {
  const found = await stat(path);
  // A device may never end, and a pipe would wait for whoever writes to it.
  if (!found.isFile() && !found.isDirectory()) throw new Error('Not a regular file.');
  const bytes = await readFile(path);
  if (isBinaryBuffer(bytes)) return '[binary file omitted]';
  const text = bytes.toString('utf8');
  if (text === '') return 'File is empty.';

  const firstLine = Math.max(1, Math.floor(offset));
  const start = skipLines(text, 0, firstLine - 1);
  if (start === null) return 'File is empty.';
  const next = limit > 0 ? skipLines(text, start, Math.ceil(limit)) : null;
  const lines = next === null ? text.slice(start) : text.slice(start, next).replace(/\r?\n$/, '');
  return numberLinesWithinLimit(lines, firstLine);
}

/** Each line with its number before it, all numbers equally wide. */
export function addLineNumbers(text: string, firstLine = 1): string {
  const lines = text.split(/\r?\n/);
  const width = String(firstLine + lines.length - 1).length;
  return lines.map((line, index) => `${String(firstLine + index).padStart(width)} | ${line}`).join('\n');
}

export function isBinaryBuffer(bytes: Uint8Array): boolean {
  return bytes.includes(0);
}

/** A text that is too long is not even split into lines: it may be as large as memory allows. */
function numberLinesWithinLimit(text: string, firstLine: number): string {
  let lines = 1;
  let carriageReturns = 0;
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) {
    lines++;
    if (text[at - 1] === '\r') carriageReturns++;
  }
  const width = String(firstLine + lines - 1).length;
  const characterCount = text.length - carriageReturns + lines * (width + ' | '.length);
  return characterCount > MAX_READ_FILE_CHARS
    ? buildReadFileTooLargeMessage(characterCount)
    : addLineNumbers(text, firstLine);
}

function buildReadFileTooLargeMessage(characterCount: number) {
  return [
    `File content (${characterCount} characters) exceeds maximum allowed characters (${MAX_READ_FILE_CHARS} characters).`,
    "Please use offset and limit parameters to read specific portions of the file, or use the 'grep' tool to search for specific content.",
  ].join('\n');
}

/** Where the line begins that comes so many lines after `from`; null when the text ends before. */
function skipLines(text: string, from: number, count: number): number | null {
  let at = from;
  for (let skipped = 0; skipped < count; skipped++) {
    const lineBreak = text.indexOf('\n', at);
    if (lineBreak === -1) return null;
    at = lineBreak + 1;
  }
  return at;
}

function numberOr(fallback: number, value: unknown): number {
  return typeof value === 'number' ? value : fallback;
}
