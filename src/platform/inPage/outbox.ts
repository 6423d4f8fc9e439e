/** Sending a text stops the page for as long as the browser takes to copy it, which it does slowly. Long ones wait
 *  here instead until the main process has read them. */
const LONGEST_AT_ONCE = 50_000;

const { create } = Object;
const TextBlob = Blob;

export interface Outbox {
  send(text: string): void;
  /** For the main process. */
  lend(number: number): Blob;
  taken(number: number): void;
  sendNow(number: number): void;
}

export function createOutbox(send: (text: string) => void): Outbox {
  const waiting: Record<number, string> = create(null);
  let last = 0;
  let leaving = false;

  const sendNow = (number: number) => {
    const text = waiting[number];
    delete waiting[number];
    if (text !== undefined) send(number + text);
  };

  const sendWaiting = () => {
    for (const number in waiting) sendNow(+number);
  };

  // Nobody reads the page's memory once it is gone, and it is given half a second to end: what it saves last goes
  // at once, before the long texts that nobody has taken yet.
  addEventListener('pagehide', () => (leaving = true), true);
  document.addEventListener('visibilitychange', () => leaving && sendWaiting());
  // A busy page misses that. But first it is asked whether it objects, and the browser waits for the answer.
  addEventListener(
    'beforeunload',
    () => {
      sendWaiting();
      leaving = true;
      // It may stay.
      setTimeout(() => (leaving = false));
    },
    true,
  );

  return {
    send(text) {
      if (leaving || text.length <= LONGEST_AT_ONCE) return send(text);
      waiting[++last] = text;
      send(`${last}`);
    },
    lend: number => new TextBlob([waiting[number] ?? '']),
    taken: number => void delete waiting[number],
    sendNow,
  };
}
