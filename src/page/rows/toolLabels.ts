/*
 * Turns a tool call and its arguments into the short texts that the transcript shows, and rewrites
 * them when the call fails. A running item gets its target, pattern, key and label from loosely
 * typed arguments; a failed one is built from the same item, with its label put into a plain form.
 * Other functions mend or drop items in rows that exist already, using the same keys and label
 * rules. The rest are helpers for paths, edit texts, MCP calls and error wording.
 */
import { isExploreTool, normalizeToolName, type AgentTool } from '../../protocol/conversation/toolCalls.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import { plainErrorText } from '../kit/text/plainErrorText.ts';
import type { ActivityItem, CallMarks, ToolActivityRow, TranscriptRow } from './types.ts';
import { changeRows, withFields } from './rowList.ts';

/** What the model gave to a tool; any field may be missing or of another type. */
export type ToolArguments = Record<string, any>;

const toolsShownByRequest = new Set(['web_search', 'read_file', 'grep', 'glob_file_search', 'list_dir']);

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
  // The first filled field wins, so a call with both a path and a command is known by its path.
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
  // The call's key comes first. Without one, an explore step has no key at all, and another tool
  // gets one such as `run_terminal_cmd:make`, or the current time when there is neither target nor
  // pattern.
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

/**
 * Items are made and looked up with this same form; a blank call key gives none.
 */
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
  const name = normalizeToolName(tool);
  // An unknown tool is labelled with its name as given. Asking for own properties keeps a name
  // such as `constructor` from finding what objects inherit.
  if (!Object.hasOwn(labelByTool, name)) return tool;
  const file = pathBaseName(target);
  return labelByTool[name as AgentTool]({ args, target, file, pattern, workspaceName });
}

interface LabelledStep {
  args: ToolArguments;
  /** What the step is about; may be empty, like the next two. */
  target: string;
  /** The last name of the target. */
  file: string;
  /**
   * Taken from `pattern`, `glob` or `regex`; a tool with another field for it has to read `args`
   * itself.
   */
  pattern: string;
  workspaceName: string;
}

/** Its first word has a plain form below, or reads right for a failed step as it is. */
type Label = FirstWord | `${FirstWord} ${string}`;
/**
 * Ties the labels to the table of plain forms: a label that begins with a word in neither list
 * does not compile.
 */
type FirstWord =
  keyof typeof plainFormByWord | 'Read' | 'Grep' | 'Search' | 'Web' | 'Writing' | 'Editing' | 'Deleting';

/**
 * Needs an entry for each `AgentTool`. These are the labels of calls that run or have succeeded;
 * `failedActivityLabel` changes their first word afterwards.
 */
const labelByTool: Record<AgentTool, (step: LabelledStep) => Label> = {
  read_file: ({ file }) => (file ? `Read ${file}` : 'Read file'),
  list_dir: ({ target, workspaceName }) => listedLabel(target, workspaceName),
  grep: ({ pattern }) => labelWithText('Grep', pattern),
  // `glob_pattern` is not among the fields that make up `pattern`, so it is looked for here first.
  glob_file_search: ({ args, pattern }) =>
    labelWithText('Search files', firstNonBlank(args.glob_pattern, args.glob, pattern)),
  write_file: ({ file }) => (file ? `Writing ${file}` : 'Writing file'),
  search_replace: ({ file }) => (file ? `Editing ${file}` : 'Editing file'),
  delete_file: ({ file }) => (file ? `Deleting ${file}` : 'Deleting file'),
  run_terminal_cmd: ({ target }) => (target ? `Ran ${target}` : 'Ran shell command'),
  await_shell_task: () => 'Checked background task',
  todo_write: () => 'Updated todo list',
  CreatePlan: () => 'Created plan',
  AskQuestions: () => 'Asked a question',
  web_search: ({ args, target }) => {
    const query = firstNonBlank(args.query, args.q, target);
    return query ? `Searched web: ${query}` : 'Web search';
  },
  web_fetch: ({ args, target }) => {
    const address = firstNonBlank(args.url, target);
    return address ? `Fetched ${address}` : 'Fetched web page';
  },
  codebase_search: ({ args, target }) => {
    const query = firstNonBlank(args.query, target);
    return query ? `Searched codebase: ${query}` : 'Searched codebase';
  },
  read_lints: ({ file }) => (file ? `Checked lints in ${file}` : 'Checked lints'),
  CallMcpTool: ({ args }) => `Called MCP ${trimmedText(args.toolName) || 'tool'}`,
  ListMcpResources: () => 'Listed MCP resources',
  FetchMcpResource: ({ args }) => `Fetched MCP ${pathBaseName(trimmedText(args.uri)) || 'resource'}`,
};

/**
 * Only the first word of a label is looked up here. Words that no label above begins with can
 * still come from labels handed in or stored.
 */
