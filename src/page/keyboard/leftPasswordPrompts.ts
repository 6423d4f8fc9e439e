import { HIDDEN } from './places.ts';

// Whoever looks at something else while a program asks for a password goes on with that password. What they do next may lead them
// back, so it is remembered which prompts they have left.

/** The terminals in which a program asked for a password when its user left them, who has written nothing since but what to look
 *  for. Those of another conversation are none of the page's, and have another field when they are shown again. */
const left = new Set<string>();
/** Whoever has been refused is mostly asked again by then. */
const NEXT_QUESTION_MS = 1000;

export async function noteLeft(id: string | null) {
  if (!id) return;
  // A look at another terminal is one, too.
  if (left.size === 0) left.add(id);
  const isPrompt = await isAsking(id);
  const isOnlyLookedAt = left.size > 0;
  left.delete(id);
  if (isPrompt && isOnlyLookedAt) left.add(id);
}

/** To be called before a tab may close: a program that asked there may have ended by itself. */
export async function checkLeft() {
  for (const id of left) if (!(await isAsking(id))) left.delete(id);
}

let isChecking = false;

/** A page that is busy with what comes hears of the press that closes a tab before it gets an answer. */
export function noteTerminalOutput(id: string) {
  if (!left.has(id) || isChecking) return;
  isChecking = true;
  setTimeout(() => {
    isChecking = false;
    void checkLeft();
  }, NEXT_QUESTION_MS);
}

/** Whether a program asks for a password there, and its user has only looked at something since. */
export const isLeftPrompt = (element: Element | null | undefined) => left.has(terminalId(element) ?? '');

/** To be called for what is written elsewhere without the browser. */
export const noteWritten = () => left.clear();

/** The last one that its user has left, unless its pane is hidden. */
export function findLeft(): HTMLElement | null {
  const fields = Array.from(left, id =>
    document.querySelector<HTMLElement>(`[data-terminal-id="${id}"] textarea`),
  );
  const field = fields.findLast(field => field !== null);
  return !field || field.closest(HIDDEN) ? null : field;
}

export const terminalOf = (field: Element | null) =>
  field?.closest<HTMLElement>('[data-terminal-id]') ?? null;
export const terminalId = (field: Element | null | undefined) =>
  terminalOf(field ?? null)?.dataset.terminalId ?? null;

let answered = Promise.resolve(false);

/** One after another: the same key, pressed again, undoes what it did before. */
export function isAsking(id: string): Promise<boolean> {
  answered = answered
    .then(() => orvanteelWindow.hidesTerminalInput({ id }))
    .catch(error => {
      console.warn('The modes of a terminal could not be read:', error);
      return false;
    });
  return answered;
}
