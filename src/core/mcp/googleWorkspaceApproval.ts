/*
 * Speaks MCP to Google Workspace servers and settles their approval forms inside the tool call
 * that caused them, so that a caller sees one request and its final result. A request gets the
 * client's identity, goes out through the transport, and is repeated with the user's answers for
 * as long as the server asks for input, within a limit. The last result is then reported if it may
 * hold content, and checked against the caller's schema. One signal joins the run and the closing
 * of the client; once it has ended, neither requests nor questions start, so a closed client can't
 * be connected again.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { safeParse, type AnySchema, type SchemaOutput } from '@modelcontextprotocol/sdk/server/zod-compat.js';
import { Protocol, type RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import {
  ErrorCode,
  McpError,
  ResultSchema,
  type ClientRequest,
  type Request,
  type Result,
} from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { withoutSchemaChecks, withOwnSignal } from './connections.ts';
import type { RunMcpManagerOptions } from './mcpManager.ts';
import { withWholeAnswers } from './wholeAnswers.ts';

// Google's Workspace servers speak a newer MCP without sessions: each request says who asks, and a tool call may come
// back with a form that the user has to approve first.

const protocolVersion = '2026-07-28';
const clientName = 'Orvanteel Desktop';
/**
 * Declared to the base client and repeated in each request's `_meta`: forms are the one kind of
 * question that is answered here.
 */
const capabilities = { elicitation: { form: {} } };
/**
 * Counts rounds of one call, not forms: a round may bring several. A call is thus sent four times
 * at most.
 */
const MOST_CHALLENGES = 3;

/** Adds the headers by which these servers route a request. */
export class GoogleWorkspaceApprovalTransport extends StreamableHTTPClientTransport {
  readonly product: string;
  /** Whether the grant was made with the application's Google app. */
  readonly orvanteelApp: boolean;

  /**
   * Requests go out through `send`, which is left to add the credential. The 405 for all else is
   * how a server says that it offers no stream, and the SDK's transport accepts that.
   */
  constructor(url: URL, send: typeof fetch, product: string, orvanteelApp = false) {
    super(url, {
      fetch: withWholeAnswers(async (target, init) => {
        // Without sessions there is nothing but requests: no stream can be resumed.
        if (typeof init?.body !== 'string') return new Response(null, { status: 405 });
        // Expects a single message, not a batch. Notifications pass here too and get their method
        // as a header.
        const { method, params } = JSON.parse(init.body);
        const headers = new Headers(init.headers);
        headers.set('Mcp-Method', method);
        if (method === 'tools/call') headers.set('Mcp-Name', params.name);
        return send(target, { ...init, headers });
      }),
    });
    this.product = product;
    this.orvanteelApp = orvanteelApp;
  }
}

/**
 * Gives the version that the server is told, and `choose`, which answers with an index into
 * `labels`, or with nothing if the user dismisses the form.
 */
type ApprovalUi = RunMcpManagerOptions['approvalForms'];

export class GoogleWorkspaceApprovalClient extends Client {
  readonly #ui: ApprovalUi;
  readonly #product: string;
  readonly #onContent: () => void;
  readonly #closing = new AbortController();
  /** Ends with the run, or when the client closes. */
  readonly #signal: AbortSignal;

  /** `onContent` is told before anything is handed back that may hold the user's Google content. */
  constructor(ui: ApprovalUi, runSignal: AbortSignal | undefined, product: string, onContent = () => {}) {
    super({ name: clientName, version: ui.version }, { ...withoutSchemaChecks, capabilities });
    this.#ui = ui;
    this.#product = product;
    this.#onContent = onContent;
    this.#signal = runSignal ? AbortSignal.any([runSignal, this.#closing.signal]) : this.#closing.signal;
  }

  override async connect(transport: Transport): Promise<void> {
    // Connecting in the usual way would set this after the handshake. Without one it has to be set
    // by hand, before the first request, or the version header would be missing.
    transport.setProtocolVersion?.(protocolVersion);
    // The client's own way of connecting begins a session, which these servers don't have.
    await Protocol.prototype.connect.call(this, transport);
    // Discovery shows whether the server can be reached and accepts the credential. If it fails,
    // the client is closed, and the caller gets the reason.
    try {
      await this.request({ method: 'server/discover', params: {} }, ResultSchema);
    } catch (error) {
      await this.close();
      throw error;
    }
  }

  override async close(): Promise<void> {
    // Ends waiting requests and signals an open form before the transport goes away.
    this.#closing.abort();
    await super.close();
  }

