import type { DesktopBootstrap, RepositoryGroup } from './backend.ts';
import type { ChatEvent } from './chatEvent.ts';
import type { ChatMode, DesktopSession } from './conversation.ts';
import type { Off } from './off.ts';

export interface StartChatInput {
  sessionId: string;
  /** Comes back in the events of this run. */
  requestId: string;
  text: string;
  model?: string;
  mode?: ChatMode;
}

/** The page's way to the main process: the global `orvanteelDesktop`. */
export interface OrvanteelDesktop {
  readonly platform: string;
  bootstrap(): Promise<DesktopBootstrap>;
  /** Asks for a folder; null when the user cancelled. */
  pickRepository(): Promise<RepositoryGroup | null>;
  createSession(input: { workspaceRoot: string }): Promise<DesktopSession>;
  startChat(input: StartChatInput): Promise<{ ok: true }>;
  cancelRun(sessionId: string): Promise<{ ok: boolean }>;
  onChatEvent(fn: (event: ChatEvent) => void): Off;
}
