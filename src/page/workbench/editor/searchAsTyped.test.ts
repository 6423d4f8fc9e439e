/*
 * Checks what a search finds once `searchAsTyped` has put its own query in place of the one asked
 * for. `found` sets the query by an effect and gathers the matching pieces of text in their order.
 */
import { SearchQuery, getSearchQuery, search, setSearchQuery } from '@codemirror/search';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { searchAsTyped } from './searchAsTyped.ts';

/** What the search of a file finds, once its panel has asked for this. */
function found(text: string, asked: Partial<SearchQuery> & { search: string }) {
  const state = EditorState.create({ doc: text, extensions: [search({ literal: true }), searchAsTyped] });
  const { state: searched } = state.update({ effects: setSearchQuery.of(new SearchQuery(asked)) });
  const cursor = getSearchQuery(searched).getCursor(searched) as Iterator<{ from: number; to: number }>;
  const places: string[] = [];
  for (let each = cursor.next(); !each.done; each = cursor.next())
    places.push(text.slice(each.value.from, each.value.to));
  return places;
}

// Each row has what is typed, the text and the pieces found. In “ﬁn fin” only the second word
// counts, as the first begins with a single sign.
test.each([
  [',', '{"a": "1，2", "b": 3}', [',']],
  ['2', 'm² 2 ２ ②', ['2']],
  [';', 'a\u037e b;', [';']],
  ['μ', '5 µm, μ', ['μ']],
  ['fi', 'ﬁn fin', ['fi']],
  // An accent has two forms.
  ['é', 'é e\u0301 e', ['é', 'e\u0301']],
  ['e\u0301', 'é e\u0301 e', ['é', 'e\u0301']],
  ['e\u0323\u0302', 'ệ', ['ệ']],
  ['각', '각 \u1100\u1161\u11a8', ['각', '\u1100\u1161\u11a8']],
  // Upper and lower case, also where one of them is longer or depends on what follows.
  ['Tide', 'tide TIDE', ['tide', 'TIDE']],
  ['straße', 'STRAẞE', ['STRAẞE']],
  ['İ', 'İ i', ['İ']],
  ['οδοσ', 'ΟΔΟΣΑ', ['ΟΔΟΣ']],
  ['ΟΔΟΣ', 'οδος', ['οδος']],
  [String.raw`\n`, String.raw`"\n"` + '\n', [String.raw`\n`]],
])('a search for “%s” in “%s” finds %j', (typed, text, places) => {
  expect(found(text, { search: typed })).toEqual(places);
});

// Case and whole words still count: the “2” right behind “²” is not a word of its own. A regular
// expression keeps the editor's own query, so `É` does not find the form in two characters.
test.each([
  [{ search: 'É', caseSensitive: true }, ['É', 'E\u0301']],
  [{ search: '2', wholeWord: true }, ['2']],
  [{ search: '[²É]', regexp: true, caseSensitive: true }, ['²', 'É']],
])('%j finds %j', (asked, places) => {
  expect(found('²2 2 é É E\u0301', asked)).toEqual(places);
});
