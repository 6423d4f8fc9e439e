import { build } from 'esbuild';
import { join } from 'node:path';
import { folderForTest } from './folderForTest.ts';

/** The path of a Node.js program with this text, which may import sources relative to `folder`. */
export async function programForTest(folder: string, text: string): Promise<string> {
  const program = join(await folderForTest(), 'program.mjs');
  await build({
    stdin: { contents: text, resolveDir: folder, loader: 'js' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  });
  return program;
}
