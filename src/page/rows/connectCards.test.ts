/*
 * Runs a sign-in card and the failed result of its tool call through `settleConnectCards` and
 * checks the phase in which the card ends.
 */
import { expect, test } from 'vitest';
import type { TranscriptRow } from './types.ts';
import { settleConnectCards } from './connectCards.ts';
import { historyToRows } from './historyRows.ts';
import { calls, conversationId, toolResult } from './rowFixtures.ts';

test.each([
  ['skip', undefined, 'skipped'],
  ['authenticate', 'connected', 'connected'],
  ['authenticate', 'waiting', 'archived'],
] as const)('a sign-in answered "%s" that came as far as %s ends as %s', (choice, authPhase, expected) => {
  const card: TranscriptRow = {
    id: 'question:1',
    type: 'plan_question',
    toolId: 'call',
    mcpAuthentication: true,
    questions: [],
    submittedAnswers: { mcp_auth: { selected_option_ids: [choice], selected_labels: [] } },
    authPhase,
  };
  // The error comes from an ordinary tool rather than the sign-in itself, so the card doesn't end
  // as failed.
  const call = {
    id: 'call',
    tool: 'CallMcpTool',
    args: { toolName: 'search' },
    result: { error: 'Not run' },
  };
  const rows = [card, ...historyToRows([calls(call), toolResult(call)], conversationId, 'demo')];
  expect(settleConnectCards(rows, [])).toEqual([{ ...card, authPhase: expected }]);
  // A live card keeps its phase, but the call's row goes all the same.
  expect(settleConnectCards(rows, [card])).toEqual([card]);
});
