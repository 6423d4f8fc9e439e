/*
 * Runs packageGit against a real repository while the environment points git at that same
 * repository, then looks at both sides: the staging folder must have got the commit, and the
 * user's repository must be as it was.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { packageGit } from './packageGit.ts';

test("works in its own folder when the application was started from within a user's repository", async () => {
  const { home, root, sh } = await repositoryWith({ 'a.txt': 'A' });
  const staging = join(home, 'staging');
  await mkdir(staging);
  // Git would now refuse the bare staging folder, did runGitForBytes not pass
  // safe.bareRepository=all on the command line.
  sh('git config --global safe.bareRepository explicit');
  vi.stubEnv('GIT_DIR', join(root, '.git'));
  // Git fails on a count that is no number, so this shows that the variable isn't passed on.
  vi.stubEnv('GIT_CONFIG_COUNT', 'broken');
  vi.stubEnv('GIT_AUTHOR_NAME', 'Grace');
  await packageGit(staging, ['init', '--bare', '--quiet']);
  await packageGit(staging, ['fetch', '--quiet', root, 'main']);
  expect((await packageGit(staging, ['cat-file', 'blob', 'FETCH_HEAD:a.txt'])).toString()).toBe('A');
  // Variables that name no repository stay, as do those for a company's certificates.
  expect((await packageGit(staging, ['var', 'GIT_AUTHOR_IDENT'])).toString()).toMatch(/^Grace /);
  vi.unstubAllEnvs();
  // Had GIT_DIR been passed on, init and fetch would have worked in here, and the fetch would have
  // left its FETCH_HEAD.
  expect(sh('git config core.bare; ls .git')).toMatch(/^false\n(?![^]*FETCH_HEAD)/);
  await expect(packageGit(staging, ['cat-file', 'blob', 'nothing'])).rejects.toThrow(
    'Not a valid object name',
  );
});
