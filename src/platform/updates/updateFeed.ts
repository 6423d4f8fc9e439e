import { posix } from 'node:path';

export interface UpdateFile {
  url: URL;
  /** A plain name, safe to use in a folder. */
  name: string;
  /** In Base64. */
  sha512: string;
  size: number | null;
}
export interface Release {
  version: string;
  files: UpdateFile[];
}

/** Reads what a folder of updates says of its newest release:
 *  `version`, and `files` with `url`, `sha512` and `size`, or one file's `path` and `sha512`. */
export function parseFeed(text: string, folder: URL): Release {
  const { values, files } = readLists(text);
  const { version } = values;
  if (!version || !parseVersion(version))
    throw new Error(`The update feed names no version: ${version ?? 'nothing'}`);
  if (!files.length) files.push({ url: values.path ?? '', sha512: values.sha512 ?? '' });
  return { version, files: files.map(file => checkFile(file, folder)) };
}

/** Negative when the first is older. Releases rank above their own pre-releases. */
export function compareVersions(one: string, other: string): number {
  const [a, b] = [parseVersion(one), parseVersion(other)];
  if (!a || !b) throw new Error(`These versions cannot be compared: ${one}, ${other}`);
  for (let n = 0; n < 3; n++) if (a.numbers[n] !== b.numbers[n]) return a.numbers[n]! - b.numbers[n]!;
  if (!a.parts.length || !b.parts.length) return b.parts.length - a.parts.length;
  for (let n = 0; n < Math.max(a.parts.length, b.parts.length); n++) {
    const [left, right] = [a.parts[n], b.parts[n]];
    if (left === undefined || right === undefined) return left === undefined ? -1 : 1;
    if (left === right) continue;
    const [leftIsNumber, rightIsNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)];
    if (leftIsNumber && rightIsNumber) return Number(left) - Number(right);
    if (leftIsNumber !== rightIsNumber) return leftIsNumber ? -1 : 1;
    return left < right ? -1 : 1;
  }
  return 0;
}

export function isPrerelease(version: string) {
  return (parseVersion(version)?.parts.length ?? 0) > 0;
}

function parseVersion(version: string) {
  const match = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9a-z.-]+))?(?:\+[0-9a-z.-]+)?$/i.exec(version);
  return match && { numbers: match.slice(1, 4).map(Number), parts: match[4]?.split('.') ?? [] };
}

function checkFile({ url, sha512, size }: Record<string, string>, folder: URL): UpdateFile {
  if (!url) throw new Error('The update feed names no file.');
  if (!sha512 || Buffer.from(sha512, 'base64').length !== 64) {
    throw new Error(`The update feed has no SHA-512 digest for ${url}.`);
  }
  if (size !== undefined && !/^\d+$/.test(size))
    throw new Error(`The update feed has no proper size for ${url}.`);
  const whole = new URL(url, folder);
  const name = posix.basename(decodeURIComponent(whole.pathname));
  if (!/^[\w@+-][\w .@+-]*$/.test(name))
    throw new Error(`The update feed names a file that cannot be stored: ${url}`);
  return { url: whole, name, sha512, size: size === undefined ? null : Number(size) };
}

/** The feed is YAML, but never more than plain values and one list of records. Longer texts, such as release notes,
 *  are indented and passed over. */
function readLists(text: string) {
  const values: Record<string, string> = {};
  const files: Record<string, string>[] = [];
  let section = '';
  for (const line of text.split(/\r?\n/)) {
    const match = /^(\s*)(- +)?([\w-]+):(?:\s+(.*?))?\s*$/.exec(line);
    if (!match) continue;
    const [, indent, begins, key, value] = match as unknown as [string, string, string?, string?, string?];
    if (!indent && !begins) {
      section = key!;
      if (value) values[key!] = unquote(value);
    } else if (section === 'files') {
      if (begins) files.push({});
      const file = files.at(-1);
      if (file && value) file[key!] = unquote(value);
    }
  }
  return { values, files };
}

function unquote(value: string) {
  const quoted = /^'((?:[^']|'')*)'|^"([^"\\]*)"/.exec(value);
  return quoted ? (quoted[1]?.replaceAll("''", "'") ?? quoted[2]!) : value.replace(/\s+#.*$/, '');
}
