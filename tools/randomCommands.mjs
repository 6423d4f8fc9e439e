// Builds commands at random, runs those that the agent may run unasked, and looks for what they did besides looking.
//   node tools/randomCommands.mjs [commands, 10000] [seed]     ends with code 1 when there was anything
import { preparePackages } from './prepare.mjs';
import { openTypeScript } from './typescript.mjs';

await preparePackages();
const [count = 10_000, seed = Date.now() % 100_000] = process.argv.slice(2).map(Number);
const typeScript = await openTypeScript();
try {
  const { runCommandsAtRandom } = await typeScript.ssrLoadModule('/testing/randomCommands.ts');
  if ((await runCommandsAtRandom(count, seed)) > 0) process.exitCode = 1;
} finally {
  await typeScript.close();
}
