import { randomUUID } from 'node:crypto';
import {
  trimCommand,
  type ApprovalPrompt,
  type ApprovalRequest,
  type QuestionAnswers,
  type QuestionPrompt,
} from '../../../protocol/conversation/prompts.ts';
import type { PromptBroker, QuestionInput } from '../chatHost.ts';

type Prompt = ApprovalPrompt | QuestionPrompt;

/** Hears of every prompt that opens and closes, so that it can be shown elsewhere, too. */
interface PromptObserver {
  promptOpened(prompt: Prompt): void;
  promptClosed(prompt: Prompt, answer: { approved: boolean } | QuestionAnswers): void;
}

/** A prompt whose turn waits for the answer. */
interface Waiting<AskedPrompt extends Prompt, Answer> {
  prompt: AskedPrompt;
  resolve(answer: Answer): void;
}

/**
 * Asks the user for consent and for answers. A prompt stays open until somebody answers or rejects it, whatever
 * happens to the window meanwhile. One broker serves the whole process.
 */
export class ApprovalBroker implements PromptBroker {
  readonly #sender: { send(channel: string, payload: unknown): void };
  readonly #observer: PromptObserver | undefined;
  // By approval id, in the order in which they were asked.
  readonly #approvals = new Map<string, Waiting<ApprovalPrompt, boolean>>();
  readonly #questions = new Map<string, Waiting<QuestionPrompt, QuestionAnswers>>();
  /** What needs no consent any more; kept until the process ends. */
  readonly #sessionAllowances = new Set<string>();

  /** The sender drops what no window can take. */
  constructor(sender: { send(channel: string, payload: unknown): void }, observer?: PromptObserver) {
    this.#sender = sender;
    this.#observer = observer;
  }

  requestApproval(input: { sessionId: string; toolId: string; request: ApprovalRequest }): Promise<boolean> {
    const { sessionId, toolId, request } = input;
    const allowance = getSessionAllowanceKey(sessionId, request);
    if (allowance && this.#sessionAllowances.has(allowance)) return Promise.resolve(true);
    return this.#ask(this.#approvals, { approvalId: randomUUID(), sessionId, toolId, request });
  }

  requestQuestion({
    sessionId,
    toolId,
    toolCallId,
    approvalId = randomUUID(),
    fixedChoices,
    mcpAuthentication,
    plugin,
    args,
  }: QuestionInput): Promise<QuestionAnswers> {
    return this.#ask(this.#questions, {
      approvalId,
      sessionId,
      toolId,
      ...(toolCallId && { toolCallId }),
      ...(fixedChoices && { fixedChoices }),
      ...(mcpAuthentication && { mcpAuthentication }),
      ...(plugin && { plugin }),
      title: args.title,
      questions: args.questions,
    });
  }

  /** False when the prompt is not open (any more). */
  answerApproval(approvalId: string, approved: boolean, approvedForSession = false): boolean {
    const waiting = this.#approvals.get(approvalId);
    if (!waiting) return false;
    this.#approvals.delete(approvalId);
    const { sessionId, request } = waiting.prompt;
    const allowance = getSessionAllowanceKey(sessionId, request);
    if (approved && approvedForSession && allowance) this.#sessionAllowances.add(allowance);
    waiting.resolve(approved);
    this.#observer?.promptClosed(waiting.prompt, { approved });
    return true;
  }

  /** False when the prompt is not open (any more). */
  answerQuestion(approvalId: string, answers: QuestionAnswers): boolean {
    const waiting = this.#questions.get(approvalId);
    if (!waiting) return false;
    this.#questions.delete(approvalId);
    waiting.resolve(answers);
    this.#observer?.promptClosed(waiting.prompt, answers);
    return true;
  }

  reject(prompt: Prompt): void {
    if ('request' in prompt) this.answerApproval(prompt.approvalId, false);
    else this.answerQuestion(prompt.approvalId, { answers: {} });
  }

  rejectSession(sessionId: string): void {
    for (const prompt of this.open(sessionId)) this.reject(prompt);
  }

  rejectAll(): void {
    for (const prompt of this.#allOpen()) this.reject(prompt);
  }

  open(sessionId: string): Prompt[] {
    return this.#allOpen().filter(prompt => prompt.sessionId === sessionId);
  }

  /** Shows the window prompts that it has not seen, or has forgotten. */
  resend(sessionId: string): void {
    for (const prompt of this.open(sessionId)) this.show(prompt);
  }

  show(prompt: Prompt): void {
    this.#sender.send('request' in prompt ? 'desktop:approval-request' : 'desktop:question-request', prompt);
  }

  #ask<AskedPrompt extends Prompt, Answer>(
    waitingById: Map<string, Waiting<AskedPrompt, Answer>>,
    prompt: AskedPrompt,
  ): Promise<Answer> {
    return new Promise(resolve => {
      waitingById.set(prompt.approvalId, { prompt, resolve });
      this.show(prompt);
      this.#observer?.promptOpened(prompt);
    });
  }

  #allOpen(): Prompt[] {
    return [...this.#approvals.values(), ...this.#questions.values()].map(({ prompt }) => prompt);
  }
}

/**
 * What one consent for the rest of the conversation covers: a command word for word, an MCP tool with any
 * arguments, all resources of an MCP server. Deleting files is always asked for.
 */
function getSessionAllowanceKey(
  sessionId: string,
  { kind, title, body, details }: ApprovalRequest,
): string | undefined {
  // Names of tools and servers can hold any character, so no separator would keep them apart.
  const key = (...parts: (string | undefined)[]) =>
    JSON.stringify([sessionId, kind, ...parts.map(part => part?.trim() ?? '')]);
  switch (kind) {
    case 'run_terminal_cmd':
      return JSON.stringify([sessionId, kind, trimCommand(body)]);
    case 'mcp_tool':
      return key(title, body);
    case 'mcp_resource':
      return key(title, details);
    default:
      return undefined;
  }
}
