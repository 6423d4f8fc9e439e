import { clippedRect, isHit, middlesOf, selfAndParents } from './onScreen.ts';
import type { ActionSettings, PageAnswer, PageStep } from './pageAnswer.ts';
import { answer, Refusal } from './refusal.ts';

type Point = { x: number; y: number };
type Details = Omit<PageAnswer, 'ok'> | void;

const ONLY_FOR_USER =
  'The browser changes this control only for its user. Ask the user to take over for that.';

/** Everything that is done to an element but keys and typing. */
export function elementAction(
  element: Element,
  action: PageStep,
  value: string,
  expiresAt: number,
  settings: ActionSettings,
  destination?: Element,
) {
  return answer((): Details => {
    if (action === 'release') return release(expiresAt);
    if (action === 'drop') return drop(element as HTMLElement, destination, expiresAt);
    assertOurs(element, expiresAt);
    if (action === 'bounds') return measure(element);
    if (action === 'prepare' && element.matches('select[multiple] option')) throw new Refusal(ONLY_FOR_USER);
    if (action === 'prepare' && element.matches('option')) {
      throw new Refusal('Options of a native list are chosen with browser_select_option on the list itself.');
    }
    if (action === 'click') return press(clickableFor(element), expiresAt);
    if (action === 'prepare' && isToggle(element)) assertVisible(element, { mayBeTransparent: true });
    else assertVisible(element);
    if (action === 'prepare' || (action === 'scroll' && settings.scrollIntoView)) {
      return element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
    }
    if (action === 'scroll' && element === document.scrollingElement) return scrollElement(element, settings);
    const chosen = action === 'click-xy' ? { x: settings.x ?? NaN, y: settings.y ?? NaN } : undefined;
    const point = reachablePoint(element, chosen);
    switch (action) {
      case 'check':
        return;
      case 'scroll':
        return scrollElement(element, settings);
      case 'highlight':
        return highlight(element);
      case 'select':
        return selectOption(element, value);
      case 'drag':
        return drag(element, destination, expiresAt);
      case 'click-xy':
        return press({ element: elementAt(element, point), point }, expiresAt);
      case 'fill':
        return fill(element, value);
      default:
        throw new Refusal(`Unknown action: ${action}`);
    }
  });
}

function assertOurs(element: Element | undefined, expiresAt: number): asserts element is HTMLElement {
  if (Date.now() > expiresAt) {
    throw new Refusal('The action expired before execution. Inspect the page before retrying.');
  }
  if (!(element instanceof HTMLElement) || !element.isConnected || element.ownerDocument !== document) {
    throw new Refusal(
      'The reference is not a connected main-frame HTML element. Take a fresh snapshot and select a control.',
    );
  }
  if (element.matches('iframe, frame')) throw new Refusal('Frame interaction requires user takeover.');
}

function assertVisible(element: HTMLElement, { mayBeTransparent = false } = {}) {
  for (const each of selfAndParents(element)) {
    const { visibility, display, opacity } = getComputedStyle(each);
    if (
      visibility !== 'visible' ||
      display === 'none' ||
      each.hasAttribute('inert') ||
      each.getAttribute('aria-disabled') === 'true'
    ) {
      throw new Refusal('The element is hidden, inert, or disabled.');
    }
    if (Number(opacity) === 0 && !(mayBeTransparent && each === element)) {
      throw new Refusal(
        'The element is hidden: it is transparent. Pages often show another one in its place; look around it in a full snapshot, and click that.',
      );
    }
  }
  if (element.matches(':disabled') || !element.getClientRects().length) {
    throw new Refusal('The element is hidden or disabled.');
  }
}

/** The chosen point, or else one in the middle of the element, where nothing may cover it. */
function reachablePoint(element: HTMLElement, chosen?: Point): Point {
  const { left, top, right, bottom } = clippedRect(element);
  if (right <= left || bottom <= top) throw new Refusal('The element is outside the visible viewport.');
  if (chosen && !(chosen.x >= left && chosen.x < right && chosen.y >= top && chosen.y < bottom)) {
    throw new Refusal(
      'Coordinates must be inside the referenced element and visible viewport, in CSS pixels.',
    );
  }
  const point = (chosen ? [chosen] : middlesOf(element)).find(({ x, y }) => isHit(element, x, y));
  if (!point) throw new Refusal('Another element covers the target. Inspect the page before retrying.');
  return point;
}

