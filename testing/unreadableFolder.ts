import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** Makes folders of which the innermost can't be read, not even by root: its path is too long. */
export function makeUnreadableFolder(folder: string, name: string): void {
  const deep = 'x'.repeat(250);
  // Step by step, since nobody can name it as a whole.
  const script = `mkdir "$1" && cd "$1" && for i in $(seq 17); do mkdir ${deep} && cd -P ./${deep} || exit 1; done`;
  onTestFinished(() => void execFileSync('rm', ['-rf', join(folder, name)]));
  execFileSync('bash', ['-c', script, 'bash', name], { cwd: folder });
}
