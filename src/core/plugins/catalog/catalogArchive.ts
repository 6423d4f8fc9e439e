/*
 * Unpacks a gzipped tar archive, accepting a narrow part of the format and failing on the rest.
 * `readArchive` walks the blocks and yields one entry at a time, after checking its header;
 * `unpackCatalog` takes off the top folder that all entries must share and writes what `isKept`
 * and `clashes` let through. Entries are written while later ones are still unread, so a failure
 * can leave a partly filled folder.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';

const MAX_UNPACKED_BYTES = 64 * 1024 * 1024;
/**
 * Pax headers and entries that are left out count as well.
 */
const MAX_HEADERS = 5000;
const BLOCK_BYTES = 512;
const FILE_TYPES = ['\0', '0'];
const FOLDER_TYPE = '5';

interface ArchiveEntry {
  name: string;
  type: string;
  data: Buffer;
}

/**
 * Writes the catalogue's own folders out of the archive of its repository. Whatever a tar archive could do beside plain
 * files and folders is refused or left out, so that nothing is ever written outside the folder.
 */
export async function unpackCatalog(archive: Buffer, folder: string): Promise<void> {
  // The whole archive is held in memory, so the limit makes gunzip fail instead of letting a small
  // file grow without bound.
  const tar = await promisify(gunzip)(archive, { maxOutputLength: MAX_UNPACKED_BYTES });
  const names = new Set<string>();
  /** Some file systems take two spellings for one name. */
  const spellingByName = new Map<string, string>();
  let wrapper: string | undefined;
  for (const { name, type, data } of readArchive(tar)) {
    const [top, ...parts] = splitName(name);
    // Names are compared without their last slash, so `top/a` and `top/a/` are the same, and
    // entries that are left out later count too.
    if (names.has([top, ...parts].join('/'))) throw invalidArchive();
    names.add([top, ...parts].join('/'));
    wrapper ??= top;
    if (top !== wrapper || (parts.length === 0 && type !== FOLDER_TYPE)) throw invalidArchive();

    // `isKept` comes first, so that an entry which is left out anyway doesn't claim a spelling.
    // Links and other types that get past here match neither branch below and write nothing.
    if (!isKept(parts, type) || clashes(parts, spellingByName)) continue;
    const path = join(folder, ...parts);
    if (type === FOLDER_TYPE) {
      await mkdir(path, { recursive: true });
    } else if (FILE_TYPES.includes(type)) {
      await mkdir(dirname(path), { recursive: true });
      // With `wx` an existing file makes this fail rather than be overwritten.
      await writeFile(path, data, { mode: 0o644, flag: 'wx' });
    }
  }
}

function isKept(parts: string[], type: string): boolean {
  const [first, ...rest] = parts;
  if (first === '.orvanteel-plugin') {
    return rest.length === 0 ? type === FOLDER_TYPE : rest.join('/') === 'marketplace.json';
  }
  return (first === 'plugins' || first === 'assets') && rest.every(isSafeName);
}

function isSafeName(name: string): boolean {
  // A name starts and ends with a letter, digit, underscore or dash, which rules out `.env` and
  // `dot.`. The second pattern rules out the device names of Windows, with or without an ending:
  // `con.txt` fails, `console` passes.
  return /^[\w-]([\w.-]*[\w-])?$/.test(name) && !/^(con|prn|aux|nul|(com|lpt)\d)(\.|$)/i.test(name);
}

/**
 * The first spelling of each leading path wins: after `plugins/acme/a.txt`, the path
 * `plugins/Acme/b.txt` clashes at its second part, and nothing deeper is recorded for it.
 */
function clashes(parts: string[], spellingByName: Map<string, string>): boolean {
  return parts.some((_, index) => {
    const path = parts.slice(0, index + 1).join('/');
    const spelling = spellingByName.get(path.toLowerCase());
    if (spelling === undefined) spellingByName.set(path.toLowerCase(), path);
    return spelling !== undefined && spelling !== path;
  });
}

function splitName(name: string): string[] {
  const parts = name.replace(/\/$/, '').split('/');
  const isPlain = !/[\\\0]/.test(name) && parts.every(part => !['', '.', '..'].includes(part));
  if (!isPlain) throw invalidArchive();
  return parts;
}

// ------------------------------------------------------------ the tar format

