import { useMemo } from 'react';
import { revealSigns } from './revealHidden.ts';
import './RevealedName.css';

/** A name that somebody else has given, such as a file's: no sign in it makes it look like another one. */
export function RevealedName({ name }: { name: string }) {
  const parts = useMemo(() => revealSigns(name), [name]);
  return parts.map((part, index) =>
    part.kind === 'mark' ? <HiddenSign key={index} text={part.text} /> : part.text,
  );
}

/** A text with such names in it, whose tabs and line breaks are its own. */
export const RevealedNames = ({ text }: { text: string }) =>
  text
    .split(/(\t|\r?\n)/)
    .map((part, index) => (index % 2 ? part : <RevealedName key={index} name={part} />));

/** Stands for what would not be seen. */
export const HiddenSign = ({ text }: { text: string }) => <span className="revealed-mark">{text}</span>;
