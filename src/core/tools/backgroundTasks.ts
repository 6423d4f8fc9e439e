import { stat } from 'node:fs/promises';
import type {
  BackgroundTaskOutput,
  BackgroundTaskState,
  BackgroundTaskSummary,
} from '../../protocol/backgroundTasks.ts';
import { isRunOf } from '../../protocol/sideChats.ts';
import { cutText } from '../../protocol/values.ts';
import type { FilePart } from '../storage/toolOutputs.ts';
import {
  findEarlierShellTasks,
  findTaskOutput,
  listBackgroundShellTasks,
  stopBackgroundShellTask,
  type ListedShellTask,
} from './backgroundShellManager.ts';
import { fromWholeCharacter, readBytes, readOutputTail } from './shellOutput.ts';

const TAIL_BYTES = 4096;
const LINE_CHARS = 160;
/** How much of a long output a first read shows. */
const OUTPUT_HEAD_BYTES = 262_144;
const OUTPUT_CHUNK_BYTES = 524_288;
const ANSI_PATTERN = /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|\][^\x07\x1b]*(?:\x07|\x1b\\))/g;
const LINE_FEED = 10;

/** The commands that a conversation's agent has running in the background, or had; also those of its side chats. */
export async function listSessionBackgroundTasks(sessionId: string): Promise<BackgroundTaskSummary[]> {
  if (sessionId) await findEarlierShellTasks(sessionId);
  return Promise.all(
    sessionTasks(sessionId).map(async task => ({
      taskId: task.taskId,
      ...stateOf(task),
      ...(task.description && { description: task.description }),
      sessionId,
      outputFilePath: task.outputFilePath,
      lastLine: await readLastOutputLine(task.taskId, task.status === 'completed'),
    })),
  );
}

/** The output from a position on, in whole lines while the command runs. Null for a task of somebody else. */
export async function readBackgroundTaskOutput(
  sessionId: string,
  taskId: string,
  offset: number,
): Promise<BackgroundTaskOutput | null> {
  await findEarlierShellTasks(sessionId);
  const task = sessionTasks(sessionId).find(task => task.taskId === taskId);
  if (!task) return null;
  const from = Number.isFinite(offset) ? Math.max(0, Math.floor(offset)) : 0;
  const state = stateOf(task);
  try {
    const output = await findTaskOutput(taskId);
    return { ...state, ...(await readOutput(output!, from, task.status === 'completed')) };
  } catch {
    // The next read tries again.
    return { ...state, text: '', nextOffset: from, truncatedHead: false };
  }
}

export function stopSessionBackgroundTask(sessionId: string, taskId: string): boolean {
  return sessionTasks(sessionId).some(task => task.taskId === taskId) && stopBackgroundShellTask(taskId);
}

function sessionTasks(sessionId: string) {
  return sessionId ? listBackgroundShellTasks().filter(task => isRunOf(sessionId, task.sessionId)) : [];
}

function stateOf({
  command,
  startedAt,
  endedAt,
  status,
  exitCode,
  signal,
}: ListedShellTask): BackgroundTaskState {
  return {
    command,
    startedAt,
    ...(endedAt && { endedAt }),
    status,
    ...(exitCode !== undefined && { exitCode }),
    ...(signal && { signal }),
  };
}

async function readOutput({ path, start, end }: FilePart, offset: number, hasEnded: boolean) {
  let from = Math.max(offset, start);
  const truncatedHead = offset === 0 && end - from > OUTPUT_HEAD_BYTES;
  if (truncatedHead) from = end - OUTPUT_HEAD_BYTES;
  let chunk = await readBytes(path, from, Math.min(end, from + OUTPUT_CHUNK_BYTES));
  const isFull = chunk.length === OUTPUT_CHUNK_BYTES;
  const reachesEnd = from + chunk.length >= end;
  if (truncatedHead) {
    const lineStart = chunk.indexOf(LINE_FEED) + 1;
    // Of a single line that is longer, the end is shown.
    const shown =
      lineStart > 0 && !(reachesEnd && lineStart === chunk.length)
        ? chunk.subarray(lineStart)
        : fromWholeCharacter(chunk);
    from += chunk.length - shown.length;
    chunk = shown;
  }
  if (hasEnded && reachesEnd) {
    // Past what the application has written after the output.
    const { size } = await stat(path);
    return { text: cleanOutput(chunk.toString('utf8')), nextOffset: size, truncatedHead };
  }
  // The last line may still grow. One that is longer than a whole chunk has to be shown in parts.
  const wholeLines = chunk.lastIndexOf(LINE_FEED) + 1;
  chunk = chunk.subarray(0, wholeLines || (isFull ? lengthOfWholeCharacters(chunk) : 0));
  return { text: cleanOutput(chunk.toString('utf8')), nextOffset: from + chunk.length, truncatedHead };
}

/** Without the beginning of a UTF-8 character that goes on after these bytes. */
function lengthOfWholeCharacters(bytes: Buffer): number {
  let start = bytes.length - 1;
  while (start > bytes.length - 4 && (bytes[start] & 0xc0) === 0x80) start--;
  const lead = bytes[start];
  const characterBytes = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : lead >= 0xc0 ? 2 : 1;
  return start + characterBytes > bytes.length ? start : bytes.length;
}

/** By task that has ended: they are asked for again and again while another one runs. */
const lastLines = new Map<string, string>();

async function readLastOutputLine(taskId: string, hasEnded: boolean): Promise<string> {
  const line = lastLines.get(taskId) ?? (await findLastOutputLine(taskId));
  if (hasEnded) lastLines.set(taskId, line);
  return line;
}

async function findLastOutputLine(taskId: string): Promise<string> {
  const output = await findTaskOutput(taskId);
  const tail = output && (await readOutputTail(output.path, output, TAIL_BYTES).catch(() => ''));
  for (const line of (tail ?? '').replace(ANSI_PATTERN, '').split('\n').reverse()) {
    const shown = line
      .split('\r')
      .findLast(piece => piece.trim())
      ?.trim();
    if (shown) return shown.length > LINE_CHARS ? `${cutText(shown, LINE_CHARS - 1)}…` : shown;
  }
  return '';
}

/** As a terminal would show it: of a line that was drawn again and again, the last state. */
function cleanOutput(text: string): string {
  return text
    .replace(ANSI_PATTERN, '')
    .split('\n')
    .map(line => (line.includes('\r') ? (line.split('\r').findLast(piece => piece) ?? '') : line))
    .join('\n');
}
