/** What a file must hold for a pattern to match in it: all the trigrams, and of each choice one alternative. */
export interface Needed {
  /** Three bytes each, with ASCII letters in lower case. */
  trigrams: number[];
  choices: Needed[][];
}

const LINE_END = 0x0a;

/**
 * Reads a pattern of ripgrep with great caution: what isn't understood for certain requires nothing. Null when
 * nothing at all is required, and so every file may match.
 */
export function trigramsNeeded(pattern: string, ignoreCase: boolean): Needed | null {
  try {
    const needed = new PatternReader(pattern, ignoreCase).read();
    return isNothing(needed) ? null : needed;
  } catch (error) {
    if (error instanceof UnclearPatternError) return null;
    throw error;
  }
}

class UnclearPatternError extends Error {}

function isNothing({ trigrams, choices }: Needed): boolean {
  return trigrams.length === 0 && choices.length === 0;
}

/** A part of a pattern that a repetition can follow. */
type Atom = { kind: 'text'; bytes: number[] } | { kind: 'group'; needed: Needed } | { kind: 'other' };

const OTHER: Atom = { kind: 'other' };
const CONTROL_ESCAPES: Record<string, number> = { t: 9, r: 13, f: 12, v: 11, a: 7 };

class PatternReader {
  readonly #signs: string[];
  #position = 0;
  /** Once it is set it stays, which asks for less than a flag of a single group would. */
  #ignoreCase: boolean;

  constructor(pattern: string, ignoreCase: boolean) {
    this.#signs = [...pattern];
    this.#ignoreCase = ignoreCase;
  }

  read(): Needed {
    const needed = this.#readAlternatives();
    if (this.#position < this.#signs.length) throw new UnclearPatternError();
    return needed;
  }

  get #next(): string | undefined {
    return this.#signs[this.#position];
  }

  /** Answers whether the text comes next, and steps over it. */
  #skip(text: string): boolean {
    for (const [index, sign] of [...text].entries()) {
      if (this.#signs[this.#position + index] !== sign) return false;
    }
    this.#position += text.length;
    return true;
  }

  #take(): string {
    const sign = this.#signs[this.#position++];
    if (sign === undefined) throw new UnclearPatternError();
    return sign;
  }

  /** Up to the end, or to the bracket that ends the group. */
  #readAlternatives(): Needed {
    const alternatives = [this.#readSequence()];
    while (this.#skip('|')) alternatives.push(this.#readSequence());
    if (alternatives.length === 1) return alternatives[0];
    return { trigrams: [], choices: alternatives.some(isNothing) ? [] : [alternatives] };
  }

  #readSequence(): Needed {
    const trigrams = new Set<number>();
    const choices: Needed[][] = [];
    /** The bytes that certainly stand together before this place. */
    let run: number[] = [];
    while (this.#next !== undefined && this.#next !== '|' && this.#next !== ')') {
      const atom = this.#readAtom();
      const repetition = this.#readRepetition();
      if (atom.kind !== 'text' || repetition === 'optional') run = [];
      if (repetition === 'optional') continue;
      if (atom.kind === 'group') {
        for (const trigram of atom.needed.trigrams) trigrams.add(trigram);
        choices.push(...atom.needed.choices);
      } else if (atom.kind === 'text') {
        for (const byte of atom.bytes) {
          run.push(byte);
          if (run.length >= 3) trigrams.add((run.at(-3)! << 16) | (run.at(-2)! << 8) | byte);
        }
        if (repetition === 'repeated') run = [...atom.bytes];
      }
    }
    return { trigrams: [...trigrams], choices };
  }

  #readRepetition(): 'once' | 'repeated' | 'optional' {
    let isRepeated = false;
    let isOptional = false;
    for (;;) {
      if (this.#skip('*') || this.#skip('?')) isOptional = true;
      else if (this.#skip('{')) {
        let text = '';
        for (let sign; (sign = this.#take()) !== '}';) text += sign;
        const least = /^(\d+)(,\d*)?$/.exec(text);
        if (!least) throw new UnclearPatternError();
        isOptional ||= Number(least[1]) === 0;
      } else if (!this.#skip('+')) break;
      // This one only says which match is preferred.
      this.#skip('?');
      isRepeated = true;
    }
    if (isOptional) return 'optional';
    return isRepeated ? 'repeated' : 'once';
  }

  #readAtom(): Atom {
    const sign = this.#take();
    if (sign === '(') return this.#readGroup();
    if (sign === '[') return this.#readClass();
    if (sign === '\\') return this.#readEscape();
    if ('*+?{'.includes(sign)) throw new UnclearPatternError();
    return '.^$'.includes(sign) ? OTHER : this.#text(sign);
  }

  #text(sign: string): Atom {
    const code = sign.codePointAt(0)!;
    if (code === LINE_END) return OTHER;
    if (code < 0x80) return { kind: 'text', bytes: [lowerCase(code)] };
    // Its other case has other bytes; half a pair has none.
    if (this.#ignoreCase || (code >= 0xd800 && code <= 0xdfff)) return OTHER;
    return { kind: 'text', bytes: [...Buffer.from(sign)] };
  }

  #readGroup(): Atom {
    if (this.#skip('?')) {
      if (this.#skip('P<') || this.#skip('<')) {
        // Looks back, which only other engines can.
        if (this.#next === '=' || this.#next === '!') throw new UnclearPatternError();
        while (this.#take() !== '>');
      } else {
        let sign;
        while ((sign = this.#take()) !== ':' && sign !== ')') {
          if (!'imsU-'.includes(sign)) throw new UnclearPatternError();
          if (sign === 'i') this.#ignoreCase = true;
        }
        if (sign === ')') return OTHER;
      }
    }
    const needed = this.#readAlternatives();
    if (!this.#skip(')')) throw new UnclearPatternError();
    return { kind: 'group', needed };
  }

  /** Only "[Aa]" and the like stand for a certain letter. */
  #readClass(): Atom {
    const isNegated = this.#skip('^');
    const letters = new Set<string>();
    let isCertain = !isNegated;
    for (let isFirst = true; isFirst || this.#next !== ']'; isFirst = false) {
      if (['&&', '--', '~~'].some(operator => this.#skip(operator))) throw new UnclearPatternError();
      const sign = this.#take();
      if (sign === '[') {
        if (!this.#skip(':')) throw new UnclearPatternError();
        while (!this.#skip(':]')) this.#take();
        isCertain = false;
      } else if (sign === '\\') {
        const atom = this.#readEscape();
        if (atom.kind === 'text') letters.add(String.fromCharCode(atom.bytes[0]));
        else isCertain = false;
      } else if (sign === '-' || sign > '\x7f' || sign === '\n') isCertain = false;
      else letters.add(sign.toLowerCase());
    }
    this.#take();
    const [letter] = letters;
    return isCertain && letters.size === 1 ? this.#text(letter) : OTHER;
  }

  #readEscape(): Atom {
    const sign = this.#take();
    if (sign in CONTROL_ESCAPES) return { kind: 'text', bytes: [CONTROL_ESCAPES[sign]] };
    if ('dDsSwWn<>'.includes(sign)) return OTHER;
    // "\b{start}" is a boundary too; its bracket is no repetition.
    if ('bBAz'.includes(sign) && this.#next !== '{') return OTHER;
    if (/[^\x20-\x7e]|[0-9a-z]/i.test(sign)) throw new UnclearPatternError();
    return this.#text(sign);
  }
}

export function lowerCase(byte: number): number {
  return byte >= 0x41 && byte <= 0x5a ? byte | 0x20 : byte;
}
