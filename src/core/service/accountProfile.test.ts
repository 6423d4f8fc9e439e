import { expect, test } from 'vitest';
import { normalizeAuthProfile, normalizePublicPlans } from './accountProfile.ts';

test.each([
  ['nothing', null, { signedIn: false }],
  ['fields of the wrong type', { user: { name: 7, email: ' ' }, subscription: 'pro' }, { signedIn: false }],
  [
    'only an address',
    { user: { email: 'ada.b_king-noel@example.com' } },
    { signedIn: true, name: 'Ada B King Noel', email: 'ada.b_king-noel@example.com' },
  ],
  [
    'an ended subscription',
    { user: { name: 'Ada', planName: 'Pro' }, subscription: { status: 'canceled', planName: 'Pro' } },
    { signedIn: true, name: 'Ada', planName: 'Free', planStatus: 'canceled' },
  ],
  [
    'a paid subscription without a plan name of its own',
    { user: { name: ' Ada ', planName: 'Pro', picture: 'a.png' }, subscription: { status: 'ACTIVE' } },
    { signedIn: true, name: 'Ada', avatarUrl: 'a.png', planName: 'Pro', planStatus: 'ACTIVE' },
  ],
])('shows the account for %s', (_name, document, shown) => {
  expect(normalizeAuthProfile(document)).toEqual(shown);
});

test('lists the plans that can be shown, with what is known of them', () => {
  const plans = [
    { id: 'pro', name: 'Pro', badge: 'Current', priceUsd: ' 19.50 a month', includedBalanceUsd: 0 },
    { name: 'without id' },
    null,
    { id: 'free', name: 'Free', badge: 'current', action: 'contact', description: ' ', priceUsd: 'free' },
  ];
  expect(normalizePublicPlans({ plans })).toEqual([
    { id: 'pro', name: 'Pro', badge: 'available', action: 'upgrade', priceUsd: 19.5, includedBalanceUsd: 0 },
    { id: 'free', name: 'Free', badge: 'current', action: 'contact' },
  ]);
  expect(normalizePublicPlans({ plans: 'none' })).toEqual([]);
});
