import { join, resolve } from 'node:path';
import type { McpServerStatus } from '../../protocol/settings/settingsRequests.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import { CODEX_DIR_NAME, getOrvanteelHomeDir, hashText } from '../storage/identity.ts';
import { findRealPath } from '../storage/files/realPath.ts';

/** A server as its file describes it, with only what is used. */
export type ServerConfig = UrlServerConfig | CommandServerConfig;

export interface UrlServerConfig {
  url: string;
  headers?: Record<string, string>;
}

interface CommandServerConfig {
  command: string;
  args: string[];
  env?: Record<string, string>;
}

/** The servers of one file. */
export interface McpConfigSource {
  source: McpServerStatus['source'];
  /** Absolute; with `source` a part of what a sign-in belongs to. */
  sourcePath: string;
  /** As they stand in the file, by name. */
  config: Record<string, unknown>;
}

export interface ConfiguredServer extends Omit<McpConfigSource, 'config'> {
  name: string;
  /** Of its descriptors; no two servers share one. */
  folderName: string;
  config: ServerConfig;
}

export function userMcpFile(): string {
  return join(getOrvanteelHomeDir(), 'mcp.json');
}

/** Undefined where the project is the home folder: its file is the user's own. */
export async function projectMcpFile(workspaceRoot: string): Promise<string | undefined> {
  const path = resolve(workspaceRoot, CODEX_DIR_NAME, 'mcp.json');
  // The way to the home folder may lead over a link.
  const [own, users] = await Promise.all([path, userMcpFile()].map(findRealPath));
  const comparable = (each = '') => (process.platform === 'win32' ? each.toLowerCase() : each);
  return comparable(own) === comparable(users) ? undefined : path;
}

/** Undefined for what describes no server. */
export function normalizeServerConfig(entry: unknown): ServerConfig | undefined {
  try {
    return readServerConfig(entry);
  } catch {
    // Not everything in a file can be turned into text, and the other servers work all the same.
    return undefined;
  }
}

function readServerConfig(entry: unknown): ServerConfig | undefined {
  if (typeof entry !== 'object' || entry === null) return undefined;
  const { url, headers, command, args, env } = entry as Record<string, unknown>;
  const texts = (value: unknown) => {
    if (typeof value !== 'object' || value === null) return undefined;
    const filled = Object.entries(value).filter(([key]) => key);
    return Object.fromEntries(filled.map(([key, text]) => [key, String(text)]));
  };
  if (trimmedText(url)) return { url: trimmedText(url), headers: texts(headers) };
  if (!trimmedText(command)) return undefined;
  return {
    command: trimmedText(command),
    args: Array.isArray(args) ? args.map(String) : [],
    env: texts(env),
  };
}

export function isSameConfig(a: ServerConfig, b: ServerConfig): boolean {
  const [one, other] = [a, b].map(config =>
    JSON.stringify({ headers: {}, env: {}, ...sortedConfig(config) }),
  );
  return one === other;
}

/** The same text in JSON for the same server, in whatever order its headers and variables were written. */
export function sortedConfig(config: ServerConfig): ServerConfig {
  const sorted = (record: Record<string, string>) =>
    Object.fromEntries(Object.entries(record).sort(([a], [b]) => (a < b ? -1 : 1)));
  if ('url' in config) {
    return { url: config.url, ...(config.headers && { headers: sorted(config.headers) }) };
  }
  return { command: config.command, args: config.args, ...(config.env && { env: sorted(config.env) }) };
}

/** A later source wins, but the name keeps the place where it stood first. */
export function mergeSources(
  sources: McpConfigSource[],
  isReserved: (folderName: string) => boolean,
): Map<string, ConfiguredServer> {
  const servers = new Map<string, Omit<ConfiguredServer, 'folderName'>>();
  for (const { source, sourcePath, config: entries } of sources) {
    for (const [name, entry] of Object.entries(entries)) {
      const config = normalizeServerConfig(entry);
      if (config && !isReserved(sanitizeFolderName(name))) {
        servers.set(name, { name, config, source, sourcePath });
      }
    }
  }
  const folderNames = assignFolderNames(servers.keys());
  return new Map(
    [...servers].map(([name, server]) => [name, { ...server, folderName: folderNames.get(name)! }]),
  );
}

/** Of two names with the same folder name, the later one's gets a hash: some file systems take "A" for "a", too. */
export function assignFolderNames(names: Iterable<string>): Map<string, string> {
  const taken = new Set<string>();
  const folderNames = new Map<string, string>();
  for (const name of names) {
    const plain = sanitizeFolderName(name);
    const isTaken = taken.has(plain.toLowerCase());
    const folderName = isTaken ? `${plain}-${hashText(name).slice(0, 8)}` : plain;
    folderNames.set(name, folderName);
    taken.add(folderName.toLowerCase());
  }
  return folderNames;
}

export function sanitizeFolderName(name: string): string {
  const cleaned = name
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '');
  return cleaned || 'mcp-server';
}

export function mergeEnv(
  base: NodeJS.ProcessEnv,
  override: Record<string, unknown> = {},
): Record<string, string> {
  // Windows takes "Path" for "PATH".
  const comparable = (name: string) => (process.platform === 'win32' ? name.toUpperCase() : name);
  const overridden = new Set(Object.keys(override).map(comparable));
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(base)) {
    if (typeof value === 'string' && !overridden.has(comparable(name))) env[name] = value;
  }
  for (const [name, value] of Object.entries(override)) env[name] = String(value);
  return env;
}
