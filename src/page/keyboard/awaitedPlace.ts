import './awaitedPlace.css';
import { matchPaneShortcut } from '../../protocol/workspace/paneShortcuts.ts';
import { KeysAhead, type TypedAhead } from './KeysAhead.ts';
import { hasGoneOn } from './lastInput.ts';
import { AWAITING } from './places.ts';
import { NOTICING_MS } from './pressOnce.ts';
import { isMacPlatform } from './shortcutLabels.ts';
import { swallowWords } from './swallowWords.ts';
import { isEditable, isWritable } from './textFields.ts';

// Whoever asks for a file writes on at once. From that press on the keys wait for the file, also those that ask for the next
// one, and are pressed again when it is there: all becomes what it would have on a faster computer.

interface Awaited {
  keys: KeysAhead;
  /** What had the keyboard before. */
  before: Element | null;
}

/** A disk that doesn't answer keeps nobody for longer who presses Escape. */
const PATIENCE_MS = 10_000;

/** By the time at which each place was asked for. */
const awaited = new Map<number, Awaited>();
/** Enter was pressed before anybody knows what it opens. */
let unknown: Awaited | null = null;
/** What has taken the keyboard last. */
let latest: Awaited | null = null;

/** Enter will open what is still being looked for. */
export function awaitWhatIsFound() {
  // Its user has gone elsewhere since.
  if (!document.activeElement?.matches(AWAITING)) unknown = null;
  unknown ??= newlyAwaited();
  takeKeyboard(unknown);
}

/** Nothing was found: the keys belong to where they were pressed. */
export function stayWhereNothingIsFound() {
  const { before } = unknown ?? {};
  if (before instanceof HTMLElement) void handOver(unknown!, () => before.focus(), before);
  unknown = null;
}

/** The user has asked for it at this time, and hasn't gone on since. */
export function awaitPlace(askedAt: number) {
  if (hasGoneOn(askedAt)) return;
  awaitWhatIsFound();
  awaited.set(askedAt, unknown!);
  unknown = null;
}

/** To be called when a dialog has closed whose keys have waited, with what would get the keyboard back. Answers whether they
 *  still do. */
export function awaitBehindDialog(before: Element | null): boolean {
  const isOver = !latest || latest === unknown;
  unknown = null;
  if (isOver) return false;
  latest!.before = before;
  takeKeyboard(latest!);
  return true;
}

/** The place is there. Answers whether keys have waited: it gets them and, unless their user has gone elsewhere, the focus. */
export function enterAwaited(askedAt: number, place: HTMLElement, focus: () => void): boolean {
  const entered = awaited.get(askedAt);
  awaited.delete(askedAt);
  if (entered) void handOver(entered, focus, place);
  return entered !== undefined;
}

/** As `enterAwaited`, for what can only be looked at. Words that come before anybody can have noticed that are for the text
 *  behind it, which `showText` shows in its place, or else for nobody. */
export function lookAtAwaited(askedAt: number, viewer: HTMLElement, showText?: () => void): boolean {
  const entered = awaited.get(askedAt);
  if (!entered) return false;
  const { keys } = entered;
  const field = document.activeElement;
  const waiting = new AbortController();
  const decide = () => {
    if (waiting.signal.aborted || awaited.get(askedAt) !== entered) return;
    waiting.abort();
    if (hasText(keys) && showText) return showText();
    if (hasText(keys)) loseAwaited(askedAt);
    else enterAwaited(askedAt, viewer, () => viewer.focus({ preventScroll: true }));
  };
  const remaining = askedAt + NOTICING_MS - performance.now();
  if (hasText(keys) || remaining <= 0 || !field?.matches(AWAITING)) {
    decide();
    return true;
  }
  const onInput = ({ type, defaultPrevented }: Event) => {
    // The others write, which is told next.
    if (type !== 'keydown' || defaultPrevented) setTimeout(decide);
  };
  for (const type of ['keydown', 'input', 'paste', 'blur'])
    field.addEventListener(type, onInput, { signal: waiting.signal });
  setTimeout(decide, remaining);
  return true;
}

/** It won't come, or takes no words. They and those that follow them go nowhere, rather than into a message, but the
 *  next file still opens. */
