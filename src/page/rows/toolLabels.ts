import { isExploreTool } from '../../protocol/toolCalls.ts';
import { isObject, trimmedText } from '../../protocol/values.ts';
import { plainErrorText } from '../kit/plainErrorText.ts';
import type { ActivityItem, CallMarks, ToolActivityRow, TranscriptRow } from './types.ts';
import { changeRows, withFields } from './rowList.ts';

/** What the model gave to a tool; any field may be missing or of another type. */
export type ToolArguments = Record<string, any>;

const fileEditTools = new Set(['write_file', 'search_replace', 'default_api_search_replace']);
const mcpTools = new Set(['CallMcpTool', 'ListMcpResources', 'FetchMcpResource']);
const otherCardTools = new Set([
  'run_terminal_cmd',
  'delete_file',
  'todo_write',
  'CreatePlan',
  'AskQuestions',
  'AskQuestion',
]);
const toolsShownByRequest = new Set(['web_search', 'read_file', 'grep', 'glob_file_search', 'list_dir']);

export const isFileEditTool = (tool: string) => fileEditTools.has(tool);
export const isMcpTool = (tool: string) => mcpTools.has(tool);
/** Has rows of its own instead of activity items. */
export const isCardTool = (tool: string) =>
  otherCardTools.has(tool) || isFileEditTool(tool) || isMcpTool(tool);
/** Its request has made the item already. */
export const ignoresActivityEvent = (tool: string) => toolsShownByRequest.has(tool);

/** What a row is known by, and its tool call. */
export type RowMarks = CallMarks & { id?: string };

/** The item of a call that runs. */
export function toolActivityItem(
  tool: string,
  args: ToolArguments,
  workspaceName: string,
  callKey?: string,
): ActivityItem {
  const target = firstNonBlank(
    args.target_file,
    args.file_path,
    args.path,
    args.relativePath,
    args.directory,
    args.command,
    args.url,
    args.query,
  );
  const pattern = firstNonBlank(args.pattern, args.glob, args.regex);
  const isExplore = isExploreTool(tool);
  const key =
    toolItemKey(callKey) ?? (isExplore ? undefined : `${tool}:${target || pattern || Date.now().toString()}`);
  return {
    ...(key && { key }),
    kind: tool,
    target,
    pattern,
    label: toolActivityLabel(tool, args, target, pattern, workspaceName),
    group: isExplore ? 'explore' : null,
    streaming: true,
  };
}

export function toolItemKey(callKey: string | undefined): string | undefined {
  const key = trimmedText(callKey);
  return key ? `tool:${key}` : undefined;
}

function toolActivityLabel(
  tool: string,
  args: ToolArguments,
  target: string,
  pattern: string,
  workspaceName: string,
): string {
  const file = pathBaseName(target);
  switch (tool) {
    case 'read_file':
      return file ? `Read ${file}` : 'Read file';
    case 'list_dir':
      return listedLabel(target, workspaceName);
    case 'grep':
      return labelWithText('Grep', pattern);
    case 'glob_file_search':
      return labelWithText('Search files', firstNonBlank(args.glob_pattern, args.glob, pattern));
    case 'write_file':
      return file ? `Writing ${file}` : 'Writing file';
    case 'search_replace':
    case 'default_api_search_replace':
      return file ? `Editing ${file}` : 'Editing file';
    case 'delete_file':
      return file ? `Deleting ${file}` : 'Deleting file';
    case 'run_terminal_cmd':
      return target ? `Ran ${target}` : 'Ran shell command';
    case 'todo_write':
      return 'Updated todo list';
    case 'CreatePlan':
      return 'Created plan';
    case 'AskQuestions':
      return 'Asked a question';
    case 'web_search': {
      const query = firstNonBlank(args.query, args.q, target);
      return query ? `Searched web: ${query}` : 'Web search';
    }
    case 'web_fetch': {
      const address = firstNonBlank(args.url, target);
      return address ? `Fetched ${address}` : 'Fetched web page';
    }
    case 'codebase_search': {
      const query = firstNonBlank(args.query, target);
      return query ? `Searched codebase: ${query}` : 'Searched codebase';
    }
    case 'read_lints':
      return file ? `Checked lints in ${file}` : 'Checked lints';
    case 'CallMcpTool':
      return `Called MCP ${trimmedText(args.toolName) || 'tool'}`;
    case 'ListMcpResources':
      return 'Listed MCP resources';
    case 'FetchMcpResource':
      return `Fetched MCP ${pathBaseName(trimmedText(args.uri)) || 'resource'}`;
    default:
      return tool;
  }
}

const plainFormByWord: Record<string, string> = {
  Listed: 'List',
  Searched: 'Search',
  Fetched: 'Fetch',
  Checked: 'Check',
  Created: 'Create',
  Asked: 'Ask',
  Updated: 'Update',
  Ran: 'Run',
  Called: 'Call',
  Deleted: 'Delete',
  Wrote: 'Write',
  Edited: 'Edit',
};

