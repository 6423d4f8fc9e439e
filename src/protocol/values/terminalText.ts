/** Colours, movements of the cursor, titles of the window and the like. */
const CONTROL_SEQUENCES =
  /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[\x20-\x2f]+[\x30-\x7e]|[\x30-\x3f\x60-\x7e])/g;

export function withoutControlSequences(text: string): string {
  return text.replace(CONTROL_SEQUENCES, '');
}

/** As a terminal would show it: of a line that was drawn again and again, the last state. */
export function cleanOutput(text: string): string {
  return withoutControlSequences(text)
    .split('\n')
    .map(line => (line.includes('\r') ? (line.split('\r').findLast(piece => piece) ?? '') : line))
    .join('\n');
}
