import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { repositoryWith } from './gitRepository.ts';
import { startGitHub } from './service/gitHub.ts';

/** A repository that the application finds as "acme/tools"; the script runs before it is published. */
export async function publishRepository(files: Record<string, string>, script = '') {
  const { home, root, sh } = await repositoryWith(files);
  sh(`${script}\ngit clone -q --bare . ../hub/acme/tools`);
  const hub = await startGitHub(join(home, 'hub'));
  onTestFinished(() => hub.close());
  vi.stubEnv('ORVANTEEL_GITHUB_ORIGIN', hub.url);
  // What is left of an opened commit would lie there.
  await mkdir(join(home, 'tmp'));
  vi.stubEnv('TMPDIR', join(home, 'tmp'));
  return { home, root, sh, hub };
}
