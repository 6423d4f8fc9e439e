import type { ReadableStreamDefaultReader } from 'node:stream/web';
import type { Response } from 'undici';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type {
  FileEditLine,
  FileEditProgress,
  ToolActivity,
  ToolRequest,
  ToolResultEnvelope,
} from '../../protocol/conversation/toolCalls.ts';
import type { LimitPayload } from '../../protocol/conversation/chatEvent.ts';
import { isObject, objectsIn, trimmedText } from '../../protocol/values/values.ts';
import {
  CONNECTION_INTERRUPTED_MESSAGE,
  formatBackendError,
  getBackendAuthFailure,
  getBackendErrorStatusCode,
  mayTryAgain,
  type BackendAuthFailure,
} from './backendErrors.ts';
import { untilAborted } from './requests.ts';
import { ServerSentEvents, type ServerSentEvent } from './serverSentEvents.ts';
import type { ToolResultDispatch, ToolResultOptions } from './toolResults.ts';

interface BackendErrorDetails {
  retryable: boolean;
  statusCode?: number;
  authFailure?: BackendAuthFailure;
}

/** What a reply consists of. A new event begins here, and the compiler names the rest. */
const EVENT_NAMES = [
  'session',
  'token',
  'reasoning',
  'retry_reset',
  'history_append',
  'history_replace',
  'tool_request',
  'usage',
  'summary',
  'complete',
  'limit',
  'error',
  'status',
  'tool_activity',
  'file_edit_progress',
] as const;
type EventName = (typeof EVENT_NAMES)[number];

/** Where a callback may answer a promise, nothing more is read from the stream until it has settled. */
export interface ChatStreamCallbacks {
  onToken?: (delta: string) => void;
  onReasoning?: (delta: string, done: boolean) => void;
  /** The reply begins again; what was streamed of it so far is void. */
  onRetryReset?: () => void | Promise<void>;
  onHistoryAppend?: (message: CanonicalMessage) => void | Promise<void>;
  /** Replaces the whole history. */
  onHistoryReplace?: (messages: CanonicalMessage[]) => void | Promise<void>;
  /** Runs the tool. A failure is logged and posted as the tool's error. */
  onToolRequest?: (request: ToolRequest) => Promise<ToolResultEnvelope>;
  onToolResultDispatched?: (request: ToolRequest, envelope: ToolResultEnvelope) => void | Promise<void>;
  /** The result could not be delivered; the stream ends without another word. */
  onToolResultDispatchFailed?: (
    request: ToolRequest,
    envelope: ToolResultEnvelope,
    reason: string,
    details: Omit<BackendErrorDetails, 'retryable'>,
  ) => void | Promise<void>;
  onUsage?: (usage: Record<string, any>, model?: string) => void;
  onComplete?: (
    fullResponse: any,
    parsed: unknown,
    usage: any,
    model: any,
    reasoningItems?: unknown[],
  ) => void | Promise<void>;
  onSummary?: (data: any) => void | Promise<void>;
  onLimit?: (limit: LimitPayload) => void | Promise<void>;
  onError?: (message: string, details: BackendErrorDetails) => void | Promise<void>;
  onStatus?: (message: string) => void;
  onToolActivity?: (activity: ToolActivity) => void;
  onFileEditProgress?: (progress: FileEditProgress) => void;
  /** Called once, when nothing more will come, whatever the outcome. */
  onStreamEnd?: () => void;
  refreshAuthToken?: ToolResultOptions['refreshAuthToken'];
  /** Called every now and then: whoever shows what came says here when more may come. */
  onReadOn?: () => Promise<void>;
}

/** So many characters may be on their way to the window. */
const READ_AHEAD = 16_000;

/** What `streamChat` rejects with, once `onError` has been told the same. */
class ChatStreamError extends Error {
  readonly reported = true;
  readonly retryable: boolean;
  declare readonly statusCode?: number;
  declare readonly authFailure?: BackendAuthFailure;

  constructor(message: string, { retryable, statusCode, authFailure }: BackendErrorDetails) {
    super(message);
    this.name = 'ChatStreamError';
    this.retryable = retryable;
    if (statusCode !== undefined) this.statusCode = statusCode;
    if (authFailure) this.authFailure = authFailure;
  }
}

