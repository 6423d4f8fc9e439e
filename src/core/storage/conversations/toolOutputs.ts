import { createReadStream } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { cutText, cutTextStart } from '../../../protocol/values/values.ts';
import { getWorkspaceSessionRoot, resolveWorkspaceIdentity, storageRootOf } from '../identity.ts';
import { findProjectPaths } from './projectPaths.ts';
import { longestLineOf, withReadableLines } from './readableLines.ts';

/** What the tool "read_file" answers at most at once. */
export const MAX_READ_FILE_CHARS = 60_000;

const MAX_PREVIEW_CHARS = 2000;
const MAX_INLINE_MCP_CHARS = 10_000;
const MAX_INLINE_TERMINAL_CHARS = 15_000;
const SAVED_OUTPUTS = 'agent-tools';
const TEXT_SEPARATOR = '\n\n';
/** With room for its number. */
const LONGEST_READABLE_LINE = MAX_READ_FILE_CHARS - 20;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/** Where an output belongs that is too long to be sent to the model whole. */
interface OutputOwner {
  workspaceRoot: string;
  sessionId?: string;
  toolId?: string;
}

interface McpToolOutput extends OutputOwner {
  result: unknown;
  server: string;
  toolName: string;
}

interface TerminalToolOutput extends OutputOwner {
  command: string;
  /** An output in a file may be larger than the memory. */
  stdout: string | FilePart;
  stderr: string;
  exitCode: number | null;
  timedOut?: boolean;
}

/** The bytes of a file from `start` up to, but without, `end`. */
export interface FilePart {
  path: string;
  start: number;
  end: number;
}

interface MeasuredOutput {
  length: number;
  lines: number;
  longestLine: number;
  /** More than a preview needs; the whole of a short output. */
  beginning: string;
}

/** The MCP result itself, or a preview and where the whole of it lies. */
export async function buildMcpToolResult({
  result,
  server,
  toolName,
  ...owner
}: McpToolOutput): Promise<unknown> {
  const output = serializeMcpResult(result);
  if (!shouldPersistToolOutput(output.texts.join(TEXT_SEPARATOR), MAX_INLINE_MCP_CHARS)) return result;
  const { text, extension } = layOutMcpText(output);
  const success = inferSuccess(result);
  const savedFiles = (result as { savedFiles?: unknown } | null)?.savedFiles;
  const saved = await trySave(owner, measureText(text), text, extension, 'MCP');
  return {
    server,
    tool_name: toolName,
    output_truncated: true,
    preview: buildToolOutputPreview(text),
    ...(success !== undefined && { success }),
    ...(Array.isArray(savedFiles) && { savedFiles }),
    ...saved,
  };
}

/** The command's output, or its beginning and end and where the whole of it lies. */
export async function buildTerminalToolResult(
  terminal: TerminalToolOutput,
): Promise<Record<string, unknown>> {
  const { command, stdout, stderr, exitCode, timedOut, ...owner } = terminal;
  const outcome = {
    success: exitCode === 0 && !timedOut,
    command,
    exitCode,
    ...(timedOut && { timed_out: true }),
  };
  const isText = typeof stdout === 'string';
  const measured = isText ? measureText(stdout + stderr) : await measureFile(stdout);
  if (!shouldPersistToolOutput(measured, MAX_INLINE_TERMINAL_CHARS)) {
    return { ...outcome, stdout: isText ? stdout : measured.beginning, stderr };
  }
  const output = isText ? stdout + stderr : readPart(stdout);
  const { note, ...saved } = await trySave(owner, measured, output, 'txt', 'terminal');
  const preview = buildToolOutputPreview(measured.beginning);
  // Most commands say last why they have failed.
  const preview_end = await endOf(isText ? stdout + stderr : stdout);
  return { ...outcome, output_truncated: true, ...saved, preview, preview_end, note };
}

/** The last lines, or the end of a single long one. */
async function endOf(output: string | FilePart): Promise<string> {
  let end = output;
  if (typeof end !== 'string') {
    const bytes: Buffer[] = [];
    const start = Math.max(end.start, end.end - MAX_PREVIEW_CHARS * 3);
    for await (const part of readPart({ ...end, start })) bytes.push(part);
    end = Buffer.concat(bytes).toString();
  }
  end = cutTextStart(normalizeLineEnds(end), MAX_PREVIEW_CHARS);
  const firstLine = end.indexOf('\n') + 1;
  return firstLine === end.length ? end : end.slice(firstLine);
}

