/** The service asks for a tool to be run on this machine. */
export interface ToolRequest {
  toolId: string;
  tool: string;
  args: any;
  toolCallId: string;
  /** The arguments as the model wrote them. */
  toolCallArguments?: string;
  assistantText?: string;
  assistantTextStreamed: boolean;
  reasoningItems?: unknown[];
}

export type ToolResultEnvelope = { toolId: string; result: unknown } | { toolId: string; error: string };

/** A tool step that the service ran itself. */
export interface ToolActivity {
  toolCallId: string;
  tool: string;
  args: any;
  result: unknown;
  toolCallArguments?: string;
  assistantText?: string;
  assistantTextStreamed: boolean;
  reasoningItems?: unknown[];
}

/** How far the model has come with writing a file edit. */
export interface FileEditProgress {
  tool: string;
  label?: string;
  filePath?: string;
  receivedChars?: number;
  lines: any[];
}
