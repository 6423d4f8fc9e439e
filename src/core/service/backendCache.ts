import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { BackendBootstrap } from '../../protocol/settings/backend.ts';
import { isObject } from '../../protocol/values/values.ts';
import { writeRenewableJson } from '../storage/files/atomicWrites.ts';
import { getOrvanteelHomeDir } from '../storage/identity.ts';
import { inFileOrder } from '../storage/files/fileOrder.ts';
import { readJsonFile } from '../storage/files/jsonFile.ts';
import { withTimeout } from '../withTimeout.ts';
import type { BackendClient } from './backendClient.ts';
import { normalizeBaseUrl } from './baseUrl.ts';

const CACHE_TTL_MS = 300_000;

type BackendCacheKey = 'bootstrap' | 'authProfile' | 'plans';

export interface CachedReadOptions {
  /** Answer from the file, however old, and never ask the service. */
  cacheOnly?: boolean;
  /** Old data may stand in when the service gives none; true when left out. */
  allowExpiredOnFailure?: boolean;
}

interface BackendCacheEntry {
  backendUrl: string;
  /** Milliseconds since 1970. */
  fetchedAt: number;
  data: unknown;
}

type BackendCacheFile = Record<string, unknown>;

/** Holds in place of the file while that can't be written, as on a full disk: the service would else be asked each time. */
let unstored: { path: string; cache: BackendCacheFile } | undefined;
const pendingReads = new Map<string, Promise<unknown>>();
/** Raised when the entry is cleared: what was asked for before belongs to an account that may be gone. */
const cacheGenerations = new Map<BackendCacheKey, number>();
/** To be asked for anew, however young; what is stored stands in until the service has answered. */
const outdated = new Set<BackendCacheKey>();

export async function getBootstrapWithCache(
  client: Pick<BackendClient, 'getBootstrap'>,
  backendUrl: string,
  options?: CachedReadOptions,
): Promise<BackendBootstrap | null> {
  const bootstrap = await getWithCache('bootstrap', backendUrl, () => client.getBootstrap(), options);
  // Everybody reads these, the window with each drawing.
  return !bootstrap || Array.isArray(bootstrap.models) ? bootstrap : { ...bootstrap, models: undefined };
}

/** For steps that the user waits for: what was known last, however old, when the service takes longer. */
export function getBootstrapInTime(
  client: Pick<BackendClient, 'getBootstrap'>,
  backendUrl: string,
  milliseconds: number,
): Promise<BackendBootstrap | null> {
  return withTimeout(getBootstrapWithCache(client, backendUrl), milliseconds, () =>
    getBootstrapWithCache(client, backendUrl, { cacheOnly: true }),
  );
}

export function getAuthProfileWithCache(
  client: Pick<BackendClient, 'getAuthProfile'>,
  backendUrl: string,
  options?: CachedReadOptions,
) {
  return getWithCache('authProfile', backendUrl, () => client.getAuthProfile(), options);
}

export function getPlansWithCache(
  client: Pick<BackendClient, 'getPlans'>,
  backendUrl: string,
  options?: CachedReadOptions,
) {
  return getWithCache('plans', backendUrl, () => client.getPlans(), options);
}

/** Something may have changed at the service: the next read asks it. */
export function outdateBackendCache(key: BackendCacheKey): void {
  outdated.add(key);
}

/** Forgets the documents; loads of them that are still under way answer null and store nothing. Never fails: what they
 *  belonged to has gone already. */
export async function clearBackendCache(keys: BackendCacheKey[]): Promise<void> {
  for (const key of keys) cacheGenerations.set(key, generationOf(key) + 1);
  const cleared = updateCache(cache => {
    if (!keys.some(key => key in cache)) return false;
    for (const key of keys) delete cache[key];
  });
  const warn = (error: unknown) => console.warn('[Desktop] Failed to clear backend cache:', error);
  await cleared.catch(async error => {
    warn(error);
    // A full disk has no room for the rest, but the next start must not find them either.
    const path = cachePath();
    await inFileOrder(path, () => rm(path, { force: true })).catch(warn);
  });
}

