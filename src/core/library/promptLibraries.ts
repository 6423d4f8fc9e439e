/*
 * Gathers the rules and skills for the agent's prompt. Both scopes and the skills of other tools
 * are read at the same time; what is switched off is then dropped, and all skills take one shape,
 * own ones first. Trust in the workspace decides whether the project's items are read at all.
 */
import { getEffectiveSettings } from '../storage/settings/settingsFiles.ts';
import { discoverExternalSkills } from './externalSkills.ts';
import { listScopedItems } from './scopedItems.ts';

/** A skill that the agent reads when it needs it. */
export interface AgentSkill {
  name: string;
  description?: string;
  fullPath: string;
}

interface PromptLibraries {
  rules: { name: string; content: string }[];
  skills: AgentSkill[];
}

/** What the agent is told in every turn. */
export async function loadPromptLibraries(input: {
  workspaceRoot: string;
  workspaceTrusted: boolean;
}): Promise<PromptLibraries> {
  const { workspaceRoot, workspaceTrusted } = input;
  const scope = workspaceTrusted ? 'all' : 'user';
  const [rules, skills, externalSkills] = await Promise.all([
    listScopedItems(workspaceRoot, scope, 'rules'),
    listScopedItems(workspaceRoot, scope, 'skills'),
    findEnabledExternalSkills(workspaceRoot, workspaceTrusted),
  ]);
  // An empty description is left out, not passed on as an empty text.
  return {
    rules: rules.filter(rule => rule.enabled).map(({ name, content }) => ({ name, content })),
    skills: [
      ...skills.filter(skill => skill.enabled),
      ...externalSkills.map(({ summary, ...skill }) => ({ ...skill, description: summary })),
    ].map(({ name, description, path }) => ({
      name,
      ...(description && { description }),
      fullPath: path,
    })),
  };
}

async function findEnabledExternalSkills(workspaceRoot: string, isTrusted: boolean) {
  const { thirdPartyDiscovery, externalSkillEnabled } = (await getEffectiveSettings(workspaceRoot))
    .rulesSkillsCommands;
  // Searching the folders takes its time, and most users have switched none of them on.
  if (!Object.values(externalSkillEnabled).includes(true)) return [];
  // These two are looked for in the project itself, so they need its trust.
  const discovery = isTrusted
    ? thirdPartyDiscovery
    : { ...thirdPartyDiscovery, agents: false, cursor: false };
  // A path without an entry gives undefined, so a newly found skill stays out until it is switched
  // on.
  return discoverExternalSkills(workspaceRoot, discovery, path => externalSkillEnabled[path] === true);
}
