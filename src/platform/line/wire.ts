// Turns plain data into text and back, for the line between main process and page. JSON does most of it;
// what JSON loses or cannot say travels beside it, with the path to its place. Runs in the page too, where
// other scripts may change the built-in objects later: so everything used is taken at the start.
const { parse, stringify } = JSON;
const { isArray } = Array;
const { keys, getPrototypeOf, defineProperty } = Object;
const { isView } = ArrayBuffer;
const objectPrototype = Object.prototype;
const arrayPrototype = Array.prototype;
const { fromCharCode } = String;
const textCodeAt = uncurry(String.prototype.charCodeAt);
const textSlice = uncurry(String.prototype.slice);
const { atob, btoa } = globalThis;
const Bytes = Uint8Array;
/** Only the main process has it. */
const NodeBuffer = (globalThis as { Buffer?: { from(data: any, ...more: any[]): any } }).Buffer;

type Path = (string | number)[];
type Extra = [path: Path, kind: 'undefined' | 'number' | 'bigint' | 'date' | 'bytes', text: string];

/** Throws when a part of the value is no data, such as a function. */
export function pack(value: unknown): string {
  // A page that defines these could put other words into the layer's mouth.
  if ('toJSON' in objectPrototype || 'toJSON' in arrayPrototype) {
    throw new TypeError('Nothing can be sent while Object.prototype or Array.prototype has a toJSON method.');
  }
  const extras: Extra[] = [];
  const plain = takeOut(value, [], extras);
  return extras.length ? stringify([plain, extras]) : stringify([plain]);
}

export function unpack(text: string): any {
  const packed = parse(text);
  const extras: Extra[] | undefined = packed[1];
  if (!extras) return packed[0];
  for (let n = 0; n < extras.length; n++) {
    const [path, kind, written] = [extras[n]![0], extras[n]![1], extras[n]![2]];
    let holder = packed;
    let key: string | number = 0;
    for (let step = 0; step < path.length; step++) {
      holder = holder[key];
      key = path[step]!;
    }
    // Not an assignment: the key may be "__proto__".
    defineProperty(holder, key, {
      value: putBack(kind, written),
      enumerable: true,
      configurable: true,
      writable: true,
    });
  }
  return packed[0];
}

/** Answers the value itself when JSON can carry all of it, else a copy with gaps. */
function takeOut(value: unknown, path: Path, extras: Extra[]): unknown {
  const leave = (kind: Extra[1], text = '') => {
    const place: Path = [];
    for (let n = 0; n < path.length; n++) place[n] = path[n]!;
    extras[extras.length] = [place, kind, text];
    return null;
  };
  switch (typeof value) {
    case 'undefined':
      return leave('undefined');
    case 'number':
      return value - value === 0 ? value : leave('number', `${value}`);
    case 'bigint':
      return leave('bigint', `${value}`);
    case 'function':
    case 'symbol':
      throw new TypeError(`A ${typeof value} cannot be sent${placeOf(path)}.`);
    case 'object':
      break;
    default:
      return value;
  }
  if (value === null) return null;
  if (isArray(value)) {
    let copy: unknown[] | undefined;
    for (let n = 0; n < value.length; n++) {
      path[path.length] = n;
      const item = takeOut(value[n], path, extras);
      path.length--;
      if (item === value[n]) continue;
      if (!copy) {
        copy = [];
        for (let m = 0; m < value.length; m++) copy[m] = value[m];
      }
      copy[n] = item;
    }
    return copy ?? value;
  }
  if (isView(value)) return leave('bytes', toBase64(value));
  const record = value as Record<string, unknown>;
  if (value instanceof Date) return leave('date', `${+value}`);
  if (typeof record.toJSON === 'function') return value;
  if (value instanceof Map || value instanceof Set || value instanceof Error || value instanceof Promise) {
    throw new TypeError(`A ${getPrototypeOf(value).constructor.name} cannot be sent${placeOf(path)}.`);
  }
  let copy: Record<string, unknown> | undefined;
  const names = keys(record);
  for (let n = 0; n < names.length; n++) {
    const name = names[n]!;
    path[path.length] = name;
    const item = takeOut(record[name], path, extras);
    path.length--;
    if (item === record[name]) continue;
    copy ??= { ...record };
    copy[name] = item;
  }
  return copy ?? value;
}

function putBack(kind: Extra[1], text: string): unknown {
  switch (kind) {
    case 'undefined':
      return undefined;
    case 'number':
      return +text;
    case 'bigint':
      return BigInt(text);
    case 'date':
      return new Date(+text);
    case 'bytes':
      return fromBase64(text);
  }
}

function placeOf(path: Path) {
  let place = '';
  for (let n = 0; n < path.length; n++) place += (n ? '.' : '') + path[n];
  return place && ` (at ${place})`;
}

function toBase64(view: ArrayBufferView): string {
  const bytes = new Bytes(view.buffer, view.byteOffset, view.byteLength);
  if (NodeBuffer) {
    return NodeBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  }
  let text = '';
  // In portions divisible by three, so that their base64 texts can be joined.
  for (let start = 0; start < bytes.length; start += 24_576) {
    let portion = '';
    for (let n = start; n < start + 24_576 && n < bytes.length; n++) portion += fromCharCode(bytes[n]!);
    text += btoa(portion);
  }
  return text;
}

function fromBase64(text: string): Uint8Array {
  if (NodeBuffer) return new Bytes(NodeBuffer.from(text, 'base64'));
  const length =
    (text.length / 4) * 3 - (textSlice(text, -2) === '==' ? 2 : textSlice(text, -1) === '=' ? 1 : 0);
  const bytes = new Bytes(length);
  for (let start = 0, at = 0; start < text.length; start += 32_768) {
    const portion = atob(textSlice(text, start, start + 32_768));
    for (let n = 0; n < portion.length; n++) bytes[at++] = textCodeAt(portion, n);
  }
  return bytes;
}

/** A method as a plain function, out of reach of later changes to its prototype. */
function uncurry<This, Arguments extends unknown[], Result>(
  method: (this: This, ...args: Arguments) => Result,
): (self: This, ...args: Arguments) => Result {
  return Function.prototype.call.bind(method) as (self: This, ...args: Arguments) => Result;
}
