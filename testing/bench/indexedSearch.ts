/*
 * Times a search through the index against a plain ripgrep run over the same generated project,
 * and checks that the two agree. Both sides wait for one shared project, which the first of them
 * creates. The index side leaves its rows in a variable of the module, and the yardstick compares
 * its own with them, so it throws unless the index side has run before.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { inspectRipgrepBinary } from '../../src/core/ripgrep.ts';
import { tryDesktopOvsearchGrep } from '../../src/core/tools/search/ovsearchGrep.ts';
import { GrepRows } from '../../src/core/tools/search/grepOutput.ts';
import { createIgnoreMatcher, ignoringFolders } from '../../src/core/tools/search/ignore.ts';
import { buildRipgrepArgs, runRipgrep } from '../../src/core/tools/search/ripgrepSearch.ts';
import { compare } from '../bench.ts';
import { withSearchProgram } from '../searchProgram.ts';

/**
 * Times 50 files each, this makes the 250,000 that the benchmark's name states.
 */
const FOLDER_COUNT = 5000;
const FILES_PER_FOLDER = 50;

const args = { pattern: 'rareName\\d+\\(', head_limit: 0 };
let project: Promise<string> | undefined;
let home = '';
let rowsOfOurs: string[] = [];

compare({
  name: 'search 250,000 indexed files for a rare name',
  yardstickName: 'ripgrep alone',
  aim: 0.6,
  ours: async () => {
    const root = await indexedProject();
    // The clock starts after the wait for the project, so creating it isn't counted.
    const start = performance.now();
    const answer = await searchWithIndex(root);
    const time = performance.now() - start;
    rowsOfOurs = answer?.output.split('\n') ?? [];
    return time;
  },
  yardstick: async () => {
    const root = await indexedProject();
    // The matcher and the lookup of the binary come before the clock starts: only the run itself
    // is compared.
    const rows = new GrepRows('content', root, ignoringFolders(await createIgnoreMatcher(root)));
    const ripgrep = await inspectRipgrepBinary();
    const start = performance.now();
    await runRipgrep(ripgrep!.path, buildRipgrepArgs(args, [root], true), root, rows);
    const time = performance.now() - start;
    // Sorted, because only the set of rows has to agree, not their order.
    if (rows.all().sort().join('\n') !== rowsOfOurs.sort().join('\n')) {
      throw new Error(`The index finds ${rowsOfOurs.length} rows, ripgrep ${rows.count}.`);
    }
    return time;
  },
});

const searchWithIndex = (root: string) => withSearchProgram(home, () => tryDesktopOvsearchGrep(args, root));

function indexedProject() {
  // Keeps the promise, not the path, so that a second caller joins a creation that is still under
  // way.
  return (project ??= createIndexedProject());
}

async function createIndexedProject() {
  // The search program ends by itself when this is gone.
  const base = await mkdtemp(join(tmpdir(), 'indexed-'));
  // Has to be set before the first search, which reads it when it is called.
  home = join(base, 'home');
  const root = join(base, 'project');
  await mkdir(home);
  const text = 'export function add(first: number, second: number) {\n  return first + second;\n}\n'.repeat(
    40,
  );
  // One file in every hundredth folder matches: folders 0, 100 and so on up to 4900, which makes
  // 50 rows.
  for (let folder = 0; folder < FOLDER_COUNT; folder++) {
    // Folder 137 becomes part37/folder137, so each part holds 100 folders.
    const path = join(root, `part${folder % 50}`, `folder${folder}`);
    await mkdir(path, { recursive: true });
    await Promise.all(
      Array.from({ length: FILES_PER_FOLDER }, (_, file) =>
        writeFile(
          join(path, `file${file}.ts`),
          file === 25 && folder % 100 === 0 ? `${text}rareName${folder}();\n` : text,
        ),
      ),
    );
  }
  // ripgrep answers until the index is ready.
  while (!(await searchWithIndex(root))) await delay(500);
  return root;
}
