import { resolve } from 'node:path';

/** The credential of every server that is signed in, by its session key: a plain access token or a grant string.
 *  All managers of the process share it, so a sign-in made through one of them serves the others. */
export const desktopMcpSessionTokens = new Map<string, string>();

/** Session keys of the servers that wait for a sign-in. */
export const desktopMcpAuthChallenges = new Set<string>();

/** What a manager does when the sign-in of one of its servers is forgotten. */
interface SignInHolder {
  dropSignIn(sourcePath: string, serverName: string): Promise<void>;
}

/** What belongs to one map of tokens: who uses it, and which servers have been forgotten when. */
class SharedSignIns {
  readonly holders = new Set<SignInHolder>();
  forgetCount = 0;
  readonly #forgotten = new Map<string, number>();

  noteForgotten(sourcePath: string, serverName: string) {
    this.#forgotten.set(JSON.stringify([sourcePath, serverName]), ++this.forgetCount);
  }

  /** A sign-in that was read from the store before must not be used then. */
  isForgottenSince(count: number, sourcePath: string, serverName: string): boolean {
    return (this.#forgotten.get(JSON.stringify([resolve(sourcePath), serverName])) ?? 0) > count;
  }
}

const sharedSignIns = new WeakMap<Map<string, string>, SharedSignIns>();

export function sharedSignInsOf(tokens: Map<string, string>): SharedSignIns {
  let shared = sharedSignIns.get(tokens);
  if (!shared) sharedSignIns.set(tokens, (shared = new SharedSignIns()));
  return shared;
}

/**
 * Drops the sign-ins of one server of one file from everything that runs. Unless the server is removed, it waits for a
 * new one. The saved sign-in is deleted by the caller, beforehand.
 */
export async function forgetSession(
  tokens: Map<string, string>,
  challenges: Set<string>,
  sourcePath: string,
  serverName: string,
  isRemoved: boolean,
): Promise<void> {
  const path = resolve(sourcePath);
  const shared = sharedSignInsOf(tokens);
  shared.noteForgotten(path, serverName);
  for (const key of new Set([...tokens.keys(), ...challenges])) {
    const [, keyPath, keyName] = JSON.parse(key) as string[];
    if (keyPath !== path || keyName !== serverName) continue;
    tokens.delete(key);
    if (isRemoved) challenges.delete(key);
    else challenges.add(key);
  }
  await Promise.all([...shared.holders].map(holder => holder.dropSignIn(path, serverName)));
}
