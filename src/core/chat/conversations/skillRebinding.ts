import { realpath } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve } from 'node:path';
import type { RebindSkillReferencesInput } from '../../../protocol/bridge/desktopApi.ts';
import type { MessageReference } from '../../../protocol/conversation/messages.ts';
import type { ChatHost } from '../chatHost.ts';
import type { ManualSkill } from '../../library/manualSkills.ts';
import { requireSession } from '../sessionWrites.ts';

/** For a draft that the page moves to another conversation of the same project. */
export async function rebindSkillReferences(
  host: Pick<ChatHost, 'sessions' | 'libraries'>,
  { sessionId, fromWorkspaceRoot, references }: RebindSkillReferencesInput,
): Promise<MessageReference[]> {
  if (!Array.isArray(references)) return [];
  if (typeof sessionId !== 'string' || typeof fromWorkspaceRoot !== 'string') return references;
  const { workspaceRoot } = await requireSession(host, sessionId.trim());
  return rebindProjectSkillReferences(references, fromWorkspaceRoot, workspaceRoot, () =>
    host.libraries.listManualSkills(workspaceRoot),
  );
}

/**
 * A project's skill is known by the path of its file, so in another worktree it is another skill. Each
 * reference gets the one at the same place there; without one it stays, and sending it says what is wrong.
 */
export async function rebindProjectSkillReferences(
  references: MessageReference[],
  fromFolder: string,
  toFolder: string,
  loadDestinationCatalogue: () => Promise<ManualSkill[]>,
): Promise<MessageReference[]> {
  if (!references.some(parseProjectSkill)) return references;
  const [from, to] = await Promise.all([canonicalPath(fromFolder), canonicalPath(toFolder)]);
  if (!from || !to || from === to) return references;
  const catalogue = await loadDestinationCatalogue();
  return references.map(reference => {
    const skill = parseProjectSkill(reference);
    if (!skill) return reference;
    const place = relative(from, skill.path);
    if (!place || place.startsWith('..') || isAbsolute(place)) return reference;
    const path = join(to, place);
    const counterpart = catalogue.find(
      entry => entry.scope === 'project' && entry.source === skill.source && entry.path === path,
    );
    return counterpart ? { ...reference, id: counterpart.id } : reference;
  });
}

/** The id of a project's skill is "<source>:project:<path>". */
function parseProjectSkill(reference: MessageReference): { source: string; path: string } | undefined {
  if (reference?.kind !== 'skill' || typeof reference.id !== 'string') return undefined;
  const [, source, path] = /^([^:]+):project:(.*)$/s.exec(reference.id) ?? [];
  return source ? { source, path } : undefined;
}

async function canonicalPath(folder: string) {
  return realpath(resolve(folder)).catch(() => '');
}
