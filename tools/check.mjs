// Types, lint and formatting, side by side; each prints only what is wrong.
import { spawn } from 'node:child_process';

const commands = [
  ...['.', 'src/page', 'src/bridge', 'src/platform/page', 'src/platform/guest'].map(
    folder => `tsc -p ${folder}`,
  ),
  'eslint --cache --cache-location node_modules/.cache/eslint --max-warnings 0 .',
  'prettier --check --log-level warn .',
];

const codes = await Promise.all(
  commands.map(
    command =>
      new Promise(resolve => {
        const [program, ...args] = command.split(' ');
        const child = spawn(process.execPath, [`node_modules/.bin/${program}`, ...args], {
          stdio: 'inherit',
        });
        child.on('exit', code => {
          if (code) console.error(`failed: ${command}`);
          resolve(code);
        });
      }),
  ),
);
process.exit(codes.every(code => code === 0) ? 0 : 1);
