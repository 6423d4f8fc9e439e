/*
 * Compares the agent's search with ripgrep alone, on projects of several sizes, with and without
 * an edit just before. Each case takes its project from a shared map, so it is made once and
 * reused by later rounds and cases. Both sides time just the search and answer their own figure,
 * which leaves out making the project, editing it and finding the ripgrep program. An empty result
 * or an error on the agent's side ends the run.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspectRipgrepBinary } from '../../src/core/ripgrep.ts';
import { rememberDesktopDirty } from '../../src/core/tools/search/dirtyPaths.ts';
import { grepHandler } from '../../src/core/tools/search/grepHandler.ts';
import type { GrepToolArgs } from '../../src/core/tools/search/grepOutput.ts';
import { tryDesktopOvsearchGrep } from '../../src/core/tools/search/ovsearchGrep.ts';
import { buildRipgrepArgs } from '../../src/core/tools/search/ripgrepSearch.ts';
import { compare } from '../bench.ts';
import { withSearchProgram } from '../searchProgram.ts';

const FILES_PER_FOLDER = 100;
const LARGE = 22_000;

const rareName = { pattern: 'rareName\\d+', output_mode: 'content' };
const projects = new Map<number, Promise<string>>();
let base: Promise<string> | undefined;
let edits = 0;

for (const fileCount of [2, 4000, LARGE]) {
  for (const isEdited of [false, true]) {
    compareGrep(
      `${fileCount.toLocaleString('en')} files for a rare name${isEdited ? ' after an edit' : ''}`,
      fileCount,
      rareName,
      isEdited,
    );
  }
}
// The word stands 40 times in each file, so about 880,000 lines match, and handling the output
// weighs far more than with the rare name.
compareGrep('22,000 files for a common word', LARGE, { pattern: 'return', output_mode: 'content' });
compareGrep('22,000 files for their names', LARGE, { ...rareName, output_mode: 'files_with_matches' });

function compareGrep(what: string, fileCount: number, args: GrepToolArgs, isEdited = false) {
  compare({
    name: `grep ${what}`,
    yardstickName: 'ripgrep alone',
    aim: 1.3,
    rounds: 41,
    ours: async () => {
      const root = await createdProject(fileCount);
      // Comes before the clock starts: the case measures a search after an edit, not the edit.
      if (isEdited) await edit(root);
      const start = performance.now();
      const { error, output } = await grepAsTheAgentDoes(args, root);
      if (error || !output) throw new Error(error ?? 'Nothing was found.');
      return performance.now() - start;
    },
    yardstick: async () => {
      const root = await createdProject(fileCount);
      const rgArgs = buildRipgrepArgs(args, [root], true);
      const { path } = (await inspectRipgrepBinary())!;
      const start = performance.now();
      const ripgrep = spawn(path, rgArgs, { cwd: root, stdio: ['ignore', 'pipe', 'inherit'] });
      // Discards the output, but must read it: with a full pipe, ripgrep would wait and never
      // close.
      ripgrep.stdout.resume();
      await once(ripgrep, 'close');
      return performance.now() - start;
    },
  });
}

/** The index comes first, whether or not there is one. */
async function grepAsTheAgentDoes(args: GrepToolArgs, root: string) {
  // `base` is set by then, because the caller has awaited its project, whose creation sets it. If
  // the index gives no answer, the ordinary search follows within the same measured time.
  const fromIndex = await withSearchProgram(join(await base!, 'home'), () =>
    tryDesktopOvsearchGrep(args, root),
  );
  return fromIndex ?? grepHandler(args, root);
}

async function edit(root: string) {
  // Overwrites one file with a new number each time, so the content differs in each round while
  // the project gains a single file.
  await writeFile(join(root, 'edited.ts'), `export const edit = ${edits++};\n`);
  rememberDesktopDirty(root, 'edited.ts');
}

/** A project with so many files, made once. */
export function createdProject(fileCount = LARGE): Promise<string> {
  let project = projects.get(fileCount);
  if (!project) projects.set(fileCount, (project = createProject(fileCount)));
  return project;
}

async function createProject(fileCount: number) {
  // One temporary folder holds the projects and, beside them, the home folder, which thus lies
  // outside what is searched. As a promise, it is made once even if two projects are begun
  // together.
  base ??= mkdtemp(join(tmpdir(), 'grep-')).then(async folder => {
    await mkdir(join(folder, 'home'));
    return folder;
  });
  const root = join(await base, `${fileCount}`);
  const text = 'export function add(first: number, second: number) {\n  return first + second;\n}\n'.repeat(
    40,
  );
  // Full folders until the count is reached, the last with what remains: 4,000 files make 40
  // folders, 2 files a single one.
  for (let folder = 0; folder * FILES_PER_FOLDER < fileCount; folder++) {
    const path = join(root, `part${folder % 20}`, `folder${folder}`);
    await mkdir(path, { recursive: true });
    const count = Math.min(FILES_PER_FOLDER, fileCount - folder * FILES_PER_FOLDER);
    await Promise.all(
      Array.from({ length: count }, (_, file) =>
        writeFile(
          join(path, `file${file}.ts`),
          file === count >> 1 && folder % 3 === 0 ? `${text}rareName${folder}();\n` : text,
        ),
      ),
    );
  }
  return root;
}
