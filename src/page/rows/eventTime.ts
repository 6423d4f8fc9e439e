let toldAt: number | undefined;

/** When the event that is being applied has happened: now, unless it is told to a page that opened later. */
export const eventTime = () => toldAt ?? Date.now();

export function atEventTime<Result>(time: number | undefined, apply: () => Result): Result {
  toldAt = time;
  try {
    return apply();
  } finally {
    toldAt = undefined;
  }
}
