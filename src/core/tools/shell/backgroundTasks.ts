import { stat } from 'node:fs/promises';
import type {
  BackgroundTaskOutput,
  BackgroundTaskState,
  BackgroundTaskSummary,
} from '../../../protocol/workspace/backgroundTasks.ts';
import { isRunOf } from '../../../protocol/conversation/sideChats.ts';
import { cleanOutput, withoutControlSequences } from '../../../protocol/values/terminalText.ts';
import { cutText } from '../../../protocol/values/values.ts';
import type { FilePart } from '../../storage/conversations/toolOutputs.ts';
import {
  findEarlierShellTasks,
  findTaskOutput,
  listBackgroundShellTasks,
  stopBackgroundShellTask,
  type ListedShellTask,
} from './backgroundShellManager.ts';
import { fromWholeCharacter, readBytes, readOutputTail } from './shellOutput.ts';
import { cutOf } from './shortenedOutput.ts';

const TAIL_BYTES = 4096;
const LINE_CHARS = 160;
/** How much of a long output a first read shows. */
const OUTPUT_HEAD_BYTES = 262_144;
const OUTPUT_CHUNK_BYTES = 524_288;
/** Of a line that isn't finished; a bar that is drawn again and again makes a long one. */
const UNFINISHED_BYTES = 4096;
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

/** `offset` and the next one are positions in the whole output, of which something may have been left out since. */
async function readOutput({ path, start, end }: FilePart, offset: number, hasEnded: boolean) {
  const cut = cutOf(path);
  let from = Math.max(cut.toFile(offset), start);
  // The command has emptied the file.
  if (!hasEnded && from > end) from = start;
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
    return { text: cleanOutput(chunk.toString('utf8')), nextOffset: cut.toWhole(size), truncatedHead };
  }
  // The last line may still grow. One that is longer than a whole chunk has to be shown in parts.
  const wholeLines = chunk.lastIndexOf(LINE_FEED) + 1;
  const length = wholeLines || (isFull ? lengthOfWholeCharacters(chunk) : 0);
  const rest = chunk.subarray(length);
  const unfinished =
    rest.length > UNFINISHED_BYTES ? fromWholeCharacter(rest.subarray(-UNFINISHED_BYTES)) : rest;
  return {
    text: cleanOutput(chunk.toString('utf8', 0, length)),
    nextOffset: cut.toWhole(from + length),
    truncatedHead,
    ...(reachesEnd && { unfinishedLine: cleanOutput(unfinished.toString('utf8')) }),
  };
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
  for (const line of withoutControlSequences(tail ?? '')
    .split('\n')
    .reverse()) {
    const shown = line
      .split('\r')
      .findLast(piece => piece.trim())
      ?.trim();
    if (shown) return shown.length > LINE_CHARS ? `${cutText(shown, LINE_CHARS - 1)}…` : shown;
  }
  return '';
}
