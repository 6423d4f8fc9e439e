/*
 * Gives a CodeMirror editor its look in two parts: a theme for the frame, from gutters and search
 * panel to tooltips and the scroll thumb, and a highlight style for the code itself. Most colours
 * are CSS variables which the browser looks up, so new values on the page show at once, without
 * building either part anew. Token colours go from `colour` into `TOKENS`, and the highlight style
 * adds a selection colour to each entry. Neither export does anything until it is among the
 * extensions of an editor, the highlight style by way of `syntaxHighlighting`.
 */
import { HighlightStyle } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';

/**
 * The scroller and the list of completions share it, so that suggestions stand in the same letters
 * as the code. The browser goes through the names from left to right and takes the first font that
 * it has. `monospace` must stay last and without quotes: in quotes it would be the name of a font
 * and no longer the generic family.
 */
const FONT = '"SFMono-Regular", "JetBrains Mono", "JetBrains Mono Variable", Consolas, monospace';

// The colours come from the page, also those for a light background.
export const EDITOR_THEME = EditorView.theme(
  {
    '&': {
      height: '100%',
      backgroundColor: 'var(--editor-bg, var(--pane-bg))',
      color: 'var(--editor-text, var(--text-primary))',
      fontSize: '13px',
    },
    '&.cm-focused': { outline: 'none' },
    '.cm-scroller': { fontFamily: FONT, fontVariantLigatures: 'none', lineHeight: '1.72' },
    '.cm-content': { padding: '6px 0 48px', caretColor: 'var(--accent)' },
    '.cm-line': { padding: '0 12px 0 8px' },
    '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--accent)', borderLeftWidth: '2px' },
    '.cm-gutters': {
      backgroundColor: 'var(--editor-bg, var(--pane-bg))',
      borderRight: '1px solid var(--line)',
      color: 'var(--text-faint)',
    },
    '.cm-lineNumbers .cm-gutterElement': { minWidth: '3.7em', padding: '0 4px 0 8px', textAlign: 'right' },
    '.cm-foldGutter .cm-gutterElement': { width: '1.2em', textAlign: 'center' },
    '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'rgb(59 130 246 / 8%)' },
    '.cm-activeLineGutter': { color: 'var(--text-primary)' },
    '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-content ::selection':
      { backgroundColor: 'rgb(59 130 246 / 28%)' },
    '.cm-selectionMatch': { backgroundColor: 'rgb(59 130 246 / 16%)' },
    '.cm-searchMatch': { backgroundColor: 'rgb(230 180 80 / 28%)' },
    // A stronger colour would swallow that of the code.
    '.cm-searchMatch-selected': { outline: '2px solid var(--warn)' },
    '&.cm-focused .cm-matchingBracket': {
      backgroundColor: 'var(--selected-bg)',
      outline: '1px solid var(--line-strong)',
    },
    // On that ground the brackets' own grey is too faint.
    '&.cm-focused .cm-matchingBracket > *': { color: 'var(--editor-text, var(--text-primary))' },
    '.cm-foldPlaceholder': {
      padding: '0 6px',
      border: '0',
      backgroundColor: 'var(--selected-bg)',
      color: 'var(--text-soft)',
    },

    // Found things and suggestions look like the rest of the window.
    '.cm-panels': { backgroundColor: 'var(--raised-bg)', color: 'var(--text-primary)' },
    '.cm-panels-top': { borderBottom: '1px solid var(--line)' },
    '.cm-panel.cm-search, .cm-panel.cm-gotoLine': {
      padding: '6px 32px 6px 8px',
      fontFamily: 'var(--font)',
      fontSize: 'var(--size-detail)',
    },
    '.cm-panel.cm-search label, .cm-panel.cm-gotoLine label': {
      display: 'inline-flex',
      alignItems: 'center',
      gap: '4px',
      margin: '2px 8px 2px 0',
      fontSize: 'var(--size-detail)',
      color: 'var(--text-soft)',
    },
    '.cm-panel.cm-search input[type=checkbox]': { margin: '0', accentColor: 'var(--accent-fill)' },
    '.cm-panel .cm-textfield': {
      height: '28px',
      margin: '2px 6px 2px 0',
      padding: '0 8px',
      border: '1px solid var(--line-strong)',
      borderRadius: 'var(--radius-small)',
      backgroundColor: 'var(--pane-bg)',
      fontSize: 'var(--size-detail)',
    },
    '.cm-panel .cm-textfield:focus': { outline: 'none', borderColor: 'var(--accent)' },
    '.cm-panel .cm-button': {
      height: '28px',
      margin: '2px 4px 2px 0',
      padding: '0 8px',
      border: '1px solid var(--line-strong)',
      borderRadius: 'var(--radius-small)',
      backgroundImage: 'none',
      fontSize: 'var(--size-detail)',
    },
    '.cm-panel .cm-button:hover, .cm-panel .cm-button:active': {
      backgroundImage: 'none',
      backgroundColor: 'var(--hover-bg)',
    },
    '.cm-panel.cm-search [name=close], .cm-panel.cm-gotoLine [name=close], .cm-dialog-close': {
      top: '6px',
      right: '6px',
      width: '24px',
      height: '24px',
      borderRadius: 'var(--radius-small)',
      fontSize: '18px',
      lineHeight: '1',
      textAlign: 'center',
      color: 'var(--text-soft)',
    },
    '.cm-panel.cm-search [name=close]:hover': { backgroundColor: 'var(--hover-bg)' },
    '.cm-tooltip': {
      border: '0',
      borderRadius: 'var(--radius)',
      backgroundColor: 'var(--raised-bg)',
      boxShadow: 'var(--shadow)',
      color: 'var(--text-primary)',
      overflow: 'hidden',
    },
    '.cm-tooltip.cm-tooltip-autocomplete > ul': { fontFamily: FONT, fontSize: '13px', lineHeight: '1.5' },
    '.cm-tooltip.cm-tooltip-autocomplete > ul > li': { padding: '2px 8px' },
    '.cm-tooltip.cm-tooltip-autocomplete > ul > li[aria-selected]': {
      backgroundColor: 'var(--selected-bg)',
      color: 'var(--text-primary)',
    },

    // The thumb that is seen; the browser's own lies below and takes the mouse.
    '.cm-scroller::-webkit-scrollbar-thumb:vertical': { background: 'none' },
    '.cm-scroll-thumb': {
      position: 'absolute',
      top: '0',
      right: '3px',
      zIndex: '5',
      width: '4px',
      borderRadius: '2px',
      backgroundColor: 'var(--scroll-thumb)',
      pointerEvents: 'none',
    },
  },
  { dark: true },
);

