/*
 * Times fuzzy file searches in a generated project of 250,000 empty files, less the time of a
 * plain substring filter over the same paths. All queries and rounds share one project and one
 * search object, made by the first round that needs them.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WorkspaceFileSearch } from '../../src/core/workspace/search/workspaceFileSearch.ts';
import { limit } from '../bench.ts';

const FILE_COUNT = 250_000;
const FILES_PER_FOLDER = 250;
const WORDS = ['search', 'file', 'panel', 'list', 'model', 'view', 'index', 'service', 'tree', 'config'];
const FRAME_MS = 1000 / 60;

const workerScript = join(import.meta.dirname, '../../dist/main/fileSearchWorker.js');
let project: Promise<{ root: string; paths: string[]; search: WorkspaceFileSearch }> | undefined;

for (const query of ['s', 'filepan', 'tstmdl', 'model view']) {
  limit({
    name: `find "${query}" among 250,000 files, beyond a bare pass over their names`,
    aim: FRAME_MS,
    rounds: 21,
    ours: async () => {
      // The search's thread doesn't keep this process alive.
      const alive = setInterval(() => {}, 1000);
      // The promise itself is kept, so creation runs once and stays outside the measured time.
      const { root, paths, search } = await (project ??= createProject());
      const start = performance.now();
      const hits = await search.search({ workspaceRoot: root, query });
      const end = performance.now();
      clearInterval(alive);
      if (hits.length !== 30) throw new Error(`Only ${hits.length} files were found.`);
      paths.filter(path => path.includes(query));
      // A search of 20 ms and a filter of 6 ms give 14.
      return end - start - (performance.now() - end);
    },
  });
}

async function createProject() {
  const root = await mkdtemp(join(tmpdir(), 'file-search-'));
  const word = (number: number) => WORDS[number % WORDS.length]!;
  for (let folder = 0; folder < FILE_COUNT / FILES_PER_FOLDER; folder++) {
    // Folder 9 becomes config/file-search/part9: words 9, 9 >> 3 = 1 and 9 >> 5 = 0.
    const path = join(root, word(folder), `${word(folder >> 3)}-${word(folder >> 5)}`, `part${folder}`);
    await mkdir(path, { recursive: true });
    await Promise.all(
      Array.from({ length: FILES_PER_FOLDER }, (_, file) =>
        writeFile(join(path, `${word(file)}${file % 3 ? 'Test' : ''}${word(file >> 4)}${file}.ts`), ''),
      ),
    );
  }
  const search = new WorkspaceFileSearch(workerScript);
  process.once('beforeExit', () => search.dispose());
  return { root, paths: await search.listPaths(root), search };
}
