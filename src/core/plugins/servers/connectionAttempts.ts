import { busyPlugins } from '../installedPlugins.ts';

interface Attempt {
  pluginId: string;
  serverKey: string;
  controller: AbortController;
  /** Resolves when the attempt is closed. */
  done: Promise<void>;
  finish(): void;
}

/** At most one for each server of a plugin. */
const liveAttempts = new Map<string, Attempt>();

/**
 * Whoever opens an attempt must close it, whatever becomes of it: until then there is no other one for the server, even
 * when this one was cancelled.
 */
export function openPluginAttempt(pluginId: string, serverKey: string): AbortSignal {
  if (busyPlugins.has(pluginId)) throw new Error('This plugin is busy.');
  const key = attemptKey(pluginId, serverKey);
  if (liveAttempts.has(key)) throw new Error('Connection already in progress.');
  const controller = new AbortController();
  let finish = () => {};
  const done = new Promise<void>(resolve => (finish = resolve));
  liveAttempts.set(key, { pluginId, serverKey, controller, done, finish });
  return controller.signal;
}

export function closePluginAttempt(pluginId: string, serverKey: string): void {
  const key = attemptKey(pluginId, serverKey);
  const attempt = liveAttempts.get(key);
  liveAttempts.delete(key);
  attempt?.finish();
}

export function isPluginAttemptLive(pluginId: string, serverKey: string): boolean {
  return liveAttempts.has(attemptKey(pluginId, serverKey));
}

/** Those of all the plugin's servers, unless one is named. Resolves once they have been closed. */
export async function cancelPluginAttempts(pluginId: string, serverKey?: string): Promise<void> {
  const cancelled = [...liveAttempts.values()].filter(
    attempt => attempt.pluginId === pluginId && (serverKey === undefined || attempt.serverKey === serverKey),
  );
  for (const { controller } of cancelled) controller.abort();
  await Promise.all(cancelled.map(({ done }) => done));
}

function attemptKey(pluginId: string, serverKey: string) {
  return JSON.stringify([pluginId, serverKey]);
}
