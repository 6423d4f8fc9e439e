/**
 * Types the default export of markdown-it-footnote as a markdown-it plugin without options.
 */
declare module 'markdown-it-footnote' {
  const footnotes: import('markdown-it').PluginSimple;
  export default footnotes;
}
