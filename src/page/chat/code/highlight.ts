import { HighlightCache } from './HighlightCache.ts';
import { highlightInWorker } from './highlightInWorker.ts';
import type { HighlightOptions } from './highlightWorker.ts';

// Colours for code. The work is done beside the page, so that drawing and typing never wait for it.

/** Code of this language in the colours of all chat themes. */
export function transcriptOptions(lang: string): HighlightOptions {
  return {
    lang: lang.toLowerCase(),
    themes: { light: 'github-light', dark: 'material-theme-darker' },
    defaultColor: 'dark',
  };
}

const cache = new HighlightCache(highlightInWorker);

/** The code as HTML: `pre` and `code` with a `span` of the class "line" for each line. Fails for unknown languages. */
export const highlightCached = (code: string, options: HighlightOptions): Promise<string> =>
  cache.highlight(code, options);

/** The same if it is known already, else an empty text. */
export const cachedHighlight = (code: string, options: HighlightOptions): string => cache.get(code, options);

/** Gets the colours of a language ready, so that the first code in it has them at once. */
export function prepareHighlighter(language: string) {
  // One that fails is tried again, and reported, when there is code to show.
  highlightCached(' ', transcriptOptions(language)).catch(() => {});
}
