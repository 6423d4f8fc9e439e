import { lstat, open, readlink } from 'node:fs/promises';
import type { GitLineStats } from '../../../protocol/git.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

const BLOCK_BYTES = 64 * 1024;
const LINE_FEED = 10;

/** The lines of a file that git doesn't track yet, as git will count them; none for what can't be read. */
export async function countNewLines(workspaceRoot: string, relativePath: string): Promise<GitLineStats> {
  try {
    const path = resolveWorkspacePath(workspaceRoot, relativePath);
    const status = await lstat(path);
    if (status.isSymbolicLink()) return { additions: (await readlink(path)) ? 1 : 0, deletions: 0 };
    if (!status.isFile() || status.size === 0) return { additions: 0, deletions: 0 };
    return await countLinesOfFile(path, status.size);
  } catch {
    return { additions: 0, deletions: 0 };
  }
}

async function countLinesOfFile(path: string, size: number): Promise<GitLineStats> {
  const file = await open(path);
  try {
    const block = Buffer.allocUnsafe(Math.min(size, BLOCK_BYTES));
    let additions = 0;
    let lastByte = LINE_FEED;
    for (let position = 0; position < size;) {
      const { bytesRead } = await file.read(block, 0, Math.min(block.length, size - position), position);
      if (bytesRead === 0) break;
      const bytes = block.subarray(0, bytesRead);
      if (bytes.includes(0)) return { additions: 0, deletions: 0, binary: true };
      for (const byte of bytes) if (byte === LINE_FEED) additions++;
      lastByte = bytes[bytesRead - 1]!;
      position += bytesRead;
    }
    // The last line may have no end.
    return { additions: additions + (lastByte === LINE_FEED ? 0 : 1), deletions: 0 };
  } finally {
    await file.close();
  }
}
