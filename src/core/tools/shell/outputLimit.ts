import { spawn } from 'node:child_process';
import type { FileHandle } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { isProcessTreeAlive } from '../../processTree.ts';
import { shortenOutput } from './shortenedOutput.ts';

/** Only an output that can't be shortened grows so long. */
const MAX_OUTPUT_BYTES = 1_000_000_000;
/** A fast program writes a few hundred megabytes in this time. */
const CHECK_INTERVAL_MS = 250;

interface WritingCommand {
  pid: number;
  output_file_path: string;
}

const watched = new Set<WritingCommand>();
let isWatchedAfterExit = false;

/**
 * Keeps the output of a command from filling the disk, and tells when that can't be done. What the command leaves behind
 * can write on when it has ended and its file is deleted, so the open file is measured until nothing is left. Closes the
 * file.
 */
export async function limitOutput(file: FileHandle, command: WritingCommand, onReached: () => void) {
  if (!isWatchedAfterExit) process.on('exit', watchAfterExit);
  isWatchedAfterExit = true;
  watched.add(command);
  try {
    while (isProcessTreeAlive(command.pid)) {
      if (!tryToShorten(command) && (await file.stat()).size > MAX_OUTPUT_BYTES) {
        onReached();
        return;
      }
      await delay(CHECK_INTERVAL_MS, undefined, { ref: false });
    }
  } catch (error) {
    console.warn('[Desktop] Failed to watch the size of an output:', error);
  } finally {
    watched.delete(command);
    await file.close();
  }
}

function tryToShorten({ output_file_path, pid }: WritingCommand) {
  try {
    shortenOutput(output_file_path, pid);
    return true;
  } catch {
    return false;
  }
}

/** Commands outlive the application, and with each of them goes somebody who ends it at the same size. */
function watchAfterExit() {
  if (process.platform === 'win32') return;
  for (const { pid, output_file_path } of watched) {
    if (!isProcessTreeAlive(pid)) continue;
    const blocks = MAX_OUTPUT_BYTES / 512;
    spawn('/bin/sh', ['-c', WATCHING_PROGRAM, 'sh', String(pid), output_file_path, String(blocks)], {
      detached: true,
      stdio: 'ignore',
    });
  }
}

/**
 * The application may have been started and ended again meanwhile: of several who watch one command, the last goes on. On a
 * full disk nobody can say that it is the last, and all go on.
 */
const WATCHING_PROGRAM = `
echo $$ > "$2.watcher"
while kill -0 "-$1"; do
  case "$(cat "$2.watcher")" in $$ | '') ;; *) exit ;; esac
  if [ -n "$(find "$2" -size "+$3")" ]; then
    kill -STOP "-$1"
    printf '\\n[process error: output limit reached]\\n' >> "$2"
    kill -KILL "-$1"
    break
  fi
  sleep 1
done
rm "$2.watcher"`;
