import type { Off } from '../values/off.ts';

/** What the bridge script gets. It runs before any script of the page, in a context that the page cannot reach. */
export interface BridgeContext {
  /** As Node.js calls it. */
  readonly platform: string;
  /** Rejects with "Error invoking remote method '<channel>': " and the error as text. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  post(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, fn: (...payload: any[]) => void): Off;
  /** Gives the page a global that it can't change. What goes in or out is copied, but for functions, which can be called. */
  expose(
    name: 'orvanteelDesktop' | 'orvanteelWindow' | 'orvanteelTexts' | 'orvanteelHost',
    api: Record<string, unknown>,
  ): void;
}
