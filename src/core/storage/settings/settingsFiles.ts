import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { PartialSettings, PermissionMode, SharedSettings } from '../../../protocol/settings/settings.ts';
import { CODEX_DIR_NAME, expandHome, getOrvanteelHomeDir } from '../identity.ts';
import { inFileOrder } from '../files/fileOrder.ts';
import { createFolderInProject } from '../files/folders.ts';
import { contains, findRealPath, resolvePath } from '../files/realPath.ts';
import { changeInOrder } from '../files/processOrder.ts';
import { readUserSettings, type UserFile } from './damagedSettings.ts';
import { readJsonFile } from '../files/jsonFile.ts';
import { replaceFile, undoReplacement } from '../files/replaceFile.ts';
import { changeConfig, type CliConfig, getConfigPath, mergeConfig, readConfigFile } from './config.ts';
import {
  asRecord,
  getDefaultSettings,
  keepUnknownFields,
  mergePartial,
  mergeSettings,
  normalizePartial,
} from '../../../protocol/settings/settingsDocument.ts';

/** Within the project's folder. */
const PROJECT_SETTINGS_RELATIVE_PATH = join(CODEX_DIR_NAME, 'settings.json');

/** What the configuration calls the permissions. */
const CONFIRM_FLAGS = {
  terminalPermissionMode: 'confirmCommands',
  mcpPermissionMode: 'confirmMcp',
  fileDeletePermissionMode: 'confirmDeletes',
} as const;
type Permission = keyof typeof CONFIRM_FLAGS;
const PERMISSIONS = Object.keys(CONFIRM_FLAGS) as Permission[];
const ALL_GRANTED = permissionsFrom(() => 'always');

export function getGlobalSettingsPath(): string {
  return join(getOrvanteelHomeDir(), 'settings.json');
}

/**
 * What the user has decided. It stands in two files, which people and other programs change, too: where these disagree, the
 * one that asks for more caution holds. Whatever shows a setting or goes by it asks here.
 */
export function getGlobalSettings(): Promise<SharedSettings> {
  // Both files in the same step: a save under way would else be found in one of them only.
  return inFileOrder([getGlobalSettingsPath(), getConfigPath()], async () => {
    const files = { own: await readGlobalFile('load'), config: await readConfigFile() };
    return withAutoApproval(settingsIn(files), files);
  });
}

