import { isModifier } from '../line/keys.ts';

/** Longer than it takes to press the next key. */
const LONGEST_WAIT_MS = 500;
/** Games look at their keys once a frame, and would miss one that goes down and up in the same moment. */
const SHORTEST_PRESS_MS = 50;

/** Control (or Command) alone may be the beginning of one of the application's keys. A page that heard it would have the time to give the
 *  keyboard to another frame, a question or a new window, and to get what is typed behind that key. So it hears of Control, and
 *  of what is held down with it, only with what follows, and never if that was the application's. */
export function tellOfControl() {
  const untold = new Map<string, () => void>();
  let isForApplication = false;
  let waiting: ReturnType<typeof setTimeout>;
  const isHeld = ({ ctrlKey, metaKey }: MouseEvent | KeyboardEvent) => ctrlKey || metaKey;
  let ending: ReturnType<typeof setTimeout>;
  let end: (() => void) | undefined;
  const tellEnd = () => {
    clearTimeout(ending);
    const dispatch = end;
    end = undefined;
    dispatch?.();
  };
  const again = (event: KeyboardEvent) => {
    const target = event.composedPath()[0] as Node;
    return () => {
      // The page may have put something else in its place since.
      const place = target.isConnected ? target : (document.activeElement ?? window);
      place.dispatchEvent(new KeyboardEvent(event.type, event));
    };
  };
  const tell = () => {
    tellEnd();
    clearTimeout(waiting);
    const events = [...untold.values()];
    untold.clear();
    for (const dispatch of events) dispatch();
  };

  return {
    /** Answers whether the page shall not hear of it, or not yet. */
    waits(event: KeyboardEvent): boolean {
      const { type, code, key, repeat } = event;
      if (type === 'keyup') {
        if (isForApplication && untold.delete(code)) return true;
        if (!untold.has(code)) {
          tellEnd();
          return false;
        }
        tell();
        end = again(event);
        ending = setTimeout(tellEnd, SHORTEST_PRESS_MS);
        return true;
      }
      if (!isModifier(key) || !isHeld(event)) return false;
      if (repeat) return untold.has(code);
      untold.set(code, again(event));
      isForApplication = false;
      clearTimeout(waiting);
      waiting = setTimeout(tell, LONGEST_WAIT_MS);
      return true;
    },
    /** The page is about to hear of this, which also says whether Control is held. */
    goesBefore(event: MouseEvent | KeyboardEvent) {
      if (!isHeld(event)) {
        // The mouse's movements come late, from before Control went down.
        if (event instanceof MouseEvent) return;
        // It may have been let go elsewhere.
        untold.clear();
      }
      tell();
    },
    /** The keyboard is elsewhere, and Control may be let go there: what comes next here says whether it is held. */
    isLeft: () => clearTimeout(waiting),
    /** The application takes this one. */
    isFor({ code }: KeyboardEvent) {
      clearTimeout(waiting);
      isForApplication = true;
      // Its end would name it.
      untold.set(code, () => {});
    },
  };
}
