/*
 * Shortens a real file of numbered lines twice while three readers follow it. Each round reads one
 * step per reader, so the first line that it returns shows where that reader stands. Positions
 * count in the whole output, and one that has been cut out leads to the note.
 */
import { appendFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { OutputReader } from './shellOutput.ts';
import { shortenOutput } from './shortenedOutput.ts';

const LINE_BYTES = 1000;
function lines(from: number, count: number): Buffer {
  const bytes = Buffer.alloc(count * LINE_BYTES, ' ');
  for (let index = 0; index < count; index++) {
    const line = `${from + index}\n`;
    bytes.write(line, (index + 1) * LINE_BYTES - line.length);
  }
  return bytes;
}

test('whoever follows an output goes on where they were, however often it is shortened', async () => {
  const path = join(await scratchHome(), 'output');
  await writeFile(path, lines(0, 120_000));
  // In the kept beginning, in the middle that goes, and in the end that only the first cut spares.
  const readers = [5000, 50_000, 119_990].map(
    line => new OutputReader(path, line * LINE_BYTES, { stepBytes: LINE_BYTES, keptChars: 1 }),
  );
  const readLines = async () => {
    const { size } = await stat(path);
    for (const reader of readers) await reader.readOn(size);
    return readers.map(({ text }) => text.trim().split('\n')[0]);
  };
  expect(await readLines()).toEqual(['5000', '50000', '119990']);
  shortenOutput(path);
  expect((await stat(path)).size).toBeLessThan(21_000_000);
  expect(await readLines()).toEqual(['5001', '[100 MB of the output are left out here]', '119991']);
  await appendFile(path, lines(120_000, 90_000));
  shortenOutput(path);
  expect(await readLines()).toEqual([
    '5002',
    '[190 MB of the output are left out here]',
    '[190 MB of the output are left out here]',
  ]);
});
