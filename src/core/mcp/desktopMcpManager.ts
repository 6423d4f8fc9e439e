import { CliMcpManager, type McpManagerOptions } from './cliMcpManager.ts';
import { desktopCredentials } from './desktopCredentials.ts';
import type { ConfiguredServer } from './serverConfig.ts';
import { desktopMcpAuthChallenges, desktopMcpSessionTokens } from './sessionTokens.ts';

/** Shares its sign-ins with all others of the process, and saves those that don't come from a project's own file. */
export class DesktopMcpManager extends CliMcpManager {
  constructor(options: Omit<McpManagerOptions, 'sessionTokens' | 'authChallenges'>) {
    super({
      ...options,
      sessionTokens: desktopMcpSessionTokens,
      authChallenges: desktopMcpAuthChallenges,
    });
  }

  protected override credentialsFor({ source }: ConfiguredServer) {
    return source === 'project' ? undefined : desktopCredentials();
  }
}
