/*
 * Checks which pictures and files are drawn from a tool's result, and how a value becomes preview
 * text.
 */
import { expect, test } from 'vitest';
import { formatPreviewText, mcpResultFiles, mcpResultImages } from './mcpResult.ts';

test('a picture that is content and saved file shows once, with the first preview there is', () => {
  const result = {
    content: [{ type: 'text', text: 'Done' }, { type: 'image', filePath: 'a.png' }, { type: 'image' }],
    savedFiles: [
      { path: 'a.png', mimeType: 'image/png', previewUri: 'data:a' },
      { filePath: 'b.png', mimeType: 'image/png' },
      { path: 'c.csv', mimeType: 'text/csv' },
    ],
  };
  // The saved file supplies the preview that the content entry for a.png lacks. b.png has none, so
  // its path serves as source, and the image with neither is dropped.
  expect(mcpResultImages(result)).toEqual([
    { path: 'a.png', source: 'data:a' },
    { path: 'b.png', source: 'b.png' },
  ]);
  expect(mcpResultFiles(result)).toEqual(['a.png', 'b.png', 'c.csv']);
});

const circular: Record<string, unknown> = {};
// JSON.stringify throws on a cycle, which brings out the fallback to String.
circular.self = circular;

test.each([
  [undefined, ''],
  [{}, ''],
  ['text', 'text'],
  [{ a: [1] }, '{\n  "a": [\n    1\n  ]\n}'],
  [{ path: 'a.png', previewUri: 'data:a' }, '{\n  "path": "a.png"\n}'],
  [circular, '[object Object]'],
  ['x'.repeat(7000), `${'x'.repeat(6000)}\n...truncated`],
])('value %# is shown as text', (value, text) => {
  expect(formatPreviewText(value)).toBe(text);
});
