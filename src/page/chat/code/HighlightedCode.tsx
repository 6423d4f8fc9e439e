import { useLayoutEffect, useMemo, useRef } from 'react';
import { needsManyFonts } from '../../kit/text/manyFonts.ts';
import { markSigns } from '../../kit/text/revealHidden.ts';
import { drawInTurn } from '../../kit/text/TextInTurn.tsx';
import '../../kit/text/RevealedName.css';
import './HighlightedCode.css';

let policy: TrustedTypePolicy | undefined;

/** Of one line and colour. The browser would take a second for the longest, and most of it is out of view. */
const LONG_TEXT = /[^<>\n]{5000,}/g;
/** A character can be written as "&amp;". */
const PART = /(?:&[^;]+;|[^&]){1,500}/gu;

const inParts = (text: string) =>
  text.replace(PART, part => `<span class="near-columns" style="--columns: ${part.length}">${part}</span>`);

/** What stands between two tags. */
const TEXT = /(?<=^|>)[^<>]+/g;
const inTurn = (html: string) =>
  html.replace(TEXT, text => text.replace(PART, '<span class="in-turn">$&</span>'));

interface HighlightedCodeProps {
  /** Only what `highlightCached` or `escapeHtml` has made. */
  html: string;
  className?: string;
  /** For a part of a longer code: whether that needs many fonts. */
  manyFonts?: boolean;
}

/** Code in its colours. */
export function HighlightedCode({ html, className, manyFonts }: HighlightedCodeProps) {
  const trusted = useMemo(() => {
    policy ??= trustedTypes.createPolicy('highlighted-code', { createHTML: own => own });
    const marked = markSigns(html.replace(LONG_TEXT, inParts));
    return { __html: policy.createHTML((manyFonts ?? needsManyFonts(html)) ? inTurn(marked) : marked) };
  }, [html, manyFonts]);
  const ref = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const stops = Array.from(ref.current!.querySelectorAll<HTMLElement>('.in-turn'), drawInTurn);
    return () => stops.forEach(stop => stop());
  }, [trusted]);
  return <code ref={ref} className={className} dangerouslySetInnerHTML={trusted} />;
}

/** The lines of highlighted code without the frame around them. */
export function linesOfHighlight(html: string): string {
  return html.slice(html.indexOf('<code>') + '<code>'.length, html.lastIndexOf('</code>'));
}
