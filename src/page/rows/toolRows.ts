import type { PlanArtifact } from '../../protocol/conversation/plans.ts';
import {
  INTERRUPTED_CALL_ERROR,
  normalizeToolName,
  type AgentTool,
} from '../../protocol/conversation/toolCalls.ts';
import { isObject, objectsIn, textOf, trimmedText } from '../../protocol/values/values.ts';
import type { TranscriptRow } from './types.ts';
import {
  MCP_SIGN_IN_TOOL,
  mcpCallArguments,
  mcpToolDisplayName,
  toolErrorDisplayText,
  type ToolArguments,
} from './toolLabels.ts';
import { mcpCallEnd, runningCommandRow, terminalCommandRow, type ToolResult } from './toolResults.ts';

/** A call as the running turn tells it, or the history. */
interface ShownCall {
  tool: string;
  args: ToolArguments;
  sessionId: string;
  /** Missing while the call goes on. */
  end?: CallEnd;
}

interface CallEnd {
  result: ToolResult;
  /** As the tool has told it; empty when it did its work. */
  toldError: string;
  /** The same for people. */
  error: string;
  /** Also says it of a result that has no error but isn't a success. */
  failure: string;
}

/** A row of the call's own, without the marks of the call; or one line among other steps; or the progress and diff of an edit. */
type Shown = TranscriptRow | 'step' | 'edit' | 'nothing';

const step = () => 'step' as const;
const edit = () => 'edit' as const;

/** How the calls of each tool show. When a call has ended as a step, only its failure is news. */
const shownByTool: Record<AgentTool, (call: ShownCall) => Shown> = {
  read_file: step,
  list_dir: step,
  grep: step,
  glob_file_search: step,
  codebase_search: step,
  web_search: step,
  web_fetch: step,
  read_lints: step,
  write_file: edit,
  search_replace: edit,
  run_terminal_cmd: commandRow,
  delete_file: commandRow,
  // Waiting for a command leaves nothing behind, however it ended.
  await_shell_task: ({ end }) =>
    end ? 'nothing' : { type: 'status', text: 'Checking background task…', loading: true },
  todo_write: ({ args, end }) =>
    end
      ? {
          type: 'tool_card',
          tool: 'todo_write',
          status: end.error ? 'rejected' : 'completed',
          error: end.error,
          todos: objectsIn(end.result.todos),
        }
      : { type: 'tool_card', tool: 'todo_write', status: 'pending', todos: objectsIn(args.todos) },
  CreatePlan: ({ sessionId, end }) => {
    if (!end) return { type: 'plan_stream', text: '', streaming: true };
    if (end.failure) return 'step';
    const artifact = end.result as PlanArtifact;
    return { type: 'plan_created', artifact, approvalStatus: 'pending', sessionId };
  },
  AskQuestions: ({ args, end }) => {
    // The card arrives with the question itself.
    if (!end) return 'nothing';
    if (!wasAsked(args, end.failure)) return 'step';
    const { answers } = end.result;
    const submittedAnswers = isObject(answers) ? answers : {};
    return { type: 'plan_question', questions: args.questions, submittedAnswers };
  },
  CallMcpTool: mcpRow,
  ListMcpResources: mcpRow,
  FetchMcpResource: mcpRow,
};

export const shownCall = (call: ShownCall): Shown => howShown(call.tool)(call);

export const isShownAsStep = (tool: string): boolean => howShown(tool) === step;
export const isShownAsEdit = (tool: string): boolean => howShown(tool) === edit;

function howShown(tool: string) {
  const name = tool === 'AskQuestion' ? 'AskQuestions' : normalizeToolName(tool);
  return Object.hasOwn(shownByTool, name) ? shownByTool[name as AgentTool] : step;
}

export function callEnd(tool: string, result: ToolResult, givenError: string): CallEnd {
  const toldError = givenError || (normalizeToolName(tool) === 'read_file' ? readingError(result) : '');
  const error = toolErrorDisplayText(toldError);
  return { result, toldError, error, failure: error || (result.success === false ? `${tool} failed` : '') };
}

/** Told as the content of the file; of a real one, each line has its number. */
function readingError({ content }: ToolResult): string {
  return /^(File not found\.$|Error reading file: )/.test(textOf(content)) ? content : '';
}

function commandRow({ tool, args, sessionId, end }: ShownCall): TranscriptRow {
  return end
    ? terminalCommandRow(sessionId, end.result, end.error, args, tool)
    : runningCommandRow(sessionId, args, tool);
}

function mcpRow({ tool, args, sessionId, end }: ShownCall): Shown {
  const toolName = mcpToolDisplayName(tool, args);
  if (!end && toolName === MCP_SIGN_IN_TOOL) return 'nothing';
  return {
    type: 'tool_card',
    tool: 'mcp_tool',
    sessionId,
    server: trimmedText(args.server),
    toolName,
    args: mcpCallArguments(args),
    ...(end ? mcpCallEnd(end.result, end.toldError) : { status: 'running' }),
  };
}

/** Refused questions were never shown, so that nobody has skipped them. */
const wasAsked = ({ questions }: ToolArguments, error: string): boolean =>
  Array.isArray(questions) && questions.length > 0 && (!error || error === INTERRUPTED_CALL_ERROR);