/**
 * Gives a piece of CSS and not a finished colour: `colour('keyword', '#ff7b72')` is
 * `var(--editor-token-keyword, #ff7b72)`. The second part counts only while the page does not set
 * the variable. Being CSS, the result can stand within another CSS function, as it does in the
 * selection colour below, but script cannot calculate with it.
 */
const colour = (name: string, fallback: string) => `var(--editor-token-${name}, ${fallback})`;

/**
 * A tag without an entry takes that of the nearest tag it is derived from: `tags.integer` looks
 * like `tags.number`. That is why brackets need their own entry, as they would otherwise look like
 * other punctuation, and functions theirs, as they would look like variables. The order of the
 * entries matters only if a tag stands in two of them: the later one then wins.
 */
const TOKENS = [
  { tag: [tags.keyword, tags.operatorKeyword], color: colour('keyword', '#ff7b72') },
  { tag: [tags.atom, tags.bool, tags.number], color: colour('number', '#a5d6ff') },
  { tag: [tags.string, tags.special(tags.string)], color: colour('string', '#a5d6ff') },
  { tag: [tags.variableName, tags.propertyName], color: colour('variable', '#d2a8ff') },
  {
    tag: [tags.function(tags.variableName), tags.function(tags.propertyName)],
    color: colour('function', '#79c0ff'),
  },
  { tag: [tags.typeName, tags.className], color: colour('type', '#ffa657') },
  {
    tag: [tags.comment, tags.lineComment, tags.blockComment],
    color: colour('comment', '#8b949e'),
    fontStyle: 'italic',
  },
  { tag: tags.punctuation, color: colour('punctuation', '#c9d1d9') },
  { tag: tags.bracket, color: colour('bracket', '#8b949e') },
  { tag: tags.invalid, color: colour('invalid', '#f85149') },
  { tag: tags.heading, color: colour('heading', '#79c0ff'), fontWeight: '600' },
  { tag: tags.link, color: colour('link', '#7ee787') },
];

/**
 * Each entry becomes a CSS class, and `&` in a nested key stands for that class. The browser does
 * the mixing, so the result follows the page's variables, too: 60% of the token's colour and 40%
 * of the text's. With white text, the green part of `#ff7b72`, 123, becomes 0.6 × 123 + 0.4 × 255,
 * about 176. `map` makes new objects, and `TOKENS` stays as it is.
 */
export const EDITOR_HIGHLIGHT_STYLE = HighlightStyle.define(
  TOKENS.map(token => ({
    ...token,
    // On the ground of a selection, the bare colour is too faint.
    '&::selection': {
      color: `color-mix(in srgb, ${token.color} 60%, var(--editor-text, var(--text-primary)))`,
    },
  })),
);
