import { resolve } from 'node:path';
import { getCredentialStore } from '../../storage/credentials/credentials.ts';
import { queuedCredential } from '../../storage/credentials/credentialQueue.ts';
import { desktopCredentials, keepStored, writeInTurn } from './desktopCredentials.ts';
import { RENEWAL_NOT_SAVED } from './grantRenewal.ts';
import {
  byoGrantId,
  googleGrantId,
  grantIdOf,
  latestGrants,
  publicGrantId,
  refreshTokenOf,
} from './grants.ts';
import { mcpCredentialName } from './savedCredentialName.ts';
import { desktopMcpAuthChallenges, desktopMcpSessionTokens, forgetSession } from './sessionTokens.ts';

type GrantKind = keyof typeof latestGrants;

const grantId: Record<GrantKind, (credential: string) => string | undefined> = {
  google: googleGrantId,
  byo: byoGrantId,
  public: publicGrantId,
};

/** A renewed grant takes the place of the older one wherever that is held: the older one may not work any more. */
export async function publishGrant(kind: GrantKind, next: string): Promise<void> {
  const idOf = grantId[kind];
  const id = idOf(next);
  const holdsSecret = kind === 'byo' && next.includes('client_secret');
  if (id && !holdsSecret) await replaceGrant(next, held => idOf(held) === id);
}

/** The same for what was renewed before its sign-in was finished, and so was known to nobody yet. */
export async function syncGrants(kind: GrantKind): Promise<void> {
  for (const held of new Set(desktopMcpSessionTokens.values())) {
    const latest = latestGrants[kind].get(grantId[kind](held) ?? '');
    if (!latest || latest === held) continue;
    await publishGrant(kind, latest).catch(error => {
      // It works until the application quits, and whoever has just signed in may have had nothing to do with it.
      console.warn('[Desktop] Could not save a renewed sign-in:', error);
    });
  }
}

/** What another process of the user's has made of the grant since: the refresh token from before would end the sign-in. */
export async function takeSavedGrant(id: string, latest: Map<string, string>): Promise<void> {
  const store = desktopCredentials();
  for (const [key, held] of desktopMcpSessionTokens) {
    if (grantIdOf(held) !== id) continue;
    const name = mcpCredentialName(key);
    const saved = (await store.has(name)) && (await store.read(name).catch(() => undefined));
    if (typeof saved !== 'string' || grantIdOf(saved) !== id) continue;
    // The user may have signed out meanwhile.
    const isHeld = desktopMcpSessionTokens.get(key) === held;
    if (!isHeld || refreshTokenOf(saved) === refreshTokenOf(held)) continue;
    desktopMcpSessionTokens.set(key, saved);
    latest.set(id, saved);
  }
}

/** Hands the grant to every server whose credential `matches`, and saves it. */
async function replaceGrant(next: string, matches: (credential: string) => boolean): Promise<void> {
  const keys = [...desktopMcpSessionTokens].filter(([, held]) => matches(held)).map(([key]) => key);
  for (const key of keys) desktopMcpSessionTokens.set(key, next);
  await saveRenewedGrant(keys, next);
}

/** The keys are session keys. */
async function saveRenewedGrant(keys: string[], next: string): Promise<void> {
  const saved = await Promise.allSettled(keys.map(key => saveForServer(key, next)));
  const failed = saved.find(result => result.status === 'rejected');
  if (failed) throw new Error(RENEWAL_NOT_SAVED, { cause: failed.reason });
}

/** Servers whose sign-in is being forgotten: nothing may be saved for them any more. */
const leavingServers = new Set<string>();

/**
 * Drops the server's sign-in from everything that runs, after `deleteSaved` has deleted what is stored of it. That may
 * fail: the sign-in is dropped all the same, and the failure is told afterwards.
 */
export async function forgetSavedSession(
  sourcePath: string,
  serverName: string,
  isRemoved: boolean,
  deleteSaved: () => Promise<unknown>,
): Promise<void> {
  const leaving = leavingKey(sourcePath, serverName);
  leavingServers.add(leaving);
  try {
    await deleteSaved();
  } finally {
    await forgetSession(
      desktopMcpSessionTokens,
      desktopMcpAuthChallenges,
      sourcePath,
      serverName,
      isRemoved,
    ).finally(() => leavingServers.delete(leaving));
  }
}

async function saveForServer(key: string, next: string) {
  const [source, sourcePath, serverName] = JSON.parse(key) as string[];
  // Those of a project's own file last until the application quits.
  if (source === 'project') return;
  const name = mcpCredentialName(key);
  const store = getCredentialStore();
  await queuedCredential(name, async () => {
    // Decided only now: the user may have signed out while earlier work was waited for.
    const isWanted =
      desktopMcpSessionTokens.get(key) === next && !leavingServers.has(leavingKey(sourcePath!, serverName!));
    if (!isWanted) return;
    try {
      await writeInTurn(name, next);
    } catch (error) {
      const saved = await store.read(name).catch(() => undefined);
      // Without a keyring nothing was saved, and the sign-in lasts until the application quits.
      if (saved === null) return;
      if (typeof saved === 'string') {
        // Many services keep the refresh token: the older grant can then be renewed as well as this one.
        if (refreshTokenOf(saved) === refreshTokenOf(next)) return keepStored(name);
        await store.delete(name).catch(() => {});
      }
      throw error;
    }
  });
}

function leavingKey(sourcePath: string, serverName: string) {
  return JSON.stringify([resolve(sourcePath), serverName]);
}
