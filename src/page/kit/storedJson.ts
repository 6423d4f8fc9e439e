/** What was stored as JSON. Anything unreadable counts as nothing stored. */
export function storedJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}
