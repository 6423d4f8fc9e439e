/** When it happened, by `Date.now()`, which all pages share. A busy page hears of it later. */
export const timeOf = ({ timeStamp }: Event) => Date.now() - performance.now() + timeStamp;
