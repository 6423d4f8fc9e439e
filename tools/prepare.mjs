// What a fresh checkout lacks: packages, the built application, Chromium. Only Node's own modules, and nothing
// but a few cheap looks when all is there.
import { spawn } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { constants as os } from 'node:os';
import { delimiter, join } from 'node:path';
import { isBuilt, isInstalled } from './freshness.mjs';
import { withLock } from './lock.mjs';

const root = join(import.meta.dirname, '..');

/** Ends the process with one plain sentence when something is missing that we cannot get. */
export function prepare({ forTests = false } = {}) {
  return orEnd(async () => {
    refuseUnsuitableNode();
    await installPackages();
    await build();
    await installPrograms(forTests);
  });
}

/** The same for commands that need neither the built application nor a browser. */
export function preparePackages() {
  return orEnd(async () => {
    refuseUnsuitableNode();
    await installPackages();
  });
}

async function orEnd(work) {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof CannotPrepareError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

class CannotPrepareError extends Error {}

/** With others, npm leaves out parts of what builds the application, and says nothing. */
function refuseUnsuitableNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  const { engines } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const suitable = [...engines.node.matchAll(/(\^|>=)(\d+)\.(\d+)/g)].map(([, sign, first, second]) => ({
    text: sign === '^' ? `${first}.${second} to ${first}.x` : `${first}.${second} or newer`,
    suits: major === +first ? minor >= +second : sign === '>=' && major > +first,
  }));
  if (suitable.some(({ suits }) => suits)) return;
  const versions = suitable.map(({ text }) => text).join(', or ');
  throw new CannotPrepareError(
    `Orvanteel needs Node.js ${versions}; this is ${process.versions.node}. Get it from https://nodejs.org.`,
  );
}

async function installPackages() {
  if (isInstalled()) return;
  await withLock('install', async () => {
    if (isInstalled()) return;
    await step('Installing the packages', () => npm('ci', '--include=dev'));
  });
}

export async function build() {
  if (isBuilt()) return;
  await step('Building', () => run(process.execPath, [join(root, 'tools/build.mjs')]));
}

async function installPrograms(forTests) {
  const { findChromium } = await import('../dist/platform/findChromium.js');
  const missing = () => {
    const advice = [];
    try {
      findChromium();
    } catch (error) {
      // The user's own choice that isn't there is theirs to correct.
      if (process.env.ORVANTEEL_CHROMIUM) throw new CannotPrepareError(error.message);
      advice.push(['chromium', error.message]);
    }
    if (forTests && !isOnPath('git')) advice.push(['git', 'The tests need Git: https://git-scm.com']);
    return new Map(advice);
  };
  if (missing().size === 0) return;
  if (!canInstallFromDebian()) throw new CannotPrepareError([...missing().values()].join('\n'));
  await withLock('system', async () => {
    const packages = [...missing().keys()];
    if (packages.length === 0) return;
    await step(`Installing ${packages.join(' and ')} from Debian`, async () => {
      const options = ['-qq', '-o', 'DPkg::Lock::Timeout=300'];
      await run('apt-get', [...options, 'update']);
      await run('apt-get', [...options, 'install', '--yes', '--no-install-recommends', ...packages]);
    });
  });
  if (missing().size > 0) throw new CannotPrepareError([...missing().values()].join('\n'));
}

function canInstallFromDebian() {
  if (process.getuid?.() !== 0 || !existsSync('/etc/os-release')) return false;
  return /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8')) && isOnPath('apt-get');
}

function isOnPath(program) {
  const names = process.platform === 'win32' ? [`${program}.exe`, `${program}.cmd`] : [program];
  return (process.env.PATH ?? '').split(delimiter).some(folder =>
    names.some(name => {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return true;
      } catch {
        return false;
      }
    }),
  );
}

async function step(what, work) {
  const start = performance.now();
  console.log(`${what}…`);
  await work();
  console.log(`${what}: done in ${((performance.now() - start) / 1000).toFixed(1)} s`);
}

function npm(...args) {
  // Set when npm started us: the same npm, whatever the PATH says.
  const path = process.env.npm_execpath;
  if (path?.endsWith('npm-cli.js')) return run(process.execPath, [path, ...args]);
  return run('npm', args, { shell: process.platform === 'win32' });
}

/** Keeps the program's output to itself unless it fails. */
function run(program, args, options = {}) {
  return new Promise((resolve, reject) => {
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const child = spawn(program, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'], ...options });
    const output = [];
    for (const stream of [child.stdout, child.stderr]) stream.on('data', data => output.push(data));
    // Whoever stops us stops the program too, or it would go on changing files that nobody guards any more.
    const stop = signal =>
      child.kill(signal) && child.once('close', () => process.exit(128 + os.signals[signal]));
    const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
    for (const signal of signals) process.on(signal, stop);
    child.once('error', error => reject(new CannotPrepareError(`Cannot run ${program}: ${error.message}`)));
    child.once('close', code => {
      for (const signal of signals) process.off(signal, stop);
      const printed = Buffer.concat(output).toString().trim();
      if (code === 0) resolve();
      else reject(new CannotPrepareError(`${printed}\n\n${[program, ...args].join(' ')} failed.`));
    });
  });
}
