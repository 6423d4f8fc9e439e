// Reading values whose type nobody has checked yet, and shaping texts.

export function isObject(value: unknown): value is Record<string, any> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** The objects in a list; none for anything but a list. */
export function objectsIn(list: unknown): Record<string, any>[] {
  return Array.isArray(list) ? list.filter(isObject) : [];
}

/** Empty for anything but text. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Empty for anything but text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** A path as it was given, since a name may begin or end with a blank; empty for anything that names none. */
export function pathOf(value: unknown): string {
  return trimmedText(value) && (value as string);
}

/** For a switch as models set it: some write "false" as a text. */
export function isOn(value: unknown): boolean {
  return Boolean(value) && value !== 'false';
}

export function onOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** At most this many UTF-16 units. A character of two units that doesn't fit goes as a whole. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');
}

/** For people to read: one that doesn't fit says so at its end. */
export function shortened(text: string, length: number): string {
  return text.length <= length ? text : `${cutText(text, length - 1).trimEnd()}…`;
}

/** At most this many UTF-16 units from the end, never half a character. */
export function cutTextStart(text: string, length: number): string {
  return text.length <= length ? text : text.slice(text.length - length).replace(/^[\uDC00-\uDFFF]/, '');
}

const htmlEntities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, character => htmlEntities[character]!);
}

/** Undefined for anything but the JSON text of an object. */
export function parseJsonObject(text: unknown): Record<string, any> | undefined {
  try {
    const value: unknown = typeof text === 'string' ? JSON.parse(text) : undefined;
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
