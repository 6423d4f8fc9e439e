import {
  findLatestTurn,
  type CanonicalMessage,
  type InlineImage,
} from '../../../protocol/conversation/messages.ts';
import {
  normalizeToolName,
  type ToolRequest,
  type ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { isObject, trimmedText } from '../../../protocol/values/values.ts';

// Tool calls that the service will not send back are put into the history here, in the service's own form.

export function buildRecoveredToolResultMessage(
  request: ToolRequest,
  envelope: ToolResultEnvelope,
): CanonicalMessage {
  let payload: unknown = 'error' in envelope ? { error: envelope.error } : (envelope.result ?? {});
  let images: InlineImage[] = [];
  // Pictures travel beside the text: inside it the model would read their bytes as words.
  if (normalizeToolName(request.tool) === 'read_file' && !('error' in envelope) && isObject(payload)) {
    const { images: read, ...rest } = payload;
    if (Array.isArray(read)) {
      payload = rest;
      images = read;
    }
  }
  return {
    role: 'tool',
    text: JSON.stringify(payload),
    toolCallId: request.toolCallId,
    toolName: request.tool,
    ...(images.length > 0 && { images }),
  };
}

/** The messages with the result behind them, and the call before it unless they have it already. */
export function appendToolHistoryMessage(
  messages: CanonicalMessage[],
  request: ToolRequest,
  result: CanonicalMessage,
): CanonicalMessage[] {
  const id = trimmedText(request.toolCallId);
  const isKnown = messages
    .slice(findLatestTurn(messages))
    .some(({ toolCalls }) => Array.isArray(toolCalls) && toolCalls.some(call => call?.id === id));
  if (!id || isKnown) return [...messages, result];
  const call: CanonicalMessage = {
    role: 'assistant',
    text: request.assistantText ?? '',
    toolCalls: [
      {
        id,
        type: 'function',
        function: { name: request.tool, arguments: JSON.stringify(request.args ?? {}) },
      },
    ],
  };
  return [...messages, call, result];
}
