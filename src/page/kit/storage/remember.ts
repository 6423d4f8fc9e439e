/**
 * Stores it in the browser for the next start; null takes it away. The storage can be full, which must not keep anybody
 * from going on: until the window closes, all that is remembered here still holds.
 */
export function remember(
  storage: Pick<Storage, 'setItem' | 'removeItem'>,
  key: string,
  value: string | null,
) {
  try {
    if (value === null) storage.removeItem(key);
    else storage.setItem(key, value);
  } catch (error) {
    console.warn(`[Desktop] Could not remember ${key}:`, error);
  }
}
