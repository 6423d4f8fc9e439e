/** What a tool asks the user's consent for. */
export interface ApprovalRequest {
  kind: 'delete_file' | 'run_terminal_cmd' | 'mcp_tool' | 'mcp_resource';
  title: string;
  body: string;
  details?: string;
}

export interface ApprovalPrompt {
  approvalId: string;
  /** The conversation's id; for a side chat that of its run. */
  sessionId: string;
  /** The `callKey` of the tool call that waits for the answer. */
  toolId: string;
  request: ApprovalRequest;
}

export interface Question {
  id: string;
  prompt: string;
  options: { id: string; label: string }[];
  allow_multiple?: boolean;
}

export interface QuestionPrompt {
  approvalId: string;
  sessionId: string;
  /** The `callKey` of the tool call that waits for the answer; that of a form is its own. */
  toolId: string;
  /** The id that the model gave to that call. */
  toolCallId?: string;
  /** A form that only the window can answer. */
  fixedChoices?: true;
  /** Offers a sign-in that only the window can carry out. */
  mcpAuthentication?: true;
  plugin?: PluginCard;
  title: string;
  questions: Question[];
}

/** The plugin that a sign-in belongs to, as the window shows it; for a server of the user's own, name and host. */
export interface PluginCard {
  name: string;
  publisher?: string;
  description?: string;
  iconUrl?: string;
  community?: true;
  host?: string;
}

/** By question id; empty when the question was withdrawn. */
export interface QuestionAnswers {
  answers: Record<string, { selected_option_ids: string[]; selected_labels: string[] }>;
}

/** What the user answers in the window alone: sign-ins to MCP servers and forms with fixed choices. */
export const isAnsweredOnlyInApp = (prompt: ApprovalPrompt | QuestionPrompt): boolean =>
  'questions' in prompt && Boolean(prompt.mcpAuthentication || prompt.fixedChoices);

/** As a shell does it: any other white space is part of the command, and can even name another program. */
export function trimCommand(command: string): string {
  // Without looking behind, it would try each blank of a long gap as the beginning of the end.
  return command.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '');
}
