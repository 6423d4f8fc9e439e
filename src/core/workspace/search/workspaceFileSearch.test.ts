/*
 * Runs WorkspaceFileSearch on real temporary folders, with real links and git repositories, to
 * check what it lists and how long it keeps a listing. The worker is bundled once into `builds`,
 * next to two scripts that stand for a broken and a mute one, and each test picks one of them
 * through `startSearch`. Files are changed behind the back of the search, so whether a new file
 * shows up tells if it listed again or answered from what it kept.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import * as ripgrep from '../../ripgrep.ts';
import { WorkspaceFileSearch } from './workspaceFileSearch.ts';

// With `spy` the real functions still run, but a test can replace a single call of one.
vi.mock('../../ripgrep.ts', { spy: true });

let builds: string;
beforeAll(async () => {
  builds = await mkdtemp(join(tmpdir(), 'file-search-'));
  // Bundled into one file because the worker imports other TypeScript files and is started from a
  // folder without them.
  await build({
    entryPoints: [join(import.meta.dirname, 'fileSearchWorker.ts')],
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: join(builds, 'worker.mjs'),
  });
  await writeFile(join(builds, 'failing.mjs'), 'throw new Error("No threads today.");');
  // The timer keeps the thread alive, but nothing in it listens, so no message ever gets an
  // answer.
  await writeFile(join(builds, 'silent.mjs'), 'setInterval(() => {}, 1000);');
});
afterAll(() => rm(builds, { recursive: true }));

// `missing.mjs` is never written. The same results are expected from all three, so the search has
// to work without its thread too.
test.each(['worker.mjs', 'failing.mjs', 'missing.mjs'])('finds and lists files with %s', async script => {
  const root = await workspaceWith(['src/b.ts', 'a.txt', '.hidden/b.ts', 'node_modules/b.ts', 'x/.git/b.ts']);
  await writeFile(join(root, '.gitignore'), 'ignored.ts');
  await writeFile(join(root, 'ignored.ts'), '');
  await symlink('a.txt', join(root, 'link.txt'));
  await symlink('src', join(root, 'linked folder'));
  const search = startSearch(script);
  // Both `b.ts` score 4 for their stem, and the shorter path wins the only place.
  expect(await search.search({ workspaceRoot: root, query: 'b', limit: 1 })).toEqual([
    { relativePath: 'src/b.ts', name: 'b.ts', directory: 'src' },
  ]);
  expect(await search.listPaths(root)).toEqual([
    '.gitignore',
    '.hidden/b.ts',
    'a.txt',
    'link.txt',
    'src/b.ts',
  ]);
  // Without a query recent files come first, then the others by name. The 3 is no path and must
  // not do harm.
  expect(await search.search({ workspaceRoot: root, recentPaths: ['src/b.ts', 3], limit: 2 })).toMatchObject([
    { relativePath: 'src/b.ts' },
    { relativePath: '.gitignore', directory: '' },
  ]);
});

test('links to files are found unless git ignores them', async () => {
  const { root } = await repositoryWith({ '.gitignore': 'venv\n', 'AGENTS.md': 'Be brief.' });
  await mkdir(join(root, 'venv'));
  // Both links lead to the same file, so only the ignored folder can make the difference.
  for (const link of ['CLAUDE.md', 'venv/python']) await symlink(join(root, 'AGENTS.md'), join(root, link));
  expect(await startSearch().listPaths(root)).toEqual(['.gitignore', 'AGENTS.md', 'CLAUDE.md']);
});

test('files that git keeps are found even if it is told to ignore them', async () => {
  const { root, sh } = await repositoryWith({ '.gitignore': '*.log\nout\n', '.ignore': '!b.log\n' });
  // `gone.log` stays in git's index but not on disk, and `c.log` is ignored without being added,
  // so neither may be listed.
  sh(`mkdir out; touch a.log b.log c.log out/app.js gone.log; ln -s a.log link.log
    git add -f a.log b.log out/app.js gone.log link.log; rm gone.log`);
  const search = startSearch();
  const files = ['.gitignore', '.ignore', 'a.log', 'b.log', 'link.log', 'out/app.js'];
  expect(await search.listPaths(root)).toEqual(files);
  // Without `a.log`, `link.log` leads nowhere and has to go as well.
  sh('git add -f c.log; rm a.log');
  search.invalidate(root);
  const left = ['.gitignore', '.ignore', 'b.log', 'c.log', 'out/app.js'];
  expect(await search.listPaths(root)).toEqual(left);
  sh('touch a.md; git add a.md');
  search.invalidate(root);
  expect(await search.listPaths(root)).toContain('a.md');
  // This leaves git's index as it is. Only the changed `.gitignore` can tell `findTrackedFiles`
  // that its kept list is out of date, now that `a.md` is tracked and ignored.
  sh('echo "*.md" >> .gitignore');
  search.invalidate(root);
  expect(await search.listPaths(root)).toContain('a.md');
});

test('lists again only after an invalidation, also one that came during the listing', async () => {
  const root = await workspaceWith(['a.txt']);
  const link = `${root}-link`;
  await symlink(root, link);
  onTestFinished(() => rm(link));
  const search = startSearch();
  expect(await search.listPaths(link)).toEqual(['a.txt']);
  await writeFile(join(root, 'b.txt'), '');
  // Still the old list, although asked for by the other path: the folder and the link to it share
  // one listing, and nothing has invalidated it.
  expect(await search.listPaths(root)).toEqual(['a.txt']);
  search.invalidate(link);
  const [first, second] = await Promise.all([search.listPaths(root), search.listPaths(link)]);
  expect([first, second]).toEqual([
    ['a.txt', 'b.txt'],
    ['a.txt', 'b.txt'],
  ]);

  search.invalidate(root);
  const { listWithRipgrep } = await vi.importActual<typeof ripgrep>('../../ripgrep.ts');
  // The invalidation comes when the listing has begun but ripgrep has not. What this listing finds
  // may be returned, but must not be kept as current, or `c.txt` would be missing below.
  vi.mocked(ripgrep.listWithRipgrep).mockImplementationOnce((...args) => {
    search.invalidate(root);
    return listWithRipgrep(...args);
  });
  await search.listPaths(root);
  await writeFile(join(root, 'c.txt'), '');
  expect(await search.listPaths(root)).toContain('c.txt');
});

test('who mentions a file gets those listed before while a new listing takes long', async () => {
  const root = await workspaceWith([]);
  await mkdir(join(root, 'docs'));
  const search = startSearch();
  const find = (isPatient: boolean) => search.findMentions({ workspaceRoot: root, query: '', isPatient });
  expect(await find(true)).toEqual({ paths: ['docs/'], isOld: false });
  await writeFile(join(root, 'a.txt'), '');
  search.invalidate(root);
  expect(await find(true)).toEqual({ paths: ['a.txt'], isOld: false });

  await writeFile(join(root, 'b.txt'), '');
  search.invalidate(root);
  const { inspectRipgrepBinary } = await vi.importActual<typeof ripgrep>('../../ripgrep.ts');
  // The promise sets `goOn` at once when it is created, so it can be called as soon as the listing
  // waits.
  let goOn = () => {};
  const isHeldUp = new Promise<void>(resolve => (goOn = resolve));
  vi.mocked(ripgrep.inspectRipgrepBinary).mockImplementationOnce(() => isHeldUp.then(inspectRipgrepBinary));
  // The new listing hangs at the held up call, so the impatient caller gets the one before, marked
  // as old. The patient one below waits for `b.txt`.
  expect(await find(false)).toEqual({ paths: ['a.txt'], isOld: true });
  goOn();
  expect(await find(true)).toEqual({ paths: ['a.txt', 'b.txt'], isOld: false });
});

test('lists a folder that nobody watches again when that was a while ago', async () => {
  const root = await workspaceWith(['a.txt']);
  const search = startSearch();
  const find = async () => {
    search.invalidateOld(root);
    return (await search.search({ workspaceRoot: root })).length;
  };
  expect(await find()).toBe(1);
  await writeFile(join(root, 'b.txt'), '');
  // Read after the first listing and then held still, so the second call finds that listing hardly
  // any older, however slow the machine is. Five seconds more make it old.
  const now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now);
  onTestFinished(() => clock.mockRestore());
  expect(await find()).toBe(1);
  clock.mockReturnValue(now + 5000);
  expect(await find()).toBe(2);
});

test('answers what waits when it is disposed of, and works again afterwards', async () => {
  const root = await workspaceWith(['a.txt']);
  const search = startSearch('silent.mjs');
  // Repeated, since a single call might come before anything waits for the mute worker.
  const disposing = setInterval(() => search.dispose(), 50);
  onTestFinished(() => clearInterval(disposing));
  expect(await search.listPaths(root)).toEqual(['a.txt']);
  await writeFile(join(root, 'b.txt'), '');
  // No invalidation follows the new file, so it is the disposal that must drop the kept listing.
  search.dispose();
  expect(await search.listPaths(root)).toEqual(['a.txt', 'b.txt']);
});

test('keeps the four workspaces used last', async () => {
  const search = startSearch();
  const roots = await Promise.all(Array.from({ length: 5 }, () => workspaceWith(['a.txt'])));
  for (const root of roots) await search.listPaths(root);
  for (const root of roots) await writeFile(join(root, 'b.txt'), '');
  // The order of these three matters. Listing all five pushed out the first folder. Asking for the
  // second makes it the latest used, so when the first is listed again, the third is the one to
  // go.
  expect(await search.listPaths(roots[1]!)).toEqual(['a.txt']);
  expect(await search.listPaths(roots[0]!)).toEqual(['a.txt', 'b.txt']);
  expect(await search.listPaths(roots[2]!)).toEqual(['a.txt', 'b.txt']);
});

test('says why it cannot search', async () => {
  const root = await workspaceWith(['a.txt']);
  const search = startSearch();
  // A missing folder passes on the error of the file system, while a file in place of a folder
  // gets a message of its own.
  await expect(search.listPaths(join(root, 'gone'))).rejects.toThrow('ENOENT');
  await expect(search.listPaths(join(root, 'a.txt'))).rejects.toThrow('Workspace root is not a directory.');
});

function startSearch(script = 'worker.mjs') {
  const search = new WorkspaceFileSearch(join(builds, script));
  // Registered here so that the search is disposed of even when its test fails.
  onTestFinished(() => search.dispose());
  return search;
}

async function workspaceWith(paths: string[]) {
  const root = await folderForTest();
  for (const path of paths) {
    // Several paths can share a folder, and `recursive` accepts one that is already there.
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), '');
  }
  return root;
}
