type Attributes = Record<string, string | number | boolean | undefined>;
type Child = Node | string | false | undefined;

/** An element with its attributes; `false` and `undefined` leave an attribute or child out. */
export function make<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Attributes = {},
  ...children: Child[]
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  setAttributes(element, attributes);
  for (const child of children) if (child) element.append(child);
  return element;
}

export function setAttributes(element: Element, attributes: Attributes) {
  for (const [name, value] of Object.entries(attributes)) {
    if (value === undefined || value === false) element.removeAttribute(name);
    else element.setAttribute(name, value === true ? '' : String(value));
  }
}

/** Hears the user only: no script of the page can press a button here. */
export function onUser<Type extends keyof HTMLElementEventMap>(
  element: HTMLElement,
  type: Type,
  fn: (event: HTMLElementEventMap[Type]) => void,
) {
  element.addEventListener(type, event => {
    if (event.isTrusted) fn(event);
  });
}

export function button(label: string, className: string, onPress: () => void, ...children: Child[]) {
  const element = make(
    'button',
    { type: 'button', class: className },
    ...(children.length ? children : [label]),
  );
  if (children.length) setAttributes(element, { 'aria-label': label, title: label });
  onUser(element, 'click', onPress);
  return element;
}

const paths = {
  info: ['M12 3a9 9 0 1 0 0 18a9 9 0 1 0 0-18z', 'M12 11v5', 'M12 8h.01'],
  question: [
    'M12 3a9 9 0 1 0 0 18a9 9 0 1 0 0-18z',
    'M9.2 9.3a2.9 2.9 0 0 1 5.6 1c0 1.9-2.8 2.3-2.8 3.7',
    'M12 17h.01',
  ],
  warning: [
    'M10.3 4.4 2.9 17.3A2 2 0 0 0 4.6 20h14.8a2 2 0 0 0 1.7-2.7L13.7 4.4a2 2 0 0 0-3.4 0z',
    'M12 9.5v4',
    'M12 17h.01',
  ],
  error: ['M12 3a9 9 0 1 0 0 18a9 9 0 1 0 0-18z', 'm15 9-6 6', 'm9 9 6 6'],
  folder: ['M3 7a2 2 0 0 1 2-2h4l2 2h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z'],
  newFolder: [
    'M3 7a2 2 0 0 1 2-2h4l2 2h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
    'M12 10.5v5',
    'M9.5 13h5',
  ],
  up: ['M12 19V5', 'm6 11 6-6 6 6'],
  home: ['m4 11 8-7 8 7v8a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1z', 'M10 20v-6h4v6'],
};
type IconName = keyof typeof paths;

export function icon(name: IconName): SVGElement {
  const namespace = 'http://www.w3.org/2000/svg';
  const svg = document.createElementNS(namespace, 'svg');
  setAttributes(svg, { viewBox: '0 0 24 24', 'aria-hidden': 'true', class: `icon ${name}` });
  for (const d of paths[name]) {
    const path = document.createElementNS(namespace, 'path');
    path.setAttribute('d', d);
    svg.append(path);
  }
  return svg;
}
