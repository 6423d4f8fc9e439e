import { Fragment, memo } from 'react';
import { needsManyFonts, partsInTurn } from '../../kit/text/manyFonts.ts';
import { TextInTurn } from '../../kit/text/TextInTurn.tsx';
import { partsOfLongText, partsOfManyLines } from './longTexts.ts';
import './LongText.css';

/** Text as it was written, in parts that the browser lays out much faster than a long whole. */
export const LongText = memo(function LongText({ text }: { text: string }) {
  const parts = partsOfManyLines(text);
  const inTurn = needsManyFonts(text);
  if (parts.length === 1) return <DividedText text={text} inTurn={inTurn} />;
  // What stands beside the text stays in one line with its beginning and its end.
  const first = parts[0]!.text.indexOf('\n') + 1;
  const last = parts.at(-1)!.text.lastIndexOf('\n') + 1;
  return (
    <>
      <DividedText text={parts[0]!.text.slice(0, first)} inTurn={inTurn} />
      {parts.map((part, index) => (
        <span key={index} className="near-view" style={{ '--lines': part.lines }}>
          <DividedText
            text={part.text.slice(
              index === 0 ? first : 0,
              index === parts.length - 1 && last ? last : undefined,
            )}
            inTurn={inTurn}
          />
        </span>
      ))}
      {last > 0 && <DividedText text={parts.at(-1)!.text.slice(last)} inTurn={inTurn} />}
    </>
  );
});

function DividedText({ text, inTurn }: { text: string; inTurn: boolean }) {
  if (inTurn) return partsInTurn(text).map((part, index) => <TextInTurn key={index}>{part}</TextInTurn>);
  return partsOfLongText(text).map((part, index) => (
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {part}
    </Fragment>
  ));
}
