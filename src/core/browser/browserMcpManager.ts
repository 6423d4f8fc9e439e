/*
 * Adds the built-in browser to the MCP servers of a run. Requests that name the browser go to the
 * backend under the run's id, and the others go to the base class. Control begins in the
 * constructor and ends in `dispose`, so each manager has to be disposed.
 */
import { getDescriptorRoot, publishUnavailable } from '../mcp/descriptorFiles.ts';
import type { RunMcpManagerOptions } from '../mcp/mcpManager.ts';
import { ChatMcpManager } from '../plugins/servers/runMcpManager.ts';
import type { McpChatContext } from '../service/chatRequest.ts';
import { signalWithTimeout } from '../signalWithTimeout.ts';
import type { BrowserBackend, BrowserToolResult } from './browserBackend.ts';
import { BROWSER_SERVER, browserDescriptors } from './browserDescriptors.ts';
import { validateArguments } from './validateArguments.ts';

/** Longer than any browser operation may take, so that the operation's own words reach the agent. */
const LONGEST_CALL_MS = 25_000;

/** The MCP servers of one run, with the built-in browser as one more. */
export class DesktopBrowserMcpManager extends ChatMcpManager {
  readonly #browser: BrowserBackend;
  readonly #sessionId: string;
  readonly #workspaceRoot: string;

  constructor(browser: BrowserBackend, options: RunMcpManagerOptions) {
    // Reserves the name, so that a configured server can't take it, not even in other letter case.
    super(options, [BROWSER_SERVER]);
    this.#browser = browser;
    this.#sessionId = options.runId;
    this.#workspaceRoot = options.workspaceRoot;
    browser.control.begin(this.#sessionId);
  }

  override async prepareForChat(workspaceRoot: string): Promise<McpChatContext> {
    this.#checkWorkspace(workspaceRoot);
    // Only a failure to describe the browser is caught and turned into a substitute folder; a
    // failure of the configured servers still rejects.
    const [context, folderPath] = await Promise.all([
      super.prepareForChat(workspaceRoot),
      browserDescriptors
        .ensure(workspaceRoot)
        .catch(async ({ message }: Error) =>
          publishUnavailable(
            await getDescriptorRoot(workspaceRoot),
            BROWSER_SERVER,
            `The built-in browser can't be used, since its tools could not be described. Tell the user why: ${message}`,
          ),
        ),
    ]);
    // The base class may give no context; the browser is then the only server.
    return {
      descriptorRoot: context?.descriptorRoot ?? (await getDescriptorRoot(workspaceRoot)),
      servers: [...(context?.servers ?? []), { name: BROWSER_SERVER, folderPath }],
    };
  }

  override async callTool(
    workspaceRoot: string,
    serverName: string,
    toolName: string,
    args: Record<string, unknown>,
  ): Promise<unknown> {
    if (serverName !== BROWSER_SERVER) return super.callTool(workspaceRoot, serverName, toolName, args);
    this.#checkWorkspace(workspaceRoot);
    return this.#callBrowser(toolName, args);
  }

  override async listResources(workspaceRoot: string, serverName?: string): Promise<unknown[]> {
    // Without a server name the base class answers, and the browser adds nothing.
    if (serverName !== BROWSER_SERVER) return super.listResources(workspaceRoot, serverName);
    this.#checkWorkspace(workspaceRoot);
    return [];
  }

  override async readResource(workspaceRoot: string, serverName: string, uri: string): Promise<unknown> {
    if (serverName !== BROWSER_SERVER) return super.readResource(workspaceRoot, serverName, uri);
    throw new Error('The built-in browser does not expose MCP resources.');
  }

  override cancel(): void {
    super.cancel();
    this.#browser.cancel(this.#sessionId, 'Browser session ended.');
  }

  override async dispose(): Promise<void> {
    // Both failures are swallowed so that `end` is reached, and it comes last so that clean-up
    // still runs under the session's control.
    await super.dispose().catch(() => {});
    await this.#browser.waitForCleanup(this.#sessionId).catch(() => {});
    this.#browser.control.end(this.#sessionId);
  }

  /** Whatever fails gives the tab back to the user, a call that was never understood included. */
  async #callBrowser(toolName: string, args: Record<string, unknown>): Promise<BrowserToolResult> {
    // Aborts with the run or after 25 seconds, whichever comes first.
    const signal = signalWithTimeout(this.authenticationSignal, LONGEST_CALL_MS);
    try {
      validateArguments(toolName, args);
      return await this.#browser.run(this.#sessionId, toolName, args, signal);
    } catch (error) {
      this.#browser.releaseControl(this.#sessionId);
      // Tells a cancelled run from a failed call. The run's own signal isn't aborted by the
      // timeout, so a call that took too long becomes an `isError` result, while a cancellation
      // rejects.
      this.authenticationSignal.throwIfAborted();
      const text = (error as Error).message || 'Browser operation failed.';
      return { isError: true, content: [{ type: 'text', text }] };
    }
  }

  /**
   * Checks the abort first, so a cancelled run reports that whatever the workspace. In `callTool`
   * this runs outside the `try`, so a mismatch rejects and releases no control.
   */
  #checkWorkspace(workspaceRoot: string) {
    this.authenticationSignal.throwIfAborted();
    if (workspaceRoot !== this.#workspaceRoot) throw new Error('Browser MCP workspace mismatch.');
  }
}
