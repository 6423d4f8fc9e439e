/** A text that needs fonts for as many letters takes the browser longer than a frame may. */
const MANY_SEARCHES = 500;
/** Letters that the application's own fonts have, blanks, signs and emoji: they stand in texts of any script. */
const ANYWHERE = /[\0-\u052f\s\u2000-\u2bff\u{1f000}-\u{1faff}]+/gu;
/** East Asian letters, Korean ones, or one of another script. */
const RUN = /[\u2e80-\ua4cf\uff00-\uffef]+|[\uac00-\ud7af]+|./gu;

/** Whether the browser has to search a font for many letters: it does so once for each that begins a run of another
 *  script. Those of the text before it are `searched`. */
export function needsManyFonts(text: string, searched = new Set<string>()): boolean {
  // A text of one script has a single run, whatever it begins with.
  const [, ...runs] = text.replace(ANYWHERE, '').match(RUN) ?? [];
  for (const run of runs) searched.add(String.fromCodePoint(run.codePointAt(0)!));
  return searched.size > MANY_SEARCHES;
}

/** Such a text in parts that get their fonts one after the other. */
export const partsInTurn = (text: string): string[] => text.match(/[^]{1,250}/gu) ?? [];
