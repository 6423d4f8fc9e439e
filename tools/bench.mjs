// Measures the built application against named yardsticks.
//   npm run bench [-- part of a case's name ...] [-- --check]     with --check, a missed aim ends with code 1
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { prepare } from './prepare.mjs';
import { openTypeScript } from './typescript.mjs';

await prepare();
const root = join(import.meta.dirname, '..');
const args = process.argv.slice(2);
const vite = await openTypeScript();
try {
  const { useOwnTemporaryFolder } = await vite.ssrLoadModule('/testing/temporaryFolder.ts');
  // Cases leave there what others still need.
  useOwnTemporaryFolder();
  const { runBench } = await vite.ssrLoadModule('/testing/bench.ts');
  for (const file of (await readdir(join(root, 'testing/bench'))).sort()) {
    if (file.endsWith('.ts')) await vite.ssrLoadModule(`/testing/bench/${file}`);
  }
  const missed = await runBench(args.filter(arg => arg !== '--check'));
  if (args.includes('--check') && missed.length) process.exitCode = 1;
} finally {
  await vite.close();
}
