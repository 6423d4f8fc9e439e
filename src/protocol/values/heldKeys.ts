/** Whether a key goes on while it is held down. Those that move do, and those that write; whatever else a key does, it has
 *  done with its first press, and what it did that to may be gone. */
export function goesOnWhenHeld(key: string, inText: boolean): boolean {
  if (/^(?:Arrow|Page|Home$|End$|Tab$)/.test(key)) return true;
  if (/^(?:Enter|Escape|F\d+)$/.test(key)) return false;
  return inText || ([...key].length === 1 && key !== ' ');
}
