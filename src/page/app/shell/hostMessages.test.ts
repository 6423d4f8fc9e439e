/*
 * Runs host messages through the dispatcher on an opened page store and checks two things apart:
 * which messages were taken as meant for the shell, and which answers reached the desktop.
 */
import { expect, test } from 'vitest';
import { openPage, settled } from '../../../../testing/pageStore.ts';
import { dispatchHostMessageAction } from './hostMessages.ts';

test('posted answers reach only the approvals that are open, and nothing is answered by half', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  const request = { kind: 'run_terminal_cmd', title: 'Run', body: 'ls' } as const;
  for (const approvalId of ['one', 'two']) {
    app.prompts.showApprovalRequest({ approvalId, sessionId: 'a', toolId: approvalId, request });
  }
  // The decision "later" is neither allow nor reject, so approval one stays open and the reject
  // after it still arrives.
  const answers = [
    { type: 'mcpToolResponse', id: 'one', decision: 'later' },
    { type: 'terminalCommandAllowList', id: 'gone' },
    { type: 'terminalCommandResponse', id: 'one', decision: 'reject' },
    { type: 'terminalCommandAllowList', id: 'two' },
    { type: 'settings:response', id: 'one' },
    { type: 7 },
  ];
  // A known type counts as handled even where its content led to no answer.
  expect(answers.map(message => dispatchHostMessageAction(app, message))).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
  ]);
  await settled();
  expect(desktop.sent('answerApproval')).toEqual([
    { approvalId: 'one', approved: false, approvedForSession: false },
    { approvalId: 'two', approved: true, approvedForSession: true },
  ]);
});
