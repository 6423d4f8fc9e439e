/** Whether a key is pressing a button or a link this moment, which the browser tells as a click that counts nothing. */
export function isPressedByKey(): boolean {
  const event = globalThis.event as UIEvent | undefined;
  return event?.type === 'click' && event.detail === 0;
}
