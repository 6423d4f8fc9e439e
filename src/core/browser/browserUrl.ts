const MAX_LENGTH = 16_384;

/** The address as the built-in browser opens it; fails for one that it must not open. */
export function browserUrl(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_LENGTH) throw new Error('Provide a valid browser URL.');
  const { href, protocol, username, password } = new URL(value);
  if (href !== 'about:blank' && protocol !== 'http:' && protocol !== 'https:') {
    throw new Error('Browser navigation supports only HTTP, HTTPS, and about:blank.');
  }
  if (username || password) throw new Error('Browser URLs must not contain credentials.');
  return href;
}

export function isBrowserUrl(value: unknown): boolean {
  try {
    browserUrl(value);
    return true;
  } catch {
    return false;
  }
}
