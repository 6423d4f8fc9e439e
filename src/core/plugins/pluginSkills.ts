import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { normalizeCommandSlug } from '../../protocol/conversation/referenceMarkers.ts';
import { shortened } from '../../protocol/values/values.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import type { AgentSkill } from '../library/promptLibraries.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { readTextIfPresent } from '../storage/files/readText.ts';
import {
  installedPlugins,
  installFolder,
  pluginServerName,
  type InstalledPlugin,
  type PluginEntry,
} from './installedPlugins.ts';
import { frontMatter } from './download/pluginFrontMatter.ts';

/** Of a file's text; what describes the skill stands there. */
const TOP_LENGTH = 8192;
const MAX_DESCRIPTION_LENGTH = 300;
/** For the skills of all plugins in one request to the service. */
const LIST_BUDGET = 30_000;

interface PluginSkill {
  name: string;
  /** Relative to the plugin's folder, with "/". */
  file: string;
  description: string;
  /** Not for the user's menus. */
  agentOnly: boolean;
  /** Not for the agent. */
  menuOnly: boolean;
}

/** Without the plugin's folder, those of the default catalogue have no descriptions. */
export async function skillsOf(entry: PluginEntry, folder?: string): Promise<PluginSkill[]> {
  if ('community' in entry) {
    return entry.community.items.map(({ name, file, description, agentOnly = false, menuOnly = false }) => ({
      name,
      file,
      description,
      agentOnly,
      menuOnly,
    }));
  }
  return Promise.all(
    entry.skills.map(async name => {
      const file = `skills/${name}/SKILL.md`;
      const text = folder && (await readTextIfPresent(join(folder, file)).catch(() => null));
      const fields = frontMatter((text || '').slice(0, TOP_LENGTH));
      const says = (field: string, word: string) => fields.get(field)?.toLowerCase() === word;
      return {
        name,
        file,
        description: shortened(fields.get('description') ?? '', MAX_DESCRIPTION_LENGTH),
        agentOnly: says('user-invocable', 'false'),
        menuOnly: says('disable-model-invocation', 'true'),
      };
    }),
  );
}

/** What the user can attach to a message. */
export async function pluginSkills(): Promise<ManualSkill[]> {
  const skills = await Promise.all(
    (await enabledSkills()).map(async ({ plugin, name, path, description, agentOnly }) => {
      const bytes = agentOnly ? undefined : await sizeOfFile(path);
      if (bytes === undefined) return [];
      const isCommunity = 'community' in plugin;
      const skill: ManualSkill = {
        id: `plugin:user:${path}`,
        slug: isCommunity ? normalizeCommandSlug(name) || 'skill' : name,
        name,
        description: (isCommunity && description) || `${plugin.name} skill`,
        source: 'plugin',
        scope: 'user',
        path,
        bytes,
      };
      return [skill];
    }),
  );
  return skills.flat();
}

/**
 * What the agent may read in a run that has these servers connected. When there is too much of it, descriptions give
 * way first, then whole skills.
 */
export async function pluginAgentSkills(serverNames: Set<string>): Promise<AgentSkill[]> {
  const skills = (await enabledSkills()).filter(
    ({ plugin, menuOnly }) => !menuOnly && isUsable(plugin, serverNames),
  );
  const sizes = await Promise.all(skills.map(({ path }) => sizeOfFile(path)));
  let budget = LIST_BUDGET;
  return skills.flatMap(({ name, path, description }, index) => {
    if (sizes[index] === undefined) return [];
    const standIn = `Skill instructions for ${name}.`;
    const fullSize = listedSize(path, description || standIn);
    const isWhole = fullSize <= budget;
    const size = isWhole ? fullSize : listedSize(path, standIn);
    // A smaller one may still fit.
    if (size > budget) return [];
    budget -= size;
    return [{ name, ...(isWhole && description && { description }), fullPath: path }];
  });
}

async function enabledSkills() {
  const plugins = (await installedPlugins()).filter(({ enabled }) => enabled);
  plugins.sort((left, right) => (left.id < right.id ? -1 : 1));
  const skills = await Promise.all(
    plugins.map(async plugin => {
      const folder = installFolder(plugin);
      return (await skillsOf(plugin, folder)).map(skill => ({
        ...skill,
        plugin,
        path: join(folder, skill.file),
      }));
    }),
  );
  return skills.flat();
}

/** Skills of a plugin with servers are about what these can do. */
function isUsable(plugin: InstalledPlugin, serverNames: Set<string>): boolean {
  const keys = Object.keys({ ...plugin.servers, ...('childEnv' in plugin && plugin.childEnv) });
  return keys.length === 0 || keys.some(key => serverNames.has(pluginServerName(plugin.id, key)));
}

/** Nothing unless there is such a file. */
async function sizeOfFile(path: string): Promise<number | undefined> {
  try {
    const status = await stat(path);
    return status.isFile() ? status.size : undefined;
  } catch (error) {
    if (!isMissingFileError(error)) console.warn(`Left out the skill ${path}:`, error);
    return undefined;
  }
}

/** About what the skill takes in the request, where some characters are written as several. */
function listedSize(path: string, text: string): number {
  const escaped = `${path}${text}`.match(/[<>&"']/g)?.length ?? 0;
  return 50 + path.length + text.length + 5 * escaped;
}
