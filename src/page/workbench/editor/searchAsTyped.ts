import { SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorState } from '@codemirror/state';

/** The search of a file finds what was typed. The editor's own queries read "\n" as a line break even where no regular expression
 *  is meant, and take signs that only look alike for the same, such as "²" and "2". */
export const searchAsTyped = EditorState.transactionFilter.of(transaction => {
  const queries = transaction.effects.filter(effect => effect.is(setSearchQuery)).map(({ value }) => value);
  const query = queries.at(-1) as SearchQuery | undefined;
  if (!query || query.regexp || query.test) return transaction;
  return [transaction, { effects: setSearchQuery.of(new TypedQuery(query)) }];
});

class TypedQuery extends SearchQuery {
  constructor({ search, caseSensitive, wholeWord, replace }: SearchQuery) {
    const inCase = (text: string) => (caseSensitive ? text : text.toLowerCase());
    const typed = inCase(lettersOf(search).join(''));
    // Letter by letter, as the editor does it: some have another small form at the end of a word.
    const test = (found: string) => found === search || lettersOf(found).map(inCase).join('') === typed;
    super({ search, caseSensitive, wholeWord, replace, literal: true, test });
  }

  /** The search panel compares it with its own, and would write its fields anew under whoever types there. */
  override eq(other: SearchQuery) {
    return new SearchQuery({ ...this, test: other.test }).eq(other);
  }
}

/** With accents written in one of the two ways. */
function lettersOf(text: string): string[] {
  return (text.match(/\P{M}\p{M}*|\p{M}+/gu) ?? []).map(letter => {
    const parts = letter.normalize('NFD');
    // A sign without an accent would become another one that looks like it.
    return [...parts].length > 1 ? parts : letter;
  });
}
