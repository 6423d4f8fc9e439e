/*
 * Checks that ImagePreviews loads each path once and puts the results into rows without touching
 * the others, using a fake reader that fails for one path.
 */
import { expect, test, vi } from 'vitest';
import type { McpToolRow, TranscriptRow } from '../../rows/types.ts';
import { ImagePreviews } from './useMcpImagePreviews.ts';

const mcpRow = (...paths: string[]): McpToolRow => ({
  type: 'tool_card',
  tool: 'mcp_tool',
  toolName: 'screenshot',
  server: 'browser',
  args: {},
  status: 'completed',
  sessionId: 's',
  result: { content: paths.map(filePath => ({ type: 'image', filePath })) },
});

test('reads each picture once, and changes only the rows that show one', async () => {
  const read = vi.fn(async (path: string) => {
    if (path === 'bad.png') throw new Error('Image preview is too large.');
    return `data:${path}`;
  });
  const previews = new ImagePreviews(read);
  const rows: TranscriptRow[] = [mcpRow('a.png', 'bad.png'), mcpRow('bad.png'), mcpRow('a.png')];
  // With nothing loaded, even the array is the same one.
  expect(previews.addTo(rows)).toBe(rows);

  // Subscribes before the first read, so that the change can't be missed.
  const changed = new Promise<void>(resolve => previews.subscribe(resolve));
  previews.read(rows);
  previews.read(rows);
  await changed;
  previews.read(rows);
  // Four pictures and three passes make two reads; the failed path isn't tried again.
  expect(read.mock.calls).toEqual([['a.png'], ['bad.png']]);

  const shown = previews.addTo(rows);
  expect(shown[0]).toMatchObject({
    result: { content: [{ filePath: 'a.png', previewUri: 'data:a.png' }, { filePath: 'bad.png' }] },
  });
  expect(shown[1]).toBe(rows[1]);
  // A new array with the same rows still yields the same changed row object.
  expect(previews.addTo([...rows])[0]).toBe(shown[0]);
});
