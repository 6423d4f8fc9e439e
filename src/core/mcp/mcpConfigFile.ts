import { access, mkdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { McpServerConfig } from '../../protocol/settings/settingsRequests.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { isFolder } from '../storage/files/folders.ts';
import { getOrvanteelHomeDir } from '../storage/identity.ts';
import { inFileOrder } from '../storage/files/fileOrder.ts';
import { readJson } from '../storage/files/jsonFile.ts';
import { changeInOrder } from '../storage/files/processOrder.ts';
import { replaceFile } from '../storage/files/replaceFile.ts';
import type { CliConfig } from '../storage/settings/config.ts';
import { normalizeServerConfig, userMcpFile } from './serverConfig.ts';

/** The user's MCP servers. Other programs write it too, so keys that we don't know are kept. */
interface McpConfigFile {
  mcpServers: Record<string, McpServerConfig>;
  [key: string]: unknown;
}

export function getMcpConfigPath(config: CliConfig): string {
  return trimmedText(config.mcpConfigPath) || join(getOrvanteelHomeDir(), 'mcp.json');
}

function readMcpConfig(path: string): Promise<McpConfigFile> {
  return inFileOrder(path, () => read(path));
}

export async function readMcpServerConfigs(path: string): Promise<Record<string, McpServerConfig>> {
  return (await readMcpConfig(path)).mcpServers;
}

/**
 * Where the user's own servers may have their files: whatever stands in their commands, taken for a path, also from a folder
 * that is named there.
 */
export async function pathsOfUsersServers(config: CliConfig): Promise<string[]> {
  const files = new Set([userMcpFile(), getMcpConfigPath(config)]);
  // Nothing starts from a file with a mistake in it.
  const configs = await Promise.all([...files].map(file => readMcpServerConfigs(file).catch(() => ({}))));
  const servers = configs.flatMap(Object.values);
  const paths = servers.map(normalizeServerConfig).map(async server => {
    if (!server || 'url' in server) return [];
    // An option may have its value behind "=".
    const words = [server.command, ...server.args].map(word => word.replace(/^-[^=]*=/, ''));
    const areFolders = await Promise.all(words.map(isFolder));
    const folders = ['.', ...words.filter((_, index) => areFolders[index])];
    return folders.flatMap(folder => words.map(word => resolve(folder, word)));
  });
  return (await Promise.all(paths)).flat();
}

/** Stores the servers that `change` answers; without an answer the file stays as it is. */
export function updateMcpServers(
  path: string,
  change: (servers: Record<string, McpServerConfig>) => Promise<Record<string, McpServerConfig> | undefined>,
): Promise<void> {
  return changeInOrder(path, async () => {
    const file = await read(path);
    const mcpServers = await change({ ...file.mcpServers });
    if (mcpServers) await writeMcpConfig(path, { ...file, mcpServers });
  });
}

/** Answers whether there was none. */
export function ensureMcpConfigFile(path: string): Promise<boolean> {
  return changeInOrder(path, async () => {
    try {
      await access(path);
      return false;
    } catch (error) {
      if (!isMissingFileError(error)) throw error;
    }
    await writeMcpConfig(path, { mcpServers: {} });
    return true;
  });
}

/** The server to store for what the form holds. */
export function sanitizeMcpServerConfig(value: unknown): McpServerConfig {
  const form = isObject(value) ? value : {};
  const command = trimmedText(form.command);
  const url = trimmedText(form.url);
  if (!command && !url) throw new Error('MCP server requires either command or url.');
  const args = Array.isArray(form.args) ? form.args.map(textOf).filter(argument => argument.trim()) : [];
  const env = normalizeStringRecord(form.env);
  const headers = normalizeStringRecord(form.headers);
  return {
    ...(command && { command }),
    ...(args.length > 0 && { args }),
    ...(url && { url }),
    ...(env && { env }),
    ...(headers && { headers }),
  };
}

async function read(path: string): Promise<McpConfigFile> {
  let file: unknown;
  try {
    file = await readJson(path);
    if (!isObject(file)) throw new SyntaxError('It must hold a JSON object.');
  } catch (error) {
    if (isMissingFileError(error)) return { mcpServers: {} };
    if (!(error instanceof SyntaxError)) throw error;
    throw new Error(`Cannot read the MCP servers in ${path}: ${error.message}`, { cause: error });
  }
  // A list counts, too: its servers are called by their places.
  const mcpServers = [file.mcpServers, file.servers].find(servers => typeof servers === 'object' && servers);
  return { ...file, mcpServers: { ...mcpServers } };
}

async function writeMcpConfig(path: string, file: McpConfigFile) {
  await mkdir(dirname(path), { recursive: true });
  // Servers are given tokens in their variables and headers. A mode that the user has chosen stays.
  await replaceFile(path, `${JSON.stringify(file, null, 2)}\n`, 0o600);
}

function normalizeStringRecord(value: unknown): Record<string, string> | undefined {
  const entries = isObject(value) ? Object.entries(value).filter(([key]) => key.trim()) : [];
  return entries.length ? Object.fromEntries(entries.map(([key, text]) => [key, textOf(text)])) : undefined;
}

function textOf(value: unknown) {
  return String(value ?? '');
}
