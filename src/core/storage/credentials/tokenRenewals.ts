/**
 * A refresh token works once. From its use until the storing of what came for it, the sign-in exists in no file: an
 * application that quit meanwhile would have signed its user out for good.
 */
const renewals = new Set<Promise<unknown>>();

/** The renewal ends when its tokens are stored. */
export function holdsQuitting<T>(renewal: Promise<T>): Promise<T> {
  renewals.add(renewal);
  const forget = () => renewals.delete(renewal);
  renewal.then(forget, forget);
  return renewal;
}

export const areTokensBeingRenewed = () => renewals.size > 0;

export const allTokensStored = () => Promise.allSettled(renewals);
