import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { isImageBlobReference } from '../../storage/conversations/imageBlobs.ts';

export interface DashboardMessage {
  /** The same for every delivery of one message; undefined when the dashboard gave none. */
  id?: unknown;
  text: string;
  images?: InlineImage[];
  /** The model to answer with. */
  modelOverride?: string;
}

export interface DashboardPromptResponse {
  promptId: string;
  /** As the dashboard sent it. */
  response: any;
}

export interface DashboardConfigChange {
  model?: string;
  mode?: string;
}

/** What the dashboard asks for. */
export type DashboardFrame =
  | { type: 'message'; payload: DashboardMessage }
  | { type: 'prompt_response'; payload: DashboardPromptResponse }
  | { type: 'config_change'; payload: DashboardConfigChange }
  | { type: 'cancel' };

/** Undefined for whatever this application can't act on. */
export function parseDashboardFrame(text: string): DashboardFrame | undefined {
  const frame = parseObject(text);
  const payload = Object(frame?.payload);
  switch (frame?.type) {
    case 'message': {
      if (typeof payload.text !== 'string') return undefined;
      // Stored pictures are none of the dashboard's.
      const images = Array.isArray(payload.images)
        ? payload.images.filter((image: unknown) => !isImageBlobReference(image))
        : undefined;
      const modelOverride = textOf(payload.modelOverride);
      return { type: 'message', payload: { id: payload.id, text: payload.text, images, modelOverride } };
    }
    case 'prompt_response': {
      const { promptId, response } = payload;
      return typeof promptId === 'string'
        ? { type: 'prompt_response', payload: { promptId, response } }
        : undefined;
    }
    case 'config_change': {
      const [model, mode] = [textOf(payload.model), textOf(payload.mode)];
      return model || mode ? { type: 'config_change', payload: { model, mode } } : undefined;
    }
    case 'cancel':
      return { type: 'cancel' };
    default:
      return undefined;
  }
}

function parseObject(text: string): any {
  try {
    const value = JSON.parse(text);
    return Object(value) === value ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Undefined for an empty text as well. */
const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
