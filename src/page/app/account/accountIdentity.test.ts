import { expect, test } from 'vitest';
import type { BackendUser } from '../../../protocol/settings/backend.ts';
import { accountIdentity } from './accountIdentity.ts';

test.each<[BackendUser | undefined, string, string]>([
  [{ name: ' Ada King Lovelace ', email: 'x@y.test' }, 'Ada King Lovelace', 'AL'],
  [{ name: ' ', email: 'mary-ann.lee@example.test' }, 'Mary Ann Lee', 'ML'],
  [{ email: 'jane.doe_smith' }, 'Jane Doe Smith', 'JS'],
  [{ name: 'ada' }, 'ada', 'A'],
  [{ name: 7, email: '@example.test' } as unknown as BackendUser, 'Orvanteel user', 'OU'],
  [undefined, 'Orvanteel user', 'OU'],
])('%o is shown as %s (%s)', (user, displayName, initials) => {
  expect(accountIdentity(user)).toMatchObject({ displayName, initials });
});

test('takes the first address that can be a picture', () => {
  const user = {
    avatarUrl: '/me.png',
    avatar_url: 'javascript:1',
    picture: 5,
    imageUrl: ' HTTPS://a.test/me ',
  };
  expect(accountIdentity(user as unknown as BackendUser).avatarUrl).toBe('HTTPS://a.test/me');
});
