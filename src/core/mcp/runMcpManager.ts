/*
 * Gives a run its own MCP manager on top of the desktop one, with a single abort controller behind
 * whatever may wait. Preparing for a chat and asking for approval both watch its signal, and the
 * base class gets it through a getter. Cancelling fires it for good, so a cancelled manager cannot
 * be used for another run.
 */
import { setMaxListeners } from 'node:events';
import type { ToolRequest } from '../../protocol/toolCalls.ts';
import type { McpChatContext } from '../service/chatRequest.ts';
import { untilAborted } from '../service/requests.ts';
import { DesktopMcpManager } from './desktopMcpManager.ts';
import type { RunMcpManager, RunMcpManagerOptions } from './mcpManager.ts';
import type { ApprovalForm } from './projectApprovals.ts';

/** The MCP servers of one run. */
export class ChatMcpManager extends DesktopMcpManager implements RunMcpManager {
  readonly #options: RunMcpManagerOptions;
  readonly #stop = new AbortController();
  readonly authenticationSignal = this.#stop.signal;
  /** There are no servers of Google's yet. */
  readonly orvanteelGoogleRead = false;

  constructor(options: RunMcpManagerOptions) {
    const { workspaceTrusted, projectRoot, serverEnabled, configPathOverride } = options;
    super({ workspaceTrusted, projectRoot, serverEnabled, configPathOverride });
    this.#options = options;
    // Each server that is being asked something listens.
    setMaxListeners(0, this.#stop.signal);
  }

  /** A run that was stopped doesn't wait for slow servers. */
  override prepareForChat(workspaceRoot: string): Promise<McpChatContext | null> {
    return untilAborted(super.prepareForChat(workspaceRoot, true), this.#stop.signal);
  }

  googleRefusal(_serverName: string): undefined {}

  refuse(_request: ToolRequest): undefined {}

  redirect(request: ToolRequest): ToolRequest {
    return request;
  }

  cancel(): void {
    this.#stop.abort(new Error('Browser session ended.'));
  }

  override async dispose(): Promise<void> {
    // Lets go of those who wait before the base class cleans up. Aborting a second time does
    // nothing, so an earlier cancel does no harm.
    this.cancel();
    await super.dispose();
  }

  protected override get stopSignal(): AbortSignal {
    return this.#stop.signal;
  }

  protected override async approveProjectServers(form: ApprovalForm): Promise<boolean | undefined> {
    const { canAskUser, googleApproval } = this.#options;
    // Undefined means that nobody answered, which differs from a refusal, false.
    if (!canAskUser()) return undefined;
    // The answer is an index into the labels: with "Start" first, 0 gives true and 1 gives false.
    // No choice becomes -1, which has no label and so gives false, unless the run was stopped
    // meanwhile.
    const chosen = await googleApproval.choose(form, this.#stop.signal);
    return this.#stop.signal.aborted ? undefined : form.labels[chosen ?? -1] === 'Start';
  }
}