/** Where the long outputs of a conversation lie, and those of its background commands; also from before its project moved. */
export async function outputFolders(workspaceRoot: string, sessionId: string): Promise<string[]> {
  const identity = await resolveWorkspaceIdentity(workspaceRoot);
  const paths = await findProjectPaths(workspaceRoot, identity.workspaceRoot);
  return paths.flatMap(path => {
    const folder = getWorkspaceSessionRoot({ ...identity, storageRoot: storageRootOf(path) }, sessionId);
    return [join(folder, SAVED_OUTPUTS), join(folder, 'terminals')];
  });
}

/** Replaces what the same call has saved before. */
async function saveToolOutput(
  workspaceRoot: string,
  sessionId: string,
  toolId: string,
  output: string | AsyncIterable<Buffer>,
  extension: string,
): Promise<{ filePath: string }> {
  const identity = await resolveWorkspaceIdentity(workspaceRoot);
  const folder = join(getWorkspaceSessionRoot(identity, sessionId), SAVED_OUTPUTS);
  await mkdir(folder, { recursive: true });
  const filePath = join(folder, `${sanitizePathSegment(toolId, 'tool')}.${sanitizeExtension(extension)}`);
  // A fork has the earlier one as well, which must not change there.
  await rm(filePath, { force: true });
  try {
    await writeFile(filePath, output, 'utf8');
  } catch (error) {
    // On a full disk, a part of it would only fill that further.
    await rm(filePath, { force: true }).catch(() => {});
    throw error;
  }
  return { filePath };
}

function shouldPersistToolOutput(output: { length: number }, limit: number): boolean {
  return output.length > limit;
}

/** A line end at the very end does not start another line. */
export function countToolOutputLines(output: string): number {
  if (!output) return 0;
  const lines = normalizeLineEnds(output).split('\n');
  return lines.at(-1) === '' ? lines.length - 1 : lines.length;
}

function measureText(text: string): MeasuredOutput {
  return {
    length: text.length,
    lines: countToolOutputLines(text),
    longestLine: longestLineOf(text),
    beginning: text,
  };
}

async function measureFile(part: FilePart): Promise<MeasuredOutput> {
  const decoder = new StringDecoder('utf8');
  const measured = { length: 0, lines: 0, longestLine: 0, beginning: '' };
  const add = (text: string) => {
    measured.length += text.length;
    if (measured.beginning.length <= MAX_INLINE_TERMINAL_CHARS) measured.beginning += text;
  };
  let last = LINE_FEED;
  let lineBytes = 0;
  const endLine = () => {
    measured.longestLine = Math.max(measured.longestLine, lineBytes);
    lineBytes = 0;
  };
  for await (const bytes of readPart(part)) {
    for (let index = 0; index < bytes.length; index++) {
      const byte = bytes[index];
      if (byte === CARRIAGE_RETURN || (byte === LINE_FEED && last !== CARRIAGE_RETURN)) measured.lines++;
      if (byte === LINE_FEED) endLine();
      else lineBytes++;
      last = byte;
    }
    add(decoder.write(bytes));
  }
  add(decoder.end());
  endLine();
  if (last !== LINE_FEED && last !== CARRIAGE_RETURN) measured.lines++;
  return measured;
}

function readPart({ path, start, end }: FilePart): AsyncIterable<Buffer> {
  // A stream's `end` is the last byte that it reads, so it can't read nothing.
  return end > start ? createReadStream(path, { start, end: end - 1 }) : Readable.from([]);
}