function measure(element: HTMLElement): Details {
  const { x, y, width, height, left, top, right, bottom } = element.getBoundingClientRect();
  return {
    bounds: { x, y, width, height },
    viewport: { width: innerWidth, height: innerHeight },
    devicePixelRatio,
    inViewport: width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth,
  };
}

function scrollElement(element: HTMLElement, { direction, amount = 300 }: ActionSettings): Details {
  const isHorizontal = direction === 'left' || direction === 'right';
  const { overflowX, overflowY } = getComputedStyle(element);
  if (element !== document.scrollingElement && !/auto|scroll/.test(isHorizontal ? overflowX : overflowY)) {
    throw new Refusal(
      'The referenced element is not a scrollable container on this axis. Select the container or omit ref to scroll the page.',
    );
  }
  const { scrollLeft, scrollTop } = element;
  const distance = direction === 'up' || direction === 'left' ? -amount : amount;
  element.scrollBy({ [isHorizontal ? 'left' : 'top']: distance, behavior: 'instant' });
  const [x, y] = [element.scrollLeft, element.scrollTop];
  return { scroll: { x, y, moved: x !== scrollLeft || y !== scrollTop } };
}

function highlight(element: HTMLElement): Details {
  const outlined = { outline: '2px solid Highlight', outlineOffset: '2px' };
  const durationMs = 1200;
  element.animate([outlined, outlined], { duration: durationMs });
  return { durationMs };
}

function selectOption(element: HTMLElement, value: string): Details {
  if (!(element instanceof HTMLSelectElement) || element.multiple) {
    throw new Refusal(
      'Select supports native single-select controls only. Use ordinary clicks for custom dropdowns.',
    );
  }
  const [option, another] = [...element.options].filter(each => each.value === value);
  if (!option || another) throw new Refusal('The option value is missing or ambiguous.');
  if (option.disabled || option.closest('optgroup')?.disabled) throw new Refusal('The option is disabled.');
  if (element.value !== value) {
    element.value = value;
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    tellChanged(element);
  }
  return { selectedValue: element.value.slice(0, 10_000) };
}

function tellChanged(element: HTMLElement) {
  if (element.isConnected) element.dispatchEvent(new Event('change', { bubbles: true }));
}

/** What is being dragged carries this. */
let dragged: DataTransfer | undefined;
let draggedFrom: Point = { x: 0, y: 0 };

function tellDrag(type: string, element: HTMLElement) {
  const { left, top, right, bottom } = clippedRect(element);
  // Lists ask which half of a row the mouse has reached: in the very middle it is in neither.
  const past = (middle: number, start: number) => middle + Math.sign(middle - start);
  const event = new DragEvent(type, {
    bubbles: true,
    cancelable: true,
    composed: true,
    dataTransfer: dragged,
    clientX: past((left + right) / 2, draggedFrom.x),
    clientY: past((top + bottom) / 2, draggedFrom.y),
  });
  return element.dispatchEvent(event) ? 'went on' : 'cancelled';
}

function checkDragged(element: HTMLElement, expiresAt: number): Place {
  assertOurs(element, expiresAt);
  assertVisible(element);
  if (element.matches('input:is([type=file], [type=password])')) {
    throw new Refusal('File and password controls require user takeover.');
  }
  return { element, point: reachablePoint(element) };
}