function* readArchive(tar: Buffer): Generator<ArchiveEntry> {
  /** What an extended header says of the entry after it. */
  let extended: Map<string, string> | undefined;
  let headers = 0;
  for (let position = 0; ;) {
    const header = tar.subarray(position, position + BLOCK_BYTES);
    if (header.length < BLOCK_BYTES) throw invalidArchive();
    if (isEmpty(header)) {
      const rest = tar.subarray(position);
      // The end needs two empty blocks or more, nothing but zeros behind them, and no extended
      // header still waiting for its entry.
      if (extended || rest.length < 2 * BLOCK_BYTES || !isEmpty(rest)) throw invalidArchive();
      return;
    }
    if (++headers > MAX_HEADERS) throw new Error('Too many catalog entries');
    checkSum(header);
    const size = readSize(header);
    const type = String.fromCharCode(header[156]!);
    const start = position + BLOCK_BYTES;
    // Data fills whole blocks: 0 bytes take none, 5 take one and 513 take two.
    position = start + Math.ceil(size / BLOCK_BYTES) * BLOCK_BYTES;
    if (position > tar.length) throw invalidArchive();
    const data = tar.subarray(start, start + size);

    if (type === 'g' || type === 'x') {
      const records = readRecords(data);
      // An extended header must be followed by its entry, so any further header of either kind is
      // refused. A global path would give all entries one name; other global records are dropped.
      if (extended || (type === 'g' && records.has('path'))) throw invalidArchive();
      if (type === 'x') extended = records;
      continue;
    }
    // Long names in the way of another tar program.
    if (type === 'L' || type === 'K') throw invalidArchive();
    const prefix = readText(header.subarray(345, 500));
    const ownName = readText(header.subarray(0, 100));
    const name = extended?.get('path') ?? (prefix ? `${prefix}/${ownName}` : ownName);
    extended = undefined;
    yield { name, type, data };
  }
}

function checkSum(header: Buffer) {
  const stated = header.toString('latin1', 148, 156).replaceAll('\0', '').trim();
  // Its own bytes count as blanks.
  const sum = header.reduce((total, byte, index) => total + (index >= 148 && index < 156 ? 32 : byte), 0);
  if (!/^[0-7]+$/.test(stated) || parseInt(stated, 8) !== sum) throw invalidArchive();
}

function readSize(header: Buffer): number {
  // Twelve octal digits at most stay far below the largest exact integer. A size in binary form
  // doesn't match and is refused.
  const [, digits] = /^\s*([0-7]+)\s*\0*$/.exec(header.toString('latin1', 124, 136)) ?? [];
  if (digits === undefined) throw invalidArchive();
  return parseInt(digits, 8);
}

/** Each record is its length, a blank, the key, "=", the value and a line break. */
function readRecords(data: Buffer): Map<string, string> {
  const records = new Map<string, string>();
  for (let position = 0; position < data.length;) {
    const blank = data.indexOf(' ', position);
    const digits = data.toString('latin1', position, Math.max(position, blank));
    const end = position + Number(digits);
    // The length counts the whole record, its own digits included: in `14 path=top/a` the blank is
    // at 2 and the line break at 13. Without a blank the digits are empty, which fails here.
    const isWhole = /^\d+$/.test(digits) && end > blank + 1 && end <= data.length && data[end - 1] === 10;
    if (!isWhole) throw invalidArchive();
    const text = decode(data.subarray(blank + 1, end - 1));
    const separator = text.indexOf('=');
    const key = text.slice(0, separator);
    // A size given here would move the start of the next header, while `readArchive` goes by the
    // header's own size.
    if (separator < 1 || key === 'size' || /^(GNU\.sparse|SCHILY\.)/.test(key)) throw invalidArchive();
    records.set(key, text.slice(separator + 1));
    position = end;
  }
  return records;
}

function readText(field: Buffer): string {
  const end = field.indexOf(0);
  if (end === -1) return decode(field);
  // Bytes behind the first zero would be dropped silently, so they must all be zero. A field
  // without a zero is full, and valid.
  if (!isEmpty(field.subarray(end))) throw invalidArchive();
  return decode(field.subarray(0, end));
}

function decode(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw invalidArchive();
  }
}

function isEmpty(bytes: Buffer): boolean {
  return bytes.every(byte => byte === 0);
}

function invalidArchive() {
  return new Error('Invalid plugin catalog archive');
}
