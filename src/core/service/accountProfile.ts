import type { AuthProfile, PublicPlan } from '../../protocol/settings/backend.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';

const PAYING_STATUSES = ['active', 'trialing', 'past_due'];
const BADGES = ['current', 'recommended', 'available'] as const;
const ACTIONS = ['current', 'upgrade', 'contact'] as const;

/** Who is signed in, from the service's profile document, in which any field may be missing or wrong. */
export function normalizeAuthProfile(payload: unknown): AuthProfile {
  const document = asRecord(payload);
  const user = asRecord(document.user);
  const subscription = asRecord(document.subscription);
  const email = trimmedText(user.email);
  const name = trimmedText(user.name) || deriveNameFromEmail(email);
  const avatarUrl = [user.avatarUrl, user.avatar_url, user.picture].map(trimmedText).find(Boolean);
  const planStatus = trimmedText(subscription.status);
  const planName = planNameOf(trimmedText(user.planName), trimmedText(subscription.planName), planStatus);
  return {
    signedIn: Boolean(email || name || planName),
    ...(name && { name }),
    ...(email && { email }),
    ...(avatarUrl && { avatarUrl }),
    ...(planName && { planName }),
    ...(planStatus && { planStatus }),
  };
}

export function normalizePublicPlans(payload: unknown): PublicPlan[] {
  const { plans } = asRecord(payload);
  if (!Array.isArray(plans)) return [];
  return plans.map(normalizePlan).filter(plan => plan !== null);
}

function normalizePlan(entry: unknown): PublicPlan | null {
  const plan = asRecord(entry);
  const id = trimmedText(plan.id);
  const name = trimmedText(plan.name);
  if (!id || !name) return null;
  const description = trimmedText(plan.description);
  const priceUsd = pickNumber(plan.priceUsd);
  const includedBalanceUsd = pickNumber(plan.includedBalanceUsd);
  return {
    id,
    name,
    badge: BADGES.find(badge => badge === plan.badge) ?? 'available',
    action: ACTIONS.find(action => action === plan.action) ?? 'upgrade',
    ...(description && { description }),
    ...(priceUsd !== null && { priceUsd }),
    ...(includedBalanceUsd !== null && { includedBalanceUsd }),
  };
}

/** A subscription that is no longer paid for leaves the account on the free plan, whatever the plan's name. */
function planNameOf(userPlan: string, subscriptionPlan: string, status: string) {
  if (!subscriptionPlan && !status) return userPlan;
  return PAYING_STATUSES.includes(status.toLowerCase()) ? subscriptionPlan || userPlan : 'Free';
}

function deriveNameFromEmail(email: string) {
  if (!email.includes('@')) return '';
  const words = email
    .slice(0, email.indexOf('@'))
    .split(/[._\-\s]+/)
    .filter(Boolean);
  return words.map(([first, ...rest]) => first.toUpperCase() + rest.join('')).join(' ');
}

function pickNumber(value: unknown) {
  const number = typeof value === 'string' ? Number.parseFloat(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

function asRecord(value: unknown): Record<string, unknown> {
  return isObject(value) ? value : {};
}
