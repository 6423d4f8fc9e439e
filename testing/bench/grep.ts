import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspectRipgrepBinary } from '../../src/core/programs.ts';
import { grepHandler } from '../../src/core/tools/grepHandler.ts';
import { buildRipgrepArgs } from '../../src/core/tools/ripgrepSearch.ts';
import { compare } from '../bench.ts';

const FOLDER_COUNT = 300;
const FILES_PER_FOLDER = 100;

let project: Promise<string> | undefined;

for (const [what, pattern, mode] of [
  ['a rare name', 'rareName\\d+', 'content'],
  ['a common word', 'return', 'content'],
  ['the files with a rare name', 'rareName\\d+', 'files_with_matches'],
]) {
  compare({
    name: `grep 30,000 files for ${what}`,
    yardstickName: 'ripgrep alone',
    aim: 1.15,
    rounds: 21,
    ours: async () => {
      const { error, output } = await grepHandler({ pattern, output_mode: mode }, await createdProject());
      if (error || !output) throw new Error(error ?? 'Nothing was found.');
    },
    yardstick: async () => {
      const root = await createdProject();
      const args = buildRipgrepArgs({ pattern, output_mode: mode }, [root], true);
      const ripgrep = spawn((await inspectRipgrepBinary())!.path, args, {
        cwd: root,
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      ripgrep.stdout.resume();
      await once(ripgrep, 'close');
    },
  });
}

/** A project of 30,000 files, made once. */
export function createdProject() {
  return (project ??= createProject());
}

async function createProject() {
  const root = await mkdtemp(join(tmpdir(), 'grep-'));
  process.once('beforeExit', () => void rm(root, { recursive: true, force: true }));
  const text = 'export function add(first: number, second: number) {\n  return first + second;\n}\n'.repeat(
    40,
  );
  for (let folder = 0; folder < FOLDER_COUNT; folder++) {
    const path = join(root, `part${folder % 20}`, `folder${folder}`);
    await mkdir(path, { recursive: true });
    await Promise.all(
      Array.from({ length: FILES_PER_FOLDER }, (_, file) =>
        writeFile(
          join(path, `file${file}.ts`),
          file === 50 && folder % 3 === 0 ? `${text}rareName${folder}();\n` : text,
        ),
      ),
    );
  }
  return root;
}
