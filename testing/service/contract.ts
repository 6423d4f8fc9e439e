// What the application and its backend say to each other, as the backend sees it. The application has types
// of its own and never imports these: two independent descriptions show where one of them is wrong.

export interface ToolCall {
  /** No other call of the turn may have it: a message with the same one takes the place of the first. */
  id: string;
  type: 'function';
  /** `arguments` is JSON text. */
  function: { name: string; arguments: string };
}

export interface Message {
  role: 'user' | 'assistant' | 'tool' | 'system';
  text?: string;
  /** What the user typed, where `text` also carries the contents of mentioned files. */
  displayText?: string;
  toolCallId?: string;
  toolName?: string;
  toolCalls?: ToolCall[];
  reasoningItems?: unknown[];
  /** `data` is a data URL. */
  images?: { data: string; mimeType: string; name?: string }[];
  /** A summary has the role `system` and `kind: 'conversation_summary'`. The application keeps no other message of that role. */
  meta?: { kind?: string; [key: string]: unknown };
}

export interface ChatContext {
  workspaceRoot?: string;
  mode?: 'agent' | 'plan' | 'ask';
  clientSessionId?: string;
  projectId?: string;
  requestedModel?: string;
  source?: string;
  clientSupportedTools?: string[];
  userInfo?: { osVersion: string; shell?: string; workspacePath: string; isGitRepo: boolean };
  mcp?: { descriptorRoot: string; servers: { name: string; folderPath: string }[] };
  rules?: unknown[];
  skills?: { name: string; description?: string; fullPath: string }[];
  promptCacheKey?: string;
  threadId?: string;
}

export interface GatewayAuth {
  gatewayId: string;
  authMode: 'chatgpt' | 'apiKey';
  accessToken: string;
  accountId?: string;
  accountLabel: string;
}

/** Body of `POST /api/chat/stream` and `POST /api/chat/summarize`, which is answered with `{ summary }`. All pictures of
 *  the conversation are in it, so it can be many megabytes large. */
export interface ChatRequest {
  /** What the model wanted to be told of with `notify` stands there as a call of `await_shell_task` that the application has added. */
  messages: Message[];
  context: ChatContext;
  /** Its `value`, and behind it the options that were chosen: `cedar?effort=high`. */
  model: string;
  gatewayAuth?: GatewayAuth;
}

/** Body of `POST /api/chat/title`, which is answered with `{ title }`. */
export interface TitleRequest {
  messages: { role: string; text: string }[];
  context: { workspaceRoot?: string; clientSessionId?: string; source?: string; usageNote?: string };
}

/** What the model has to be told of the tools in `clientSupportedTools`: their arguments. */
export interface ToolArguments {
  /** `offset` is a line, from 1 on. */
  read_file: { target_file: string; offset?: number; limit?: number };
  write_file: { file_path: string; contents: string };
  delete_file: { target_file: string };
  list_dir: { path: string; recursive?: boolean };
  grep: {
    pattern: string;
    path?: string;
    paths?: string[];
    output_mode?: 'content' | 'files_with_matches' | 'count';
    glob?: string;
    type?: string;
    multiline?: boolean;
    offset?: number;
    head_limit?: number;
    '-i'?: boolean;
    '-A'?: number;
    '-B'?: number;
    '-C'?: number;
  };
  glob_file_search: { glob_pattern: string; target_directory?: string };
  search_replace: { file_path: string; old_string: string; new_string: string; replace_all?: boolean };
  run_terminal_cmd: {
    command: string;
    explanation?: string;
    is_background?: boolean;
    timeout_ms?: number;
    notify?: { on: 'exit' } | { on: 'output'; pattern: string };
  };
  await_shell_task: { task_id: string; wait_ms?: number; output_pattern?: string };
  todo_write: {
    todos: { id: string; content: string; status: 'pending' | 'in_progress' | 'completed' }[];
    merge?: boolean;
  };
  AskQuestions: {
    title: string;
    questions: {
      id: string;
      prompt: string;
      options: { id: string; label: string }[];
      allow_multiple?: boolean;
    }[];
  };
  CreatePlan: { name: string; overview: string; plan: string; todos: { id: string; content: string }[] };
  /** Each tool is described by a file in `tools`, in its server's `folderPath`. */
  CallMcpTool: { server: string; toolName: string; arguments: object };
  ListMcpResources: { server?: string };
  FetchMcpResource: { server: string; uri: string };
}

/** Body of `POST /api/tool-result/<session id>`. It comes again if the answer to it was lost. Of `read_file`, `result.images` are
 *  pictures, for `Message.images`. */
export interface ToolResult {
  toolId: string;
  result?: unknown;
  error?: string;
}

export interface Usage {
  promptTokens: number;
  completionTokens: number;
  totalTokens: number;
  totalCostUsd: number;
  contextWindowTokens: number;
}

interface ToolStep {
  toolCallId: string;
  tool: string;
  args: unknown;
  /** The arguments as the model wrote them: JSON text. */
  toolCallArguments?: string;
  /** Of a message with several calls, only the first has it. */
  assistantText?: string;
  assistantTextStreamed?: boolean;
  reasoningItems?: unknown[];
}

