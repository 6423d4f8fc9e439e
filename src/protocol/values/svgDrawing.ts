/** Characters, each counted as often as it is drawn beyond the first time. A browser does that many within a moment. */
const MAX_REPEATED_LENGTH = 2_000_000;
const DEEPEST = 500;
// What each of these takes, in characters that are drawn as long. They work on every point of the picture.

/** Within the shapes of fine drawings there are a hundred of them. */
const BLUR = 16_000;
const LAYER = 2000;
const OTHER_EFFECT = 100_000;
const lengthByEffect = new Map([
  ['feGaussianBlur', BLUR],
  ['feDropShadow', BLUR],
  // It looks at all points around each.
  ['feMorphology', 700_000],
  ...[
    ...['feBlend', 'feColorMatrix', 'feComponentTransfer', 'feComposite', 'feFlood', 'feMerge', 'feOffset'],
    ...['feTile', 'feMergeNode', 'feDistantLight', 'fePointLight', 'feSpotLight'],
    ...['feFuncR', 'feFuncG', 'feFuncB', 'feFuncA'],
  ].map(name => [name, 1000] as const),
]);
const BLURRING = /(?:blur|drop-shadow)\s*\(/gi;

interface Part {
  /** Without its namespace. */
  name: string;
  length: number;
  ids: string[];
  classes: string[];
  references: Reference[];
  children: Part[];
  parent: Part | undefined;
  /** Known once it has been counted, and infinite meanwhile. */
  drawnLength?: number;
}
interface Reference {
  id: string;
  reach: Reach;
}
/** Drawn once for the part, also for each part within it, or for each point of its line. */
type Reach = 'part' | 'content' | 'points';

/**
 * Whether a browser is sure to draw the picture soon. Parts that refer to other parts many times over, and those to
 * others again, would keep the window busy for years, though the file is small; effects do so for minutes. What can't be
 * judged isn't drawn.
 */
export function isSoonDrawn(svg: string): boolean {
  const text = withEntities(svg);
  // Text that is put together only while it is read, and drawings and styles within the drawing.
  if (/<!entity|<!attlist|<\?xml-stylesheet|[\0\x1b]/i.test(text)) return false;
  const plain = withoutEscapes(text);
  if (/data:(?:image\/svg|text)/i.test(plain.replace(/\s+/g, ''))) return false;
  // Then nothing is drawn twice.
  if (!/\sid\s*=/.test(text) && plain.search(BLURRING) < 0) return true;
  const drawing = readDrawing(text);
  return !!drawing && new DrawnLength(drawing).ofAll() <= text.length + MAX_REPEATED_LENGTH;
}

/** Drawing programs write short names for the addresses of namespaces. */
function withEntities(svg: string): string {
  const values = new Map<string, string>();
  const rest = svg.replace(
    /<!ENTITY\s+([\w.-]+)\s+(["'])([\w:/.#-]{1,100})\2\s*>/g,
    (declaration, name, _, value) => {
      if (values.has(name)) return declaration;
      values.set(name, value);
      return '';
    },
  );
  return values.size ? rest.replace(/&([\w.-]+);/g, (entity, name) => values.get(name) ?? entity) : svg;
}

const TOKEN =
  /<!--[^]*?-->|<!\[CDATA\[([^]*?)\]\]>|<\?[^]*?\?>|<!doctype[^<>[\]]*(?:\[\s*\]\s*)?>|<\/[^<>]*>|<([^\s<>/="'!?]+)((?:\s+[^\s<>/="']+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*)\s*(\/?)>|[^<]+/giy;
const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

function readDrawing(text: string): { root: Part; style: string } | undefined {
  const root = newPart('', 0, undefined);
  let style = '';
  let open = root;
  let depth = 0;
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const token = TOKEN.exec(text);
    // A browser doesn't draw what isn't well-formed either.
    if (!token) return undefined;
    const [all, data, name, attributes, end] = token;
    if (name) {
      const plainName = name.replace(/^.*:/, '');
      const effect = lengthByEffect.get(plainName) ?? (plainName.startsWith('fe') ? OTHER_EFFECT : 0);
      const part = newPart(plainName, all.length + effect, open);
      for (const [, key, one, other] of attributes!.matchAll(ATTRIBUTE)) {
        if (!addAttribute(part, key!.replace(/^.*:/, ''), withoutEscapes(one ?? other!))) return undefined;
      }
      // It changes the part around it, unless it names another.
      if (isAnimation(part) && part.references.length) {
        if (/\shref\s*=|:href\s*=/.test(attributes!)) return undefined;
        open.references.push(...part.references.splice(0));
      }
      open.children.push(part);
      if (end) continue;
      if (++depth > DEEPEST) return undefined;
      open = part;
    } else if (all.startsWith('</')) {
      if (!open.parent) return undefined;
      open = open.parent;
      depth--;
    } else if (open.name === 'style' && (data !== undefined || !all.startsWith('<'))) {
      style += data ?? all;
    }
  }
  return { root, style: withoutEscapes(style) };
}

const newPart = (name: string, length: number, parent: Part | undefined): Part => ({
  name,
  length,
  ids: [],
  classes: [],
  references: [],
  children: [],
  parent,
});

const isAnimation = ({ name }: Part) => /^(?:animate|set$)/.test(name);

/** False when nobody can say what it leads to. */
function addAttribute(part: Part, key: string, value: string): boolean {
  if (key === 'id') part.ids.push(idIn(value));
  else if (key === 'class') part.classes.push(...value.split(/\s+/));
  else if (key === 'attributeName') return !/^\s*(?:class|style)\s*$/i.test(value);
  else if (key === 'style') return addDeclarations(part, value);
  // A link is only followed, and an animation only changes what it names.
  else if (key === 'href' && (part.name === 'a' || isAnimation(part))) return true;
  else if (DRAWN_ONCE.test(key) && value.trim() === 'inherit') return false;
  else addValue(part, key, value);
  return true;
}

function reachOf(property: string): Reach {
  if (DRAWN_ONCE.test(property)) return 'part';
  return /^marker(?:-mid)?$/i.test(property) ? 'points' : 'content';
}

/** These belong to the part itself; all others also hold for what is in it. */
const DRAWN_ONCE =
  /^(?:mask|mask-image|-webkit-mask|-webkit-mask-image|clip-path|-webkit-clip-path|filter)$/i;
/** A style that is taken from elsewhere. */
const TAKES_OVER = /\ball\s*:|(?:mask|mask-image|clip-path|filter)\s*:\s*inherit/i;

function addDeclarations(part: Part, style: string): boolean {
  if (TAKES_OVER.test(style)) return false;
  for (const declaration of style.split(';')) {
    const [, name = '', value = declaration] = /^\s*([\w-]+)\s*:([^]*)$/.exec(declaration) ?? [];
    // Other parts could take the reference from a variable.
    if (name.startsWith('--') && (/url\s*\(/i.test(value) || value.search(BLURRING) >= 0)) return false;
    addValue(part, name, value);
  }
  return true;
}

function addValue(part: Part, property: string, value: string) {
  part.length += BLUR * Array.from(value.matchAll(BLURRING)).length;
  if (/^(?:mask|mix-blend-mode)$/i.test(property)) part.length += LAYER;
  const reach = property === 'href' ? 'part' : reachOf(property);
  for (const [, name] of value.matchAll(/#([^#]*)/g)) part.references.push({ id: idIn(name!), reach });
}

/** Names that differ only behind such a character count as one: how they end depends on where they stand. */
const idIn = (text: string) => /^[^"'()\s;<>,#]*/.exec(text)![0];

class DrawnLength {
  readonly #root: Part;
  readonly #partsById = new Map<string, Part[]>();
  readonly #isKnown: boolean;

  constructor({ root, style }: { root: Part; style: string }) {
    this.#root = root;
    const partsByClass = new Map<string, Part[]>();
    const note = (part: Part) => {
      for (const id of part.ids) addTo(this.#partsById, id, part);
      for (const name of part.classes) addTo(partsByClass, name, part);
      part.children.forEach(note);
    };
    note(root);
    this.#isKnown = this.#addStyle(style, partsByClass);
  }

  ofAll(): number {
    return this.#isKnown ? this.#of(this.#root, 0) : Infinity;
  }

  /** Only classes say which parts a rule is for. */
  #addStyle(style: string, partsByClass: Map<string, Part[]>): boolean {
    if (TAKES_OVER.test(style)) return false;
    return style.split('}').every(text => {
      const [declarations = '', selector = '', ...around] = text.split('{').reverse();
      if (around.some(other => this.#namesPart(other))) return false;
      if (!this.#namesPart(declarations) && declarations.search(BLURRING) < 0) return true;
      return selector.split(',').every(one => {
        const name = /^\s*[a-z]*\.([\w-]+)\s*$/i.exec(one)?.[1];
        const parts = partsByClass.get(name ?? '') ?? [];
        return name !== undefined && parts.every(part => addDeclarations(part, declarations));
      });
    });
  }

  #namesPart(text: string) {
    return Array.from(text.matchAll(/#([^#]*)/g)).some(([, name]) =>
      this.#partsById.get(idIn(name!))?.some(part => !isGradient(part)),
    );
  }

  #of(part: Part, depth: number): number {
    if (part.drawnLength !== undefined) return part.drawnLength;
    // Until it is known: a part that is drawn within itself has no end.
    part.drawnLength = Infinity;
    if (depth > 2 * DEEPEST) return Infinity;
    let length = part.length;
    // A filter works only where it is named.
    for (const child of part.children) if (child.name !== 'filter') length += this.#of(child, depth + 1);
    let repeated = 0;
    for (const { id, reach } of part.references) {
      for (const target of this.#partsById.get(id) ?? []) {
        // It holds only colours.
        if (isGradient(target)) continue;
        if (reach !== 'part' && isWithin(target, part)) return Infinity;
        const once = this.#of(target, depth + 1);
        const hasContent = part.children.length > 0 || part.name === 'use';
        const isRepeated = reach === 'points' || (reach === 'content' && hasContent);
        repeated += isRepeated ? once * length : once;
      }
    }
    return (part.drawnLength = length + repeated);
  }
}

const isGradient = ({ name }: Part) => /^(?:linear|radial)Gradient$/.test(name);

function isWithin(part: Part, other: Part) {
  let at: Part | undefined = part;
  while (at && at !== other) at = at.parent;
  return at === other;
}

function addTo(parts: Map<string, Part[]>, key: string, part: Part) {
  const known = parts.get(key);
  if (known) known.push(part);
  else parts.set(key, [part]);
}

/** The same name can be written in several ways. */
function withoutEscapes(text: string): string {
  if (!/[&%\\]/.test(text)) return text;
  const character = (code: number) => (code <= 0x10ffff ? String.fromCodePoint(code) : '');
  return text
    .replace(/&#x([0-9a-f]+);/gi, (_, digits) => character(parseInt(digits, 16)))
    .replace(/&#(\d+);/g, (_, digits) => character(Number(digits)))
    .replace(/&(amp|lt|gt|quot|apos);/g, (_, name: keyof typeof characterByName) => characterByName[name])
    .replace(/%([0-9a-f]{2})/gi, (_, digits) => character(parseInt(digits, 16)))
    .replace(/\\([0-9a-f]{1,6})\s?/gi, (_, digits) => character(parseInt(digits, 16)))
    .replaceAll('\\', '');
}
const characterByName = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
