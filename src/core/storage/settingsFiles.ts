import { mkdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { PartialSettings, PermissionMode, SharedSettings } from '../../protocol/settings.ts';
import { CODEX_DIR_NAME, expandHome, getOrvanteelHomeDir } from './identity.ts';
import { contains, findRealPath, inFileOrder } from './fileOrder.ts';
import { changeInOrder } from './processOrder.ts';
import { readUserSettings } from './damagedSettings.ts';
import { readJsonFile } from './jsonFile.ts';
import { overwriteFile, undoOverwrite } from './overwriteFile.ts';
import { changeConfig, type CliConfig, getConfigPath, readConfig } from './config.ts';
import {
  asRecord,
  getDefaultSettings,
  keepUnknownFields,
  mergePartial,
  mergeSettings,
  normalizePartial,
} from '../../protocol/settingsDocument.ts';

/** Within the project's folder. */
const PROJECT_SETTINGS_RELATIVE_PATH = join(CODEX_DIR_NAME, 'settings.json');

function getGlobalSettingsPath(): string {
  return join(getOrvanteelHomeDir(), 'settings.json');
}

/** The user's settings. What their file leaves open comes from the configuration. */
export function getGlobalSettings(): Promise<SharedSettings> {
  // Both files in the same step: a save under way would else be found in one of them only.
  return inFileOrder([getGlobalSettingsPath(), getConfigPath()], async () =>
    withConfig(await readGlobalFile('load'), await readConfig()),
  );
}

/** Stores the changed fields, in the configuration too as far as it has them; after a failure, in neither. */
export function saveGlobalSettings(patch: unknown): Promise<SharedSettings> {
  const path = getGlobalSettingsPath();
  return changeInOrder([path, getConfigPath()], async () => {
    let settings!: SharedSettings;
    let before: Buffer | null | undefined;
    try {
      await changeConfig(async config => {
        const changes = normalizePartial(patch);
        if (takesBackOverrides(patch)) changes.models = { ...changes.models, modelOverrides: {} };
        const content = await readGlobalFile('change');
        settings = mergeSettings(withConfig(content, config), changes);
        await mkdir(dirname(path), { recursive: true, mode: 0o700 });
        before = await overwriteFile(path, toFileText(keepUnknownFields(settings, content)), 0o600);
        // The command-line program changes the configuration too; the other fields here may be older than those there.
        const configured = mergeSettings(settings, settingsFromCliConfig(config));
        return syncCliConfigFromSettings(config, mergeSettings(configured, changes));
      });
    } catch (error) {
      if (before !== undefined) await undoOverwrite(path, before);
      throw error;
    }
    return settings;
  });
}

/** Every model is as it is by default again. As a part of a file, no overrides only mean that it has none of its own. */
function takesBackOverrides(patch: unknown) {
  const overrides = asRecord(asRecord(asRecord(patch)?.models)?.modelOverrides);
  return overrides !== undefined && Object.keys(overrides).length === 0;
}

/** What the project's own file sets, or null when it has none that can be read. */
export async function readProjectSettings(workspaceRoot?: string | null): Promise<PartialSettings | null> {
  if (!workspaceRoot) return null;
  const path = join(workspaceRoot, PROJECT_SETTINGS_RELATIVE_PATH);
  return inFileOrder(path, async () => {
    const content = await readProjectFile(path, 'load');
    return content === undefined ? null : normalizePartial(content);
  });
}

export function saveProjectSettings(workspaceRoot: string, patch: unknown): Promise<PartialSettings> {
  const path = join(workspaceRoot, PROJECT_SETTINGS_RELATIVE_PATH);
  return inFileOrder(path, async () => {
    const content = await readProjectFile(path, 'change');
    const settings = mergePartial(normalizePartial(content), normalizePartial(patch));
    await mkdir(dirname(path), { recursive: true });
    await overwriteFile(path, toFileText(keepUnknownFields({ version: 1, ...settings }, content)));
    return settings;
  });
}

/** The settings that hold in a project folder. */
export async function getEffectiveSettings(workspaceRoot?: string | null): Promise<SharedSettings> {
  return applyProjectSettings(
    await getGlobalSettings(),
    await readProjectSettings(workspaceRoot),
    workspaceRoot,
  );
}

/**
 * The same from what was read before. A project's file may come from a repository that somebody else wrote, so it has no
 * say in whether the agent asks before it acts, and has no folder searched for skills that lies outside the project.
 */
export async function applyProjectSettings(
  global: SharedSettings,
  project: PartialSettings | null,
  workspaceRoot: string | null | undefined,
): Promise<SharedSettings> {
  if (!project || !workspaceRoot) return global;
  const { terminalPermissionMode, mcpPermissionMode, fileDeletePermissionMode, ...general } =
    project.general ?? {};
  const { codexPath, claudePath, ...discovery } = project.rulesSkillsCommands?.thirdPartyDiscovery ?? {};
  const thirdPartyDiscovery = {
    ...discovery,
    codexPath: await findInside(workspaceRoot, codexPath),
    claudePath: await findInside(workspaceRoot, claudePath),
  };
  const rulesSkillsCommands = { ...project.rulesSkillsCommands, thirdPartyDiscovery };
  return mergeSettings(global, { ...project, general, rulesSkillsCommands });
}

/** The absolute path, or nothing when it leads outside; links are followed. */
async function findInside(workspaceRoot: string, path: string | undefined): Promise<string | undefined> {
  if (!path?.trim()) return undefined;
  const folder = resolve(workspaceRoot, expandHome(path.trim()));
  const isInside = contains(await findRealPath(workspaceRoot), await findRealPath(folder));
  return isInside ? folder : undefined;
}

export function settingsFromCliConfig(config: CliConfig): SharedSettings {
  const { confirmCommands, confirmMcp, confirmDeletes } = config.approvalPolicy;
  const mode = (confirm: boolean): PermissionMode => (confirm ? 'ask' : 'always');
  const derived = normalizePartial({
    general: {
      defaultModel: config.defaultModel,
      terminalPermissionMode: mode(confirmCommands),
      mcpPermissionMode: mode(confirmMcp),
      fileDeletePermissionMode: mode(confirmDeletes),
    },
    mcp: config.mcp,
    rulesSkillsCommands: config.rulesSkillsCommands,
  });
  return mergeSettings(getDefaultSettings(), derived);
}

function syncCliConfigFromSettings(config: CliConfig, settings: SharedSettings): CliConfig {
  const { defaultModel, terminalPermissionMode, mcpPermissionMode, fileDeletePermissionMode } =
    settings.general;
  return structuredClone({
    ...config,
    defaultModel: defaultModel || config.defaultModel,
    approvalPolicy: {
      ...config.approvalPolicy,
      confirmCommands: terminalPermissionMode !== 'always',
      confirmMcp: mcpPermissionMode !== 'always',
      confirmDeletes: fileDeletePermissionMode !== 'always',
    },
    mcp: { ...config.mcp, serverEnabled: settings.mcp.serverEnabled },
    rulesSkillsCommands: keepUnknownFields(
      settings.rulesSkillsCommands,
      config.rulesSkillsCommands,
      getDefaultSettings().rulesSkillsCommands,
    ),
  });
}

function readGlobalFile(purpose: 'load' | 'change') {
  const warning = '[Desktop Settings] Failed to read global settings:';
  return readUserSettings(getGlobalSettingsPath(), purpose, warning);
}

/** The settings that a file with this content stands for. */
function withConfig(content: unknown, config: CliConfig) {
  const configured = settingsFromCliConfig(config);
  const settings = mergeSettings(configured, normalizePartial(content));
  // Runs go by the configuration, which the command-line program changes too; the copies here may be older.
  const { terminalPermissionMode, mcpPermissionMode, fileDeletePermissionMode } = configured.general;
  Object.assign(settings.general, { terminalPermissionMode, mcpPermissionMode, fileDeletePermissionMode });
  Object.assign(settings.mcp.serverEnabled, configured.mcp.serverEnabled);
  const { externalSkillEnabled } = configured.rulesSkillsCommands;
  Object.assign(settings.rulesSkillsCommands.externalSkillEnabled, externalSkillEnabled);
  return settings;
}

function readProjectFile(path: string, purpose: 'load' | 'change') {
  return readJsonFile(path, purpose, '[Desktop Settings] Failed to read project settings:');
}

function toFileText(value: unknown) {
  return `${JSON.stringify(value, null, 2)}\n`;
}
