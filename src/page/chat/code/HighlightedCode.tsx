import { useMemo } from 'react';
import { markSigns } from '../../kit/revealHidden.ts';
import '../../kit/RevealedName.css';

let policy: TrustedTypePolicy | undefined;

/** Code in its colours. Takes only what `highlightCached` or `escapeHtml` has made. */
export function HighlightedCode({ html, className }: { html: string; className?: string }) {
  const trusted = useMemo(() => {
    policy ??= trustedTypes.createPolicy('highlighted-code', { createHTML: own => own });
    return { __html: policy.createHTML(markSigns(html)) };
  }, [html]);
  return <code className={className} dangerouslySetInnerHTML={trusted} />;
}

/** The lines of highlighted code without the frame around them. */
export function linesOfHighlight(html: string): string {
  return html.slice(html.indexOf('<code>') + '<code>'.length, html.lastIndexOf('</code>'));
}