/** What a stream needs of its client. */
interface ChatStreamConnection {
  /** Fails when the answer isn't a success. */
  open: (signal: AbortSignal) => Promise<Response>;
  sendToolResult: (
    sessionId: string,
    envelope: ToolResultEnvelope,
    options: ToolResultOptions,
  ) => Promise<ToolResultDispatch>;
}

/** One reply of the service, from the request to the end of its body. */
export class ChatStream {
  /** Settles as soon as the turn is decided; the body may still go on. */
  readonly terminal: Promise<void>;
  /** The service's name for this stream, while it takes tool results. */
  currentSessionId: string | undefined;
  readonly #connection: ChatStreamConnection;
  readonly #callbacks: ChatStreamCallbacks;
  readonly #abortController = new AbortController();
  #resolveTerminal!: () => void;
  #hasReceivedTerminalEvent = false;
  #toolResultDispatchFailureReported = false;
  readonly #events = new ServerSentEvents();
  readonly #answeredRequests = new Set<string>();
  /** Words come by the thousand: those that arrive together are told together. */
  #words: { told: 'token' | 'reasoning'; deltas: string[] } | null = null;

  constructor(connection: ChatStreamConnection, callbacks: ChatStreamCallbacks) {
    this.#connection = connection;
    this.#callbacks = callbacks;
    this.terminal = new Promise(resolve => (this.#resolveTerminal = resolve));
  }

  abort() {
    this.#abortController.abort();
    this.currentSessionId = undefined;
  }

  /** Reads to the end. Rejects only with what `onError` has been told, or with a failure of `onError` itself. */
  async run() {
    try {
      const response = await this.#connection.open(this.#abortController.signal);
      if (!response.body) throw new Error('No response body');
      const reader = response.body.getReader();
      try {
        await this.#processSSEStream(reader);
      } finally {
        // Nobody reads on, and a service that isn't told would keep the connection and send for ever.
        reader.cancel().catch(() => {});
      }
    } catch (error) {
      if (this.#stopRequested || isAbortError(error) || this.#toolResultDispatchFailureReported) return;
      const statusCode = getBackendErrorStatusCode(error);
      const authFailure = getBackendAuthFailure(error);
      const message = formatBackendError(error);
      if (message === CONNECTION_INTERRUPTED_MESSAGE) this.#logInterruption(error);
      const details: BackendErrorDetails = {
        retryable: mayTryAgain(error),
        ...(statusCode !== undefined && { statusCode }),
        ...(authFailure && { authFailure }),
      };
      await this.#callbacks.onError?.(message, details);
      throw new ChatStreamError(message, details);
    }
  }

  get #stopRequested() {
    return this.#abortController.signal.aborted;
  }

  async #processSSEStream(reader: ReadableStreamDefaultReader<Uint8Array>) {
    const { signal } = this.#abortController;
    let readAhead = 0;
    while (!this.#stopRequested) {
      const bytes = await this.#readBytes(reader);
      if (!bytes) break;
      const complete = this.#events.read(bytes);
      for (const event of complete) {
        if (this.#stopRequested) return;
        await this.#handleSSEEvent(event);
        if (event.name === 'error' || event.name === 'limit' || this.#toolResultDispatchFailureReported) {
          this.#tellWords();
          this.#resolveTerminal();
          return this.#checkEnd();
        }
      }
      this.#tellWords();
      if (this.#hasReceivedTerminalEvent) this.#resolveTerminal();
      readAhead += bytes.length;
      // In the middle of an event the window has got nothing new that it could be late with.
      if (complete.length === 0 || readAhead < READ_AHEAD || !this.#callbacks.onReadOn) continue;
      await untilAborted(this.#callbacks.onReadOn(), signal);
      readAhead = 0;
    }
    this.#checkEnd();
  }

  async #readBytes(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<Uint8Array | undefined> {
    try {
      return (await reader.read()).value;
    } catch (error) {
      // The reply is complete; how its connection ends no longer matters.
      if (this.#hasReceivedTerminalEvent) return undefined;
      throw error;
    }
  }

  #checkEnd() {
    if (this.#stopRequested || this.#hasReceivedTerminalEvent || this.#toolResultDispatchFailureReported)
      return;
    throw new Error(
      String.raw`Stream closed before a terminal event: "event: complete\ndata: {…}\n\n" (or "limit", "error")`,
    );
  }

  /** Whoever runs the service finds only here what was wrong with its answer. */
  #logInterruption(error: unknown) {
    const answer = this.#events.end.replace(/\r/g, '\\r').replace(/\n/g, '\\n');
    const reasons = reasonsOf(error).replace(/\s+/g, ' ').slice(0, 300);
    console.warn(`[BackendClient] ${reasons}. The answer ended with: ${answer || 'nothing'}`);
  }

  /** An event that can't be read, or whose callback fails, costs only itself. */
  async #handleSSEEvent(event: ServerSentEvent) {
    try {
      const data = dataOf(event);
      if (this.#gatherWords(event.name, data)) return;
      this.#tellWords();
      await this.#act(event.name, data);
    } catch (error) {
      logEventFailure(error);
    }
  }

  #gatherWords(name: string, { delta, done }: EventData): boolean {
    if (name !== 'token' && (name !== 'reasoning' || done)) return false;
    if (typeof delta !== 'string') return true;
    if (this.#words?.told !== name) {
      this.#tellWords();
      this.#words = { told: name, deltas: [] };
    }
    this.#words.deltas.push(delta);
    return true;
  }

  #tellWords() {
    const words = this.#words;
    this.#words = null;
    if (!words) return;
    try {
      if (words.told === 'token') this.#callbacks.onToken?.(words.deltas.join(''));
      else this.#callbacks.onReasoning?.(words.deltas.join(''), false);
    } catch (error) {
      logEventFailure(error);
    }
  }

  /** Answers a promise only where reading has to wait. */
  #act(name: string, data: EventData): void | Promise<void> {
    const callbacks = this.#callbacks;
    if (!isEventName(name)) {
      // A newer service may say more than this application understands.
      console.warn('[BackendClient] Unknown SSE event:', name);
      return;
    }
    switch (name) {
      case 'session':
        this.currentSessionId = data.sessionId;
        return;
      case 'token':
        // Told together with the words around it.
        return;
      case 'reasoning':
        return callbacks.onReasoning?.(textIn(data.delta) ?? '', true);
      case 'retry_reset':
        return callbacks.onRetryReset?.();
      case 'history_append':
        // It would be stored, and sent along with every later turn.
        if (!isMessage(data.message)) throw new Error('"history_append" came without a message.');
        return callbacks.onHistoryAppend?.(withoutNulls(data.message));
      case 'history_replace':
        // Whoever gets the list puts it in place of the whole conversation.
        if (!Array.isArray(data.messages) || data.messages.length === 0 || !data.messages.every(isMessage))
          throw new Error('"history_replace" came without a list of messages.');
        return callbacks.onHistoryReplace?.(data.messages.map(withoutNulls));
      case 'tool_request':
        return this.#answerToolRequest(data);
      case 'usage':
        if (isObject(data.usage)) callbacks.onUsage?.(data.usage, textIn(data.model));
        return;
      case 'summary':
        return callbacks.onSummary?.(data);
      case 'complete':
        return this.#endTurn(() =>
          callbacks.onComplete?.(
            data.full_response,
            data.parsed,
            data.usage,
            data.model,
            listIn(data.reasoningItems),
          ),
        );
      case 'limit':
        return this.#endTurn(() => callbacks.onLimit?.(limitOf(data)));
      case 'error':
        return this.#endTurn(() =>
          callbacks.onError?.(trimmedText(data.message) || 'Unknown error', {
            retryable: data.retryable === true,
            ...(Number.isInteger(data.statusCode) && { statusCode: data.statusCode }),
          }),
        );
      case 'status':
        return callbacks.onStatus?.(data.message);
      case 'tool_activity':
        return callbacks.onToolActivity?.({ ...toolStepOf(data), result: data.result });
      case 'file_edit_progress':
        return callbacks.onFileEditProgress?.(fileEditProgressOf(data));
      default:
        name satisfies never;
    }
  }

  async #endTurn(report: () => void | Promise<void>) {
    this.#hasReceivedTerminalEvent = true;
    try {
      await report();
    } finally {
      this.currentSessionId = undefined;
    }
  }

  async #answerToolRequest(data: EventData) {
    const { onToolRequest, onStatus, refreshAuthToken } = this.#callbacks;
    const sessionId = this.currentSessionId;
    if (!onToolRequest) return;
    if (!sessionId) throw new Error('"tool_request" came without a "session" before it.');
    const request: ToolRequest = { toolId: data.toolId, ...toolStepOf(data) };
    // Told twice, it is still one command. The service has its result, or nothing more would be read.
    const requestKey = JSON.stringify([request.toolId, request.toolCallId]);
    if (this.#answeredRequests.has(requestKey)) return;
    let envelope: ToolResultEnvelope;
    try {
      envelope = await onToolRequest(request);
    } catch (error) {
      logEventFailure(error);
      // The service waits for an answer to every request.
      const message = error instanceof Error ? error.message : '';
      envelope = { toolId: request.toolId, error: message || 'Tool execution failed' };
    }
    const { signal } = this.#abortController;
    const dispatch = await this.#connection.sendToolResult(sessionId, envelope, {
      signal,
      onStatus,
      refreshAuthToken,
    });
    if (dispatch.ok) {
      if (request.toolId) this.#answeredRequests.add(requestKey);
      return this.#callbacks.onToolResultDispatched?.(request, envelope);
    }
    if (signal.aborted) return;
    this.#toolResultDispatchFailureReported = true;
    const { ok, reason, ...details } = dispatch;
    await this.#callbacks.onToolResultDispatchFailed?.(request, envelope, reason || 'Unknown error', details);
  }
}

