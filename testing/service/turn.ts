import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { setImmediate, setTimeout } from 'node:timers/promises';
import type { ChatRequest, Message, StreamEvents, ToolResult, Usage } from './contract.ts';

/** Ends a turn whose client has gone away: cancelled, satisfied with a plan, or broken off. */
export class ClientLeftError extends Error {
  constructor() {
    super('The client has left the chat stream.');
  }
}

/** The text of one event as it travels in the stream. */
export const formatEvent = (name: string, data: unknown) =>
  `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;

/**
 * One chat stream, from the agent's side. What `say`, `tool`, `reply` and the like send follows the usual order,
 * beginning with `session`; `event` and `raw` send exactly what they are given. The stream is closed once its
 * script has ended, so whatever a script sends after `reply` still follows `complete`.
 */
export class Turn {
  readonly sessionId = randomUUID();
  readonly request: ChatRequest;
  /** The conversation with the steps of this turn. */
  readonly history: Message[];
  /** While this is set, the client isn't told of them: they are gathered here. */
  untold: Message[] | undefined;
  readonly #left = new AbortController();
  /** The ids of the calls that the model makes. */
  nextCallId = () => `call_${randomUUID()}`;
  /** Fires when the client has left. */
  readonly signal = this.#left.signal;
  readonly #response: ServerResponse;
  readonly #pace: number;
  readonly #model: { value: string; contextWindowTokens: number };
  readonly #waitingTools = new Map<
    string,
    { resolve: (result: ToolResult) => void; reject: (reason: Error) => void }
  >();
  readonly #answeredTools = new Set<string>();
  #sessionOpened = false;
  /** Streamed since the last message that was appended to the history. */
  #text = '';
  #charactersRead: number;
  #charactersWritten = 0;

  constructor(
    request: ChatRequest,
    response: ServerResponse,
    options: { pace: number; model: { value: string; contextWindowTokens: number } },
  ) {
    this.request = request;
    this.history = [...request.messages];
    this.#response = response;
    this.#pace = options.pace;
    this.#model = options.model;
    this.#charactersRead = request.messages.reduce((sum, message) => sum + sizeOf(message), 0);
    response.on('close', () => {
      if (!response.writableFinished) this.#onLeft();
    });
  }

  // ------------------------------------------------------------ as an agent speaks

  token(delta: string) {
    this.#openSession();
    this.#text += delta;
    this.#charactersWritten += delta.length;
    this.event('token', { delta });
  }

  /** Streams a text word by word. */
  async say(text: string) {
    for (const word of words(text)) {
      this.token(word);
      await this.#breathe();
    }
  }

  /** Streams a piece of reasoning word by word, and ends it. */
  async think(text: string) {
    this.#openSession();
    for (const word of words(text)) {
      this.event('reasoning', { delta: word, done: false });
      await this.#breathe();
    }
    this.event('reasoning', { delta: '', done: true });
  }

  /** Has the client run a tool; answers its result as the model sees it, a refusal or failure as { error }. */
  async tool(tool: string, args: unknown = {}): Promise<any> {
    return (await this.tools([[tool, args]]))[0];
  }

  /** Several calls in one message of the assistant; the client gets them one after another. */
  async tools(calls: [tool: string, args: unknown][]): Promise<any[]> {
    this.#openSession();
    const assistantText = this.#text;
    const toolCalls = calls.map(([name, args]) => ({
      id: this.nextCallId(),
      type: 'function' as const,
      function: { name, arguments: JSON.stringify(args) },
    }));
    this.#append({ role: 'assistant', text: assistantText, toolCalls });
    const results = [];
    for (const [index, [tool, args]] of calls.entries()) {
      const call = toolCalls[index];
      const toolId = `tool_${randomUUID()}`;
      const posted = this.#resultOf(toolId);
      this.event('tool_request', {
        toolId,
        tool,
        args,
        toolCallId: call.id,
        toolCallArguments: call.function.arguments,
        assistantText: index ? '' : assistantText,
        assistantTextStreamed: true,
      });
      const { error, result = {} } = await posted;
      const seen = error === undefined ? result : { error };
      this.#append(toolMessage(call.id, tool, seen));
      results.push(seen);
    }
    return results;
  }

  /** Runs a tool of the service's own. Words that are given here are told with it alone, and not streamed. Not every service
   *  says which they are. */
  ownTool(tool: string, args: unknown, result: unknown, unstreamedText = '', { isSaid = true } = {}) {
    this.#openSession();
    const assistantText = this.#text + unstreamedText;
    const id = this.nextCallId();
    const toolCallArguments = JSON.stringify(args);
    const call = { id, type: 'function' as const, function: { name: tool, arguments: toolCallArguments } };
    this.#append({ role: 'assistant', text: assistantText, toolCalls: [call] });
    const step = { toolCallId: id, tool, args, toolCallArguments, assistantText };
    this.event('tool_activity', {
      ...step,
      ...(isSaid && { assistantTextStreamed: !unstreamedText }),
      result,
    });
    this.#append(toolMessage(id, tool, result));
  }

  /** What the turn has used so far. */
  usage(): Usage {
    const promptTokens = 1_800 + Math.ceil(this.#charactersRead / 4);
    const completionTokens = Math.ceil(this.#charactersWritten / 4);
    return {
      promptTokens,
      completionTokens,
      totalTokens: promptTokens + completionTokens,
      totalCostUsd: Number((promptTokens * 2e-6 + completionTokens * 1e-5).toFixed(6)),
      contextWindowTokens: this.#model.contextWindowTokens,
    };
  }

  reportUsage() {
    this.#openSession();
    this.event('usage', { usage: this.usage(), model: this.#model.value });
  }

  /** Adds `text` to what was streamed since the last tool, and completes the turn with that as its reply. */
  reply(text = '', changes: Partial<StreamEvents['complete']> = {}) {
    for (const word of words(text)) this.token(word);
    this.#openSession();
    const reply = this.#text;
    const figures = { usage: this.usage(), model: this.#model.value };
    if (reply) this.#append({ role: 'assistant', text: reply });
    this.event('usage', figures);
    this.event('complete', { full_response: reply, parsed: null, ...figures, ...changes });
  }

  // ------------------------------------------------------------ exactly as given

  event<Name extends keyof StreamEvents>(name: Name, data: StreamEvents[Name]) {
    this.raw(formatEvent(name, data));
  }

  raw(data: string | Uint8Array) {
    this.signal.throwIfAborted();
    this.#sendHead();
    this.#response.write(data);
  }

  /** Sends bytes in pieces that reach the client one by one, wherever they cut a line or a character. */
  async inPieces(data: string | Uint8Array, bytesEach = 1) {
    const bytes = Buffer.from(data as string);
    for (let start = 0; start < bytes.length; start += bytesEach) {
      this.raw(bytes.subarray(start, start + bytesEach));
      await setImmediate();
    }
  }

  async pause(milliseconds: number) {
    try {
      await setTimeout(milliseconds, undefined, { signal: this.signal });
    } catch {
      this.signal.throwIfAborted();
    }
  }

  /** Breaks off in the middle, after what was sent so far. */
  async breakConnection() {
    // Node holds back what was written in this turn of the event loop.
    await setImmediate();
    this.#response.destroy();
    this.#onLeft();
  }

  // ------------------------------------------------------------ for the service

  /** Takes a posted result; false when no tool of that id was asked for. */
  receive(result: ToolResult) {
    // A client that missed the answer to its post sends the same result again.
    if (this.#answeredTools.has(result.toolId)) return true;
    const waiting = this.#waitingTools.get(result.toolId);
    if (!waiting) return false;
    this.#waitingTools.delete(result.toolId);
    this.#answeredTools.add(result.toolId);
    waiting.resolve(result);
    return true;
  }

  end() {
    if (this.signal.aborted) return;
    this.#sendHead();
    this.#response.end();
  }

  #openSession() {
    if (this.#sessionOpened) return;
    this.#sessionOpened = true;
    this.event('session', { sessionId: this.sessionId });
  }

  #sendHead() {
    if (this.#response.headersSent) return;
    this.#response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' });
  }

  #append(message: Message) {
    this.#text = '';
    this.history.push(message);
    this.#charactersRead += sizeOf(message);
    if (this.untold) this.untold.push(message);
    else this.event('history_append', { message });
  }

  #resultOf(toolId: string) {
    return new Promise<ToolResult>((resolve, reject) => {
      this.#waitingTools.set(toolId, { resolve, reject });
    });
  }

  #onLeft() {
    const reason = new ClientLeftError();
    this.#left.abort(reason);
    for (const waiting of this.#waitingTools.values()) waiting.reject(reason);
    this.#waitingTools.clear();
  }

  async #breathe() {
    if (this.#pace > 0) await this.pause(this.#pace);
  }
}

/** Words with the white space before them, so that joined they give the text again. */
const words = (text: string) => text.match(/\s*\S+|\s+$/g) ?? [];

/** Pictures count as a fixed number of characters: their data isn't read as text. */
const sizeOf = (message: Message) =>
  (message.text?.length ?? 0) +
  (message.toolCalls ? JSON.stringify(message.toolCalls).length : 0) +
  (message.images?.length ?? 0) * 4_000;

/** Pictures that a tool read travel beside the text, as those of the user do. */
function toolMessage(toolCallId: string, toolName: string, seen: any): Message {
  const { images, ...rest } = Object(seen);
  const message: Message = { role: 'tool', text: JSON.stringify(seen), toolCallId, toolName };
  if (toolName !== 'read_file' || !Array.isArray(images)) return message;
  return { ...message, text: JSON.stringify(rest), ...(images.length && { images }) };
}
