import { isObject, objectsIn, textOf } from '../../../protocol/values/values.ts';

const PREVIEW_LENGTH = 6000;

interface ResultImage {
  /** May be empty. */
  path: string;
  /** Where the picture itself is. */
  source: string;
}

/** What a value looks like to its reader; empty when there is nothing to see. */
export function formatPreviewText(value: unknown, maxLength = PREVIEW_LENGTH): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'object' && Object.keys(value).length === 0) return '';
  const text = typeof value === 'string' ? value : asJson(value);
  return text.length > maxLength ? `${text.slice(0, maxLength)}\n...truncated` : text;
}

/** Each picture once, though a result may name it both as content and as a saved file. */
export function mcpResultImages(result: unknown): ResultImage[] {
  if (!isObject(result)) return [];
  const images = new Map<string, { path: string; preview: string }>();
  const add = (path: string, preview: string) => {
    const key = path || preview;
    if (!key) return;
    const known = images.get(key);
    if (!known) images.set(key, { path, preview });
    else known.preview ||= preview;
  };
  for (const entry of objectsIn(result.content ?? result.contents))
    if (entry.type === 'image') add(textOf(entry.filePath), textOf(entry.previewUri));
  for (const entry of objectsIn(result.savedFiles))
    if (textOf(entry.mimeType).startsWith('image/')) add(savedPath(entry), textOf(entry.previewUri));
  return [...images.values()].map(({ path, preview }) => ({ path, source: preview || path }));
}

export function mcpResultFiles(result: unknown): string[] {
  if (!isObject(result)) return [];
  return [...new Set(objectsIn(result.savedFiles).map(savedPath).filter(Boolean))];
}

function savedPath(entry: Record<string, unknown>) {
  return textOf(entry.path) || textOf(entry.filePath);
}

function asJson(value: unknown) {
  try {
    // Previews are the page's own addition, and longer than all the rest.
    const shown = (key: string, part: unknown) => (key === 'previewUri' ? undefined : part);
    return JSON.stringify(value, shown, 2) ?? String(value);
  } catch {
    return String(value);
  }
}