/** Those of an error and its causes. */
const reasonsOf = (error: unknown): string =>
  isObject(error) ? [error.message, reasonsOf(error.cause)].filter(Boolean).join(': ') : '';

/** Whatever the service sent; nothing about its fields is certain. */
type EventData = Record<string, any>;

function dataOf({ name, data: text }: ServerSentEvent): EventData {
  let data: unknown;
  try {
    data = JSON.parse(text);
  } catch {
    throw new Error(`The data of "${name}" is not JSON: ${text.slice(0, 200)}`);
  }
  if (isObject(data)) return data;
  // This one says everything with its name.
  if (name === 'retry_reset') return {};
  throw new Error(`The data of "${name}" is not an object: ${text.slice(0, 200)}`);
}

function toolStepOf(data: EventData) {
  const { assistantTextStreamed } = data;
  const toolCallArguments = textIn(data.toolCallArguments);
  const assistantText = textIn(data.assistantText);
  const reasoningItems = listIn(data.reasoningItems);
  return {
    tool: data.tool,
    args: data.args,
    toolCallId: data.toolCallId,
    ...(toolCallArguments !== undefined && { toolCallArguments }),
    ...(assistantText !== undefined && { assistantText }),
    ...(typeof assistantTextStreamed === 'boolean' && { assistantTextStreamed }),
    ...(reasoningItems && { reasoningItems }),
  };
}

