/*
 * Runs CommunityCommit against a small repository that publishRepository serves locally, with git
 * itself doing the work. Each test publishes first, then opens a commit and checks what it gives
 * or the error it ends in. Some also count the entries of tmpdir(), which works only while nothing
 * else writes there: one folder during the work, none afterwards.
 */
import { execFileSync } from 'node:child_process';
import { readdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { publishRepository } from '../../../../testing/publicRepository.ts';
import { CommunityCommit } from './communityCommit.ts';

/**
 * For openings that should fail before any work starts.
 */
const nothing = async () => {};

test('lists the folders of a commit, and reads only the files that are asked for', async () => {
  // The empty commit after the tag gives HEAD and v1 different ids with the same files, so a
  // mix-up of the two would show.
  const { sh, hub } = await publishRepository(
    { 'one/a b.txt': 'A', 'one/ü/x.sh': 'X', 'two.txt': 'two\n' },
    'chmod +x one/ü/x.sh; ln -s a one/link; git add .; git commit -qm More; git tag v1; git commit -qm Empty --allow-empty',
  );
  const [head, tagged] = sh('git rev-parse HEAD v1').trim().split('\n');
  await CommunityCommit.open('acme/tools', 'v1', async commit => {
    expect(commit).toMatchObject({ id: tagged, url: `${hub.url}/acme/tools` });
    const folder = (await commit.tree('one'))!;
    expect(folder.hash).toBe(sh('git rev-parse HEAD:one').trim());
    // Spaces and "ü" must arrive as they are, without git's quoting. The link is listed with its
    // own mode and not followed.
    expect(folder.files.map(({ mode, path }) => [mode, path])).toEqual([
      ['100644', 'a b.txt'],
      ['120000', 'link'],
      ['100755', 'ü/x.sh'],
    ]);
    const all = (await commit.tree(''))!.files;
    // One file is asked for twice, and its content comes back once, at its first place.
    const ids = ['two.txt', 'one/a b.txt', 'two.txt'].map(path => all.find(file => file.path === path)!.sha);
    const contents = await commit.read(ids);
    expect([...contents.values()].map(String)).toEqual(['two\n', 'A']);
    // A path that leads to a file counts as no folder, just like a missing one.
    expect(await commit.tree('two.txt')).toBeUndefined();
    expect(await commit.tree('three')).toBeUndefined();
    expect(await readdir(tmpdir())).toHaveLength(1);
  });
  expect(await CommunityCommit.open('acme/tools', 'HEAD', async ({ id }) => id)).toBe(head);
  expect(await CommunityCommit.open('acme/tools', tagged!, async ({ id }) => id)).toBe(tagged);
  expect(await readdir(tmpdir())).toEqual([]);
});

test("the user's git settings and the process's variables change nothing", async () => {
  const { home } = await publishRepository({ 'a.txt': 'A' });
  // Any git command that read this file would fail at the broken last line.
  await writeFile(join(home, '.gitconfig'), '[url "file:///nowhere"]\ninsteadOf = http\n[broken');
  // These variables would send git to another repository and through a proxy.
  vi.stubEnv('GIT_DIR', join(home, 'project/.git'));
  vi.stubEnv('GIT_CONFIG_PARAMETERS', "'http.proxy=http://127.0.0.1:9'");
  const files = await CommunityCommit.open('acme/tools', 'HEAD', commit => commit.tree(''));
  expect(files?.files).toHaveLength(1);
});

// The third name looks like an id but belongs to no commit, and the last would be an option if it
// weren't passed after "--". Trying again can't help in any of these cases, so retry is false.
test.each([
  ['acme/secret', 'HEAD', 'No public GitHub repository with this name was found.', false],
  ['acme/tools', 'gone', 'The version this plugin points to is no longer on GitHub.', false],
  ['acme/tools', 'f'.repeat(40), 'The version this plugin points to is no longer on GitHub.', false],
  ['acme/tools', '--upload-pack=x', 'The version this plugin points to is no longer on GitHub.', false],
])('opening %s at %s is refused', async (repo, want, message, retry) => {
  await publishRepository({ 'a.txt': 'A' });
  await expect(CommunityCommit.open(repo, want, nothing)).rejects.toMatchObject({ message, retry });
  // The temporary folder has to go after a failure too.
  expect(await readdir(tmpdir())).toEqual([]);
});

test('says what to do when GitHub or git is out of reach', async () => {
  const { hub } = await publishRepository({ 'a.txt': 'A' });
  await hub.close();
  await expect(CommunityCommit.open('acme/tools', 'HEAD', nothing)).rejects.toMatchObject({
    message: 'GitHub could not be reached. Check your connection, then try again.',
    retry: true,
  });
  // Another computer is only ever asked with encryption.
  vi.stubEnv('ORVANTEEL_GITHUB_ORIGIN', 'http://github.invalid');
  await expect(CommunityCommit.open('acme/tools', 'HEAD', nothing)).rejects.toThrow('could not be reached');
  // The origin is still out of reach here, but git is needed for "init" before anything is
  // fetched, so its absence is what gets reported.
  vi.stubEnv('PATH', '/nowhere');
  await expect(CommunityCommit.open('acme/tools', 'HEAD', nothing)).rejects.toMatchObject({
    message: 'Git is needed to read plugins from GitHub. Install Git, then try again.',
    retry: true,
  });
});

test('a folder that lists itself without end is refused', async () => {
  const { sh } = await publishRepository({ 'a.txt': 'A' });
  // Each level is a folder with ten names for the same folder below. Nine levels need only nine
  // stored folders and one file, yet list 10^9 paths, so the fetch is small and the listing is
  // what has to be stopped.
  sh(`entry="100644 blob $(git rev-parse HEAD:a.txt)"
    for level in $(seq 9); do
      tree=$(for name in a b c d e f g h i j; do printf '%s\\t%s\\n' "$entry" $name; done | git mktree)
      entry="040000 tree $tree"
    done
    git push -q ../hub/acme/tools $(git commit-tree -m Bomb $tree):refs/heads/bomb`);
  const listing = CommunityCommit.open('acme/tools', 'bomb', commit => commit.tree(''));
  await expect(listing).rejects.toMatchObject({ message: 'This repository is too large.', retry: false });
});

test('a full disk is not taken for a bad connection', async () => {
  const { home } = await publishRepository({ 'a.txt': 'A' });
  // The real git is looked up before PATH changes, or the script would call itself.
  const git = execFileSync('which', ['git']).toString().trim();
  // Fails only for the fetch, with git's own words for a full disk, and hands everything else on.
  const script = `#!/bin/sh
    case "$*" in *fetch*) echo "fatal: write error: No space left on device" >&2; exit 128;; esac
    exec ${git} "$@"`;
  await writeFile(join(home, 'git'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
  await expect(CommunityCommit.open('acme/tools', 'HEAD', nothing)).rejects.toThrow('The disk is full.');
});

test('a plugin with too much in it is refused', async () => {
  // 33554433 is 32 * 1024 * 1024 + 1, one byte more than MAX_PACKAGE_BYTES; a file of exactly that
  // limit would pass.
  await publishRepository({}, 'head -c 33554433 /dev/zero > big; git add .; git commit -qm Big');
  const read = CommunityCommit.open('acme/tools', 'HEAD', async commit => {
    const { files } = (await commit.tree(''))!;
    return commit.read(files.map(file => file.sha));
  });
  await expect(read).rejects.toThrow('This plugin is too large.');
});