export function loseAwaited(askedAt: number) {
  const lost = awaited.get(askedAt);
  awaited.delete(askedAt);
  if (!lost) return;
  const { keys, before } = lost;
  const isWriting = hasText(keys) || isWritable(before);
  const leave = () => {
    const panel = document.querySelector<HTMLElement>('.workbench');
    if (isWriting && panel) swallowWords(panel);
    else if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  };
  void handOver(lost, leave);
}

function newlyAwaited(): Awaited {
  const since = performance.now();
  const options = { label: 'Text for what opens', className: AWAITING.slice(1) };
  const place: Awaited = {
    keys: new KeysAhead({
      ...options,
      isKept(event) {
        const isGivenUp = event.key === 'Escape' && performance.now() - since > PATIENCE_MS;
        if (isGivenUp && place.before instanceof HTMLElement) place.before.focus({ preventScroll: true });
        return !isGivenUp && isKept(event);
      },
    }),
    before: document.activeElement,
  };
  return place;
}

function takeKeyboard(place: Awaited) {
  latest = place;
  // Nothing behind an open dialog can have it.
  place.keys.takeKeyboard(
    [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1) ?? document.body,
  );
}

const WRITE_OR_CHANGE_OTHERS =
  /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|NumLock|Compose|Dead|Process|Unidentified)$/;

/** All but those that write or paste. */
function isKept(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if ([...key].length > 1) return !WRITE_OR_CHANGE_OTHERS.test(key) && !(key === 'Insert' && shiftKey);
  const isShortcut = ctrlKey || metaKey || (altKey && !isMacPlatform);
  return isShortcut && !event.getModifierState('AltGraph') && key.toLowerCase() !== 'v';
}

/** Asks for the next file, which gets all that follows. */
const asksForNext = (key: TypedAhead) =>
  typeof key !== 'string' && matchPaneShortcut(key, isMacPlatform) === 'quickOpen';

/** Whether there are words for this place. */
function hasText({ typed }: KeysAhead): boolean {
  const first = typed.find(key => asksForNext(key) || (typeof key === 'string' && key.trim() !== ''));
  return typeof first === 'string';
}

/** Without a place, only the next file gets its keys. */
async function handOver({ keys }: Awaited, focus: () => void, place?: HTMLElement) {
  let typed: TypedAhead[] = [];
  let isHere = false;
  let isHeard = place !== undefined;
  await keys.handOver(
    all => (typed = all.filter(key => (isHeard ||= asksForNext(key)))),
    () => {
      isHere = true;
      focus();
    },
  );
  for (const [index, key] of typed.entries()) {
    const target = isHere ? document.activeElement : place;
    if (!target) return;
    pressAgain(key, target);
    // What it opens is drawn then.
    await null;
    if (isHere && document.activeElement?.matches(AWAITING))
      return latest!.keys.keep(...typed.slice(index + 1));
  }
}

/** What the browser does at a key that nobody has taken. */
const COMMANDS: Partial<Record<string, string>> = {
  Backspace: 'delete',
  Delete: 'forwardDelete',
  c: 'copy',
  x: 'cut',
};

/** So many heights of its view does a document scroll. */
const SCROLLED: Partial<Record<string, number>> = {
  ' ': 0.875,
  PageDown: 0.875,
  PageUp: -0.875,
  ArrowDown: 0.05,
  ArrowUp: -0.05,
  End: 1e6,
  Home: -1e6,
};

function pressAgain(key: TypedAhead, place: Element) {
  const hasFocus = place === document.activeElement;
  if (typeof key === 'string') {
    const typing = { inputType: 'insertText', data: key, bubbles: true, cancelable: true };
    if (!isEditable(place)) scroll(place, key);
    else if (place.dispatchEvent(new InputEvent('beforeinput', typing)) && hasFocus)
      document.execCommand('insertText', false, key);
    return;
  }
  // Whoever is elsewhere by now wants no dialog or search.
  if (!hasFocus && [...key.key].length === 1) return;
  const isFree = place.dispatchEvent(new KeyboardEvent('keydown', key));
  const command = COMMANDS[key.key];
  if (isFree && hasFocus && command) document.execCommand(command);
  else if (isFree && !isEditable(place)) scroll(place, key.key);
}

const scroll = (place: Element, key: string) =>
  place.scrollBy({ top: place.clientHeight * (SCROLLED[key] ?? 0) });
