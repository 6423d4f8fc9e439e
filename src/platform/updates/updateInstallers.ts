/*
 * Checks and installs a downloaded update by the means of the platform, with no installer outside
 * Windows and macOS. On Windows the publisher's name is compared and the downloaded setup program
 * is started. On macOS the archive is unpacked, its signature compared with the running bundle's,
 * and the new bundle renamed into the old one's place.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { runPowerShell, runProgram } from '../system/runProgram.ts';
import type { UpdateInstaller } from './updater.ts';

/** `executable` is the running application, whose signature the update has to match. */
export function installerFor(platform: NodeJS.Platform, executable: string): UpdateInstaller | null {
  if (platform === 'win32') return windowsInstaller(executable);
  if (platform === 'darwin') return macInstaller(executable);
  return null;
}

function windowsInstaller(executable: string): UpdateInstaller {
  return {
    ending: '.exe',
    async checkSignature(file) {
      // Both paths travel as environment variables, so no character in them can be read as
      // PowerShell code.
      await runPowerShell(
        `function Publisher($path) {
  $signature = Get-AuthenticodeSignature -LiteralPath $path
  if ($signature.Status -ne 'Valid') { throw "$path has no valid signature: $($signature.StatusMessage)" }
  $signature.SignerCertificate.GetNameInfo('SimpleName', $false)
}
$own = Publisher $env:ORVANTEEL_RUNNING
$new = Publisher $env:ORVANTEEL_UPDATE
if ($own -cne $new) { throw "The update is signed by $new, the application by $own." }`,
        { ORVANTEEL_RUNNING: executable, ORVANTEEL_UPDATE: file },
      );
    },
    async install(file, { silent, relaunch }) {
      // With both options set this gives `--updated /S --force-run`.
      const args = ['--updated', ...(silent ? ['/S'] : []), ...(relaunch ? ['--force-run'] : [])];
      // Starts it as the desktop does, which asks for the administrator's consent where that is needed.
      await runPowerShell(
        'Start-Process -FilePath $env:ORVANTEEL_UPDATE -ArgumentList $env:ORVANTEEL_ARGUMENTS',
        {
          ORVANTEEL_UPDATE: file,
          ORVANTEEL_ARGUMENTS: args.join(' '),
        },
      );
    },
  };
}

function macInstaller(executable: string): UpdateInstaller {
  // Ends at the first folder named .app: `/Applications/Some.app/Contents/MacOS/Some` gives
  // `/Applications/Some.app`. Without one, the error waits until a check or an installation needs
  // the bundle.
  const bundle = /^.*?\.app(?=\/)/.exec(executable)?.[0];
  const runningBundle = () => {
    if (!bundle) throw new Error(`${executable} does not run from an application bundle.`);
    return bundle;
  };
  return {
    ending: '.zip',
    async checkSignature(file) {
      const folder = await mkdtemp(join(tmpdir(), 'update-'));
      try {
        const unpacked = await unpack(file, folder);
        await checkMacSignature(unpacked, runningBundle());
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
    async install(file, { relaunch }) {
      const current = runningBundle();
      // Also if nothing comes of the update. This process has to be gone first, or the system would only bring it to the front.
      if (relaunch) {
        // `kill -0` sends no signal and only tells whether the process still exists. The `sh` in
        // the arguments fills `$0`, so the process number is `$1` and the bundle `$2`, which needs
        // no escaping.
        const script =
          'while /bin/kill -0 "$1" 2>/dev/null; do /bin/sleep 0.2; done; exec /usr/bin/open -n "$2"';
        const args = ['-c', script, 'sh', String(process.pid), current];
        // Detached and no longer waited for, the shell can outlive this process.
        spawn('/bin/sh', args, { detached: true, stdio: 'ignore' }).unref();
      }
      // Beside the application, so that taking its place is one step.
      const folder = await mkdtemp(join(dirname(current), '.update-'));
      try {
        const unpacked = await unpack(file, folder);
        await checkMacSignature(unpacked, current);
        const previous = join(folder, `previous-${basename(current)}`);
        // Both renames stay within one parent folder's disk, so neither has to copy.
        await rename(current, previous);
        try {
          await rename(unpacked, current);
        } catch (error) {
          // This has to happen before the outer `finally`, which deletes the folder that holds the
          // previous bundle.
          await rename(previous, current);
          throw error;
        }
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
  };
}

async function unpack(archive: string, folder: string) {
  await runProgram('/usr/bin/ditto', ['-x', '-k', archive, folder]);
  const name = (await readdir(folder)).find(entry => entry.endsWith('.app'));
  if (!name) throw new Error(`${archive} holds no application.`);
  return join(folder, name);
}

async function checkMacSignature(update: string, running: string) {
  // The running application's own signature says what counts as the same application from the same maker.
  const described = await runProgram('/usr/bin/codesign', ['--display', '--requirements', '-', running]);
  // The requirement goes on to the check of the update as it stands, after `-R=`, which marks it
  // as text instead of a file's name.
  const requirement = /designated => (.*)/.exec(described)?.[1];
  if (!requirement)
    throw new Error('The running application is not signed, so no update can be compared with it.');
  const checks = ['--verify', '--deep', '--strict', `-R=${requirement}`, update];
  await runProgram('/usr/bin/codesign', checks);
  await runProgram('/usr/sbin/spctl', ['--assess', '--type', 'execute', update]);
}