function isMessage(value: unknown): value is CanonicalMessage {
  if (!isObject(value)) return false;
  const isText = typeof (value.text ?? '') === 'string';
  const areLists = [value.toolCalls, value.images].every(list => Array.isArray(list ?? []));
  return isText && areLists && ['user', 'assistant', 'tool', 'system'].includes(value.role as string);
}

/** A service may write out the fields that a message doesn't have. */
function withoutNulls(message: CanonicalMessage): CanonicalMessage {
  const fields = Object.entries(message).filter(([, value]) => value !== null);
  return Object.fromEntries(fields) as unknown as CanonicalMessage;
}

/** With whatever else the service says, but only texts and plans that can be shown. */
function limitOf(data: EventData): LimitPayload {
  const { kind, title, message, note, plans, ...others } = data;
  const texts = Object.entries({ kind, title, message, note }).filter(([, text]) => typeof text === 'string');
  return {
    ...others,
    ...Object.fromEntries(texts),
    plans: objectsIn(plans).map(({ id, name, priceUsd }) => ({
      id: textIn(id) ?? '',
      name: textIn(name) ?? '',
      ...(typeof priceUsd === 'number' && { priceUsd }),
    })),
  };
}

function fileEditProgressOf({ tool, label, filePath, receivedChars, lines }: EventData): FileEditProgress {
  return {
    tool: textIn(tool) ?? '',
    ...(typeof label === 'string' && { label }),
    ...(typeof filePath === 'string' && { filePath }),
    ...(typeof receivedChars === 'number' && { receivedChars }),
    lines: objectsIn(lines).filter((line): line is FileEditLine => typeof line.text === 'string'),
  };
}

const logEventFailure = (error: unknown) => console.error('[BackendClient] Error parsing SSE event:', error);

const isEventName = (name: string): name is EventName => EVENT_NAMES.some(known => known === name);
const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined);
const listIn = (value: unknown): any[] | undefined => (Array.isArray(value) ? value : undefined);
const isAbortError = (error: unknown) => error instanceof Error && error.name === 'AbortError';
