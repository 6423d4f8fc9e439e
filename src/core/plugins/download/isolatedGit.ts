import { lookingEnvironment } from '../../environment.ts';
import { normalizeBaseUrl } from '../../service/baseUrl.ts';
import { COULD_NOT_REACH, CommunityPluginError, NO_LONGER_THERE } from './communityPluginError.ts';
import { GitCommandError, runGitForBytes, type GitOptions } from './gitForBytes.ts';

/** Where public repositories are read from. The environment can name a stand-in. */
export function gitHubOrigin(): string {
  return normalizeBaseUrl(process.env.ORVANTEEL_GITHUB_ORIGIN?.trim() || 'https://github.com');
}

/**
 * Runs git in a folder of our own, on repositories that nobody has checked yet: without the user's settings, sign-ins
 * and hooks, and without ever asking. Answers what it wrote.
 */
export async function git(folder: string, args: string[], options: GitOptions = {}): Promise<Buffer> {
  const { online = false } = options;
  const origin = gitHubOrigin();
  const fixed = [
    'credential.helper=',
    'http.extraHeader=',
    `http.${origin}/.extraHeader=`,
    'core.hooksPath=/dev/null',
  ];
  const { output, code, stderr, killedFor } = await runGitForBytes(
    folder,
    [...fixed.flatMap(setting => ['-c', setting]), ...args],
    environment(folder, online ? allowedProtocols(origin) : 'none'),
    options,
  );
  if (output) return output;
  if (killedFor === 'size' || killedFor === 'output')
    throw new CommunityPluginError('This repository is too large.');
  throw online ? explainFailure(stderr, killedFor === 'time') : new GitCommandError(args, code, stderr);
}

function environment(folder: string, protocols: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(lookingEnvironment()).filter(([name]) => !/^GIT_/i.test(name));
  return {
    ...Object.fromEntries(inherited),
    HOME: folder,
    // On Windows, the certificates are named there.
    ...(process.platform !== 'win32' && { GIT_CONFIG_NOSYSTEM: '1' }),
    // The reasons for a failure are told apart by their English words.
    LC_ALL: 'C',
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_ALLOW_PROTOCOL: protocols,
  };
}

/** Only a stand-in on this computer may do without encryption. */
function allowedProtocols(origin: string): string {
  const { protocol, hostname } = new URL(origin);
  const isLocal = ['127.0.0.1', '[::1]', 'localhost'].includes(hostname);
  return protocol === 'http:' && isLocal ? 'https:http' : 'https';
}

function explainFailure(stderr: string, isTimeout: boolean): CommunityPluginError {
  if (
    /could not read username|authentication failed|repository not found|does not appear to be a git repository/i.test(
      stderr,
    )
  ) {
    return new CommunityPluginError('No public GitHub repository with this name was found.');
  }
  if (/couldn't find remote ref|not our ref|invalid refspec/i.test(stderr)) {
    return new CommunityPluginError(NO_LONGER_THERE);
  }
  if (/unknown option|unrecognized argument/i.test(stderr)) {
    return new CommunityPluginError('This version of Git is too old. Update Git, then try again.', true);
  }
  if (/no space left on device|disk quota exceeded/i.test(stderr)) {
    return new CommunityPluginError('The disk is full. Free some space and try again.', true);
  }
  if (isTimeout) return new CommunityPluginError('GitHub took too long to answer. Try again.', true);
  return new CommunityPluginError(COULD_NOT_REACH, true);
}
