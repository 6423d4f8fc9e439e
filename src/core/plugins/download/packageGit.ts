import { lookingEnvironment } from '../../environment.ts';
import { GitCommandError, runGitForBytes, type GitOptions } from './gitForBytes.ts';
import { git } from './isolatedGit.ts';

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

/**
 * Runs git on the package of a reviewed plugin, in a folder of ours. The user's settings hold, but not the variables
 * that name a repository: they would lead git out of the folder, into the user's own work.
 */
export async function packageGit(
  folder: string,
  args: string[],
  { input, cap = MAX_OUTPUT_BYTES }: GitOptions = {},
): Promise<Buffer> {
  const ofRepository = (await git(folder, ['rev-parse', '--local-env-vars'])).toString().split(/\s+/);
  const inherited = Object.entries(lookingEnvironment()).filter(
    ([name]) => !ofRepository.includes(name.toUpperCase()),
  );
  const env = { ...Object.fromEntries(inherited), GIT_TERMINAL_PROMPT: '0' };
  const { output, code, stderr } = await runGitForBytes(folder, args, env, { input, cap });
  if (!output) throw new GitCommandError(args, code, stderr);
  return output;
}
