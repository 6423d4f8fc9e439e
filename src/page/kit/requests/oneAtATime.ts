/**
 * For what is read anew at every change: never twice at a time, so that each reading comes to its end, and once more for
 * whoever has asked meanwhile.
 */
export function oneAtATime(read: () => Promise<void>): () => Promise<void> {
  let isReading = false;
  let isWanted = false;
  return async () => {
    isWanted = true;
    if (isReading) return;
    isReading = true;
    try {
      while (isWanted) {
        isWanted = false;
        await read();
      }
    } finally {
      isReading = false;
    }
  };
}
