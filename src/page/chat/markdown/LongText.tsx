import { Fragment } from 'react';
import { partsOfLongText } from './longTexts.ts';

/** Text as it was written, in parts that the browser lays out much faster than a long whole. */
export function LongText({ text }: { text: string }) {
  return partsOfLongText(text).map((part, index) => (
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {part}
    </Fragment>
  ));
}
