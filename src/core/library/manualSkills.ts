import { realpath, stat } from 'node:fs/promises';
import { compareNames } from '../../protocol/values/nameOrder.ts';
import { normalizeCommandSlug } from '../../protocol/conversation/referenceMarkers.ts';
import type { ThirdPartyDiscovery } from '../../protocol/settings/settings.ts';

/** A skill that the user can attach to a message. */
export interface ManualSkill {
  /** Source, scope and real path; plugin skills have ids of their own form. */
  id: string;
  slug: string;
  name: string;
  description?: string;
  source: string;
  scope: 'user' | 'project';
  path: string;
  bytes: number;
}

/** A skill file before anybody has looked whether it is there. */
interface SkillCandidate {
  name: string;
  description?: string;
  source: string;
  scope: 'user' | 'project';
  path: string;
}

export interface SkillSources {
  /** The user's own skills and the project's, also those that are switched off. */
  listOwnSkills(workspaceRoot: string): Promise<Omit<SkillCandidate, 'source'>[]>;
  /** Those in the folders of other agent tools. */
  discoverExternalSkills(
    workspaceRoot: string,
    discovery: ThirdPartyDiscovery,
  ): Promise<(Omit<SkillCandidate, 'description'> & { summary?: string })[]>;
}

/** The skills that the user can attach to a message; those of plugins are not among them. Never fails. */
export async function listManualSkills(
  sources: SkillSources,
  workspaceRoot: string,
  discovery: ThirdPartyDiscovery,
): Promise<ManualSkill[]> {
  const [own, external] = await Promise.all([
    sources.listOwnSkills(workspaceRoot).catch(error => {
      console.warn('[Skills] Failed to list skills for the slash menu:', error);
      return [];
    }),
    discovery.enabled
      ? sources.discoverExternalSkills(workspaceRoot, discovery).catch(error => {
          console.warn('[Skills] Failed to discover external skills for the slash menu:', error);
          return [];
        })
      : [],
  ]);
  const candidates: SkillCandidate[] = [
    ...own.map(skill => ({ ...skill, source: 'orvanteel' })),
    ...external.map(({ summary, ...skill }) => ({ ...skill, description: summary })),
  ];
  const skillByPath = new Map<string, ManualSkill>();
  for (const skill of await Promise.all(candidates.map(examine))) {
    // The same file can be reached by several links; the own skill comes first.
    if (skill && !skillByPath.has(skill.path)) skillByPath.set(skill.path, skill);
  }
  return [...skillByPath.values()].sort(
    (left, right) => compareNames(left.name, right.name) || compareNames(left.id, right.id),
  );
}

async function examine(candidate: SkillCandidate): Promise<ManualSkill | undefined> {
  const { name, description, source, scope } = candidate;
  try {
    const path = await realpath(candidate.path);
    const file = await stat(path);
    if (!file.isFile()) return undefined;
    return {
      id: `${source}:${scope}:${path}`,
      slug: normalizeCommandSlug(name) || 'skill',
      name,
      ...(description && { description }),
      source,
      scope,
      path,
      bytes: file.size,
    };
  } catch {
    // Gone since it was listed, or a link to nothing.
    return undefined;
  }
}
