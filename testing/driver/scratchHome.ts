import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { useOwnTemporaryFolder } from '../temporaryFolder.ts';

/** A home folder of its own for one application, so that nothing of the real user is read or changed. */
export async function createScratchHome() {
  return mkdtemp(join(useOwnTemporaryFolder(), 'home-'));
}

/** A program that has just ended may still be writing its last file there. */
export const deleteFolder = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });

/** The variables that make a process live in `home`, with the folders that they name. */
export async function environmentOfHome(home: string): Promise<NodeJS.ProcessEnv> {
  const inHome = (...names: string[]) => join(home, ...names);
  await Promise.all(
    [inHome('.config'), inHome('.local', 'share'), inHome('.cache'), inHome('tmp')].map(folder =>
      mkdir(folder, { recursive: true }),
    ),
  );
  const identity =
    '[user]\n\tname = Robin Example\n\temail = robin@example.com\n[init]\n\tdefaultBranch = main\n';
  await writeFile(inHome('.gitconfig'), identity, { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  return {
    HOME: home,
    USERPROFILE: home,
    APPDATA: inHome('.config'),
    LOCALAPPDATA: inHome('.local', 'share'),
    XDG_CONFIG_HOME: inHome('.config'),
    XDG_DATA_HOME: inHome('.local', 'share'),
    XDG_STATE_HOME: inHome('.local', 'state'),
    XDG_CACHE_HOME: inHome('.cache'),
    TMPDIR: inHome('tmp'),
    GIT_CONFIG_NOSYSTEM: '1',
    // Tests write its commands, and another one may be this computer's.
    SHELL: '/bin/bash',
    ORVANTEEL_DESKTOP_USER_DATA_DIR: inHome('user-data'),
  };
}

/** What the surrounding shell or test runner set for itself would change how the application behaves. */
export function withoutOwnSettings(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const foreign =
    /^(ORVANTEEL_(?!CHROMIUM$)|GIT_|XDG_|npm_|VITE|NODE_|FORCE_COLOR|NO_COLOR|TEST$|DEV$|PROD$|MODE$|SSR$|BASE_URL$)/;
  return Object.fromEntries(Object.entries(env).filter(([name]) => !foreign.test(name)));
}
