/*
 * Starts, shares and stops local MCP servers that are given a secret, one for each id in the whole
 * process. A start checks its launch record, ends what already runs under that id, then connects
 * and lists the tools before it resolves. Listing and calling look the child up in the shared map
 * and fail with the token message where there is none. A child leaves the map when its client
 * closes, when its start fails or is aborted, or when it is stopped.
 */
import { realpath } from 'node:fs/promises';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { hasControlCharacter } from '../../protocol/values/enteredText.ts';
import { objectsIn } from '../../protocol/values/values.ts';
import type { StdioTransport } from './connections.ts';
import type { ListedItem } from './descriptorFiles.ts';
import { requireOutsideWorkspace, reviewedServerHost, type LaunchRecord } from './reviewedPackage.ts';

export const NEEDS_TOKEN = 'Connect this plugin with its token. Browser sign-in is not used.';

interface BoundChild extends LaunchRecord {
  id: string;
  /** The variable that gets the secret. */
  envName: string;
  secret: string;
  workspaceRoot: string;
  signal?: AbortSignal;
}

interface RunningChild {
  client: Client;
  transport: StdioTransport;
  /** Asked for once. */
  tools?: Promise<ListedItem[]>;
}

/** The reviewed servers that run, for all conversations, by the names of their servers. */
const children = new Map<string, RunningChild>();

/** Starts a server that was found to be as reviewed. Besides its secret it gets nothing of our environment. */
export async function launchBoundChild(input: BoundChild): Promise<void> {
  const { id, command, args, envName, secret, workspaceRoot, signal } = input;
  const cwd = await realpath(input.cwd);
  const { executable, env } = reviewedServerHost().scriptMode;
  // Other programs can often read a process's arguments, so the secret may travel in the
  // environment only.
  const isTelling = args.some(text => text.includes(secret) || hasControlCharacter(text));
  if (isTelling || command !== (await realpath(executable))) {
    throw new Error('The local server does not match the reviewed release.');
  }
  await requireOutsideWorkspace(workspaceRoot, cwd);

  const { createMcpClient, StdioTransport } = await import('./connections.ts');
  // Another start may have been faster.
  while (children.has(id)) await stopReviewedChild(id);
  // From the last look at the map to the entry below nothing is awaited, so two starts of one id
  // cannot both register a child.
  const child: RunningChild = {
    client: createMcpClient({ name: 'orvanteel-desktop', version: '1.0.1' }),
    transport: new StdioTransport({ command, args, cwd, env: { ...env, [envName]: secret } }),
  };
  children.set(id, child);
  child.client.onclose = () => forget(id, child);
  const stop = () => void end(id, child);
  signal?.addEventListener('abort', stop);
  try {
    // A signal that was aborted before the listener was added fires no event for it, so it is
    // asked directly.
    signal?.throwIfAborted();
    await child.client.connect(child.transport);
    // A server that cannot list its tools has not started. The answer stays with the child for
    // later callers.
    await listTools(child);
    signal?.throwIfAborted();
  } catch (error) {
    await end(id, child);
    // Ending the child makes the connection fail with an error of its own; after an abort the
    // caller gets the abort's reason instead.
    signal?.throwIfAborted();
    const { message, stack } = error as Error;
    // The original error goes on only if it has a message and the secret is in neither message nor
    // stack.
    if (message && !`${message}\n${stack}`.includes(secret)) throw error;
    throw new Error('The local server did not start.');
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}

/**
 * Also true while the child is still connecting, as it is registered before that.
 */
export function reviewedChildRunning(id: string): boolean {
  return children.has(id);
}

export async function listReviewedChildTools(id: string): Promise<ListedItem[]> {
  return listTools(requireRunning(id));
}

/** The server's result, unchanged. */
export async function callReviewedChild(
  id: string,
  name: string,
  args: Record<string, unknown>,
  stopSignal?: AbortSignal,
): Promise<unknown> {
  const { client } = requireRunning(id);
  const { request } = await import('./connections.ts');
  return request(client, { method: 'tools/call', params: { name, arguments: args } }, stopSignal);
}

export async function stopReviewedChild(id: string): Promise<void> {
  const child = children.get(id);
  if (child) await end(id, child);
}

function requireRunning(id: string): RunningChild {
  const child = children.get(id);
  if (!child) throw new Error(NEEDS_TOKEN);
  return child;
}

function listTools(child: RunningChild): Promise<ListedItem[]> {
  if (child.tools) return child.tools;
  const listing = import('./connections.ts')
    .then(({ request }) => request(child.client, { method: 'tools/list' }))
    .then(({ tools }) => objectsIn(tools).filter(({ name }) => typeof name === 'string'));
  // The promise is kept, not its result, so callers that come while it is pending share one
  // request. A failed one is dropped below, and the next caller asks again.
  child.tools = listing;
  listing.catch(() => {
    if (child.tools === listing) child.tools = undefined;
  });
  return listing;
}

/**
 * Forgets the child before closing it, so that no new call finds one that is about to end.
 */
async function end(id: string, child: RunningChild) {
  forget(id, child);
  // The client hears of it.
  await child.transport.close();
}

/** A newer server of that name stays. */
function forget(id: string, child: RunningChild) {
  if (children.get(id) === child) children.delete(id);
}
