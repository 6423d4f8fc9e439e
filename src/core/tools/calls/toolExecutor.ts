/*
 * Turns a tool request of the model into an envelope with a result or an error. executeToolRequest
 * normalizes the name, finds the entry in toolByName and hands it a `confirm` that throws when
 * consent is missing; what the entry returns becomes the result, and what it throws becomes the
 * error. Deletions and terminal commands await `confirm` before their handler runs, except for a
 * command that findLookingProgram has a program for. Whether the user has to be asked is settled
 * in confirmIfNeeded.
 */
import { trimCommand, type ApprovalRequest } from '../../../protocol/conversation/prompts.ts';
import {
  normalizeToolName,
  type LocalTool,
  type ToolRequest,
  type ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { trimmedText } from '../../../protocol/values/values.ts';
import type { ToolExecutionOptions } from './toolCall.ts';
import { findLookingProgram } from '../consent/lookingProgram.ts';
import { validateAskQuestionsArgs } from './askQuestions.ts';
import { awaitShellTask, runTerminalCommand } from '../shell/backgroundShellManager.ts';
import { createPlanFile } from '../files/createPlanFile.ts';
import { deleteFileHandler, refuseUnseenDeletion, writeFileHandler } from '../files/fileChanges.ts';
import { globFileSearchHandler } from '../search/globHandler.ts';
import { grepHandler } from '../search/grepHandler.ts';
import { tryDesktopOvsearchGrep } from '../search/ovsearchGrep.ts';
import { listDirHandler } from '../files/listDir.ts';
import { callMcpTool, fetchMcpResource, listMcpResources } from './mcpTools.ts';
import { readFileHandler } from '../files/readFile.ts';
import { searchReplaceHandler } from '../files/searchReplace.ts';
import type { ToolCall } from './toolCall.ts';

/**
 * The type demands an entry for every LocalTool and allows no others. The order of the entries
 * counts too, since CLI_SUPPORTED_TOOLS takes it over.
 */
const toolByName: Record<LocalTool, (call: ToolCall) => unknown> = {
  read_file: ({ args, workspaceRoot, options: { sessionId, stopSignal } }) =>
    readFileHandler(args, workspaceRoot, sessionId, stopSignal),
  write_file: ({ args, workspaceRoot, options }) => writeFileHandler(args, workspaceRoot, options),
  delete_file: async ({ args, workspaceRoot, options, confirm }) => {
    // Comes before the question, so that nobody is asked about a deletion that is turned down
    // anyway. The refusal is returned, not thrown, and so reaches the model as a result.
    const refusal = await refuseUnseenDeletion(args, workspaceRoot, options);
    if (refusal) return refusal;
    const title = `Delete file ${trimmedText(args?.target_file)}`;
    await confirm(
      { kind: 'delete_file', title, body: 'The model wants to delete a file.' },
      'User rejected file delete',
    );
    return deleteFileHandler(args, workspaceRoot, options);
  },
  list_dir: ({ args, workspaceRoot }) => listDirHandler(args, workspaceRoot),
  // grepHandler runs only when the first search answers null or undefined; an answer without
  // matches is still an answer.
  grep: async ({ args, workspaceRoot, options: { sessionId, stopSignal } }) =>
    (await tryDesktopOvsearchGrep(args, workspaceRoot, stopSignal)) ??
    grepHandler(args, workspaceRoot, { sessionId, stopSignal }),
  glob_file_search: ({ args, workspaceRoot, options: { stopSignal } }) =>
    globFileSearchHandler(args, workspaceRoot, stopSignal),
  search_replace: ({ args, workspaceRoot, options }) => searchReplaceHandler(args, workspaceRoot, options),
  run_terminal_cmd: async ({ args, toolId, workspaceRoot, options, confirm }) => {
    // Arguments come from the model unchecked. An explanation that is no text is dropped, and a
    // command that is no text is shown as an empty body.
    const details = typeof args?.explanation === 'string' ? args.explanation : undefined;
    const body = typeof args?.command === 'string' ? trimCommand(args.command) : '';
    // With autoApprove no program is looked for, so even a command that only looks runs as the
    // shell finds it.
    const program = options.autoApprove ? undefined : await findLookingProgram(body, workspaceRoot);
    if (!program) {
      await confirm(
        { kind: 'run_terminal_cmd', title: 'Run terminal command', body, details },
        'User rejected terminal command',
      );
    }
    const { sessionId, notifications, stopSignal } = options;
    // `program` is set only for a command that went unasked; after a confirmation it is undefined.
    return runTerminalCommand(args, workspaceRoot, {
      sessionId,
      notifications,
      toolId,
      program,
      stopSignal,
    });
  },
  await_shell_task: ({ args, options }) => awaitShellTask(args, options.notifications),
  todo_write: ({ args, options }) => options.todoList!.write(args),
  AskQuestions: ({ args, options }) => {
    if (!options.onAskQuestion) {
      throw new Error('AskQuestions is not available in this execution context');
    }
    // Checked before the user gets to see anything, so a malformed set of questions goes back to
    // the model.
    const mistake = validateAskQuestionsArgs(args);
    if (mistake) throw new Error(mistake);
    return options.onAskQuestion(args);
  },
  CreatePlan: ({ args, workspaceRoot, options }) => createPlanFile(workspaceRoot, args, options.sessionId),
  CallMcpTool: callMcpTool,
  ListMcpResources: listMcpResources,
  FetchMcpResource: fetchMcpResource,
};

/** What this machine offers to the model, in this order. */
export const CLI_SUPPORTED_TOOLS: readonly string[] = Object.keys(toolByName);

/** Runs a tool for the model. Never fails: what goes wrong is the envelope's error. */
export async function executeToolRequest(
  { toolId, tool, args }: ToolRequest,
  workspaceRoot: string,
  options: Partial<ToolExecutionOptions>,
): Promise<ToolResultEnvelope> {
  const name = normalizeToolName(tool);
  if (!Object.hasOwn(toolByName, name)) return { toolId, error: `Unknown or unsupported tool: ${name}` };
  // Turns a no into an error, so an entry that awaits this cannot go on past a refusal.
  const confirm = async (request: ApprovalRequest, refusal: string) => {
    if (!(await confirmIfNeeded(options, request))) throw new Error(refusal);
  };
  try {
    // The `await` has to stay inside the `try`: without it the promise itself would become the
    // result, and its failure would miss the `catch`.
    return {
      toolId,
      result: await toolByName[name as LocalTool]({ args, toolId, workspaceRoot, options, confirm }),
    };
  } catch (error) {
    // Anything can be thrown, even null; that, or an error without a message, gives the general
    // text.
    return { toolId, error: (error as Error | null)?.message || 'Tool execution failed' };
  }
}

/** True when the request may run. */
async function confirmIfNeeded(
  { autoApprove, confirmMcp, onConfirm }: Partial<ToolExecutionOptions>,
  request: ApprovalRequest,
): Promise<boolean> {
  const { kind } = request;
  if (autoApprove) return true;
  // Compared with false itself, so leaving confirmMcp out still means asking.
  if ((kind === 'mcp_tool' || kind === 'mcp_resource') && confirmMcp === false) return true;
  return (await onConfirm?.(request)) ?? false;
}