const plainFormByWord = {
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
  // Replaces the whole label, so the file's name goes too: "Checked lints in a.ts" becomes "Lint
  // check".
  if (tool === 'read_lints') return 'Lint check';
  // Cuts off an error that the label holds already, trying the longer ending first. With the error
  // "No", "Ran make — Failed: No" becomes "Ran make" and then "Run make".
  const ending = [` — Failed: ${error}`, ' — Failed'].find(text => label.endsWith(text)) ?? '';
  const plain = label.slice(0, label.length - ending.length);
  // Folder listings keep "Listed" even when failed, and a label with "List" is turned back to it.
  // The word boundary keeps "Listed" itself from matching.
  if (tool === 'list_dir') return plain.replace(/^List\b/, 'Listed');
  return plain.replace(/^\w+/, word =>
    Object.hasOwn(plainFormByWord, word) ? plainFormByWord[word as keyof typeof plainFormByWord] : word,
  );
}

/**
 * A given `label` takes the place of the one made from the arguments, but goes through the same
 * rewording.
 */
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
  // The item's key falls back to the id of the call, while the row keeps its marks just as they
  // came.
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
    // Rows without an error are handed back as the same object.
    if (row.type !== 'tool_activity' || !row.items.some(({ error }) => error)) return row;
    const items = row.items.map(item =>
      item.error && typeof item.label === 'string'
        ? withFields(item, { label: failedActivityLabel(item.kind, item.label, item.error) })
        : item,
    );
    // Compares by identity, so a row whose labels were right already is not replaced.
    return items.every((item, index) => item === row.items[index]) ? row : { ...row, items };
  });
}

/** Removes the item of a call that gets a row of its own. */
export function dropActivityItemOfTool(rows: TranscriptRow[], callKey: string): TranscriptRow[] {
  const key = toolItemKey(callKey);
  // Without this, an undefined key would match the items that have no key and remove them.
  if (!key) return rows;
  return changeRows(rows, row => {
    if (row.type !== 'tool_activity' || !row.items.some(item => item.key === key)) return row;
    const items = row.items.filter(item => item.key !== key);
    // A row that held nothing but this item goes away with it.
    if (items.length === 0) return null;
    // The row keeps its status while a remaining item still streams; otherwise nothing in it is
    // running any more.
    return { ...row, items, status: items.some(({ streaming }) => streaming) ? row.status : 'completed' };
  });
}

/**
 * Falls back to the whole path when it has no segment, as with "/".
 */
export function labelWithBaseName(verb: string, path: string): string {
  return `${verb} ${lastSegment(path) || path}`;
}

/**
 * The return type keeps the literal verb, which lets the label table check its first word.
 */
export function labelWithText<Verb extends string>(verb: Verb, text: string): Verb | `${Verb} ${string}` {
  return text.trim() ? `${verb} ${text.trim()}` : verb;
}

/**
 * Blank, "." and "./" all mean the workspace and show its name, or "workspace" if that is empty;
 * "src/" gives "Listed src".
 */
export function listedLabel(path: string, workspaceName: string): `Listed ${string}` {
  const folder = path.trim().replaceAll('\\', '/').replace(/\/+$/, '');
  return `Listed ${folder === '' || folder === '.' ? workspaceName || 'workspace' : pathBaseName(folder)}`;
}

/** From a text such as "src/a.ts: 3 lines". */
export function editLabel(verb: string, text: string): string {
  const { path, detail } = splitEditText(text);
  // With the verb "Edited", "src/a.ts: 3 lines" gives "Edited a.ts: 3 lines"; without a detail the
  // colon is left out too.
  return `${verb} ${lastSegment(path) || path || 'file'}${detail && `: ${detail}`}`;
}

/** Empty when the text names no file. */
export function editFileName(text: string): string {
  const { path } = splitEditText(text);
  const name = lastSegment(path) || path;
  // "file" is the word that `editLabel` puts where a name is missing, so it counts as no name.
  return name === 'file' ? '' : name;
}

export function splitEditText(text: string): { path: string; detail: string } {
  const trimmed = text.trim();
  // Looks for a colon with a space after it, so the colon in "C:\a.ts" stays part of the path.
  const end = trimmed.indexOf(': ');
  if (end === -1) return { path: trimmed, detail: '' };
  return { path: trimmed.slice(0, end), detail: trimmed.slice(end + 2).trim() };
}

export function pathBaseName(path: string): string {
  return lastSegment(path) || path.trim();
}

/**
 * Takes both kinds of slash and skips empty pieces, so "docs\guide\" gives "guide".
 */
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
  // When `arguments` is missing or no object, all the fields of the call are shown instead.
  return isObject(args.arguments) ? args.arguments : args;
}

/**
 * Looked for word for word anywhere in an error, so a change in its wording would let the error
 * through as ordinary text.
 */
const GOOGLE_REFUSAL = 'Nothing was sent to Google. Tell the user this and do not retry this turn.';

/**
 * Must stand at the start and be followed by a full stop and a space, so more text has to come
 * after it.
 */
const isSignInError = (error: string) => /^Requested tool (was not run|did not complete)\. /.test(error);

/** The call never reached its server. */
export function isToolRefusal(error: string): boolean {
  // `mcpCallEnd` leaves the result out for such errors.
  return error.includes(GOOGLE_REFUSAL) || isSignInError(error);
}

/** Some errors are written for the model. */
export function toolErrorDisplayText(error: string): string {
  // Comes first, so an error that matches both patterns is told as a refusal.
  if (error.includes(GOOGLE_REFUSAL)) return "This plugin can't be used in this chat.";
  return isSignInError(error) ? 'Not run. It needed to be connected first.' : plainErrorText(error);
}
