/** Given by the main process to the layer's script, around which it is wrapped. */
declare const layerStart: {
  readonly platform: string;
  /** Name of the global function that sends a text to the main process. */
  readonly binding: string;
  readonly runBridge: (context: import('../../protocol/bridge/bridgeContext.ts').BridgeContext) => void;
  /** Set by the script, for the main process: takes its texts, or the path where a long one waits, and hands over
   *  the page's long ones. */
  inbox?: import('./outbox.ts').Outbox & { receive(text: string): void; fetch(path: string): Promise<void> };
};
