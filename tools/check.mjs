// Types, lint and formatting, side by side; prints only what is wrong.
import { execFile } from 'node:child_process';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const types = folder => ({
  name: `types of ${folder}`,
  args: ['typescript/bin/tsc', '-p', folder],
});

/**
 * Each `args` begins with a script's path below node_modules, which `run` completes; the folders
 * after it are relative to the root, where the check runs.
 */
export const checks = [
  ...[
    '.',
    'src/page',
    'src/bridge',
    'src/platform/inPage',
    'src/platform/inGuest',
    'src/core/browser/inPage',
    'testing',
  ].map(types),
  {
    name: 'lint',
    args: [
      'eslint/bin/eslint.js',
      '--cache',
      '--cache-location',
      'node_modules/.cache/eslint',
      '--max-warnings',
      '0',
      '.',
    ],
  },
  { name: 'formatting', args: ['prettier/bin/prettier.cjs', '--check', '--log-level', 'warn', '.'] },
];

/** They end with whoever has asked for them. */
const running = new Set();
process.once('exit', () => running.forEach(check => check.kill()));

/** Resolves with the complaints, or with nothing when all is well. */
export function run({ args: [program, ...args] }) {
  const command = [join(root, 'node_modules', program), ...args];
  return new Promise(resolve => {
    // Room for 1 GiB of output: beyond `maxBuffer`, execFile kills the program and cuts its
    // complaints short.
    const options = { cwd: root, maxBuffer: 1 << 30 };
    const check = execFile(process.execPath, command, options, (error, stdout, stderr) => {
      running.delete(check);
      // Only a failed check counts, so output with exit code 0 is dropped. One that fails silently
      // still yields the error's message, since an empty text would pass for success.
      resolve(error ? `${stdout}${stderr}`.trim() || error.message : '');
    });
    running.add(check);
  });
}

// Importing `checks` and `run`, as the tests do, starts nothing.
if (process.argv[1] === import.meta.filename) {
  await Promise.all(
    checks.map(async check => {
      const complaints = await run(check);
      if (!complaints) return;
      console.error(`${complaints}\nfailed: ${check.name}\n`);
      // Unlike `process.exit`, this lets the other checks finish and report.
      process.exitCode = 1;
    }),
  );
}
