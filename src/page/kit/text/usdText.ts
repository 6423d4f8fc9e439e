/** Without cents where there are none. */
export const usdText = (amount: number) => `$${amount.toFixed(Number.isInteger(amount) ? 0 : 2)}`;
