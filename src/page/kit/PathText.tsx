import { RevealedName } from './RevealedName.tsx';
import './PathText.css';

/** As long as an ending such as ".test.ts". */
const TAIL_LENGTH = 8;

/** The path or name of a file. Where there is too little room its folders give way first, and then the middle of its
 *  name, since names often begin alike. */
export function PathText({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1;
  // Letters that are written in several parts stay whole.
  const name = Array.from(path.slice(nameStart));
  const tailStart = name.length > 2 * TAIL_LENGTH ? name.length - TAIL_LENGTH : name.length;
  const tail = name.slice(tailStart).join('');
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
        <RevealedName name={name.slice(0, tailStart).join('')} />
      </span>
      {tail && (
        <span className="path-text-tail">
          <RevealedName name={tail} />
        </span>
      )}
    </span>
  );
}
