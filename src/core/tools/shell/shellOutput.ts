import { open, stat } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { cutOf } from './shortenedOutput.ts';

// The output file of a command: a header, what the command printed, and once it has ended a footer.

const HEADER_START = '---\n';
const HEADER_END = '\n---\n';
const FOOTER = /\n---\nexit_code: -?\d+\nelapsed_ms: \d+\nended_at: [^\n]+\n---\n$/;
const MAX_FOOTER_BYTES = 256;
const SCAN_BYTES = 65_536;

/** Positions in the output file between which the command's output lies. */
interface OutputRange {
  start: number;
  end: number;
}

/** The folder and the command are JSON, so their line ends can't be taken for the end of the header. */
export function outputHeader(cwd: string, command: string, startedAt: string): string {
  const lines = [`cwd: ${JSON.stringify(cwd)}`, `command: ${JSON.stringify(command)}`];
  return `${HEADER_START}${lines.join('\n')}\nstarted_at: ${startedAt}${HEADER_END}`;
}

export function outputFooter(exitCode: number, elapsedMs: number, endedAt: string): string {
  return `\n---\nexit_code: ${exitCode}\nelapsed_ms: ${elapsedMs}\nended_at: ${endedAt}\n---\n`;
}

/** For a command of an earlier run of the application, whose positions nobody has in memory any more. */
export async function findOutput(path: string, hasEnded: boolean): Promise<OutputRange> {
  const { size } = await stat(path);
  const start = await findHeaderEnd(path, size);
  if (!hasEnded) return { start, end: size };
  // Only a footer at the very end is the application's own; others the command has printed.
  const last = await readBytes(path, Math.max(start, size - MAX_FOOTER_BYTES), size);
  const footer = FOOTER.exec(last.toString('latin1'));
  return { start, end: size - (footer ? footer[0].length : 0) };
}

/** The last characters of the output that these many bytes hold, whole ones only. */
export async function readOutputTail(path: string, range: OutputRange, bytes: number): Promise<string> {
  const from = Math.max(range.start, range.end - bytes);
  const tail = await readBytes(path, from, range.end);
  return (from > range.start ? fromWholeCharacter(tail) : tail).toString('utf8');
}

/** Fewer bytes than asked for only when the file ends before. */
export async function readBytes(path: string, from: number, to: number): Promise<Buffer> {
  const bytes = Buffer.alloc(Math.max(0, to - from));
  const file = await open(path, 'r');
  try {
    let length = 0;
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length, from + length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}

/** Without the rest of a UTF-8 character that begins before these bytes. */
export function fromWholeCharacter(bytes: Buffer): Buffer {
  let rest = 0;
  while (rest < 3 && (bytes[rest] & 0xc0) === 0x80) rest++;
  return bytes.subarray(rest);
}

/**
 * Reads a growing output step by step. The last characters of the steps before stay in front of each new step,
 * so that a pattern is found that lies across them.
 */
export class OutputReader {
  text = '';
  /** 1 when output came before `text`: its first character then only shows what stands before the second. */
  searchFrom = 0;
  /** In the whole output. */
  #position: number;
  readonly #path: string;
  readonly #stepBytes: number;
  readonly #keptChars: number;
  readonly #decoder = new StringDecoder('utf8');

  constructor(
    path: string,
    start: number,
    { stepBytes, keptChars }: { stepBytes: number; keptChars: number },
  ) {
    this.#path = path;
    this.#position = start;
    this.#stepBytes = stepBytes;
    this.#keptChars = keptChars;
  }

  /** Up to here the file has been read. */
  get position(): number {
    return cutOf(this.#path).toFile(this.#position);
  }

  /** False when there was nothing more before `end`. */
  async readOn(end: number): Promise<boolean> {
    const cut = cutOf(this.#path);
    // The command can have emptied the file.
    if (end < cut.toFile(this.#position)) this.#position = 0;
    const from = cut.toFile(this.#position);
    const to = Math.min(end, from + this.#stepBytes);
    if (to <= from) return false;
    const bytes = await readBytes(this.#path, from, to);
    if (bytes.length === 0) return false;
    this.#position = cut.toWhole(from + bytes.length);
    if (this.text.length > this.#keptChars) this.searchFrom = 1;
    this.text = this.text.slice(-this.#keptChars) + this.#decoder.write(bytes);
    return true;
  }

  /** The output is over: a character of which only a part was written will never be whole. */
  finish(): void {
    this.text += this.#decoder.end();
  }
}

async function findHeaderEnd(path: string, size: number): Promise<number> {
  // A long command makes a long header. Each part overlaps the one before, so that no end is cut in two.
  for (let from = 0; from < size; from += SCAN_BYTES) {
    const part = await readBytes(path, from, Math.min(size, from + SCAN_BYTES + HEADER_END.length));
    if (from === 0 && !part.toString('latin1').startsWith(HEADER_START)) return 0;
    const end = part.indexOf(HEADER_END);
    if (end !== -1) return from + end + HEADER_END.length;
  }
  return 0;
}
