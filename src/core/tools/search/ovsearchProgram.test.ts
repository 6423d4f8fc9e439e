/*
 * Starts real processes: small shell scripts written by programAt take the place of the search
 * program, so exit codes, both output streams and the standard input pass through Ovsearch as they
 * would in use. The first test lets Ovsearch.find choose among several scripts, while the others
 * pass one straight to the constructor.
 */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { Ovsearch, type OvsearchAnswer, setOvsearchInstallation } from './ovsearchProgram.ts';

test('an installed application never takes the search program from the project it was started in', async () => {
  const base = await folderForTest();
  const program = (path: string) => programAt(join(base, path));
  await program('project/target/release/ovsearch');
  const folder = join(base, 'project/a/b/c');
  await mkdir(folder, { recursive: true });
  // The project lies three folders above this one, within the seven parents that are looked
  // through when the application is not packaged.
  const cwd = vi.spyOn(process, 'cwd').mockReturnValue(folder);
  onTestFinished(() => cwd.mockRestore());
  const resourcesDir = join(base, 'resources');
  // The installation is shared by the whole module, so it has to be set back to packaged.
  onTestFinished(() => setOvsearchInstallation({ resourcesDir, packaged: true }));

  // Each script prints its own path, so the first row names the program that was chosen; null
  // means that none was found.
  const whoAnswers = async () => {
    const answer = await (await Ovsearch.find(base))?.search([]);
    return answer && 'rows' in answer ? answer.rows[0] : null;
  };
  setOvsearchInstallation({ resourcesDir, packaged: true });
  expect(await whoAnswers()).toBeNull();
  setOvsearchInstallation({ resourcesDir, packaged: false });
  expect(await whoAnswers()).toBe(join(base, 'project/target/release/ovsearch'));
  await program('resources/ovsearch');
  expect(await whoAnswers()).toBe(join(base, 'resources/ovsearch'));
  // A path without an executable file is passed over, and the next candidate gets its turn.
  vi.stubEnv('OVSEARCH_PATH', join(base, 'gone'));
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await whoAnswers()).toBe(join(base, 'resources/ovsearch'));
  vi.stubEnv('OVSEARCH_PATH', await program('mine'));
  expect(await whoAnswers()).toBe(join(base, 'mine'));
});

test('an answer with more paths than were asked about is refused', async () => {
  const base = await folderForTest();
  // The output may be as long as the input: "a" and its zero byte make 2 bytes, and the script's
  // path is longer.
  const program = new Ovsearch(await programAt(join(base, 'ovsearch')), base);
  await expect(program.searchablePaths(['a'])).rejects.toThrow('filter-paths returned too much output');
});

// Code 1 means no matches only if nothing was written as an error. With code 2 even the rows
// already printed are discarded.
test.each<[string, OvsearchAnswer]>([
  ['printf "a.c:1:x\\r\\n\\nb.c:2:x\\n"', { rows: ['a.c:1:x', 'b.c:2:x'] }],
  ['exit 1', { rows: [] }],
  ['echo "Cannot find module" >&2; exit 1', { fallback: 'Cannot find module', index: 'not ready' }],
  ['echo a.c:1:x; echo " too new" >&2; exit 2', { fallback: 'too new', index: 'not ready' }],
  ['exit 10', { fallback: 'exit code 10', index: 'ready' }],
  ['exit 11', { fallback: 'exit code 11', index: 'none' }],
])('takes "%s" for %j', async (script, answer) => {
  const base = await folderForTest();
  expect(await new Ovsearch(await programAt(join(base, 'ovsearch'), script), base).search([])).toEqual(
    answer,
  );
});

test('asks about paths on the standard input, whatever their names', async () => {
  const base = await folderForTest();
  // Notes its folder and arguments, returns its input unchanged, and ends with code 0 for
  // filter-paths but 1 for any other command.
  const path = await programAt(
    join(base, 'ovsearch'),
    'echo "$PWD $@" > called; cat; [ "$1" = filter-paths ]',
  );
  const program = new Ovsearch(path, base);
  // The first could pass for an option and the second would break a list of lines; zero bytes
  // between the paths keep both whole.
  const paths = ['-a b', 'ü\n.c'];
  expect(await program.searchablePaths(paths)).toEqual(paths);
  expect(await readFile(join(base, 'called'), 'utf8')).toBe(`${base} filter-paths --root ${base}\n`);
  await expect(program.changedPaths(paths)).rejects.toThrow('snapshot-changed-paths exited with code 1');
});

/** Unless told otherwise, it answers everything with its own path. */
async function programAt(path: string, script = 'echo "$0"\ncat > /dev/null') {
  // The default script also reads its input to the end, so that it doesn't exit while paths are
  // still being written to it.
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `#!/bin/sh\n${script}\n`);
  await chmod(path, 0o755);
  return path;
}
