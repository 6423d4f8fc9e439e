import { spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { lookingEnvironment } from '../../environment.ts';
import { endWithApplication, findProgram } from '../../programs.ts';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { runGit } from '../runGit.ts';

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

/**
 * The links to files in a folder, as relative paths, without those that git ignores. Ripgrep leaves them out, or follows
 * every link, also one to the whole disk. There are none when the signal ends the search; Windows has hardly any.
 */
export async function findLinkedFiles(
  root: string,
  leftOut: readonly string[],
  signal: AbortSignal,
): Promise<string[]> {
  const find = process.platform === 'win32' ? null : await findProgram('find');
  if (!find) return [];
  const names = leftOut.flatMap(name => ['-o', '-name', name]).slice(1);
  const args = ['.', '-type', 'd', '(', ...names, ')', '-prune', '-o', '-type', 'l', '-print0'];
  const links = await new Promise<string[]>(resolve => {
    const child = endWithApplication(
      spawn(find, args, {
        ...{ cwd: root, env: lookingEnvironment(), signal },
        stdio: ['ignore', 'pipe', 'ignore'],
      }),
    );
    const chunks: Buffer[] = [];
    let size = 0;
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > MAX_OUTPUT_BYTES) child.kill();
      else chunks.push(chunk);
    });
    child.once('error', () => resolve([]));
    child.once('close', (_, endSignal) => {
      const paths = Buffer.concat(chunks).toString().split('\0').slice(0, -1);
      resolve(endSignal ? [] : paths.map(path => path.slice('./'.length)));
    });
  });
  const files = await filesAmong(root, links);
  if (files.length === 0) return [];
  const input = Buffer.from(files.map(path => `${path}\0`).join(''));
  const { code, stdout } = await runGit(root, ['check-ignore', '-z', '--stdin'], 'look', { input });
  // With any other code there is no repository.
  const ignored = new Set(code === 0 ? stdout.split('\0') : []);
  return files.filter(path => !ignored.has(path));
}

/** Those of the relative paths that lead to a file. */
export async function filesAmong(root: string, paths: string[]): Promise<string[]> {
  const areFiles = await someAtOnce(paths, path =>
    stat(join(root, path)).then(
      status => status.isFile(),
      () => false,
    ),
  );
  return paths.filter((_, index) => areFiles[index]);
}
