import { readReferenceFile, writeReferenceFile } from '../../core/chat/conversations/referenceFiles.ts';
import { requireSession } from '../../core/chat/sessionWrites.ts';
import { rebindSkillReferences } from '../../core/chat/conversations/skillRebinding.ts';
import { readMcpImagePreview } from '../../core/mcp/imagePreview.ts';
import { toWorkspaceRelativePath } from '../../core/tools/toolPaths.ts';
import type { Platform } from '../../platform/platform.ts';
import { findSkillId } from '../../protocol/skillIds.ts';
import { trimmedText } from '../../protocol/values.ts';
import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** What a conversation refers to: commands, skills, and files that a reply has led to. */
export function answerReferenceRequests(
  requests: Requests,
  { chat, settings }: Services,
  platform: Platform,
) {
  requests.answer({
    'desktop:list-slash-catalog': async sessionId => {
      const id = trimmedText(sessionId);
      if (!id) return { commands: [], skills: [] };
      const { workspaceRoot } = await requireSession(chat, id);
      return settings.listSlashCatalog(workspaceRoot);
    },
    // The bridge adds the path; the page can't.
    'desktop:read-reference-file': (request, clickedPath) => readReferenceFile(chat, request, clickedPath),
  });

  requests.answerChanges({
    'desktop:write-reference-file': request => writeReferenceFile(chat, request),
  });
  requests.answerRecords({
    'desktop:mcp-image-preview': async ({ sessionId, relativePath }) => {
      if (typeof sessionId !== 'string' || typeof relativePath !== 'string') {
        throw new Error('Invalid image preview request.');
      }
      const store = await chat.sessions.storeForSession(sessionId);
      // Without its messages, which can be many.
      const workspaceRoot = (await store?.readPersistedSession(sessionId))?.workspaceRoot;
      if (typeof workspaceRoot !== 'string') throw new Error('Conversation not found.');
      return readMcpImagePreview(workspaceRoot, relativePath, platform.decode);
    },
    'desktop:rebind-skill-references': input => rebindSkillReferences(chat, input),
    'desktop:open-reference-source': async ({ sessionId, kind, slug, id }) => {
      const conversationId = trimmedText(sessionId);
      if (!conversationId) return { ok: false, error: 'Invalid request.' };
      const { workspaceRoot } = await requireSession(chat, conversationId);
      const path = await findSource(chat.libraries, workspaceRoot, { kind, slug, id });
      if (!path) {
        return { ok: false, error: `This ${kind === 'skill' ? 'skill' : 'command'} is no longer available.` };
      }
      const relativePath = toWorkspaceRelativePath(workspaceRoot, path);
      return relativePath ? { ok: true, relativePath } : { ok: true, externalPath: path };
    },
  });
}

async function findSource(
  libraries: Services['chat']['libraries'],
  workspaceRoot: string,
  { kind, slug, id }: { kind: unknown; slug: unknown; id: unknown },
): Promise<string | undefined> {
  if (kind === 'command') {
    return (await libraries.listScopedCommands(workspaceRoot)).find(command => command.slug === slug)?.path;
  }
  if (kind === 'skill') {
    const skills = await libraries.listManualSkills(workspaceRoot);
    const present = findSkillId(
      skills.map(skill => skill.id),
      String(id),
    );
    return skills.find(skill => skill.id === present)?.path;
  }
  return undefined;
}
