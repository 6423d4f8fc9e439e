import type { Off } from '../../../protocol/values/off.ts';

/** What a row, a field or a card asks of the window around it. */
export type PageAction =
  | { type: 'openFile'; path: string }
  | { type: 'openCommand'; slug: string }
  | { type: 'openSkill'; id: unknown }
  | { type: 'openSettings'; tab: string }
  | { type: 'refreshCommands' | 'signIn' | 'openBilling' | 'openPricing' }
  | {
      type: 'terminalCommandResponse' | 'mcpToolResponse';
      id: string | undefined;
      sessionId: string;
      decision: 'allow' | 'reject';
    }
  | { type: 'terminalCommandAllowList'; id: string | undefined; sessionId: string; command: string }
  | { type: 'mcpToolAllowSession'; id: string | undefined; sessionId: string };

let handler: ((action: PageAction) => void) | undefined;

/**
 * Has it done at once. The way through the main process, from where every message comes back, takes a while when a reply
 * streams in; it is left for a page that has no window around it.
 */
export function carryOut(action: PageAction): void {
  if (handler) handler(action);
  else orvanteelHost.postMessage(action);
}

export function handlePageActions(handle: (action: PageAction) => void): Off {
  handler = handle;
  return () => {
    if (handler === handle) handler = undefined;
  };
}
