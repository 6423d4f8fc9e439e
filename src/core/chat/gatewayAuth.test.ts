/*
 * Checks what becomes of a conversation whose Codex account is gone.
 */
import { expect, test } from 'vitest';
import type { BackendBootstrap } from '../../protocol/settings/backend.ts';
import { resolveGatewayAuth } from './gatewayAuth.ts';

const bootstrap = {
  models: [{ value: 'larch', availableGatewayIds: ['codex'] }],
} as unknown as BackendBootstrap;

// "codex:larch" names its gateway and so must sign in. Plain "larch" fails while other accounts
// are left to choose from; with none it goes on without sign-in and keeps the old connection.
test.each([
  ['codex:larch', [], 'OpenAI Codex sign-in is required'],
  ['larch', ['another'], 'The selected Codex account is disconnected'],
  ['larch', [], undefined],
])('%s, whose account was disconnected while %j are left, fails with: %s', async (model, left, failure) => {
  const accounts = {
    accounts: async () => left.map(id => ({ id, label: id, primary: true })),
    authFor: async () => undefined,
    getGatewayAuth: async () => undefined,
  };
  const resolved = resolveGatewayAuth(accounts, model, bootstrap, { codexConnection: 'gone' });
  if (failure) await expect(resolved).rejects.toThrow(failure);
  else expect(await resolved).toEqual({ codexConnection: 'gone' });
});
