const SLASH = 47;
const DASH = 45;
const UNDERSCORE = 95;

/** What somebody typed, taken apart once for all paths. */
export class FileSearchQuery {
  /** Normalized and trimmed. */
  readonly text: string;
  /** Its pieces between blanks and slashes. */
  readonly terms: string[];
  readonly joined: string;
  readonly compact: string;
  readonly letters: number;

  constructor(text: string) {
    this.text = text;
    this.terms = text.split(/[\s/]+/).filter(Boolean);
    this.joined = this.terms.join('/');
    this.compact = this.terms.join('');
    this.letters = lettersOf(this.compact);
  }
}

/** macOS takes letters with accents apart in the names of files. */
export function normalize(value: string): string {
  return value.replaceAll('\\', '/').toLowerCase().normalize();
}

/** One bit for each letter that occurs. Some signs share a bit, so it can only tell that something is missing. */
export function lettersOf(text: string, start = 0, end = text.length): number {
  let letters = 0;
  for (let index = start; index < end; index++) letters |= 1 << (text.charCodeAt(index) & 31);
  return letters;
}

/**
 * How well a path fits, the lower the better; Infinity when it doesn't. The path is normalized; `isNameLikely` is false
 * when its last name lacks a letter of the query. The ways to fit are tried from the best on, and none that could only
 * come out worse than `worstScore`.
 */
export function scoreFilePath(
  path: string,
  nameStart: number,
  query: FileSearchQuery,
  isNameLikely: boolean,
  worstScore: number,
): number {
  const { text, terms, joined, compact } = query;
  if (path === text) return 0;
  if (isNameLikely) {
    const start = terms.length === 1 ? compact : text;
    if (path.startsWith(start, nameStart)) {
      const nameLength = path.length - nameStart;
      const dot = path.lastIndexOf('.');
      const stemLength = dot >= nameStart ? dot - nameStart : nameLength;
      if (start === text && (start.length === nameLength || start.length === stemLength)) return 4;
      if (terms.length === 1) {
        return start.length <= stemLength
          ? 10 + Math.min(12, stemLength - start.length)
          : 12 + Math.min(12, nameLength - start.length);
      }
    }
  }

  let best = Infinity;
  if (worstScore < 24) return best;
  const piece = path.indexOf(joined);
  if (piece >= 0) best = 24 + boundaryPenalty(path, piece) + Math.min(18, piece);
  // With one term this can't be better than the piece.
  if (terms.length > 1 && worstScore >= 32) best = Math.min(best, 32 + orderedTermsScore(path, terms));
  if (isNameLikely && Math.min(best, worstScore) >= 90) {
    best = Math.min(
      best,
      90 + fuzzySubsequenceScore(path, nameStart, compact, Math.min(best, worstScore) - 90),
    );
  }
  if (Math.min(best, worstScore) >= 140) {
    best = Math.min(best, 140 + fuzzySubsequenceScore(path, 0, compact, Math.min(best, worstScore) - 140));
  }
  return best;
}

/** What stands at the beginning of a name or of a part of one is more likely meant. */
function boundaryPenalty(path: string, index: number): number {
  if (index === 0) return 0;
  const before = path.charCodeAt(index - 1);
  return before === SLASH || before === DASH || before === UNDERSCORE ? 0 : 6;
}

/** Infinity unless the path has all terms one after the other. */
function orderedTermsScore(path: string, terms: string[]): number {
  let score = 0;
  let cursor = 0;
  for (const term of terms) {
    const found = path.indexOf(term, cursor);
    if (found < 0) return Infinity;
    score += Math.min(20, found - cursor) + boundaryPenalty(path, found);
    cursor = found + term.length;
  }
  return score;
}

/** Infinity unless the path has all characters in their order from `start` on, and when it comes out above `limit`. */
function fuzzySubsequenceScore(path: string, start: number, text: string, limit: number): number {
  let score = 0;
  let cursor = start;
  for (let index = 0; index < text.length; index++) {
    const wanted = text.charCodeAt(index);
    let found = cursor;
    while (found < path.length && path.charCodeAt(found) !== wanted) found++;
    if (found === path.length) return Infinity;
    score += (index === 0 ? 1 : 2) * (found - cursor) + boundaryPenalty(path, found);
    if (score > limit) return Infinity;
    cursor = found + 1;
  }
  return score + 0.05 * (path.length - start - text.length);
}