/** The first half of a drag. Most pages get ready for the second one only after this event. */
function drag(source: HTMLElement, destination: Element | undefined, expiresAt: number) {
  const cannotDrag = 'Choose a draggable source and a different visible destination.';
  if (!destination || destination === source) throw new Refusal(cannotDrag);
  const place = checkDragged(source, expiresAt);
  checkDragged(destination as HTMLElement, expiresAt);
  // Some lists let their rows be dragged only while the mouse is down.
  tellMouse(place, ['pointerdown', 'mousedown']);
  if (!source.draggable) {
    tellMouse(place, ['pointerup', 'mouseup']);
    throw new Refusal(cannotDrag);
  }
  dragged = new DataTransfer();
  draggedFrom = place.point;
  if (tellDrag('dragstart', source) === 'cancelled') {
    tellMouse(place, ['pointerup', 'mouseup']);
    throw new Refusal('The page cancelled dragstart. Inspect before retrying.');
  }
  tellMouse(place, ['pointercancel']);
}

/** By now the page may have hidden the source. */
function drop(source: HTMLElement, target: Element | undefined, expiresAt: number): Details {
  const destination = target as HTMLElement;
  checkDragged(destination, expiresAt);
  tellDrag('dragenter', destination);
  checkDragged(destination, expiresAt);
  if (tellDrag('dragover', destination) !== 'cancelled') {
    throw new Refusal('The destination did not accept dragover; no drop was sent.');
  }
  // Lists make room for what is dragged, and the destination may lie elsewhere now.
  assertOurs(destination, expiresAt);
  tellDrag('drop', destination);
  // The drop has done its work, which often is to move the source or to draw it anew: no reason to report a failure.
  tellDrag('dragend', source);
  return { drag: { dispatched: true } };
}

interface Place {
  element: HTMLElement;
  point: Point;
}

const isToggle = (element: HTMLElement): element is HTMLInputElement =>
  element.matches('input:is([type=checkbox], [type=radio])');

/** Pages draw checkboxes of their own: the real one lies on top without being seen, or out of sight beside a label
 *  that stands for it. */
function clickableFor(element: HTMLElement): Place {
  const place = (each: HTMLElement): Place => {
    assertVisible(each, { mayBeTransparent: isToggle(each) });
    return { element: each, point: reachablePoint(each) };
  };
  try {
    return place(element);
  } catch (error) {
    if (!isToggle(element) || element.disabled) throw error;
    for (const label of element.labels ?? []) {
      try {
        return place(label);
      } catch {
        // Perhaps another one can be reached.
      }
    }
    throw error;
  }
}

function elementAt(element: HTMLElement, { x, y }: Point): HTMLElement {
  const root = element.getRootNode() as Document | ShadowRoot;
  let found = root.elementFromPoint(x, y);
  // The browser answers with the whole component for a text that was put into it.
  if (root instanceof ShadowRoot && found === root.host) found = element;
  for (let deeper; (deeper = found?.shadowRoot?.elementFromPoint(x, y)) && deeper !== found;) found = deeper;
  if (!(found instanceof HTMLElement)) {
    throw new Refusal('Coordinate clicks support main-frame HTML targets only.');
  }
  // Nothing covers it at this point; whether something does in its middle doesn't matter.
  assertVisible(found, { mayBeTransparent: isToggle(found) });
  return found;
}

/** Where the mouse was pressed, until it is let go. */
let pressed: Place | undefined;

/** The first half of a click. The page draws what it opens before the second one. */
function press(place: Place, expiresAt: number) {
  const { element } = place;
  assertOurs(element, expiresAt);
  assertClickable(element);
  pressed = place;
  tellMouse(place, ['pointerover', 'pointerenter', 'mouseover', 'mouseenter', 'pointermove', 'mousemove']);
  tellMouse(place, ['pointerdown']);
  const [goesOn] = tellMouse(place, ['mousedown']);
  if (goesOn && element.isConnected) focusPressed(element);
}

/** A menu that has opened under the mouse gets nothing of the click that opened it, and neither does an element that
 *  was taken away. */
