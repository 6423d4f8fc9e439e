import type { McpManager, McpServices } from '../mcp/mcpManager.ts';
import type { PluginServices } from '../plugins/pluginServices.ts';

type OwnServers = Parameters<McpServices['createManager']>[0];
/** By its name, a server of a plugin. The managers of the user's own know none. */
type PluginServer = Pick<OwnServers, 'serverEnabled'> & { pluginServer: string };

interface ProjectManager {
  workspaceRoot: string;
  manager: McpManager;
  /** Those that it still has to answer, also when nobody waits for the answer any more. */
  questions: number;
  ended?: Promise<void>;
}

/**
 * The MCP managers that answer the settings, one for each project and server of a plugin as long as it is needed. Some servers are installed by their
 * first start, which must not be cut off: whoever asks next joins those that are starting.
 */
export class ProjectManagers {
  readonly #mcp: McpServices;
  readonly #plugins: Pick<PluginServices, 'createConnectionManager'>;
  readonly #managers = new Map<string, ProjectManager>();
  /** What this one finds out is still to be told to the Settings screen. */
  #awaited: ProjectManager | undefined;

  constructor(mcp: McpServices, plugins: Pick<PluginServices, 'createConnectionManager'>) {
    this.#mcp = mcp;
    this.#plugins = plugins;
  }

  /** With `isAwaited` it stays until `endWait`, whatever becomes of the question. */
  async ask<Answer>(
    workspaceRoot: string,
    { serverEnabled, ...options }: OwnServers | PluginServer,
    question: (manager: McpManager) => Promise<Answer>,
    isAwaited = false,
  ): Promise<Answer> {
    const key = JSON.stringify([workspaceRoot, options]);
    let project = this.#managers.get(key);
    // Some servers can't run twice.
    for (; project?.ended; project = this.#managers.get(key)) await project.ended;
    if (!project) {
      const manager = this.#createManager({ serverEnabled, ...options });
      project = { workspaceRoot, manager, questions: 0 };
      this.#managers.set(key, project);
    }
    // What the user switches off ends for all projects.
    for (const { manager } of this.#managers.values()) manager.setServerEnabled(serverEnabled);
    project.questions += 1;
    if (isAwaited && this.#awaited !== project) {
      this.endWait();
      this.#awaited = project;
    }
    try {
      return await question(project.manager);
    } finally {
      project.questions -= 1;
      this.#endUnneeded();
    }
  }

  /** Servers that have gone, such as those of a plugin that was disabled, end although they are still being tried. */
  endRemovedServers(): void {
    for (const { workspaceRoot, manager } of this.#managers.values()) {
      // Whatever is asked, it first looks which servers there are.
      manager.getStatus(workspaceRoot, { servers: [] }).catch(() => {});
    }
  }

  /** The Settings screen has been told, or nobody can tell it. */
  endWait(): void {
    this.#awaited = undefined;
    this.#endUnneeded();
  }

  #createManager(options: OwnServers | PluginServer): McpManager {
    if (!('pluginServer' in options)) return this.#mcp.createManager(options);
    const { pluginServer, serverEnabled } = options;
    return this.#plugins.createConnectionManager(pluginServer, { serverEnabled });
  }

  #endUnneeded() {
    for (const [key, project] of this.#managers) {
      if (project.questions > 0 || project === this.#awaited || project.ended) continue;
      project.ended = project.manager
        .dispose()
        .catch(() => {})
        .finally(() => this.#managers.delete(key));
    }
  }
}
