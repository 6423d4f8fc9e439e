import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** Git's own words for it, in any language. */
export const NO_PASSWORD = /terminal prompts disabled/;

/**
 * What keeps git and ssh from asking in a terminal, where nobody would answer. Who has set up a window for questions, a store
 * for passwords or an ssh of their own, goes on using that.
 */
export async function neverAsking(program: string, folder: string): Promise<NodeJS.ProcessEnv> {
  const { GIT_SSH_COMMAND, GIT_SSH, SSH_ASKPASS } = process.env;
  const ownCommand = GIT_SSH_COMMAND || (await configuredSsh(program, folder));
  const command = ownCommand || (GIT_SSH ? '' : 'ssh');
  // Others may not know the option.
  const isSsh = /(^|[\s/\\])ssh(\.exe)?["']?(\s|$)/i.test(command);
  return {
    GIT_TERMINAL_PROMPT: '0',
    // In a terminal of its own, ssh asks there only when there is no window for it.
    ...(isSsh && !SSH_ASKPASS && { GIT_SSH_COMMAND: `${command} -o BatchMode=yes` }),
  };
}

async function configuredSsh(program: string, folder: string): Promise<string> {
  try {
    const args = ['config', '--get', 'core.sshCommand'];
    return (await promisify(execFile)(program, args, { cwd: folder, windowsHide: true })).stdout.trim();
  } catch {
    // There is none, or git will say what is wrong.
    return '';
  }
}

/** What git notes of its own steps, to tell a remote that doesn't answer from hooks, sign-ins and transfers that take long. */
export class SyncSteps {
  readonly #folder: string;

  private constructor(folder: string) {
    this.#folder = folder;
  }

  static async open(): Promise<SyncSteps> {
    return new SyncSteps(await mkdtemp(join(tmpdir(), 'orvanteel-git-')));
  }

  get #path() {
    return join(this.#folder, 'steps');
  }

  get env(): NodeJS.ProcessEnv {
    return { GIT_TRACE2_PERF: process.env.GIT_TRACE2_PERF || this.#path };
  }

  /** False also when that can't be known. */
  async isWaitingForFirstAnswer(): Promise<boolean> {
    const steps = await readFile(this.#path, 'utf8').catch(() => '');
    const asked = steps.search(/\| d0 .*\| region_enter .*label:(get_refs_list|remote_refs)/);
    const answers =
      /negotiated-version|region_leave .*label:(get_refs_list|remote_refs)|credential|(Username|Password) for|class:remote-(?!https?\b)/;
    // The window in which ssh asks isn't seen here.
    const mayAsk = Boolean(process.env.SSH_ASKPASS) && steps.includes('class:transport/ssh');
    return asked >= 0 && !mayAsk && !answers.test(steps.slice(asked));
  }

  async close() {
    await rm(this.#folder, { recursive: true, force: true });
  }
}