function release(expiresAt: number): Details {
  const place = pressed;
  pressed = undefined;
  if (!place?.element.isConnected) return undefined;
  const { element, point } = place;
  assertOurs(element, expiresAt);
  tellMouse(place, ['pointerup', 'mouseup']);
  if (!element.isConnected || element.matches(':disabled')) return undefined;
  const asked: NavigateEvent[] = [];
  const note = (event: NavigateEvent) => void asked.push(event);
  navigation.addEventListener('navigate', note);
  const goesOn = element.dispatchEvent(new PointerEvent('click', { ...mouseData(point), detail: 1 }));
  navigation.removeEventListener('navigate', note);
  // The browser's own lists, calendars and sliders obey nothing but a real mouse. Pages that cancel the click show
  // something of their own instead.
  if (goesOn && element.matches('select:not([multiple])')) {
    return { hint: 'No native list opens by this. Choose an option with browser_select_option.' };
  }
  const others = 'select, input:is([type=range], [type=color], [type=date], [type=time], [type^=datetime])';
  if (goesOn && element.matches(others)) return { hint: ONLY_FOR_USER };
  const leaves = asked.some(
    ({ defaultPrevented, destination, downloadRequest }) =>
      !defaultPrevented && (downloadRequest !== null || !destination.sameDocument),
  );
  // What the page itself takes over is a move within it.
  return leaves && !navigation.transition ? { leaves } : undefined;
}

function tellMouse({ element, point }: Place, types: string[]): boolean[] {
  return types.map(type => {
    const isDown = /down$/.test(type);
    const isPress = isDown || /up$/.test(type);
    const data = {
      ...mouseData(point),
      buttons: isDown ? 1 : 0,
      detail: isPress && type.startsWith('mouse') ? 1 : 0,
      ...(type.endsWith('enter') && { bubbles: false, cancelable: false }),
    };
    if (type.startsWith('mouse')) return element.dispatchEvent(new MouseEvent(type, data));
    const button = isPress ? 0 : -1;
    return element.dispatchEvent(new PointerEvent(type, { ...data, button, pressure: isDown ? 0.5 : 0 }));
  });
}

const mouseData = ({ x, y }: Point) => ({
  bubbles: true,
  cancelable: true,
  composed: true,
  view: window,
  clientX: x,
  clientY: y,
  screenX: x + screenX,
  screenY: y + screenY,
  pointerId: 1,
  pointerType: 'mouse',
  isPrimary: true,
});

/** As the mouse does it: what is pressed gets the focus, or what is around it, or nothing has it any more. */
function focusPressed(element: HTMLElement) {
  for (const each of selfAndParents(element)) {
    if (!(each instanceof HTMLElement)) continue;
    each.focus({ preventScroll: true });
    if (each.matches(':focus')) return;
  }
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Refuses clicks that would leave the web or open a file dialog. */
function assertClickable(element: HTMLElement) {
  for (const each of selfAndParents(element)) {
    if (!each.matches('a, area')) continue;
    const address = each.getAttribute('href') ?? each.getAttribute('xlink:href');
    if (address === null || doesNothing.test(address)) continue;
    if (each.hasAttribute('download') || !isWebAddress(address)) {
      throw new Refusal(
        'This link requires user takeover; only HTTP/HTTPS links without downloads are supported.',
      );
    }
  }
  const label = element.closest('label');
  const control = label?.control ?? element;
  if (control.matches('input[type=file]')) throw new Refusal('File upload requires user takeover.');
}

/** Links that leave the work to the page's own listeners. */
const doesNothing = /^\s*javascript:\s*(void\s*(0|\(\s*0?\s*\)))?\s*;?\s*$/i;

function isWebAddress(address: string) {
  return (
    URL.canParse(address, document.baseURI) && /^https?:$/.test(new URL(address, document.baseURI).protocol)
  );
}

function fill(element: HTMLElement, value: string) {
  const isPlainText =
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && /^(text|search|email|tel|url)$/.test(element.type));
  if (!isPlainText) {
    throw new Refusal(
      'Fill supports plain text inputs and textareas only. Passwords, files, rich editors, and other input types require user takeover.',
    );
  }
  if (element.readOnly) throw new Refusal('The input is read-only.');
  if (element.maxLength >= 0 && value.length > element.maxLength) {
    throw new Refusal('The value exceeds the input length limit.');
  }
  if (element.value === value) return;
  element.value = value;
  const inputType = 'insertReplacementText';
  element.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true, inputType, data: null }));
  tellChanged(element);
}