/** Stores the changed fields, in the configuration too as far as it has them; after a failure, in neither. */
export function saveGlobalSettings(patch: unknown): Promise<SharedSettings> {
  const path = getGlobalSettingsPath();
  return changeInOrder([path, getConfigPath()], async () => {
    let settings!: SharedSettings;
    let before: Buffer | null | undefined;
    try {
      const changed = await changeConfig(async (config, configFile) => {
        const changes = normalizePartial(patch);
        if (takesBackOverrides(patch)) changes.models = { ...changes.models, modelOverrides: {} };
        const files = { own: await readGlobalFile('change'), config: configFile };
        const isTakenBack = PERMISSIONS.some(permission => changes.general?.[permission] === 'ask');
        if (isTakenBack && approvesAll(files)) {
          // One permission is taken back of all that were given at once; the others stay as they were shown.
          changes.general = { ...ALL_GRANTED, ...changes.general };
          config.autoApprove = false;
        }
        // The file will be readable again, which must not bring back what doesn't hold now.
        if (files.own.isUnusable) config.autoApprove = false;
        settings = mergeSettings(settingsIn(files), changes);
        await mkdir(dirname(path), { recursive: true, mode: 0o700 });
        before = await replaceFile(path, toFileText(keepUnknownFields(settings, files.own.content)), 0o600);
        // The command-line program changes the configuration too; the other fields here may be older than those there.
        const configured = mergeSettings(settings, settingsInConfig(configFile.content));
        return syncCliConfigFromSettings(config, mergeSettings(configured, changes));
      });
      return withAutoApproval(settings, { own: USABLE, config: { ...USABLE, content: changed } });
    } catch (error) {
      if (before !== undefined) await undoReplacement(path, before);
      throw error;
    }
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

export async function saveProjectSettings(workspaceRoot: string, patch: unknown): Promise<PartialSettings> {
  const path = join(workspaceRoot, PROJECT_SETTINGS_RELATIVE_PATH);
  await createFolderInProject(dirname(path), workspaceRoot);
  return changeInOrder(path, async () => {
    const content = await readProjectFile(path, 'change');
    const settings = mergePartial(normalizePartial(content), normalizePartial(patch));
    await replaceFile(path, toFileText(keepUnknownFields({ version: 1, ...settings }, content)));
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
 * say in whether the agent asks before it acts or which of the user's servers start, and has no folder searched for skills
 * that lies outside the project.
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
  return mergeSettings(global, { models: project.models, general, rulesSkillsCommands });
}

/** The absolute path, or nothing when it leads outside; links are followed. */
async function findInside(workspaceRoot: string, path: string | undefined): Promise<string | undefined> {
  if (!path?.trim()) return undefined;
  const folder = await resolvePath(workspaceRoot, expandHome(path.trim())).catch(() => null);
  const isInside = folder !== null && contains(await findRealPath(workspaceRoot), await findRealPath(folder));
  return isInside ? folder : undefined;
}

interface UserFiles {
  own: UserFile;
  config: UserFile;
}

const USABLE: UserFile = { content: undefined, isUnusable: false };

function settingsIn({ own, config }: UserFiles): SharedSettings {
  const [configured, chosen] = [settingsInConfig(config.content), normalizePartial(own.content)];
  const settings = mergeSettings(mergeSettings(getDefaultSettings(), configured), chosen);
  const canBeKnown = !own.isUnusable && !config.isUnusable;
  // As it is written: a word that nobody here knows is no consent.
  const ownGeneral = asRecord(asRecord(own.content)?.general) ?? {};
  const permissions = permissionsFrom(permission => {
    const modes = [configured.general?.[permission], ownGeneral[permission]].filter(mode => mode != null);
    const isGranted = modes.length > 0 && modes.every(mode => mode === 'always');
    return canBeKnown && isGranted ? 'always' : 'ask';
  });
  Object.assign(settings.general, permissions);
  const { thirdPartyDiscovery, externalSkillEnabled } = settings.rulesSkillsCommands;
  switchOff(settings.mcp.serverEnabled, configured.mcp?.serverEnabled);
  switchOff(thirdPartyDiscovery, configured.rulesSkillsCommands?.thirdPartyDiscovery);
  switchOff(externalSkillEnabled, configured.rulesSkillsCommands?.externalSkillEnabled);
  return settings;
}

/** The configuration can grant everything at once, whatever else is set. */
function withAutoApproval(settings: SharedSettings, files: UserFiles): SharedSettings {
  return approvesAll(files) ? mergeSettings(settings, { general: ALL_GRANTED }) : settings;
}

function approvesAll({ own, config }: UserFiles) {
  return !own.isUnusable && asRecord(config.content)?.autoApprove === true;
}

function permissionsFrom(modeOf: (permission: Permission) => PermissionMode) {
  return Object.fromEntries(PERMISSIONS.map(permission => [permission, modeOf(permission)])) as Record<
    Permission,
    PermissionMode
  >;
}

function switchOff(switches: object, others: object = {}) {
  const off = Object.entries(others).filter(([, isOn]) => isOn === false);
  Object.assign(switches, Object.fromEntries(off));
}

function settingsInConfig(content: unknown): PartialSettings {
  const { defaultModel, mcp, rulesSkillsCommands } = mergeConfig(content);
  const policy = asRecord(asRecord(content)?.approvalPolicy) ?? {};
  // What isn't there has not been decided.
  const modes = PERMISSIONS.flatMap(permission => {
    const confirms = policy[CONFIRM_FLAGS[permission]] ?? undefined;
    return confirms === undefined ? [] : [[permission, confirms === false ? 'always' : 'ask']];
  });
  return normalizePartial({
    general: { defaultModel, ...Object.fromEntries(modes) },
    mcp,
    rulesSkillsCommands,
  });
}

function syncCliConfigFromSettings(config: CliConfig, settings: SharedSettings): CliConfig {
  const { defaultModel } = settings.general;
  const flags = PERMISSIONS.map(permission => [
    CONFIRM_FLAGS[permission],
    settings.general[permission] !== 'always',
  ]);
  return structuredClone({
    ...config,
    defaultModel: defaultModel || config.defaultModel,
    approvalPolicy: { ...config.approvalPolicy, ...Object.fromEntries(flags) },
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

function readProjectFile(path: string, purpose: 'load' | 'change') {
  return readJsonFile(path, purpose, '[Desktop Settings] Failed to read project settings:');
}

function toFileText(value: unknown) {
  return `${JSON.stringify(value, null, 2)}\n`;
}
