/** The service asks for a tool to be run on this machine. */
export interface ToolRequest {
  toolId: string;
  tool: string;
  args: any;
  toolCallId: string;
  /** The arguments as the model wrote them. */
  toolCallArguments?: string;
  assistantText?: string;
  assistantTextStreamed?: boolean;
  reasoningItems?: unknown[];
}

export type ToolResultEnvelope = { toolId: string; result: unknown } | { toolId: string; error: string };

/** A tool step that the service ran itself. */
export interface ToolActivity {
  toolCallId: string;
  tool: string;
  args: any;
  result: unknown;
  toolCallArguments?: string;
  assistantText?: string;
  assistantTextStreamed?: boolean;
  reasoningItems?: unknown[];
}

/** How far the model has come with writing a file edit. */
export interface FileEditProgress {
  tool: string;
  label?: string;
  filePath?: string;
  receivedChars?: number;
  lines: FileEditLine[];
}

export interface FileEditLine {
  sign: '+' | '-';
  text: string;
}

/** What an edit by the agent did to a file. */
export interface FileEditRecord {
  /** Relative to the workspace, with "/" between the names. Of a file that lies elsewhere, the whole path. */
  filePath: string;
  /** Null when there was no such file. */
  beforeText: string | null;
  /** Null when the file was deleted. */
  afterText: string | null;
  /** Milliseconds since 1970. */
  appliedAt: number;
}

/** A file edit as the transcript shows it. */
export interface FileEditPreview {
  filePath: string;
  action: string;
  title: string;
  /** Null when the lines could not be counted. */
  added: number | null;
  removed: number | null;
  rows: { kind: string; text: string; line?: number }[];
  /** Rows were left out or cut, or there are none. */
  truncated: boolean;
  omittedRows?: number;
  shortenedRows?: number;
  diffUnavailable?: boolean;
  appliedAt: number;
}

/** The tools that run on this machine. */
export type LocalTool =
  | 'read_file'
  | 'write_file'
  | 'delete_file'
  | 'list_dir'
  | 'grep'
  | 'glob_file_search'
  | 'search_replace'
  | 'run_terminal_cmd'
  | 'await_shell_task'
  | 'todo_write'
  | 'AskQuestions'
  | 'CreatePlan'
  | 'CallMcpTool'
  | 'ListMcpResources'
  | 'FetchMcpResource';

/** With those that the service runs itself. It may have others, too: they show by their names. */
export type AgentTool = LocalTool | 'codebase_search' | 'web_search' | 'web_fetch' | 'read_lints';

/** Some models know the same tool by other names. */
export function normalizeToolName(tool: string): string {
  return tool === 'str_replace_editor' || tool === 'default_api_search_replace' ? 'search_replace' : tool;
}

/** They only look: what they find is for the agent alone, and the user sees that they looked. */
export const isExploreTool = (tool: string): boolean =>
  Object.hasOwn(isExploring, tool) && isExploring[tool as AgentTool];

const isExploring: Record<AgentTool, boolean> = {
  read_file: true,
  list_dir: true,
  grep: true,
  glob_file_search: true,
  codebase_search: true,
  web_search: true,
  web_fetch: true,
  read_lints: false,
  write_file: false,
  search_replace: false,
  delete_file: false,
  run_terminal_cmd: false,
  await_shell_task: false,
  todo_write: false,
  AskQuestions: false,
  CreatePlan: false,
  CallMcpTool: false,
  ListMcpResources: false,
  FetchMcpResource: false,
};

/** The result of a tool call in whose middle the user has stopped the reply. */
export const STOPPED_CALL_ERROR = 'The response was stopped before this step had ended.';

/** The result of a tool call that hadn't begun when the reply ended. */
export const UNSTARTED_CALL_ERROR = 'Not done: the response ended before this step.';

/** The result of a tool call in whose middle the application has ended. */
export const INTERRUPTED_CALL_ERROR = 'Interrupted.';

/** The same for one that still waited for the user's consent. */
export const UNDECIDED_CALL_ERROR = 'Interrupted before the user had decided. Nothing was run.';