async function getWithCache<T extends object>(
  key: BackendCacheKey,
  backendUrl: string,
  load: () => Promise<T | null>,
  { cacheOnly = false, allowExpiredOnFailure = true }: CachedReadOptions = {},
): Promise<T | null> {
  // Noted before any wait: the account that the loader asks for may be gone after it.
  const generation = generationOf(key);
  const cached = await readCachedValue<T>(key, backendUrl, cacheOnly);
  if (cached || cacheOnly) return cached;
  const request = JSON.stringify([key, normalizeBaseUrl(backendUrl), generation, allowExpiredOnFailure]);
  const pending = pendingReads.get(request) as Promise<T | null> | undefined;
  if (pending) return pending;
  const read = loadAndStore(key, backendUrl, load, generation, allowExpiredOnFailure).finally(() =>
    pendingReads.delete(request),
  );
  pendingReads.set(request, read);
  return read;
}

async function loadAndStore<T extends object>(
  key: BackendCacheKey,
  backendUrl: string,
  load: () => Promise<T | null>,
  generation: number,
  allowExpiredOnFailure: boolean,
): Promise<T | null> {
  const isCurrent = () => generationOf(key) === generation;
  const readExpired = () => (allowExpiredOnFailure ? readCachedValue<T>(key, backendUrl, true) : null);
  let data: T | null;
  try {
    data = await load();
  } catch (error) {
    if (!isCurrent()) return null;
    const expired = isRefusal(error) ? null : await readExpired();
    if (expired) return expired;
    throw error;
  }
  if (!isCurrent()) return null;
  if (!data) return readExpired();
  const stored = updateCache(cache => {
    if (!isCurrent()) return false;
    cache[key] = { backendUrl: normalizeBaseUrl(backendUrl), fetchedAt: Date.now(), data };
  });
  // The service has answered: a full disk costs only the next start its head start.
  await stored.catch(error => console.warn('[Desktop] Failed to write backend cache:', error));
  outdated.delete(key);
  return isCurrent() ? data : null;
}

async function readCachedValue<T>(
  key: BackendCacheKey,
  backendUrl: string,
  allowExpired: boolean,
): Promise<T | null> {
  const entry = (await readCache())[key] as Partial<BackendCacheEntry> | null | undefined;
  if (entry?.backendUrl !== normalizeBaseUrl(backendUrl) || !isObject(entry.data)) return null;
  // An entry from the future was stored before the clock was put back; nobody knows how old it is.
  const isFresh = !outdated.has(key) && Math.abs(Date.now() - Number(entry.fetchedAt)) <= CACHE_TTL_MS;
  return isFresh || allowExpired ? (entry.data as T) : null;
}

/** Changes the file after all earlier changes; `change` answers false to leave it as it is. */
function updateCache(change: (cache: BackendCacheFile) => false | void): Promise<void> {
  const path = cachePath();
  return inFileOrder(path, async () => {
    const cache = { ...(await readCache()) };
    if (change(cache) === false) return;
    unstored = { path, cache };
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await writeRenewableJson(path, cache);
    unstored = undefined;
  });
}

async function readCache(): Promise<BackendCacheFile> {
  if (unstored?.path === cachePath()) return unstored.cache;
  const content = await readJsonFile(cachePath(), 'load', '[Desktop] Failed to read backend cache:');
  return isObject(content) ? content : {};
}

function cachePath() {
  return join(getOrvanteelHomeDir(), 'desktop', 'cache.json');
}

function generationOf(key: BackendCacheKey) {
  return cacheGenerations.get(key) ?? 0;
}

function isRefusal(error: unknown) {
  const { statusCode, status } = Object(error) as { statusCode?: unknown; status?: unknown };
  return [401, 403].includes(Number(statusCode ?? status));
}
