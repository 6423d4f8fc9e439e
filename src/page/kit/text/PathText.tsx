import { RIGHT_TO_LEFT } from './revealHidden.ts';
import { RevealedName } from './RevealedName.tsx';
import './PathText.css';

/** As long as an ending such as ".test.ts". */
const TAIL_LENGTH = 8;

/** The path or name of a file. Where there is too little room its folders give way first, and then the middle of its
 *  name, since names often begin alike. */
export function PathText({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1;
  const name = path.slice(nameStart);
  const tailStart = nameStart + startOfTail(name);
  const tail = path.slice(tailStart);
  return (
    <span className="path-text">
      {nameStart > 0 && (
        <span className="path-text-folder">
          <bdi dir="ltr">
            <RevealedName name={path.slice(0, nameStart)} />
          </bdi>
        </span>
      )}
      <span>
        <RevealedName name={path.slice(nameStart, tailStart)} />
      </span>
      {tail && (
        <span className="path-text-tail">
          <RevealedName name={tail} />
        </span>
      )}
    </span>
  );
}

const letters = new Intl.Segmenter();

function startOfTail(name: string) {
  // Words that run from right to left would change places.
  if (name.length <= 2 * TAIL_LENGTH || RIGHT_TO_LEFT.test(name)) return name.length;
  // An accent may be a character of its own, and stays with its letter.
  const start = letters.segment(name).containing(name.length - TAIL_LENGTH)!.index;
  // It would look like one more of the three before it.
  return name[start] === '.' ? start + 1 : start;
}
