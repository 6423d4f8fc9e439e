/*
 * Checks what withNewStatus shows once a fresh status list arrives. An idle row that needs no
 * sign-in gives way to the shown row equal to it in name, source, summary and enabled flag, or to
 * nothing; other rows are taken as told.
 */
import { expect, test } from 'vitest';
import type { McpServerStatus } from '../../protocol/settings/settingsRequests.ts';
import { withNewStatus } from './settingsLists.ts';

/**
 * `enabled` follows the status, so a disabled row never matches an idle one.
 */
const row = (status: McpServerStatus['status'], more: Partial<McpServerStatus> = {}): McpServerStatus => ({
  ...{ name: 'notes', source: 'user', summary: 'npx notes', status, enabled: status !== 'disabled' },
  ...{ needsAuthentication: false, signedInForSession: false, canSignInForSession: false },
  ...{ toolCount: 0, resourceCount: 0, ...more },
});

test.each([
  ['keeps what was shown of it', row('connected'), row('idle'), [row('connected')]],
  ['shows nothing that is about another one', row('connected', { summary: 'old' }), row('idle'), []],
  ['is no longer shown as switched off', row('disabled'), row('idle'), []],
  [
    'shows that the user has signed out of it',
    row('connected'),
    row('idle', { needsAuthentication: true }),
    [row('idle', { needsAuthentication: true })],
  ],
])('a server that is still starting %s', (_, shown, told, expected) => {
  expect(withNewStatus([shown], [told])).toEqual(expected);
});
