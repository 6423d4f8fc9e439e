import { UNDECIDED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import { cleanOutput } from '../../protocol/values/terminalText.ts';
import {
  isFilledText,
  isObject,
  objectsIn,
  parseJsonObject,
  trimmedText,
} from '../../protocol/values/values.ts';
import { plainErrorText } from '../kit/text/plainErrorText.ts';
import type { McpToolRow, TerminalCommandRow } from './types.ts';
import { firstNonBlank, isToolRefusal, toolErrorDisplayText, type ToolArguments } from './toolLabels.ts';

const LONGEST_SHOWN_ERROR = 1000;

/** What a tool has answered; any field may be missing or of another type. */
export type ToolResult = Record<string, any>;

/** The result as the history keeps it. */
export function parseToolResultText(text: string | undefined): ToolResult {
  if (!text) return {};
  return parseJsonObject(text) ?? { output: text };
}

/** Always an object, whatever the model wrote. */
export function parseToolArguments(text: string | undefined): ToolArguments {
  return parseJsonObject(text) ?? {};
}

const toolErrorText = (result: ToolResult): string => plainErrorText(trimmedText(result.error));

/** Empty when the edit has been carried out. */
export function fileEditError(result: ToolResult): string {
  const inner: ToolResult = isObject(result.result) ? result.result : {};
  const hasFailed = result.success === false || inner.success === false;
  return toolErrorText(result) || toolErrorText(inner) || (hasFailed ? 'File edit failed' : '');
}

/** How a call of an MCP server is shown. `toldError` is what kept it from being answered; the server may also answer that
 *  it has failed. */
export function mcpCallEnd(
  result: ToolResult,
  toldError: string,
): Pick<McpToolRow, 'status' | 'error' | 'result'> {
  if (toldError) {
    // Stored results hold the error once more.
    const saysMore = Object.keys(result).some(name => name !== 'error');
    const answer = saysMore && !isToolRefusal(toldError) ? result : undefined;
    return { status: 'rejected', error: toolErrorDisplayText(toldError), result: answer };
  }
  if (result.isError !== true) return { status: 'completed', error: '', result };
  const texts = objectsIn(result.content).map(({ text }) => trimmedText(text));
  const text = texts.filter(Boolean).join('\n');
  const isForPeople = text !== '' && text.length <= LONGEST_SHOWN_ERROR && !parseJsonObject(text);
  return isForPeople
    ? { status: 'rejected', error: text, result: undefined }
    : { status: 'rejected', error: 'The tool reported a failure.', result };
}

/** The row of a shell command, or of a deletion, that is over. */
export function terminalCommandRow(
  sessionId: string,
  result: ToolResult,
  error: string,
  args: ToolArguments,
  tool: string,
): TerminalCommandRow {
  // Any other error may well have the word in a file's name.
  const isRefused = /^user rejected/i.test(error) || error === UNDECIDED_CALL_ERROR;
  const hasFailed =
    error !== '' ||
    result.success === false ||
    result.timed_out === true ||
    (typeof result.exitCode === 'number' && result.exitCode !== 0);
  const deleted = tool === 'delete_file' && deletionTarget(args);
  return {
    type: 'terminal_command',
    sessionId,
    command: deleted ? `Delete: ${deleted}` : firstNonBlank(args.command, result.command),
    explanation: trimmedText(args.explanation) || (deleted ? DELETION_EXPLANATION : ''),
    status: isRefused ? 'skipped' : hasFailed ? 'failed' : 'approved',
    output: terminalOutputText(result),
    ...(isFilledText(result.full_output_path) && { fullOutputPath: result.full_output_path }),
    error: isRefused ? '' : error || (result.timed_out === true ? 'Command timed out.' : ''),
    backgroundTaskId:
      result.background === true && result.status !== 'completed' ? trimmedText(result.task_id) : undefined,
  };
}

export function runningCommandRow(sessionId: string, args: ToolArguments, tool: string): TerminalCommandRow {
  const isDeletion = tool === 'delete_file';
  return {
    type: 'terminal_command',
    sessionId,
    command: isDeletion ? `Delete: ${deletionTarget(args)}` : trimmedText(args.command),
    explanation: isDeletion ? DELETION_EXPLANATION : trimmedText(args.explanation),
    status: 'running',
  };
}

const DELETION_EXPLANATION = 'File deletion requested by the assistant.';

const deletionTarget = (args: ToolArguments) => firstNonBlank(args.target_file, args.file_path, args.path);

function terminalOutputText({ preview, preview_end, stdout, stderr, note }: ToolResult): string {
  const output = isFilledText(preview)
    ? [preview, preview_end].filter(isFilledText).join('\n\n')
    : [stdout, stderr].filter(isFilledText).join('').trim();
  return [cleanOutput(output).trimEnd(), note].filter(isFilledText).join('\n\n');
}