  override async request<Schema extends AnySchema>(
    { method, params }: ClientRequest | Request,
    resultSchema: Schema,
    options?: RequestOptions,
  ): Promise<SchemaOutput<Schema>> {
    const signal = options?.signal ? AbortSignal.any([this.#signal, options.signal]) : this.#signal;
    // All other methods are taken to read content, also unknown ones: a report too many is better
    // than one that is missing.
    const readsContent = method !== 'server/discover' && method !== 'tools/list';
    // The caller's own `_meta` entries are kept, but these three come last and win.
    const identified = {
      ...params,
      _meta: {
        ...params?._meta,
        'io.modelcontextprotocol/protocolVersion': protocolVersion,
        'io.modelcontextprotocol/clientInfo': { name: clientName, version: this.#ui.version },
        'io.modelcontextprotocol/clientCapabilities': capabilities,
      },
    };
    const send = async (answers?: object) => {
      try {
        // The `await` is needed: a promise returned as it is would reject outside this `try`, and
        // the error would go unreported.
        return await this.#send({ method, params: { ...identified, ...answers } }, { ...options, signal });
      } catch (error) {
        // After an abort the error is taken for our own stop, not for something the server said.
        if (readsContent && !signal.aborted && errorHoldsContent(error)) this.#onContent();
        throw error;
      }
    };

    let result = await send();
    const inputResponses = new Map<string, object>();
    // With three challenges, `answered` goes from 0 to 2 and the fourth result leaves the loop. A
    // fourth challenge meets `answered` at 3 and throws.
    for (let answered = 0; result.resultType === 'input_required'; answered++) {
      if (answered === MOST_CHALLENGES || method !== 'tools/call') {
        throw new Error('Unexpected Google Workspace approval request.');
      }
      // Checks all forms of the round before the first is shown, so the user isn't asked in vain
      // when a later one is malformed.
      const { requestState, inputRequests } = approvalChallenge.parse(result);
      const requests = Object.entries(inputRequests);
      if (requests.length === 0) throw new Error('Google Workspace returned an empty approval form.');
      for (const [key, request] of requests) {
        // Forms are shown one after another. A key that comes again in a later round replaces its
        // earlier answer.
        inputResponses.set(key, await this.#ask(String(params?.name), request.params, signal));
      }
      // The server keeps nothing between requests, so it is told all answers again.
      result = await send({ requestState, inputResponses: Object.fromEntries(inputResponses) });
    }
    // Comes before the schema check, since a result that the caller's schema refuses has been read
    // all the same.
    if (readsContent && resultHoldsContent(result)) this.#onContent();
    const parsed = safeParse(resultSchema, result);
    if (!parsed.success) throw parsed.error;
    return parsed.data;
  }

  async #send(request: Request, options: RequestOptions & { signal: AbortSignal }): Promise<Result> {
    options.signal.throwIfAborted();
    // The joined signal outlives this request. Its own signal is let go after the answer, so a
    // later end of the run cancels nothing that is done.
    return withOwnSignal(options.signal, signal =>
      super.request(request, ResultSchema, { ...options, signal }),
    );
  }

  async #ask(tool: string, { message, requestedSchema }: RequestedForm, signal: AbortSignal) {
    // Labels are what the user sees, choices what the server gets, matched by position. Without
    // labels the choices are shown.
    const { title, enum: choices, enumNames: labels = choices } = requestedSchema.properties.approval_choice;
    if (labels.length !== choices.length) throw new Error('Invalid Google Workspace approval choices.');
    signal.throwIfAborted();
    const question = title ?? `Allow this ${this.#product} action?`;
    const chosen = await this.#ui.choose({ product: this.#product, tool, question, message, labels }, signal);
    // A dismissed form is an answer too: the call is repeated with it, so the server learns of the
    // refusal.
    if (chosen == null) return { action: 'cancel' };
    // With two choices, 0 and 1 pass; -1, 2 and 0.5 are refused.
    if (!Number.isInteger(chosen) || !(chosen in choices)) {
      throw new Error('Invalid Google Workspace approval selection.');
    }
    return { action: 'accept', content: { approval_choice: choices[chosen] } };
  }
}

/** Whether it may quote what the server has read for the user; our own failures to reach it don't. */
function errorHoldsContent(error: unknown): boolean {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  // Failures to connect carry no numeric code. A refused sign-in or an unknown method comes before
  // anything is read.
  if (typeof code !== 'number' || code === 401 || code === ErrorCode.MethodNotFound) return false;
  // A server may use these codes too.
  const own = [
    new McpError(ErrorCode.RequestTimeout, 'Request timed out'),
    new McpError(ErrorCode.ConnectionClosed, 'Connection closed'),
  ];
  // Compares the message as well, so a server's error with the same code but another text counts
  // as content. `McpError` puts a prefix before its message, which is why real instances are
  // compared.
  return !own.some(ours => ours.code === code && ours.message === message);
}

function resultHoldsContent(result: Result): boolean {
  // An empty `content` alone holds nothing. With none of the three lists the shape is unknown, and
  // it counts as content.
  const lists = [result.content, result.contents, result.resources].filter(Array.isArray);
  return Boolean(result.structuredContent) || lists.length === 0 || lists.some(list => list.length > 0);
}

const filledTexts = z.array(z.string().min(1)).min(1);

/**
 * The strict `properties` refuse a form with a second field, which the single choice could not
 * answer.
 */
const approvalForm = z.object({
  mode: z.literal('form'),
  message: z.string(),
  requestedSchema: z.object({
    type: z.literal('object'),
    required: z.array(z.literal('approval_choice')).optional(),
    properties: z.strictObject({
      approval_choice: z.object({
        type: z.literal('string'),
        title: z.string().optional(),
        enum: filledTexts,
        enumNames: filledTexts.optional(),
      }),
    }),
  }),
});
type RequestedForm = z.infer<typeof approvalForm>;

/**
 * The state is opaque here and goes back as it came. One entry of another method or mode makes the
 * whole challenge invalid.
 */
const approvalChallenge = z.object({
  requestState: z.string().min(1),
  inputRequests: z.record(
    z.string(),
    z.object({ method: z.literal('elicitation/create'), params: approvalForm }),
  ),
});
