import { cutText } from '../../../protocol/values/values.ts';

/** More than fits into a line of the window. The browser would lay out all of it, whatever is cut off. */
const MOST_SHOWN = 500;

/** As much of a text as can be seen in a single line. */
export const lineOf = (text: string) => cutText(text, MOST_SHOWN);
