/*
 * Turns what happens in a conversation into the plain objects that the dashboard is sent. A step
 * of a run goes through one switch that picks the fields to pass on or drops the step, and tool
 * arguments are cut down to a short list on the way. Prompts and finished plans have their own
 * functions, since the dashboard answers them by id. Nothing here keeps state or sends anything;
 * `DesktopRemote` does both with the results.
 */
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { PlanArtifact } from '../../../protocol/conversation/plans.ts';
import {
  isAnsweredOnlyInApp,
  type ApprovalPrompt,
  type ApprovalRequest,
  type Question,
  type QuestionPrompt,
} from '../../../protocol/conversation/prompts.ts';
import { summarizeRemoteToolResult } from './remoteToolSummary.ts';

interface DashboardEvent {
  kind: string;
  data: Record<string, unknown>;
}

/** Something that the dashboard's user can decide on. */
interface RemotePrompt {
  /**
   * The dashboard's answer comes back with this id, so it has to be the one by which the open
   * prompt or the offered plan is found again.
   */
  promptId: string;
  kind: 'confirm' | 'question';
  /** "in_app": only shown; "once": the answer holds for this one request. */
  respond?: 'once' | 'in_app';
  confirmKind?: ApprovalRequest['kind'] | 'accept_plan';
  title: string;
  body?: string;
  details?: string;
  question?: { title: string; questions: Question[] };
}

/** The dashboard shows these as prompts, not as steps of the agent. */
const CARD_TOOLS: readonly string[] = ['AskQuestions', 'CreatePlan'];

/** The only arguments of tool calls that leave this machine. */
const SHARED_ARGS = [
  'file_path',
  'path',
  'target_file',
  'target_directory',
  'offset',
  'limit',
  'command',
  'pattern',
  'glob_pattern',
  'query',
  'url',
];

/** A step of a run as the dashboard gets it; undefined for what it doesn't get. */
export function describeForDashboard(event: ChatEvent): DashboardEvent | undefined {
  // The cases cover the whole union: a type added to `ChatEvent` fails the type check at the
  // default until someone decides here whether it may leave the machine.
  switch (event.type) {
    case 'run_started':
      return { kind: 'status', data: { status: 'processing' } };
    case 'user_message':
      return { kind: 'message', data: { role: 'user', text: event.message.text } };
    case 'token':
      return { kind: 'token', data: { delta: event.delta } };
    case 'retry_reset':
      return { kind: 'retry_reset', data: {} };
    case 'assistant_message':
      return { kind: 'assistant_message', data: { text: event.message.text, model: event.model } };
    case 'tool_request': {
      if (CARD_TOOLS.includes(event.tool)) return undefined;
      const { toolId, args } = event;
      return { kind: 'tool_request', data: { toolId, tool: displayNameOf(event), args: sharedArgs(args) } };
    }
    case 'tool_result': {
      const { toolId, args, result, error } = event;
      // A card tool that failed has no card to show, so its error goes out as a result, though no
      // request for it was sent before.
      if (CARD_TOOLS.includes(event.tool) && error === undefined) return undefined;
      const tool = displayNameOf(event);
      // The result itself stays here and only the summary goes out. For a server's tool it is made
      // under that tool's own name.
      const summary = summarizeRemoteToolResult(tool, args, result);
      return { kind: 'tool_result', data: { toolId, tool, error, summary } };
    }
    case 'tool_activity': {
      const { tool, args } = event.activity;
      return { kind: 'tool_activity', data: { tool, args: sharedArgs(args) } };
    }
    case 'error':
      return { kind: 'error', data: { message: event.message } };
    case 'limit':
      return { kind: 'error', data: { message: event.payload?.message } };
    case 'complete':
      return { kind: 'complete', data: { model: event.model } };
    case 'run_stopped':
    case 'reasoning':
    case 'history_append':
    case 'history_replace':
    case 'status':
    case 'file_edit':
    case 'file_edit_progress':
    case 'summary_coming':
    case 'summarizing':
    case 'context_usage':
    case 'summary':
    case 'session_meta':
    case 'mcp_auth_progress':
    case 'question_closed':
    case 'prompt_answered':
    case 'plan_decided':
      // Dropped here doesn't mean without effect: after this call `DesktopRemote` answers
      // `run_stopped` with a status, and it handles `session_meta` before it gets here.
      return undefined;
    default:
      return event satisfies never;
  }
}

export function describePrompt(prompt: ApprovalPrompt | QuestionPrompt): RemotePrompt {
  const promptId = prompt.approvalId;
  // Only an approval has a `request`; this is what tells the two kinds of prompt apart.
  if ('request' in prompt) {
    const { kind: confirmKind, title, body, details } = prompt.request;
    return { promptId, kind: 'confirm', respond: 'once', confirmKind, title, body, details };
  }
  const { title, questions } = prompt;
  // Such a question is sent as a confirmation without its questions, so the dashboard has nothing
  // to fill in.
  if (isAnsweredOnlyInApp(prompt)) {
    return { promptId, kind: 'confirm', respond: 'in_app', title, body: 'Answer this in the desktop app.' };
  }
  return { promptId, kind: 'question', title, question: { title, questions } };
}

export const describePlan = (promptId: string, { path, markdown }: PlanArtifact): RemotePrompt => ({
  promptId,
  kind: 'confirm',
  confirmKind: 'accept_plan',
  title: 'Implement this plan?',
  body: `The suggested plan has been saved to ${path}. Start implementation now, or stay in plan mode and revise it.`,
  details: markdown,
});

/** A call of a server's tool goes by that tool's own name. */
function displayNameOf({ tool, args }: { tool: string; args: any }): string {
  return tool === 'CallMcpTool' && typeof args?.toolName === 'string' ? args.toolName : tool;
}

/**
 * Both the name and the type must fit: `{ contents: 'x', limit: 5, path: {} }` becomes `{ limit: 5
 * }`, as `contents` isn't listed and `path` is an object. Missing arguments give an empty object.
 */
function sharedArgs(args: any) {
  const entries = SHARED_ARGS.map(key => [key, args?.[key]] as const);
  return Object.fromEntries(entries.filter(([, value]) => ['string', 'number'].includes(typeof value)));
}
