import { closeSync, fstatSync, ftruncateSync, openSync, readSync, statSync, writeSync } from 'node:fs';
import { holdProcessTree } from '../../processTree.ts';

/** Of an output that is longer, only the beginning and the end are kept. */
const MAX_OUTPUT_BYTES = 100_000_000;
const KEPT_BYTES = 10_000_000;
const COPY_BYTES = 1_000_000;
const SILENCE_MS = 0.1;
const MAX_TRIES = 50;
const LINE_FEED = 10;

/** What was taken out of the middle of an output. A line in its place says so. Whoever follows the output keeps positions
 *  of the whole, which stay true when more is taken out. */
class OutputCut {
  readonly start: number;
  readonly noteEnd: number;
  readonly leftOutBytes: number;

  constructor(start: number, noteEnd: number, leftOutBytes: number) {
    this.start = start;
    this.noteEnd = noteEnd;
    this.leftOutBytes = leftOutBytes;
  }

  /** By so much all that follows has moved towards the beginning. */
  get #shift() {
    return this.leftOutBytes - (this.noteEnd - this.start);
  }

  /** For something that has been left out, the line that says so. */
  toFile(positionInWhole: number): number {
    return positionInWhole <= this.start
      ? positionInWhole
      : Math.max(this.start, positionInWhole - this.#shift);
  }

  toWhole(positionInFile: number): number {
    return positionInFile <= this.start ? positionInFile : positionInFile + this.#shift;
  }

  /** For whoever reads about the output. Empty when all of it is there. */
  get note(): string {
    return this.leftOutBytes === 0
      ? ''
      : `The output was so long that ${inMegabytes(this.leftOutBytes)} from its middle were not kept. What has to be kept whole can be written to a file with ">".`;
  }
}

const NOTHING_LEFT_OUT = new OutputCut(Infinity, Infinity, 0);
const cutByPath = new Map<string, OutputCut>();

export function cutOf(outputPath: string): OutputCut {
  return cutByPath.get(outputPath) ?? NOTHING_LEFT_OUT;
}

export const inMegabytes = (bytes: number) => `${Math.round(bytes / 1_000_000)} MB`;

/**
 * Takes the middle out of an output that has grown too long, while its command `pid` is held: it appends, wherever the end is
 * when it goes on. All in one step, so that nobody here reads a file that is half done.
 */
export function shortenOutput(path: string, pid = 0): void {
  const { size } = statSync(path);
  if (size <= MAX_OUTPUT_BYTES) return;
  const file = openSync(path, 'r+');
  const goOn = holdProcessTree(pid);
  try {
    const buffer = Buffer.allocUnsafe(COPY_BYTES);
    const lineStartAfter = (position: number) => {
      const read = buffer.subarray(0, readSync(file, buffer, 0, COPY_BYTES, position));
      return position + read.indexOf(LINE_FEED) + 1;
    };
    const before = cutByPath.get(path);
    const start = before?.start ?? lineStartAfter(KEPT_BYTES);
    let from = lineStartAfter(size - KEPT_BYTES);
    const leftOutBytes = (before?.leftOutBytes ?? 0) + from - (before?.noteEnd ?? start);
    const note = `[${inMegabytes(leftOutBytes)} of the output are left out here]\n`;
    let to = start + writeSync(file, note, start);
    const cut = new OutputCut(start, to, leftOutBytes);
    const copyOn = () => {
      for (let length: number; (length = readSync(file, buffer, 0, COPY_BYTES, from)) > 0; from += length) {
        to += writeSync(file, buffer, 0, length, to);
        if (from > size + MAX_OUTPUT_BYTES) return;
      }
    };
    // What is written between the last look and the end of this would be lost, by whatever can't be held: it waits for a moment
    // of silence.
    let tries = 0;
    do copyOn();
    while (!isSilent(file, from) && ++tries < MAX_TRIES);
    if (tries === MAX_TRIES) to += writeSync(file, '\n[some of the output may be missing here]\n', to);
    ftruncateSync(file, to);
    cutByPath.set(path, cut);
  } finally {
    goOn();
    closeSync(file);
  }
}

function isSilent(file: number, size: number) {
  for (const start = performance.now(); performance.now() - start < SILENCE_MS;) {
    if (fstatSync(file).size > size) return false;
  }
  return true;
}

/** The file is gone. */
export function forgetCut(path: string): void {
  cutByPath.delete(path);
}
