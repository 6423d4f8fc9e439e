import { closeSync, fstatSync, openSync, readSync, type Stats } from 'node:fs';
import { crc32 } from 'node:zlib';
import type { Needed } from './patternTrigrams.ts';

/** Its end is the version of the format. */
const MAGIC = 0x6f767303;
const HEADER_BYTES = 24;
/** The numbers of files take two bytes at most. */
export const MAX_SEGMENT_FILES = 4000;
/** More of them hardly narrow a search down. */
const MAX_TRIGRAMS_LOOKED_UP = 12;

/** How searches treat a file that hasn't changed. */
export const INDEXED = 0;
/** Looked at in every search: what it holds is unknown, or not to be told by trigrams. */
export const ALWAYS_SEARCHED = 1;
/** ripgrep takes it for binary and skips it. */
export const LEFT_OUT = 2;

/** Changed so lately when it was read that the next change could look the same: looked at in every search. */
export const UNSETTLED = 3;

/** Whatever happens to a file, these don't all stay as they are. Nobody can set the time of the last change. */
export type Fingerprint = [ctimeMs: number, size: number, inode: number];

/** The clocks of file systems are coarse, and a time is taken when a write begins, not when it ends. */
export const FRESH_MS = 10_000;

export function fingerprintOf({ ctimeMs, size, ino }: Stats): Fingerprint {
  return [ctimeMs, size, ino];
}

/** Writes down which of some files hold which trigrams. */
export class SegmentWriter {
  readonly #paths: string[] = [];
  readonly #kinds: number[] = [];
  readonly #fingerprints: number[] = [];
  readonly #trigramsByFile: Uint32Array[] = [];

  add(path: string, fingerprint: Fingerprint, kind: number, trigrams: Uint32Array = new Uint32Array()) {
    this.#paths.push(path);
    this.#fingerprints.push(...fingerprint);
    this.#kinds.push(kind);
    this.#trigramsByFile.push(trigrams);
  }

