import type { GuestPage } from '../../protocol/browser/guestPage.ts';

export type DebuggerDomain = 'Runtime' | 'Performance' | 'Page' | 'DOM' | 'CSS';

export interface EmulatedMedia {
  media: string;
  features: { name: string; value: string }[];
}

export interface PreloadScript {
  source: string;
  origins: string[];
}

/** The debugger of a guest page, for the length of one call. */
export interface DebuggerHandle {
  readonly guest: GuestPage;
  /** What the call sets up stays after it, until the conversation loses control. */
  readonly persist: boolean;
  readonly generation: number;
  /** Grows with every new document of the page. */
  readonly documentGeneration: number;
  /** Fails when the call was stopped or the page isn't its own any more. */
  assertCurrent(): void;
  /** Fails as `assertCurrent` does, before and after the command. */
  send(method: string, params?: object): Promise<any>;
  enable(domain: DebuggerDomain): Promise<void>;
  waitForPageLoad(signal: AbortSignal): Promise<void>;
  /** Makes a DOM node known to the agent, under the name that it answers. */
  rememberNode(nodeId: number): string;
  parseNodeId(value: unknown): number;
  invalidateDocument(): void;
  /** The answer to `DOM.getDocument`, which is sent once for each document: sending it again would end all node ids. */
  rootNode(): Promise<any>;
  /** By the id that the agent was given. */
  readonly scripts: ReadonlyMap<string, PreloadScript>;
  /** In every document from now on, those of other origins' frames included. */
  addPreloadScript(scriptId: string, script: PreloadScript & { runImmediately?: boolean }): Promise<void>;
  removePreloadScript(scriptId: string): Promise<void>;
  /** Addresses by the protocol's id. */
  readonly styleSheets: ReadonlyMap<string, string>;
  media: EmulatedMedia | undefined;
}