/** The model must learn of the cut whatever happens, so a failed save only changes what the note says. */
async function trySave(
  { workspaceRoot, sessionId, toolId }: OutputOwner,
  { length, lines, longestLine }: MeasuredOutput,
  output: string | AsyncIterable<Buffer>,
  extension: string,
  kind: 'MCP' | 'terminal',
): Promise<{ full_output_path?: string; note: string }> {
  const size = `${formatCharCount(length)} chars, ${formatLineCount(lines)}`;
  const tooLarge = `Full ${kind} output was too large (${size}) for chat context`;
  try {
    if (!sessionId || !toolId)
      throw new Error('Full output path is unavailable because the session or tool id is missing.');
    const { filePath } = await saveToolOutput(workspaceRoot, sessionId, toolId, output, extension);
    const note = `${tooLarge} and was saved to full_output_path. The preview is incomplete. Use read_file on full_output_path with offset/limit if you need to inspect more of the full output.`;
    const advice =
      longestLine > LONGEST_READABLE_LINE
        ? ' Some of its lines are too long for read_file. Read parts of those with run_terminal_cmd, such as "cut -c 1-10000".'
        : '';
    return { full_output_path: filePath, note: note + advice };
  } catch (error) {
    const reason = error instanceof Error ? error.message.trim() : '';
    const failure = reason && ` Full output could not be saved: ${reason}`;
    return { note: `${tooLarge}. The preview is incomplete.${failure}` };
  }
}

interface McpText {
  texts: string[];
  extension: 'txt' | 'json';
}

function serializeMcpResult(result: unknown): McpText {
  if (typeof result === 'string') return { texts: [result], extension: 'txt' };
  const texts = extractMcpTexts(result);
  if (texts) return { texts, extension: 'txt' };
  try {
    const json = JSON.stringify(result, null, 2) as string | undefined;
    if (json !== undefined) return { texts: [json], extension: 'json' };
  } catch {
    // Circular or otherwise not expressible as JSON.
  }
  return { texts: [String(result ?? '')], extension: 'txt' };
}

/** As it is saved, to be read in parts. */
function layOutMcpText({ texts, extension }: McpText): { text: string; extension: 'txt' | 'json' } {
  const readable = texts.map(withReadableLines);
  const isJson = extension === 'json' && !readable.some(({ hasTextsBelow }) => hasTextsBelow);
  return { text: readable.map(({ text }) => text).join(TEXT_SEPARATOR), extension: isJson ? 'json' : 'txt' };
}

/** The texts of a result that holds nothing but texts. */
function extractMcpTexts(result: unknown): string[] | undefined {
  const { content, contents, structuredContent } = (result ?? {}) as {
    content?: unknown;
    contents?: unknown;
    structuredContent?: unknown;
  };
  const items: unknown = Array.isArray(content) ? content : contents;
  if (!Array.isArray(items)) return undefined;
  const texts: string[] = [];
  for (const item of items as ({ type?: unknown; text?: unknown } | null)[]) {
    const isText = typeof item?.type !== 'string' || item.type === 'text';
    if (!isText || typeof item?.text !== 'string') return undefined;
    texts.push(item.text);
  }
  // Mostly the texts say the same once more. Where they only sum it up, they can't stand for the whole.
  const isSummary =
    structuredContent !== undefined &&
    JSON.stringify(structuredContent).length > 2 * texts.join(TEXT_SEPARATOR).length;
  return isSummary ? undefined : texts;
}

function inferSuccess(result: unknown): boolean | undefined {
  const { success, isError, error } = (result ?? {}) as {
    success?: unknown;
    isError?: unknown;
    error?: unknown;
  };
  if (typeof success === 'boolean') return success;
  if (typeof isError === 'boolean') return !isError;
  return typeof error === 'string' && error.trim() ? false : undefined;
}

function buildToolOutputPreview(output: string) {
  const text = normalizeLineEnds(output);
  return text.length > MAX_PREVIEW_CHARS ? `${cutText(text, MAX_PREVIEW_CHARS - 3)}...` : text;
}

function normalizeLineEnds(text: string) {
  return text.replace(/\r\n?/g, '\n');
}

function sanitizePathSegment(text: string, fallback: string) {
  const cleaned = text
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  return (cleaned || fallback).slice(0, 120);
}

function sanitizeExtension(extension: string) {
  return extension.replace(/[^A-Za-z0-9]/g, '') || 'txt';
}

function formatCharCount(count: number) {
  return count.toLocaleString('en-US');
}

function formatLineCount(count: number) {
  return `${count.toLocaleString('en-US')} ${count === 1 ? 'line' : 'lines'}`;
}
