/*
 * Checks which paths a FileCatalog returns and in what order. Tables of fixed cases cover searches
 * and mentions, and a larger run compares the catalog with `plainScore`, which works out the ways
 * to fit in full and takes the lowest score. The tests share no state, as `catalogOf` builds a new
 * catalog for each. Whoever changes the scores of the ranking has to change them in `plainScore`
 * too.
 */
import { expect, test } from 'vitest';
import { compareNames } from '../../../protocol/values/nameOrder.ts';
import { FileCatalog } from './fileCatalog.ts';

// In the first row the whole path scores 0, both stems `app` 4 (the shorter path first), `apple`
// 10 + 2 = 12, `mapper` 24 + 6 + 5 = 35, and `a-p-p.md` 94.25, as its letters only fit one by one.
test.each<[query: string, paths: string[], recentPaths?: string[]]>([
  ['app', ['app', 'src/App.md', 'src/app.txt', 'src/apple.txt', 'lib/mapper.txt', 'docs/a-p-p.md']],
  ['src app', ['src/app.txt', 'src/lib/app.txt', 'tests/src-app.md']],
  ['SRC\\app', ['src/app.txt', 'src/lib/app.txt', 'tests/src-app.md']],
  ['readme', ['README.md', 'docs/readme-old.txt']],
  // Equal scores: recent ones, then shorter ones, then by name.
  [
    'app',
    ['old/path/app.txt', 'tests/app.txt', 'lib/app.txt', 'src/app.txt'],
    ['old/path/app.txt', 'tests/app.txt'],
  ],
  ['', ['z.txt', 'b.txt', 'a.txt', 'B/a.txt', 'c.txt', 'Z.txt'], ['z.txt', 'gone.txt', 'b.txt']],
])('"%s" finds %j', (query, paths, recentPaths = []) => {
  // Reversed, so that the expected order can't simply be that of the listing.
  const catalog = catalogOf([...paths, 'zz/unfit'].reverse());
  const found = catalog.answer({ type: 'search', query, recentPaths, limit: paths.length });
  expect(found).toEqual(paths);
});

test.each([
  ['SRC\\co', ['src/components/', 'src/core/', 'src/components/app.py', 'src/core/io.py']],
  ['docs', ['docs/']],
  ['übers', ['src/U\u0308bersicht.md']],
  [
    '',
    [
      'docs/',
      'src/',
      'src/components/',
      'src/core/',
      'src/components/app.py',
      'src/core/io.py',
      'src/U\u0308bersicht.md',
    ],
  ],
  ['nothing', []],
])('"@%s" offers %j', (query, paths) => {
  const catalog = catalogOf(['src/U\u0308bersicht.md', 'src/core/io.py', 'src/components/app.py', 'docs/']);
  expect(catalog.answer({ type: 'mentions', query })).toEqual(paths);
});

test('offers six folders and as many files as then fit', () => {
  // All 20 folders and 20 files fit. The limits for each kind would let 6 + 10 = 16 through, so
  // the total of 12 leaves room for 6 files.
  const catalog = catalogOf(Array.from({ length: 20 }, (_, index) => `folder${index}/file`));
  const found = catalog.answer({ type: 'mentions', query: 'f' });
  expect(found).toHaveLength(12);
  expect(found.filter(path => path.endsWith('/'))).toHaveLength(6);
});

test('finds the same as if each path were judged on its own', () => {
  const parts = [
    'src',
    'app',
    'a',
    'Ap',
    '.git',
    'file.ts',
    'test-app',
    'p_s',
    'İx',
    'index.test.ts',
    'sr c',
  ];
  // With a fixed seed each run gets the same paths, and a failure can be repeated.
  let seed = 7;
  const pick = (count: number) => (seed = (seed * 48271) % 2147483647) % count;
  const name = () => parts[pick(parts.length)]! + (pick(2) ? parts[pick(parts.length)] : '');
  // The catalog drops duplicates, so the expected list must not have any either.
  const paths = [
    ...new Set(Array.from({ length: 3000 }, () => Array.from({ length: 1 + pick(4) }, name).join('/'))),
  ];
  const catalog = catalogOf(paths);
  const queries = [
    'a',
    's',
    'app',
    'src/app',
    'src app',
    'tst',
    'spt',
    'ixt',
    'a p p',
    'srcapp.ts',
    '.',
    '/',
    'app/',
  ];
  for (const query of [...queries, 'file ts', 'sr c', 'i̇x', 'q', ...paths.slice(0, 50)]) {
    // A small limit soon gives the catalog a low worst score to skip work by; a large one lets the
    // slower ways to fit count.
    for (const limit of [1, 30, 200]) {
      const found = catalog.answer({ type: 'search', query, recentPaths: [], limit });
      const expected = paths
        .map(path => ({ path, score: plainScore(path, query) }))
        .filter(({ score }) => score < Infinity)
        .sort(
          (left, right) =>
            left.score - right.score ||
            left.path.length - right.path.length ||
            compareNames(left.path, right.path),
        );
      expect(found, query).toEqual(expected.slice(0, limit).map(({ path }) => path));
    }
  }
});

/** Every way to fit, with none left out to be quicker. */
function plainScore(path: string, typed: string): number {
  const candidate = path.toLowerCase();
  const query = typed.toLowerCase().trim();
  const name = candidate.split('/').at(-1)!;
  const stem = name.includes('.') ? name.slice(0, name.lastIndexOf('.')) : name;
  const terms = query.split(/[\s/]+/).filter(Boolean);
  const [term] = terms;
  const isSingle = terms.length === 1;
  const compact = terms.join('');
  const penalty = (index: number) => (index === 0 || '/-_'.includes(candidate[index - 1]!) ? 0 : 6);
  const piece = candidate.indexOf(terms.join('/'));

  let cursor = 0;
  // For `src app`, `src/lib/app.txt` gets 32 + 5 = 37 here. A missing term makes the sum infinite
  // for good, so the wrong cursor after it does no harm.
  let ordered = 32;
  for (const each of terms) {
    const found = candidate.indexOf(each, cursor);
    ordered += found < 0 ? Infinity : Math.min(20, found - cursor) + penalty(found);
    cursor = found + each.length;
  }
  const fuzzy = (text: string) => {
    // The penalty looks at the sign before a match, which for the first letter of the name is the
    // slash outside `text`.
    const offset = candidate.length - text.length;
    let score = 0;
    let next = 0;
    for (const [index, character] of compact.split('').entries()) {
      const found = text.indexOf(character, next);
      if (found < 0) return Infinity;
      score += (index ? 2 : 1) * (found - next) + penalty(offset + found);
      next = found + 1;
    }
    return score + 0.05 * (text.length - compact.length);
  };

  // A single term within the name is also a piece of the path, which costs at most 24 + 6 + 18 =
  // 48. The way that starts at 48 can therefore tie but never decide.
  return Math.min(
    candidate === query ? 0 : Infinity,
    name === query || stem === query ? 4 : Infinity,
    isSingle && stem.startsWith(term!) ? 10 + Math.min(12, stem.length - term!.length) : Infinity,
    isSingle && name.startsWith(term!) ? 12 + Math.min(12, name.length - term!.length) : Infinity,
    piece >= 0 ? 24 + penalty(piece) + Math.min(18, piece) : Infinity,
    ordered,
    isSingle && name.includes(compact) ? 48 + 2 * name.indexOf(compact) : Infinity,
    90 + fuzzy(name),
    140 + fuzzy(candidate),
  );
}

function catalogOf(paths: string[]) {
  return new FileCatalog(Buffer.from(paths.map(path => `${path}\0`).join('')));
}
