/*
 * Narrows unknown values to the shapes that a policy may hold, and writes an accepted redirect out
 * as a URI.
 */
import { hasSubstitution } from '../../../protocol/values/enteredText.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type { LoopbackRedirect } from './oauthCallback.ts';

// What the sign-in policies of a plugin's catalogue entry are made of.

export function isBoundedText(value: unknown, longest: number): value is string {
  return (
    typeof value === 'string' &&
    value.length > 0 &&
    value.length <= longest &&
    value === value.trim() &&
    !hasSubstitution(value)
  );
}

/**
 * `a_b-1` passes; `-a`, `A` and the empty string do not.
 */
export function isSlug(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9_-]*$/.test(value);
}

export function isLoopbackRedirect(value: unknown): value is LoopbackRedirect {
  return (
    hasExactKeys(value, ['hostname', 'port', 'pathname']) &&
    ['127.0.0.1', 'localhost'].includes(value.hostname) &&
    Number.isInteger(value.port) &&
    value.port >= 1 &&
    value.port <= 65535 &&
    ['/mcp/callback', '/', '/oauth/callback'].includes(value.pathname)
  );
}

export function loopbackUri({ hostname, port, pathname }: LoopbackRedirect): string {
  return `http://${hostname}:${port}${pathname}`;
}

export function hasExactKeys(value: unknown, keys: string[]): value is Record<string, any> {
  // As long as `keys` has no duplicates, equal counts leave no room for an extra member.
  return (
    isObject(value) &&
    Object.keys(value).length === keys.length &&
    keys.every(key => Object.hasOwn(value, key))
  );
}
