/*
 * Writes a segment of two files, finds one by its trigram, then expects the constructor to throw
 * for every one-byte change and for a missing last byte.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { INDEXED, Segment, SegmentWriter } from './segment.ts';

test('refuses a segment with any byte changed or missing', () => {
  const folder = mkdtempSync(join(tmpdir(), 'segment-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, '1.segment');
  const writer = new SegmentWriter();
  writer.add('a.ts', [1, 2, 3], INDEXED, Uint32Array.of(0x616263));
  writer.add('b.ts', [4, 5, 6], INDEXED, Uint32Array.of(0x626364));
  const whole = Buffer.concat(writer.encode());

  writeFileSync(file, whole);
  const segment = new Segment(file);
  // A newly opened segment has no current files, so candidates would yield nothing.
  segment.setCurrent(0, true);
  segment.setCurrent(1, true);
  expect([...segment.candidates({ trigrams: [0x626364], choices: [] })]).toEqual(['b.ts']);
  segment.close();

  for (let position = 0; position < whole.length; position++) {
    const damaged = Buffer.from(whole);
    // The checksum doesn't cover the header: there a flipped bit breaks the magic number, the sum
    // of sizes or the stored checksum itself.
    damaged[position] ^= 1;
    writeFileSync(file, damaged);
    expect(() => new Segment(file), `byte ${position}`).toThrow();
  }
  writeFileSync(file, whole.subarray(0, -1));
  expect(() => new Segment(file)).toThrow();
});
