import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { SharedSettings } from '../../../protocol/settings/settings.ts';
import { getOrvanteelHomeDir } from '../identity.ts';
import { inFileOrder } from '../files/fileOrder.ts';
import { readUserSettings, type UserFile } from './damagedSettings.ts';
import { changeInOrder } from '../files/processOrder.ts';
import { replaceFile } from '../files/replaceFile.ts';
import { asRecord, DEFAULT_DISCOVERY } from '../../../protocol/settings/settingsDocument.ts';

/** Nothing answers there. */
const NO_SERVICE_URL = 'https://api.orvanteel.example';

/** Fixed for the life of the process, whatever the configuration file says. */
export const DEFAULT_BACKEND_URL = process.env.ORVANTEEL_BACKEND_URL?.trim() || NO_SERVICE_URL;

/** What the user is told when the setting is missing without which nothing works. */
export const missingServiceNotice = (backendUrl: string) =>
  backendUrl === NO_SERVICE_URL
    ? 'Orvanteel has no service to talk to. Set ORVANTEEL_BACKEND_URL to its address, for example in ~/.profile, and start Orvanteel again.'
    : null;

/** The version of what is shared with the command-line program. */
export const CLI_VERSION = '0.19.0';

/** The configuration that the desktop shares with the command-line program; keys that only the other knows are kept. */
export interface CliConfig {
  backendUrl: string;
  defaultModel: string;
  modelSelections: Record<string, string>;
  defaultMode: string;
  approvalPolicy: {
    confirmDeletes: boolean;
    confirmCommands: boolean;
    confirmMcp: boolean;
    [key: string]: unknown;
  };
  mcp: { serverEnabled: Record<string, boolean>; [key: string]: unknown };
  rulesSkillsCommands: SharedSettings['rulesSkillsCommands'];
  theme: string;
  telemetry: boolean;
  /** Every tool confirmation is granted without asking. */
  autoApprove: boolean;
  /** Read beside the user's `mcp.json`. */
  mcpConfigPath?: string;
  [key: string]: unknown;
}

const DEFAULT_CONFIG: Readonly<CliConfig> = {
  backendUrl: DEFAULT_BACKEND_URL,
  defaultModel: 'auto',
  modelSelections: {},
  defaultMode: 'agent',
  approvalPolicy: { confirmDeletes: true, confirmCommands: true, confirmMcp: true },
  mcp: { serverEnabled: {} },
  rulesSkillsCommands: {
    scopeDefault: 'all',
    thirdPartyDiscovery: DEFAULT_DISCOVERY,
    externalSkillEnabled: {},
  },
  theme: 'default',
  telemetry: false,
  autoApprove: false,
};

export function getConfigPath(): string {
  return join(getOrvanteelHomeDir(), 'config.json');
}

function getCliHomeDir(): string {
  return join(getOrvanteelHomeDir(), 'cli');
}

function getSessionsDir(): string {
  return join(getOrvanteelHomeDir(), 'sessions');
}

function getLogsDir(): string {
  return join(getCliHomeDir(), 'logs');
}

async function ensureCliDirectories(): Promise<void> {
  for (const folder of [getOrvanteelHomeDir(), getCliHomeDir(), getSessionsDir(), getLogsDir()])
    await mkdir(folder, { recursive: true, mode: 0o700 });
}

/** Reads the file afresh; a missing or damaged one gives the defaults. To change the configuration, use `updateConfig`. */
export function loadConfig(): Promise<CliConfig> {
  return inFileOrder(getConfigPath(), async () => mergeConfig((await readConfigFile()).content));
}

/** The file as it is, as a part of a step that has its order already. */
export async function readConfigFile(): Promise<UserFile> {
  // Reading needs no folders; whoever writes into them makes them again, and says why that can't be done.
  await ensureCliDirectories().catch(() => {});
  return readFile('load');
}

/**
 * Stores what `change` makes of the configuration; no other load or save comes between. Fails, and writes nothing, when
 * the file can't be read. `change` must not load or save the configuration itself.
 */
export function updateConfig(
  change: (config: CliConfig) => CliConfig | Promise<CliConfig>,
): Promise<CliConfig> {
  return changeInOrder(getConfigPath(), () => changeConfig(change));
}

/** The same as a part of a step that has the file's order already. */
export async function changeConfig(
  change: (config: CliConfig, file: UserFile) => CliConfig | Promise<CliConfig>,
): Promise<CliConfig> {
  const file = await readFile('change');
  const config = mergeConfig(file.content);
  const changed = await change(structuredClone(config), file);
  if (file.content === undefined || !isDeepStrictEqual(changed, config)) await save(changed);
  return changed;
}

/** The configuration that a file with this content stands for. */
export function mergeConfig(content: unknown): CliConfig {
  const file = asRecord(content) ?? {};
  const approvalPolicy = asRecord(file.approvalPolicy) ?? {};
  const mcp = asRecord(file.mcp) ?? {};
  const library = asRecord(file.rulesSkillsCommands) ?? {};
  const defaults = DEFAULT_CONFIG.rulesSkillsCommands;
  return structuredClone({
    ...DEFAULT_CONFIG,
    ...file,
    backendUrl: DEFAULT_BACKEND_URL,
    modelSelections: normalizeStringMap(file.modelSelections),
    approvalPolicy: {
      ...approvalPolicy,
      confirmDeletes: (approvalPolicy.confirmDeletes ?? true) as boolean,
      confirmCommands: (approvalPolicy.confirmCommands ?? true) as boolean,
      confirmMcp: (approvalPolicy.confirmMcp ?? true) as boolean,
    },
    mcp: {
      ...DEFAULT_CONFIG.mcp,
      ...mcp,
      serverEnabled: (asRecord(mcp.serverEnabled) ?? {}) as Record<string, boolean>,
    },
    rulesSkillsCommands: {
      ...defaults,
      ...library,
      thirdPartyDiscovery: { ...defaults.thirdPartyDiscovery, ...asRecord(library.thirdPartyDiscovery) },
      externalSkillEnabled: (asRecord(library.externalSkillEnabled) ?? {}) as Record<string, boolean>,
    },
  });
}

function readFile(purpose: 'load' | 'change') {
  return readUserSettings(getConfigPath(), purpose, '[CLI] Failed to read config, using defaults:');
}

async function save(config: CliConfig) {
  await ensureCliDirectories();
  await replaceFile(getConfigPath(), JSON.stringify(config, null, 2), 0o600);
}

function normalizeStringMap(value: unknown): Record<string, string> {
  const entries = Object.entries(asRecord(value) ?? {}).flatMap(([key, text]) =>
    key.trim() && typeof text === 'string' && text.trim() ? [[key.trim(), text.trim()]] : [],
  );
  return Object.fromEntries(entries);
}
