import { compareNames } from '../../../protocol/values/nameOrder.ts';
import { FileSearchQuery, lettersOf, normalize, scoreFilePath } from './fileSearchRanking.ts';

export type CatalogRequest =
  | { type: 'search'; query: string; recentPaths: string[]; limit: number }
  | { type: 'mentions'; query: string }
  | { type: 'list' };

const MAX_MENTIONED_FOLDERS = 6;
const MAX_MENTIONED_FILES = 10;
const MAX_MENTIONS = 12;

interface Hit {
  path: string;
  score: number;
  recentRank: number;
}

/**
 * The files of a workspace, to be found by what somebody types of their names. Each key press goes through all of
 * them, maybe hundreds of thousands: most are ruled out by their letters, and of the others only the best are sorted.
 */
export class FileCatalog {
  readonly #paths: string[];
  #sortedPaths: string[] | undefined;
  #folders: string[] | undefined;
  #index:
    | { candidates: string[]; nameStarts: Uint32Array; letters: Int32Array; nameLetters: Int32Array }
    | undefined;

  /** Takes relative paths in UTF-8, with a zero byte after each. Those of folders end in "/". Some may come twice. */
  constructor(listing: Uint8Array) {
    const { buffer, byteOffset, length } = listing;
    const text = Buffer.from(buffer, byteOffset, length).toString('utf8');
    const paths = new Set((process.platform === 'win32' ? text.replaceAll('\\', '/') : text).split('\0'));
    paths.delete('');
    this.#paths = [...paths];
  }

  answer(request: CatalogRequest): string[] {
    if (request.type === 'list') return (this.#sortedPaths ??= this.#paths.toSorted(compareNames));
    if (request.type === 'mentions') return this.#findMentions(normalize(request.query));
    const { query, recentPaths, limit } = request;
    const text = normalize(query).trim();
    return text ? this.#find(text, recentPaths, limit) : this.#start(recentPaths, limit);
  }

  /** Makes ready for the first search, which would else take longer than the others. */
  prepare() {
    if (this.#index) return this.#index;
    const count = this.#paths.length;
    const candidates = new Array<string>(count);
    const nameStarts = new Uint32Array(count);
    const letters = new Int32Array(count);
    const nameLetters = new Int32Array(count);
    for (let index = 0; index < count; index++) {
      const candidate = normalize(this.#paths[index]!);
      candidates[index] = candidate;
      nameStarts[index] = candidate.lastIndexOf('/') + 1;
      nameLetters[index] = lettersOf(candidate, nameStarts[index]!);
      letters[index] = nameLetters[index]! | lettersOf(candidate, 0, nameStarts[index]!);
    }
    return (this.#index = { candidates, nameStarts, letters, nameLetters });
  }

  /** For an empty query: the recent files that still exist, then the others in their order. */
  #start(recentPaths: string[], limit: number): string[] {
    const recentRanks = ranksOf(recentPaths);
    const recent: string[] = [];
    const others = new BestOf<string>(limit, compareNames);
    const normalized = (index: number) => this.#index?.candidates[index] ?? normalize(this.#paths[index]!);
    for (const [index, path] of this.#paths.entries()) {
      const rank = recentRanks.size > 0 ? recentRanks.get(normalized(index)) : undefined;
      const rival = rank === undefined ? undefined : recent[rank];
      // Two files can differ in case alone.
      if (rank === undefined || (rival !== undefined && path !== recentPaths[rank])) others.offer(path);
      else {
        recent[rank] = path;
        if (rival !== undefined) others.offer(rival);
      }
    }
    return [...recent.filter(Boolean), ...others.items].slice(0, limit);
  }

  /** What has the text in its path: first folders, then files, each in their order. */
  #findMentions(text: string): string[] {
    const { candidates } = this.prepare();
    const files = new BestOf<string>(MAX_MENTIONED_FILES, compareNames);
    for (const [index, candidate] of candidates.entries()) {
      if (candidate.includes(text) && !candidate.endsWith('/')) files.offer(this.#paths[index]!);
    }
    const folders = new BestOf<string>(MAX_MENTIONED_FOLDERS, compareNames);
    for (const folder of (this.#folders ??= foldersOf(this.#paths))) {
      if (normalize(folder).includes(text)) folders.offer(folder);
    }
    return [...folders.items, ...files.items].slice(0, MAX_MENTIONS);
  }

  #find(text: string, recentPaths: string[], limit: number): string[] {
    const { candidates, nameStarts, letters, nameLetters } = this.prepare();
    const query = new FileSearchQuery(text);
    const wanted = query.letters;
    const recentRanks = ranksOf(recentPaths);
    const hits = new BestOf<Hit>(limit, compareHits);
    let worstScore = Infinity;
    for (let index = 0; index < candidates.length; index++) {
      if ((letters[index]! & wanted) !== wanted) continue;
      const isNameLikely = (nameLetters[index]! & wanted) === wanted;
      const candidate = candidates[index]!;
      const score = scoreFilePath(candidate, nameStarts[index]!, query, isNameLikely, worstScore);
      if (score === Infinity || score > worstScore) continue;
      const recentRank = recentRanks.size > 0 ? recentRanks.get(candidate) : undefined;
      hits.offer({ path: this.#paths[index]!, score, recentRank: recentRank ?? Infinity });
      if (hits.items.length === limit) worstScore = hits.items[limit - 1]!.score;
    }
    return hits.items.map(({ path }) => path);
  }
}

function compareHits(left: Hit, right: Hit): number {
  if (left.score !== right.score) return left.score - right.score;
  // Most have no rank, and the difference of two infinities is no number.
  if (left.recentRank !== right.recentRank) return left.recentRank - right.recentRank;
  return left.path.length - right.path.length || compareNames(left.path, right.path);
}

function foldersOf(paths: string[]): string[] {
  const folders = new Set<string>();
  for (const path of paths) {
    for (let end = path.lastIndexOf('/') + 1; end > 0; end = path.lastIndexOf('/', end - 2) + 1) {
      const folder = path.slice(0, end);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return [...folders];
}

function ranksOf(recentPaths: string[]): Map<string, number> {
  const ranks = new Map<string, number>();
  for (const [rank, path] of recentPaths.entries()) {
    if (!ranks.has(normalize(path))) ranks.set(normalize(path), rank);
  }
  return ranks;
}

/** The first items in an order, without sorting the rest. */
class BestOf<Item> {
  readonly items: Item[] = [];
  readonly #count: number;
  readonly #compare: (left: Item, right: Item) => number;

  constructor(count: number, compare: (left: Item, right: Item) => number) {
    this.#count = count;
    this.#compare = compare;
  }

  offer(item: Item) {
    const { items } = this;
    if (items.length === this.#count) {
      if (this.#compare(item, items.at(-1)!) >= 0) return;
      items.pop();
    }
    let start = 0;
    for (let end = items.length; start < end;) {
      const middle = (start + end) >> 1;
      if (this.#compare(item, items[middle]!) < 0) end = middle;
      else start = middle + 1;
    }
    items.splice(start, 0, item);
  }
}
