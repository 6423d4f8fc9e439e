/*
 * Checks that aborting a request also ends an answer whose body is still arriving, for a plain
 * token and for a registered client's grant.
 */
import { expect, test } from 'vitest';
import { collectGarbage } from '../../../../testing/collectGarbage.ts';
import { OAuthProvider } from '../../../../testing/oauthProvider.ts';
import { onlyAt } from '../connections.ts';
import { dcrFetch, encodeDcrGrant } from './publicOAuth.ts';

test.each<[string, (provider: OAuthProvider) => typeof fetch]>([
  ['a token', ({ resource }) => onlyAt(resource)],
  [
    'a grant',
    ({ origin, resource }) => {
      const endpoints = { authorizationEndpoint: origin, tokenEndpoint: origin };
      const grant = encodeDcrGrant({ clientId: 'c', resource, issuer: origin, ...endpoints, access: 'a' });
      return dcrFetch(resource, grant, () => {});
    },
  ],
])(
  'a request with %s ends when it is given up, however long its answer has been coming',
  async (_kind, open) => {
    const provider = await OAuthProvider.start();
    // The header promises 1000 bytes but the body has 9, so `text()` can't complete by itself.
    provider.nextServerAnswer = { headers: { 'Content-Length': '1000' }, body: 'It begins' };
    const stop = new AbortController();
    const response = await open(provider)(provider.resource, { signal: stop.signal });
    const outcome = expect(response.text()).rejects.toThrow('aborted');
    // Collecting garbage before the abort shows that the link from signal to body survives it.
    await collectGarbage();
    stop.abort();
    await outcome;
  },
);
