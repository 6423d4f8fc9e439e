// Works at random with worktrees, discards, commits, pulls, restarts and kills, and looks for lost work.
//   node tools/randomGitWork.mjs [steps, 1000] [seed]     ends with code 1 when anything was lost
import { prepare } from './prepare.mjs';
import { openTypeScript } from './typescript.mjs';

await prepare();
const [steps = 1000, seed = Date.now() % 100_000] = process.argv.slice(2).map(Number);
const typeScript = await openTypeScript();
try {
  const { workAtRandom } = await typeScript.ssrLoadModule('/testing/randomGitWork.ts');
  if ((await workAtRandom(steps, seed)) > 0) process.exitCode = 1;
} finally {
  await typeScript.close();
}
