/*
 * Checks how the figures a model service reports become a stored usage record and a live meter,
 * and which window size a model is measured against. The first test feeds each result back in as
 * the cached record of the next call, so its steps depend on their order. The second reads one
 * stored record of 1000 tokens repeatedly without changing it.
 */
import { expect, test } from 'vitest';
import { resolveDesktopContextUsageMetadata } from '../../../protocol/settings/contextWindow.ts';
import type { ContextUsage } from '../../../protocol/conversation/conversation.ts';
import { buildDesktopContextMeterPayload, buildDesktopContextUsagePayload } from './contextUsage.ts';

const input = { messageCount: 2, model: 'm' };

test('the turns of a conversation add up', () => {
  let cached: ContextUsage | null = null;
  const after = (usage: Record<string, number>) =>
    (cached = buildDesktopContextUsagePayload({ ...input, usage, cached }));
  after({ totalTokens: 1000 });
  after({ total_tokens: 2000, cost: 0.5 });
  expect(after({ totalTokens: 3000 })).toMatchObject({ sessionTotalTokens: 6000, totalTokens: 3000 });
  // A report with only a cost adds no tokens: the sum stays 6000 while 0.5 + 0.25 gives 0.75.
  expect(after({ total_cost: 0.25 })).toMatchObject({ sessionTotalTokens: 6000, totalCostUsd: 0.75 });
  // Without a reported total the turn counts as 900 + 100 = 1000, which lifts the sum from 6000 to
  // 7000.
  expect(after({ prompt_tokens: 900, completion_tokens: 100 })).toMatchObject({
    usedTokens: 900,
    totalTokens: 1000,
    sessionTotalTokens: 7000,
  });
  expect(buildDesktopContextUsagePayload({ ...input, usage: {}, cached: null })).toBeNull();
});

test('the running meter follows the report, and keeps sums and window of what is stored', () => {
  const cached = buildDesktopContextUsagePayload({
    ...input,
    usage: { totalTokens: 1000 },
    cached: null,
    maxTokens: 5000,
  });
  const meter = (usage: Record<string, number>, stored = cached) =>
    buildDesktopContextMeterPayload({ ...input, usage, cached: stored });
  expect(meter({ prompt_tokens: 40, totalTokens: 50 })).toMatchObject({
    usedTokens: 40,
    textTokens: 40,
    sessionTotalTokens: 1000,
    maxTokens: 5000,
  });
  // With no prompt figure, the reported total of 50 wins over the stored count of 1000.
  expect(meter({ total_tokens: 50 })).toMatchObject({ usedTokens: 50 });
  expect(meter({}, null)).toBeNull();
  // A stored window is not carried into the next turn's record: the model may have changed.
  const next = buildDesktopContextUsagePayload({ ...input, usage: { totalTokens: 1 }, cached });
  expect(next?.maxTokens).toBeUndefined();
});

const models = [
  { value: 'm', label: 'M', maxContextTokens: 128_000 },
  { value: 'big', label: 'Big', maxContextTokens: 2_000_000, defaultContextTokens: 200_000 },
];
// A size in the requested name is capped at the model's maximum, so 200k becomes 128,000 for m,
// and an unreadable size such as "big" falls back to the default. An unlisted model is not
// measured against the window of the model that answered, but Auto is.
test.each([
  ['m?context=200k', undefined, 128_000],
  ['M?effort=high', undefined, 128_000],
  ['big', undefined, 200_000],
  ['big?context=1.5M', undefined, 1_500_000],
  ['big?ctx=64000', undefined, 64_000],
  ['big?context=big', undefined, 200_000],
  ['other?context=32k', undefined, 32_000],
  ['other', 'm', undefined],
  ['Auto', 'm', 128_000],
])('%s, answered by %s, is measured against %s tokens', (requestedModel, resolvedModel, maxTokens) => {
  // A reported window of zero must not become the maximum in any row.
  const usage = { contextWindowTokens: 0 };
  expect(resolveDesktopContextUsageMetadata({ usage, requestedModel, resolvedModel, models })).toEqual({
    model: resolvedModel ?? requestedModel,
    maxTokens,
  });
});
