import { useMemo } from 'react';
import { markSigns } from '../../kit/revealHidden.ts';
import '../../kit/RevealedName.css';
import './HighlightedCode.css';

let policy: TrustedTypePolicy | undefined;

/** Of one line and colour. The browser would take a second for the longest, and most of it is out of view. */
const LONG_TEXT = /[^<>\n]{5000,}/g;
/** A character can be written as "&amp;". */
const PART = /(?:&[^;]+;|[^&]){1,500}/gu;

const inParts = (text: string) =>
  text.replace(PART, part => `<span class="near-columns" style="--columns: ${part.length}">${part}</span>`);

/** Code in its colours. Takes only what `highlightCached` or `escapeHtml` has made. */
export function HighlightedCode({ html, className }: { html: string; className?: string }) {
  const trusted = useMemo(() => {
    policy ??= trustedTypes.createPolicy('highlighted-code', { createHTML: own => own });
    return { __html: policy.createHTML(markSigns(html.replace(LONG_TEXT, inParts))) };
  }, [html]);
  return <code className={className} dangerouslySetInnerHTML={trusted} />;
}

/** The lines of highlighted code without the frame around them. */
export function linesOfHighlight(html: string): string {
  return html.slice(html.indexOf('<code>') + '<code>'.length, html.lastIndexOf('</code>'));
}
