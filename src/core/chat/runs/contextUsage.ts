/*
 * Turns the token and cost figures of a service report into usage records: one for the meter
 * during a turn, one to store after it. Both builders read the report through the same name lookup
 * and fall back to the cached record where a figure is missing. Only the stored one adds the turn
 * to the sums, so passing the same report again with its own result as the cached record counts
 * that turn twice.
 */
import type { ContextUsage } from '../../../protocol/conversation/conversation.ts';

interface ContextUsageInput {
  /** As the service reports it; gateways name the same figures differently. */
  usage?: Record<string, any>;
  /** What the conversation has stored. */
  cached: ContextUsage | null | undefined;
  messageCount: number;
  maxTokens?: number;
  model?: string;
}

/** The meter while a turn runs; the sums of the conversation stay as they are. Null when nothing is known. */
export function buildDesktopContextMeterPayload({
  usage,
  cached,
  messageCount,
  maxTokens,
  model,
}: ContextUsageInput): ContextUsage | null {
  const reported = readUsage(usage);
  const usedTokens = reported.promptTokens ?? reported.totalTokens ?? cached?.usedTokens;
  if (usedTokens === undefined) return null;
  // The stored record is spread first, so its sums, cost and image figures survive while the
  // fields below replace the rest.
  return {
    ...cached,
    usedTokens,
    textTokens: usedTokens,
    promptTokens: reported.promptTokens ?? cached?.promptTokens,
    completionTokens: reported.completionTokens ?? cached?.completionTokens,
    messageCount,
    maxTokens: maxTokens ?? cached?.maxTokens,
    model: model || cached?.model || null,
    source: 'provider',
  };
}

/** What a conversation stores after a turn, with the turn added to its sums. Null when nothing is known. */
export function buildDesktopContextUsagePayload({
  usage,
  cached,
  messageCount,
  maxTokens,
  model,
}: ContextUsageInput): ContextUsage | null {
  const reported = readUsage(usage);
  // A total is derived only when both halves are reported; prompt tokens alone leave the turn
  // unknown and add nothing to the session sum.
  const turnTokens = reported.totalTokens ?? sumOf(reported.promptTokens, reported.completionTokens);
  const promptTokens = reported.promptTokens ?? cached?.promptTokens;
  const completionTokens = reported.completionTokens ?? cached?.completionTokens;
  const totalTokens = turnTokens ?? cached?.totalTokens;
  // A record without a session sum starts from its last total: 1000 stored and 2000 reported give
  // 3000.
  const earlierTokens = cached?.sessionTotalTokens ?? cached?.totalTokens;
  // The sum is undefined when either side is missing, so whichever side is known is then taken by
  // itself.
  const sessionTotalTokens = sumOf(earlierTokens, turnTokens) ?? turnTokens ?? earlierTokens;
  const totalCostUsd =
    sumOf(cached?.totalCostUsd, reported.costUsd) ?? reported.costUsd ?? cached?.totalCostUsd;
  const usedTokens = promptTokens ?? totalTokens ?? cached?.usedTokens;
  // A figure of zero counts as known; only a record with nothing defined gives null.
  const figures = [usedTokens, completionTokens, sessionTotalTokens, totalCostUsd];
  if (figures.every(figure => figure === undefined)) return null;
  return {
    usedTokens: usedTokens ?? 0,
    promptTokens,
    completionTokens,
    totalTokens,
    sessionTotalTokens,
    totalCostUsd,
    textTokens: usedTokens,
    imageTokens: cached?.imageTokens,
    imageCount: cached?.imageCount,
    messageCount,
    maxTokens,
    model: model || cached?.model || null,
    source: 'provider',
  };
}

function readUsage(usage: Record<string, any> = {}) {
  // Names are tried in the given order and the first finite number wins, so null, NaN and numeric
  // strings are skipped but zero is kept. The optional access covers a null report, which the
  // default parameter does not replace.
  const firstNumber = (...names: string[]): number | undefined =>
    names.map(name => usage?.[name]).find(value => Number.isFinite(value));
  return {
    promptTokens: firstNumber('promptTokens', 'prompt_tokens'),
    completionTokens: firstNumber('completionTokens', 'completion_tokens'),
    totalTokens: firstNumber('totalTokens', 'total_tokens'),
    costUsd: firstNumber('totalCostUsd', 'total_cost', 'cost'),
  };
}

/**
 * Undefined stands for unknown rather than zero, which lets callers pick their own fallback with
 * ??.
 */
function sumOf(left: number | undefined, right: number | undefined) {
  return left === undefined || right === undefined ? undefined : left + right;
}
