/*
 * Keeps long tool outputs out of the model's context. Both builders turn an output into text and
 * measure it: up to the limit it is returned inline, beyond it the text goes through trySave to a
 * file in the session's folder and the model gets a preview, a note and, if the save worked, the
 * path. A failed save does not make the builders fail. No state is held between calls except the
 * files themselves.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getWorkspaceSessionRoot, resolveWorkspaceIdentity } from './identity.ts';

/**
 * These limits count UTF-16 units, as string length does, not bytes.
 */
const MAX_PREVIEW_CHARS = 2000;
const MAX_INLINE_MCP_CHARS = 10_000;
const MAX_INLINE_TERMINAL_CHARS = 15_000;

/** Where an output belongs that is too long to be sent to the model whole. */
interface OutputOwner {
  /**
   * Without a session or tool id a long output is still cut, but not saved.
   */
  workspaceRoot: string;
  sessionId?: string;
  toolId?: string;
}

export interface McpToolOutput extends OutputOwner {
  result: unknown;
  server: string;
  toolName: string;
}

export interface TerminalToolOutput extends OutputOwner {
  command: string;
  stdout: string;
  stderr: string;
  exitCode: number | null;
  timedOut?: boolean;
}

/** The MCP result itself, or a preview and where the whole of it lies. */
export async function buildMcpToolResult({
  result,
  server,
  toolName,
  ...owner
}: McpToolOutput): Promise<unknown> {
  const { text, extension } = serializeMcpResult(result);
  // The serialized text, including JSON indentation, is what is measured, yet a short result goes
  // back in its original form.
  if (!shouldPersistToolOutput(text, MAX_INLINE_MCP_CHARS)) return result;
  // The preview takes the place of the result, so its outcome and list of saved files must be
  // carried over separately.
  const success = inferSuccess(result);
  const savedFiles = (result as { savedFiles?: unknown } | null)?.savedFiles;
  const saved = await trySave(owner, text, extension, 'MCP');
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

/** The command's output, or a preview and where the whole of it lies. */
export async function buildTerminalToolResult(output: TerminalToolOutput): Promise<Record<string, unknown>> {
  const { command, stdout, stderr, exitCode, timedOut, ...owner } = output;
  // A timeout counts as failure even with exit code 0, and so does a null exit code.
  const outcome = {
    success: exitCode === 0 && !timedOut,
    command,
    exitCode,
    ...(timedOut && { timed_out: true }),
  };
  // The limit holds for both streams together: 10,000 and 5,000 characters still fit, one more
  // does not. In the saved file, stderr follows all of stdout.
  const text = stdout + stderr;
  if (!shouldPersistToolOutput(text, MAX_INLINE_TERMINAL_CHARS)) return { ...outcome, stdout, stderr };
  // The note is taken out so that it can come last, after the preview.
  const { note, ...saved } = await trySave(owner, text, 'txt', 'terminal');
  return { ...outcome, output_truncated: true, ...saved, preview: buildToolOutputPreview(text), note };
}

export async function saveToolOutput(
  workspaceRoot: string,
  sessionId: string,
  toolId: string,
  output: string,
  extension: string,
): Promise<{ filePath: string }> {
  const identity = await resolveWorkspaceIdentity(workspaceRoot);
  const folder = join(getWorkspaceSessionRoot(identity, sessionId), 'agent-tools');
  await mkdir(folder, { recursive: true });
  // Both parts are reduced to harmless characters, so the name stays a single segment within the
  // folder. Ids that end up alike share a file, and the later output overwrites the earlier.
  const filePath = join(folder, `${sanitizePathSegment(toolId, 'tool')}.${sanitizeExtension(extension)}`);
  await writeFile(filePath, output, 'utf8');
  return { filePath };
}

export function shouldPersistToolOutput(output: string, limit: number): boolean {
  return output.length > limit;
}

/** A line end at the very end does not start another line. */
export function countToolOutputLines(output: string): number {
  if (!output) return 0;
  const lines = normalizeLineEnds(output).split('\n');
  // 'a\n' splits into 'a' and '', which makes one line; 'a\n\n' makes two.
  return lines.at(-1) === '' ? lines.length - 1 : lines.length;
}

/** The model must learn of the cut whatever happens, so a failed save only changes what the note says. */
async function trySave(
  { workspaceRoot, sessionId, toolId }: OutputOwner,
  output: string,
  extension: string,
  kind: 'MCP' | 'terminal',
): Promise<{ full_output_path?: string; note: string }> {
  const size = `${formatCharCount(output.length)} chars, ${formatLineCount(countToolOutputLines(output))}`;
  const tooLarge = `Full ${kind} output was too large (${size}) for chat context`;
  try {
    // Thrown inside the try so that the catch below puts this reason into the note.
    if (!sessionId || !toolId)
      throw new Error('Full output path is unavailable because the session or tool id is missing.');
    const { filePath } = await saveToolOutput(workspaceRoot, sessionId, toolId, output, extension);
    const note = `${tooLarge} and was saved to full_output_path. The preview is incomplete. Use read_file on full_output_path with offset/limit if you need to inspect more of the full output.`;
    return { full_output_path: filePath, note };
  } catch (error) {
    const reason = error instanceof Error ? error.message.trim() : '';
    // Without a usable message this is an empty string and adds nothing to the note.
    const failure = reason && ` Full output could not be saved: ${reason}`;
    return { note: `${tooLarge}. The preview is incomplete.${failure}` };
  }
}

function serializeMcpResult(result: unknown): { text: string; extension: 'txt' | 'json' } {
  if (typeof result === 'string') return { text: result, extension: 'txt' };
  const text = extractTextMcpPayload(result);
  if (text !== undefined) return { text, extension: 'txt' };
  try {
    // For undefined and functions, stringify returns undefined instead of throwing, hence the type
    // and the check.
    const json = JSON.stringify(result, null, 2) as string | undefined;
    if (json !== undefined) return { text: json, extension: 'json' };
  } catch {
    // Circular or otherwise not expressible as JSON.
  }
  return { text: String(result ?? ''), extension: 'txt' };
}

/** The joined texts of a result that holds nothing but texts. */
function extractTextMcpPayload(result: unknown): string | undefined {
  const { content, contents } = (result ?? {}) as { content?: unknown; contents?: unknown };
  const items: unknown = Array.isArray(content) ? content : contents;
  if (!Array.isArray(items)) return undefined;
  const texts: string[] = [];
  for (const item of items as ({ type?: unknown; text?: unknown } | null)[]) {
    // An item without a type passes as text if it has a text string. A single other item, such as
    // an image, makes the caller serialize the whole result as JSON.
    const isText = typeof item?.type !== 'string' || item.type === 'text';
    if (!isText || typeof item?.text !== 'string') return undefined;
    texts.push(item.text);
  }
  return texts.join('\n\n');
}

function inferSuccess(result: unknown): boolean | undefined {
  const { success, isError, error } = (result ?? {}) as {
    success?: unknown;
    isError?: unknown;
    error?: unknown;
  };
  // An explicit success outranks isError, which outranks an error message. With none of them the
  // outcome stays unknown and the field is left out.
  if (typeof success === 'boolean') return success;
  if (typeof isError === 'boolean') return !isError;
  return typeof error === 'string' && error.trim() ? false : undefined;
}

function buildToolOutputPreview(output: string) {
  const text = normalizeLineEnds(output);
  // The dots count towards the limit: 1,997 characters and 3 dots make 2,000.
  return text.length > MAX_PREVIEW_CHARS ? `${text.slice(0, MAX_PREVIEW_CHARS - 3)}...` : text;
}

function normalizeLineEnds(text: string) {
  // Matching the pair first makes '\r\n' one line end, not two; a lone '\r' counts as well.
  return text.replace(/\r\n?/g, '\n');
}

function sanitizePathSegment(text: string, fallback: string) {
  // 'call 1/2' becomes 'call-1-2'. Runs of dashes are collapsed first, so removing one at each end
  // is enough.
  const cleaned = text
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  return (cleaned || fallback).slice(0, 120);
}

function sanitizeExtension(extension: string) {
  // Dots go too, since the caller adds the one before the extension.
  return extension.replace(/[^A-Za-z0-9]/g, '') || 'txt';
}

function formatCharCount(count: number) {
  // The fixed locale gives '15,001' on every machine.
  return count.toLocaleString('en-US');
}

function formatLineCount(count: number) {
  return `${count.toLocaleString('en-US')} ${count === 1 ? 'line' : 'lines'}`;
}
