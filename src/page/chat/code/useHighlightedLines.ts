/*
 * Gives a component the highlighted lines of its code: at once where the cache has them, else null
 * until an effect has fetched them into state. A failure ends in the escaped plain code, so that
 * the text is shown all the same.
 */
import { useEffect, useState } from 'react';
import { escapeHtml } from '../../../protocol/values/values.ts';
import { cachedHighlight, highlightCached, transcriptOptions } from './highlight.ts';
import { linesOfHighlight } from './HighlightedCode.tsx';

/** The code as HTML, each line a line of its own. Null until the colours are known. */
export function useHighlightedLines(code: string, language: string): string | null {
  const known = cachedHighlight(code, transcriptOptions(language));
  const [ready, setReady] = useState({ code: '', language: '', html: '' });

  useEffect(() => {
    if (known) return;
    let isOld = false;
    const show = (html: string) => !isOld && setReady({ code, language, html });
    highlightCached(code, transcriptOptions(language)).then(
      html => show(linesOfHighlight(html)),
      error => {
        console.warn('[CodeBlock] Highlight failed, falling back to plain text:', error);
        show(escapeHtml(code));
      },
    );
    return () => {
      isOld = true;
    };
  }, [known, code, language]);

  if (known) return linesOfHighlight(known);
  // The state outlives a change of code or language, so it counts only for the pair it was made
  // from.
  return ready.language === language && ready.code === code ? ready.html : null;
}
