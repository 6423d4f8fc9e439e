/*
 * Sets the client's token recovery against a test service: "old" is refused, renewal returns the
 * service's own token, and the profile arrives when the question is asked again.
 */
import { expect, test } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import { openSignedInClient } from './signedInClient.ts';

test('a question whose access token is refused is asked again with a renewed one', async () => {
  const service = await serviceForTest();
  const signIn = {
    getAccessToken: async () => 'old',
    // A client that reports any token but the refused one gets undefined here.
    refreshAccessToken: async (_url: string, rejected: string) =>
      rejected === 'old' ? service.accessToken : undefined,
  };
  const client = await openSignedInClient(signIn, service.url);
  expect(await client.getAuthProfile()).toMatchObject({ user: { name: 'Robin Example' } });
});