  /** The parts of the segment's file, in their order. */
  encode(): Uint8Array[] {
    const count = this.#paths.length;
    // Only the parts of these that are used take up memory.
    const lengths = new Uint32Array(1 << 24);
    const lastFile = new Uint16Array(1 << 24);
    const found: number[] = [];
    for (let file = 1; file <= count; file++) {
      for (const trigram of this.#trigramsByFile[file - 1]) {
        if (lengths[trigram] === 0) found.push(trigram);
        lengths[trigram] += file - lastFile[trigram] < 0x80 ? 1 : 2;
        lastFile[trigram] = file;
      }
    }
    const trigrams = Uint32Array.from(found).sort();
    const ends = new Uint32Array(trigrams.length);
    const positions = new Uint32Array(1 << 24);
    const bitmapBytes = bitmapLength(count);
    let end = 0;
    for (const [index, trigram] of trigrams.entries()) {
      positions[trigram] = end;
      end += Math.min(lengths[trigram], bitmapBytes);
      ends[index] = end;
      lastFile[trigram] = 0;
    }
    const lists = new Uint8Array(end);
    for (let file = 1; file <= count; file++) {
      for (const trigram of this.#trigramsByFile[file - 1]) {
        if (lengths[trigram] >= bitmapBytes) {
          lists[positions[trigram] + ((file - 1) >> 3)] |= 1 << ((file - 1) & 7);
          continue;
        }
        const step = file - lastFile[trigram];
        lastFile[trigram] = file;
        if (step < 0x80) lists[positions[trigram]++] = step;
        else {
          lists[positions[trigram]++] = 0x80 | (step & 0x7f);
          lists[positions[trigram]++] = step >> 7;
        }
      }
    }
    const paths = Buffer.from(this.#paths.join('\0'));
    const fingerprints = Float64Array.from(this.#fingerprints);
    const parts = [fingerprints, trigrams, ends, Uint8Array.from(this.#kinds), paths, lists].map(bytesOf);
    const checksum = parts.reduce((sum, part) => crc32(part, sum), 0);
    const header = Uint32Array.of(MAGIC, count, trigrams.length, paths.length, lists.length, checksum);
    return [bytesOf(header), ...parts];
  }
}

function bytesOf({ buffer, byteOffset, byteLength }: ArrayBufferView): Uint8Array {
  return new Uint8Array(buffer, byteOffset, byteLength);
}

/** From this length on a list takes more room than a bit for each file, and is written as such. */
function bitmapLength(fileCount: number): number {
  return Math.ceil(fileCount / 8);
}

/** A part of the index. Its file never changes. */
export class Segment {
  readonly name: string;
  readonly paths: string[];
  /** Which files are still described by this segment. */
  readonly isCurrent: Uint8Array;
  currentCount = 0;

  readonly #file: number;
  readonly #kinds: Uint8Array;
  readonly #unsettled: number[];
  readonly #fingerprints: Float64Array;
  readonly #trigrams: Uint32Array;
  readonly #ends: Uint32Array;
  readonly #listsStart: number;

  /** Fails when the file isn't whole. */
  constructor(name: string) {
    this.name = name;
    this.#file = openSync(name, 'r');
    try {
      const header = new Uint32Array(this.#read(0, HEADER_BYTES));
      const [magic, count, trigramCount, pathBytes, listBytes, checksum] = header;
      const kindsStart = HEADER_BYTES + count * 24 + trigramCount * 8;
      const pathsStart = kindsStart + count;
      this.#listsStart = pathsStart + pathBytes;
      if (magic !== MAGIC || fstatSync(this.#file).size !== this.#listsStart + listBytes) {
        throw new Error(`${name} is damaged.`);
      }
      const tables = this.#read(HEADER_BYTES, this.#listsStart - HEADER_BYTES);
      const lists = this.#read(this.#listsStart, listBytes);
      if (crc32(new Uint8Array(lists), crc32(new Uint8Array(tables))) !== checksum) {
        throw new Error(`${name} is damaged.`);
      }
      this.#fingerprints = new Float64Array(tables, 0, count * 3);
      this.#trigrams = new Uint32Array(tables, count * 24, trigramCount);
      this.#ends = new Uint32Array(tables, count * 24 + trigramCount * 4, trigramCount);
      this.#kinds = new Uint8Array(tables, kindsStart - HEADER_BYTES, count);
      this.paths = count
        ? Buffer.from(tables, pathsStart - HEADER_BYTES, pathBytes)
            .toString()
            .split('\0')
        : [];
      if (this.paths.length !== count) throw new Error(`${name} is damaged.`);
      this.isCurrent = new Uint8Array(count);
      this.#unsettled = [...this.#kinds.keys()].filter(file => this.#kinds[file] === UNSETTLED);
    } catch (error) {
      closeSync(this.#file);
      throw error;
    }
  }

  close() {
    closeSync(this.#file);
  }

  setCurrent(file: number, isCurrent: boolean) {
    if (this.isCurrent[file] === Number(isCurrent)) return;
    this.isCurrent[file] = Number(isCurrent);
    this.currentCount += isCurrent ? 1 : -1;
  }

  isUnchanged(file: number, fingerprint: Fingerprint): boolean {
    return fingerprint.every((value, index) => this.#fingerprints[file * 3 + index] === value);
  }

  /** The files that are still described by this segment, but should be read again. */
  unsettledPaths(): string[] {
    return this.#unsettled.filter(file => this.isCurrent[file]).map(file => this.paths[file]);
  }

  /** The files that are still described by this segment and may hold what is needed. */
  *candidates(needed: Needed): Iterable<string> {
    const mayMatch = this.#filesWith(needed);
    for (let file = 0; file < this.paths.length; file++) {
      const isAlwaysSearched = this.#kinds[file] === ALWAYS_SEARCHED || this.#kinds[file] === UNSETTLED;
      if (this.isCurrent[file] && (mayMatch[file] || isAlwaysSearched)) yield this.paths[file];
    }
  }

  /** A 1 for each file that may hold what is needed. */
  #filesWith({ trigrams, choices }: Needed): Uint8Array {
    const count = this.paths.length;
    const none = new Uint8Array(count);
    const lists = trigrams.map(trigram => this.#listOf(trigram));
    if (lists.some(({ length }) => length === 0)) return none;
    const shortest = lists.sort((a, b) => a.length - b.length).slice(0, MAX_TRIGRAMS_LOOKED_UP);
    const found = new Uint8Array(count);
    for (const { start, length } of shortest) this.#countFiles(start, length, found);
    for (let file = 0; file < count; file++) found[file] = Number(found[file] === shortest.length);
    for (const alternatives of choices) {
      const allowed = new Uint8Array(count);
      for (const alternative of alternatives) {
        const files = this.#filesWith(alternative);
        for (let file = 0; file < count; file++) allowed[file] |= files[file];
      }
      for (let file = 0; file < count; file++) found[file] &= allowed[file];
    }
    return found;
  }

  #listOf(trigram: number): { start: number; length: number } {
    let low = 0;
    let high = this.#trigrams.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#trigrams[middle] < trigram) low = middle + 1;
      else high = middle;
    }
    if (this.#trigrams[low] !== trigram) return { start: 0, length: 0 };
    const start = low > 0 ? this.#ends[low - 1] : 0;
    return { start, length: this.#ends[low] - start };
  }

  #countFiles(start: number, length: number, counts: Uint8Array) {
    const list = new Uint8Array(this.#read(this.#listsStart + start, length));
    if (length === bitmapLength(counts.length)) {
      for (let file = 0; file < counts.length; file++) counts[file] += (list[file >> 3] >> (file & 7)) & 1;
      return;
    }
    let file = -1;
    for (let position = 0; position < length; position++) {
      const step = list[position];
      file += step < 0x80 ? step : (step & 0x7f) | (list[++position] << 7);
      counts[file]++;
    }
  }

  #read(start: number, length: number): ArrayBuffer {
    const bytes = new ArrayBuffer(length);
    const view = new Uint8Array(bytes);
    for (let done = 0; done < length;) {
      const read = readSync(this.#file, view, done, length - done, start + done);
      if (read === 0) throw new Error(`${this.name} is damaged.`);
      done += read;
    }
    return bytes;
  }
}