/**
 * The events that `POST /api/chat/stream` is answered with, as server-sent events: the data of each by its name, which
 * travels as JSON.
 *
 * The order is `session`, then `token`, `tool_request` and others, and `complete`, `limit` or `error` at the end. A request
 * is answered with a `ToolResult` before anything behind it is read. Whoever presses Stop closes the connection.
 *
 * The service keeps nothing: of a reply's calls and results, the next `messages` have what `history_append` or
 * `history_replace` has told, and only after Stop or an error also what else was done. Tell the message with the calls before
 * requesting them, and each result at once. While `mode` is `ask` or `plan`, keep the model from changing anything: the
 * application runs each call.
 *
 * The service also sums up what has become too long for its model: `history_replace` with the whole history, in which a summary
 * stands for what it sums up. Without its role and `kind`, the user and the model lose what came before.
 *
 * Each event has to arrive at once. A proxy in between may gather them: nginx does, unless the answer has the header
 * `X-Accel-Buffering: no`.
 */
export interface StreamEvents {
  session: { sessionId: string };
  token: { delta: string };
  reasoning: { delta: string; done: boolean };
  retry_reset: Record<string, never>;
  history_append: { message: Message };
  history_replace: { messages: Message[] };
  tool_request: ToolStep & { toolId: string };
  tool_activity: ToolStep & { result: unknown };
  file_edit_progress: {
    tool: string;
    label?: string;
    filePath?: string;
    receivedChars?: number;
    lines: unknown[];
  };
  usage: { usage: Usage; model: string };
  /** The summary, once it is there. What comes before that is told with `status`. */
  summary: { text: string; loading: boolean; reason: string; model: string };
  status: { message: string };
  complete: {
    full_response: string;
    parsed: unknown;
    usage: Usage;
    model: string;
    reasoningItems?: unknown[];
  };
  limit: {
    kind: 'manual_models_paid_only' | 'subscription_expired' | 'paid_limit' | 'other';
    title: string;
    message: string;
    note: string;
    plans: { id: string; name: string; priceUsd: number }[];
  };
  error: { message: string; retryable: boolean; statusCode: number };
}

export interface Model {
  value: string;
  label: string;
  defaultEnabled?: boolean;
  supportsImages?: boolean;
  maxImages?: number;
  maxContextTokens?: number;
  defaultContextTokens?: number;
  reasoning?: boolean;
  effortControl?: string;
  reasoningEfforts?: string[];
  defaultReasoningEffort?: string;
  contextWindowOptions?: { value: string; label: string }[];
  gatewayId?: string;
  availableGatewayIds?: string[];
  requiresGatewayAuth?: boolean;
  catalogSource?: 'gateway' | 'platform';
  provider?: string;
  providerModelId?: string;
}

export interface ModelProfile {
  id: string;
  label: string;
  /** That of one of its `models`. */
  value: string;
  defaultModel: string;
  description: string;
  models: Model[];
  options: {
    key: 'thinking' | 'effort' | 'context';
    label: string;
    values: { value: string; label: string; default?: boolean }[];
  }[];
  maxContextTokens?: number;
  supportsImages?: boolean;
  maxImages?: number;
  reasoning?: boolean;
}

export interface Gateway {
  id: string;
  label: string;
  catalogSource: 'gateway' | 'platform';
  authStrategy: 'apiKey' | 'chatgpt' | 'backend';
  description: string;
}

/** Answer of `GET /api/bootstrap`. The application asks for it anew after 5 minutes. */
export interface Bootstrap {
  models: Model[];
  modelProfiles: ModelProfile[];
  gateways: Gateway[];
  auth: { dashboardUrl?: string };
}

/** Answer of `GET /api/v1/auth/me`. */
export interface AccountProfile {
  user: { name?: string; email?: string; avatarUrl?: string; planName?: string };
  subscription?: { status?: string; planName?: string };
}

/** `GET /api/v1/plans` is answered with `{ plans }`, a list of these. */
export interface Plan {
  id: string;
  name: string;
  badge: 'current' | 'recommended' | 'available';
  action: 'current' | 'upgrade' | 'contact';
  description?: string;
  priceUsd?: number;
  includedBalanceUsd?: number;
}

/** Body of `POST /api/v1/auth/ide/token`. */
export type TokenRequest =
  | { grantType: 'authorization_code'; code: string; codeVerifier: string; redirectUri: string }
  | { grantType: 'refresh_token'; refreshToken: string };

export interface Tokens {
  accessToken: string;
  refreshToken: string;
  accessTokenExpiresAt?: string;
  refreshTokenExpiresAt?: string;
  expiresIn?: number;
  refreshExpiresIn?: number;
}

/** Body of `POST /api/remote/sessions/register`. */
export interface RemoteRegistration {
  remoteId: string;
  workspaceRoot: string;
  model: string;
  mode: string;
  status: string;
  availableModels: Partial<Model>[];
  title?: string;
}

/** What the application sends on the remote socket. */
export type RemoteFrame =
  | {
      type: 'presence';
      payload: { workspaceRoot: string; model: string; mode: string; title?: string; status: string };
    }
  | { type: 'event'; event: string; data: { _clientSeq: number; [key: string]: any } };

export type QuestionAnswers = Record<string, { selected_option_ids: string[]; selected_labels: string[] }>;

/** What the dashboard sends to the application on the remote socket. */
export type DashboardFrame =
  | { type: 'message'; payload: { id: string; text: string; images?: unknown[]; modelOverride?: string } }
  | {
      type: 'prompt_response';
      payload: { promptId: string; response: { approved: boolean } | { answers: QuestionAnswers } };
    }
  | { type: 'config_change'; payload: { model?: string; mode?: string } }
  | { type: 'cancel' }
  | { type: 'viewer_state'; payload: { viewerCount: number } };
