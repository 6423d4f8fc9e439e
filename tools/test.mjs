// All checks and tests, or those that the arguments name.
//   npm test [-- path or option of Vitest ...]
import { join } from 'node:path';
import { runInForeground } from './foreground.mjs';
import { prepare } from './prepare.mjs';

await prepare({ forTests: true });
const vitest = join(import.meta.dirname, '../node_modules/vitest/vitest.mjs');
process.exitCode = await runInForeground([vitest, 'run', ...process.argv.slice(2)]);
