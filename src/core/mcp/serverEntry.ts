import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { hashText } from '../storage/identity.ts';
import type { ListedItem } from './descriptorFiles.ts';
import { isSameConfig, sortedConfig, type ConfiguredServer, type UrlServerConfig } from './serverConfig.ts';
import { sessionKey } from './signIn/savedCredentialName.ts';
import { Silence } from './silence.ts';

/** What a manager knows of one server. */
export interface McpServerEntry extends ConfiguredServer {
  status: 'idle' | 'connected' | 'error';
  /** With an error: the server answered that it wants a sign-in. */
  needsAuthentication: boolean;
  lastError?: string;
  tools: ListedItem[];
  resources: ListedItem[];
  /** Held by the entry alone: during a sign-in, and where no tokens are shared. */
  sessionToken?: string;
  /** Why the sign-in is not kept, or there is none although one was saved. */
  signInProblem?: string;
  /** What the last attempt to connect signed in with. The user may have signed in anew since, from another chat. */
  usedCredential?: string;
  /** A call was refused because this sign-in allows too little; others may still work with it. */
  narrowCredential?: string;
  client?: Client;
  transport?: Transport;
  connecting?: Promise<void>;
  /** Of the attempt under way, so that it can be ended. */
  openingTransport?: Transport;
  /** Fires when nobody uses it any more: who waits for its connection is let go, and one that is still being made ends. */
  closing: AbortController;
}

export type UrlServerEntry = McpServerEntry & { config: UrlServerConfig };

/** Of each server as its file describes it, for all managers. */
const silences = new Map<string, Silence>();

export function silenceOf({ name, sourcePath, config }: McpServerEntry): Silence {
  const key = hashText(JSON.stringify([sourcePath, name, sortedConfig(config)]));
  let silence = silences.get(key);
  if (!silence) silences.set(key, (silence = new Silence()));
  return silence;
}

export function isSameServer(entry: McpServerEntry, server: ConfiguredServer) {
  return (
    isSameConfig(entry.config, server.config) &&
    entry.source === server.source &&
    entry.sourcePath === server.sourcePath &&
    entry.folderName === server.folderName
  );
}

export function isUrlServer(entry: McpServerEntry): entry is UrlServerEntry {
  return 'url' in entry.config;
}

/** Its own headers already say who the user is. */
export function mayHoldSignIn(entry: McpServerEntry): entry is UrlServerEntry {
  return isUrlServer(entry) && entry.config.url.startsWith('https://') && !hasHeaders(entry);
}

export function hasHeaders({ config }: UrlServerEntry) {
  return Object.keys(config.headers ?? {}).length > 0;
}

/** With other headers of its own, a server is no longer refused. */
export function challengeKey(entry: UrlServerEntry): string {
  const key = sessionKey(entry);
  if (!hasHeaders(entry)) return key;
  return JSON.stringify([...JSON.parse(key), hashText(JSON.stringify(sortedConfig(entry.config)))]);
}

/** These would lead out of the folder of descriptors. */
export function hasFolder(folderName: string) {
  return folderName !== '.' && folderName !== '..';
}

export function loseConnection(entry: McpServerEntry, client: Client) {
  if (entry.client !== client) return;
  entry.client = entry.transport = undefined;
  // During an attempt its failure decides.
  if (entry.status === 'connected') entry.status = 'idle';
}

/** An attempt to connect that is under way ends by itself then. */
export async function closeEntry(entry: McpServerEntry) {
  const { client, transport, openingTransport } = entry;
  entry.closing.abort();
  entry.client = entry.transport = undefined;
  openingTransport?.close().catch(() => {});
  if (client) await closeQuietly(client, transport);
}

export async function closeQuietly(client: Client, transport: Transport | undefined) {
  await client.close().catch(() => {});
  await transport?.close().catch(() => {});
}
