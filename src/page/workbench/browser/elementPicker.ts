import type { Rect } from '../../../protocol/values/rect.ts';

/** What a page tells of the element that was clicked. */
export interface PickedElement {
  /** In lower case. */
  tag: string;
  /** As a stylesheet finds it. */
  selector: string;
  /** As a person reads it: each step from the body down, with the place among its like, counted from 0. */
  domPath: string;
  id: string;
  className: string;
  text: string;
  href: string;
  src: string;
  role: string;
  ariaLabel: string;
  /** In the visible part of the page. */
  rect: Rect;
  attributes: Record<string, string>;
  html: string;
}

export type PickerResult = PickedElement | { cancelled: true };

/** Runs in the page, so it knows nothing of this file. Resolves once the user has clicked an element or pressed Escape;
 *  the page itself never hears of either. */
function pickElement(): Promise<PickerResult> {
  const page = globalThis as typeof globalThis & {
    __orvanteelInspectorCleanup?: () => void;
    __orvanteelSelectedElementCleanup?: () => void;
    __orvanteelPickedRect?: () => Rect;
  };
  page.__orvanteelInspectorCleanup?.();
  page.__orvanteelSelectedElementCleanup?.();

  const root = document.documentElement;
  const make = (style: Partial<CSSStyleDeclaration>) => {
    const element = document.createElement('div');
    Object.assign(element.style, {
      all: 'initial',
      position: 'fixed',
      boxSizing: 'border-box',
      zIndex: '2147483647',
      pointerEvents: 'none',
      ...style,
    });
    root.append(element);
    // Above open dialogs too.
    element.popover = 'manual';
    element.showPopover();
    return element;
  };
  const box = make({
    border: '2px solid #3b82f6',
    background: 'rgb(59 130 246 / 18%)',
    boxShadow: '0 0 0 100vmax rgb(0 0 0 / 12%)',
  });
  const label = make({
    padding: '2px 6px',
    borderRadius: '4px',
    background: '#2563eb',
    color: '#fff',
    font: '500 12px/18px system-ui, sans-serif',
    whiteSpace: 'nowrap',
  });

  // Frames keep the mouse to themselves, lists open on a press, and what is disabled is never clicked.
  const untouchable = new CSSStyleSheet();
  untouchable.replaceSync(
    'iframe, frame, object, embed, select, :disabled { pointer-events: none !important }',
  );
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, untouchable];
  const elementAt = ({ clientX, clientY }: MouseEvent) => {
    untouchable.disabled = true;
    const element = document.elementFromPoint(clientX, clientY);
    untouchable.disabled = false;
    return element;
  };

  // A form with a field called "id", "children" or "attributes" answers with that field, so it is asked by methods.
  const idOf = (element: Element) => element.getAttribute('id') ?? '';

  let highlighted: Element | null = null;
  const placeBox = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    Object.assign(box.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
  };
  const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high));
  const highlight = (element: Element | null) => {
    if (!element || element === box || element === label) return;
    highlighted = element;
    placeBox(element);
    const classes = [...element.classList].slice(0, 2).map(name => `.${name}`);
    label.textContent = [element.localName, idOf(element) && `#${idOf(element)}`, ...classes].join('');
    const { left, top, bottom } = element.getBoundingClientRect();
    const labelTop = top > 28 ? top - 26 : bottom + 6;
    label.style.top = `${between(6, labelTop, innerHeight - 30)}px`;
    label.style.left = `${between(6, left, innerWidth - 220)}px`;
  };

  /** Those of the same kind under the same parent. */
  const alike = (element: Element) =>
    [...(element.parentElement?.querySelectorAll(':scope > *') ?? [])].filter(
      ({ localName }) => localName === element.localName,
    );
  const selectorOf = (element: Element) => {
    const steps: string[] = [];
    for (let at: Element | null = element; at && at !== root && steps.length < 6; at = at.parentElement) {
      const id = idOf(at);
      if (id) {
        steps.unshift(`${at.localName}#${CSS.escape(id)}`);
        break;
      }
      const classes = [...at.classList].slice(0, 3).map(name => `.${CSS.escape(name)}`);
      const siblings = alike(at);
      const place = siblings.length > 1 ? `:nth-of-type(${siblings.indexOf(at) + 1})` : '';
      steps.unshift(at.localName + classes.join('') + place);
    }
    return steps.join(' > ');
  };
  const domPathOf = (element: Element) => {
    const steps: string[] = [];
    for (let at: Element | null = element; at && at !== root && steps.length < 10; at = at.parentElement) {
      const classes = [...at.classList].slice(0, 4).map(name => `.${name}`);
      const siblings = alike(at);
      const id = idOf(at);
      const place = !id && siblings.length > 1 ? `[${siblings.indexOf(at)}]` : '';
      steps.unshift(at.localName + (id && `#${id}`) + classes.join('') + place);
    }
    return steps.join(' > ');
  };
  const rectOf = (element: Element): Rect => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const rounded = (value: number) => Math.round(value * 10) / 10;
    return { x: rounded(left), y: rounded(top), width: rounded(width), height: rounded(height) };
  };
  const describe = (element: Element): PickedElement => {
    const { href, src, className, innerText } = element as unknown as Record<string, unknown>;
    const textOr = (value: unknown) => (typeof value === 'string' ? value : '');
    const text = textOr(innerText) || (element.textContent ?? '');
    return {
      tag: element.localName.toLowerCase(),
      selector: selectorOf(element),
      domPath: domPathOf(element),
      id: idOf(element),
      className: textOr(className),
      text: text.trim().replace(/\s+/g, ' ').slice(0, 240),
      href: textOr(href),
      src: textOr(src),
      role: element.getAttribute('role') ?? '',
      ariaLabel: element.getAttribute('aria-label') ?? '',
      rect: rectOf(element),
      attributes: Object.fromEntries(
        element.getAttributeNames().map(name => [name, element.getAttribute(name)!]),
      ),
      html: element.outerHTML.slice(0, 1600),
    };
  };

  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  /** Whoever presses twice out of habit means one press, and the second would send a form. Answers what ends this. */
  const swallowSecondPress = () => {
    const pickedAt = performance.now();
    let isSecond = false;
    const onPress = (event: MouseEvent) => {
      if (event.type === 'pointerdown') isSecond = event.timeStamp - pickedAt < 500;
      // A key presses without one.
      if (isSecond && !(event.type === 'click' && event.detail === 0)) swallow(event);
    };
    const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const;
    for (const type of types) addEventListener(type, onPress, true);
    return () => types.forEach(type => removeEventListener(type, onPress, true));
  };

  /** The box stays on the element until somebody takes it away. */
  const keepHighlight = (element: Element) => {
    const letPress = swallowSecondPress();
    box.style.background = 'rgb(59 130 246 / 10%)';
    box.style.boxShadow = 'none';
    const follow = () => placeBox(element);
    const cleanUp = () => {
      letPress();
      removeEventListener('scroll', follow, true);
      removeEventListener('resize', follow);
      box.remove();
      if (page.__orvanteelSelectedElementCleanup === cleanUp) delete page.__orvanteelSelectedElementCleanup;
    };
    addEventListener('scroll', follow, true);
    addEventListener('resize', follow);
    page.__orvanteelSelectedElementCleanup = cleanUp;
  };

  /** For its picture, which is taken later: the page may have been scrolled, or have drawn itself anew. */
  const remember = (element: Element, { rect: firstRect }: PickedElement) => {
    page.__orvanteelPickedRect = () => {
      if (!element.isConnected) return firstRect;
      const { left, top, right, bottom } = element.getBoundingClientRect();
      if (right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) {
        element.scrollIntoView({ behavior: 'instant', block: 'center', inline: 'center' });
      }
      return rectOf(element);
    };
  };

  return new Promise(resolve => {
    const end = (element: Element | null) => {
      removeEventListener('mousemove', onMove, true);
      removeEventListener('mousedown', keepFocus, true);
      removeEventListener('click', onClick, true);
      removeEventListener('keydown', onKey, true);
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== untouchable);
      label.remove();
      if (element) keepHighlight(element);
      else box.remove();
      if (page.__orvanteelInspectorCleanup === cancel) delete page.__orvanteelInspectorCleanup;
      if (!element) return resolve({ cancelled: true });
      const picked = describe(element);
      remember(element, picked);
      resolve(picked);
    };
    const cancel = () => end(null);
    const onMove = (event: MouseEvent) => highlight(elementAt(event));
    /** Whoever writes in a field of the page writes on there after that. */
    const keepFocus = (event: MouseEvent) => event.preventDefault();
    const onClick = (event: MouseEvent) => {
      swallow(event);
      highlight(highlighted?.isConnected ? highlighted : elementAt(event));
      end(highlighted);
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      swallow(event);
      cancel();
    };
    addEventListener('mousemove', onMove, true);
    addEventListener('mousedown', keepFocus, true);
    addEventListener('click', onClick, true);
    addEventListener('keydown', onKey, true);
    page.__orvanteelInspectorCleanup = cancel;
    highlight(document.body);
    // The mouse may rest on another one since before the page was loaded anew.
    highlighted = null;
  });
}

export const ELEMENT_PICKER_SCRIPT = `(${String(pickElement)})()`;
/** For the next document. Null when that stands at another address than the one before. */
export const PICK_ON_SCRIPT = `(async () => {
  if (globalThis.navigation?.activation?.from?.url !== location.href) return null;
  while (!document.body && document.readyState === 'loading') await new Promise(done => setTimeout(done, 5));
  return ${ELEMENT_PICKER_SCRIPT};
})()`;
export const STOP_PICKING_SCRIPT = 'globalThis.__orvanteelInspectorCleanup?.()';
export const CLEAR_HIGHLIGHT_SCRIPT = 'globalThis.__orvanteelSelectedElementCleanup?.()';
/** Brings the element that was picked last into view. Null in another document than its own. */
export const PICKED_RECT_SCRIPT = 'globalThis.__orvanteelPickedRect?.() ?? null';