/** A failed step must not read as if it had been done. The error is shown apart from the label. */
function failedActivityLabel(tool: string, label: string, error: string): string {
  if (tool === 'read_lints') return 'Lint check';
  const ending = [` — Failed: ${error}`, ' — Failed'].find(text => label.endsWith(text)) ?? '';
  const plain = label.slice(0, label.length - ending.length);
  if (tool === 'list_dir') return plain.replace(/^List\b/, 'Listed');
  return plain.replace(/^\w+/, word =>
    Object.hasOwn(plainFormByWord, word) ? plainFormByWord[word]! : word,
  );
}

export function failedActivityItem(
  tool: string,
  args: ToolArguments,
  error: string,
  workspaceName: string,
  callKey?: string,
  label?: string,
): ActivityItem {
  const item = toolActivityItem(tool, args, workspaceName, callKey);
  return {
    ...item,
    label: failedActivityLabel(tool, label ?? item.label, error),
    error,
    status: 'failed',
    streaming: false,
  };
}

export function failedActivityRow(
  { id, callKey, toolId, toolCallId }: RowMarks,
  tool: string,
  args: ToolArguments,
  error: string,
  workspaceName: string,
): ToolActivityRow {
  const item = failedActivityItem(tool, args, error, workspaceName, callKey ?? toolCallId);
  return {
    id,
    callKey,
    toolId,
    toolCallId,
    type: 'tool_activity',
    status: 'failed',
    group: item.group,
    items: [item],
  };
}

/** Rows stored long ago may still have the label of a success beside their error. */
export function applyFailedLabels(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row => {
    if (row.type !== 'tool_activity' || !row.items.some(({ error }) => error)) return row;
    const items = row.items.map(item =>
      item.error && typeof item.label === 'string'
        ? withFields(item, { label: failedActivityLabel(item.kind, item.label, item.error) })
        : item,
    );
    return items.every((item, index) => item === row.items[index]) ? row : { ...row, items };
  });
}

/** Removes the item of a call that gets a row of its own. */
export function dropActivityItemOfTool(rows: TranscriptRow[], callKey: string): TranscriptRow[] {
  const key = toolItemKey(callKey);
  if (!key) return rows;
  return changeRows(rows, row => {
    if (row.type !== 'tool_activity' || !row.items.some(item => item.key === key)) return row;
    const items = row.items.filter(item => item.key !== key);
    if (items.length === 0) return null;
    return { ...row, items, status: items.some(({ streaming }) => streaming) ? row.status : 'completed' };
  });
}

export function labelWithBaseName(verb: string, path: string): string {
  return `${verb} ${lastSegment(path) || path}`;
}

export function labelWithText(verb: string, text: string): string {
  return text.trim() ? `${verb} ${text.trim()}` : verb;
}

export function listedLabel(path: string, workspaceName: string): string {
  const folder = path.trim().replaceAll('\\', '/').replace(/\/+$/, '');
  return `Listed ${folder === '' || folder === '.' ? workspaceName || 'workspace' : pathBaseName(folder)}`;
}

/** From a text such as "src/a.ts: 3 lines". */
export function editLabel(verb: string, text: string): string {
  const { path, detail } = splitEditText(text);
  return `${verb} ${lastSegment(path) || path || 'file'}${detail && `: ${detail}`}`;
}

/** Empty when the text names no file. */
export function editFileName(text: string): string {
  const { path } = splitEditText(text);
  const name = lastSegment(path) || path;
  return name === 'file' ? '' : name;
}

export function splitEditText(text: string): { path: string; detail: string } {
  const trimmed = text.trim();
  const end = trimmed.indexOf(': ');
  if (end === -1) return { path: trimmed, detail: '' };
  return { path: trimmed.slice(0, end), detail: trimmed.slice(end + 2).trim() };
}

export function pathBaseName(path: string): string {
  return lastSegment(path) || path.trim();
}

const lastSegment = (path: string) => path.trim().replaceAll('\\', '/').split('/').findLast(Boolean) ?? '';

/** Trimmed; empty when there is none. */
export function firstNonBlank(...values: unknown[]): string {
  for (const value of values) {
    const text = trimmedText(value);
    if (text) return text;
  }
  return '';
}

/** The call that only offers to sign in to a server; a card of its own stands for it. */
export const MCP_SIGN_IN_TOOL = 'orvanteel_authenticate';

export function mcpToolDisplayName(tool: string, args: ToolArguments): string {
  if (tool === 'CallMcpTool') return trimmedText(args.toolName) || 'MCP tool';
  if (tool === 'FetchMcpResource') return 'Fetch resource';
  return tool === 'ListMcpResources' ? 'List resources' : tool;
}

/** What the MCP server's tool is called with. */
export function mcpCallArguments(args: ToolArguments): ToolArguments {
  return isObject(args.arguments) ? args.arguments : args;
}

const GOOGLE_REFUSAL = 'Nothing was sent to Google. Tell the user this and do not retry this turn.';

const isSignInError = (error: string) => /^Requested tool (was not run|did not complete)\. /.test(error);

/** The call never reached its server. */
export function isToolRefusal(error: string): boolean {
  return error.includes(GOOGLE_REFUSAL) || isSignInError(error);
}

/** Some errors are written for the model. */
export function toolErrorDisplayText(error: string): string {
  if (error.includes(GOOGLE_REFUSAL)) return "This plugin can't be used in this chat.";
  return isSignInError(error) ? 'Not run. It needed to be connected first.' : plainErrorText(error);
}
