import type { Off } from './off.ts';

/** Given to the bridge script, which runs at each load of the main frame, before any page
 *  script, in a context the page cannot reach. */
export interface BridgeContext {
  readonly platform: string; // "linux", "darwin", "win32"
  /** Rejects with "Error invoking remote method '<channel>': " + String(error). */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  post(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, fn: (...payload: any[]) => void): Off; // payload only, no event
  /** Read-only global. Values are copied; callbacks work; subscriptions return their Off,
   *  and getState/setState their value, SYNCHRONOUSLY. The page may call members only,
   *  never invoke(): it could otherwise forge the clicked path of readReferenceFile. */
  expose(name: 'orvanteelDesktop' | 'orvanteelHost', api: Record<string, unknown>): void;
}
