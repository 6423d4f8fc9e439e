/*
 * Serves what a conversation refers to: files, image previews, skills and slash commands. Most
 * requests start from a session ID, which leads to the workspace root that paths and lookups
 * depend on. Opening the source of a command or skill searches the libraries for that workspace
 * and answers with a path, or with an error as a value that the page can show.
 */
import { readReferenceFile, writeReferenceFile } from '../../core/chat/conversations/referenceFiles.ts';
import { requireSession } from '../../core/chat/sessionWrites.ts';
import { rebindSkillReferences } from '../../core/chat/conversations/skillRebinding.ts';
import { readMcpImagePreview } from '../../core/mcp/imagePreview.ts';
import { toWorkspaceRelativePath } from '../../core/tools/toolPaths.ts';
import type { Platform } from '../../platform/platform.ts';
import type { OpenReferenceSourceInput, ReferenceRequests } from '../../protocol/bridge/desktopApi.ts';
import { findSkillId } from '../../protocol/settings/skillIds.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import type { Services } from '../services.ts';
import { trackChanges, type HandlersOf } from './requests.ts';

export function referenceRequests(
  { chat, settings, lastClick, changesUnderWay }: Services,
  platform: Platform,
): HandlersOf<ReferenceRequests> {
  // Puts a write among the changes under way until it settles, and quitting waits for those.
  const change = trackChanges(changesUnderWay);
  return {
    listSlashCatalog: async sessionId => {
      const id = trimmedText(sessionId);
      // Without a conversation there is no workspace to list for, so the lists are empty and
      // nothing throws.
      if (!id) return { commands: [], skills: [] };
      const { workspaceRoot } = await requireSession(chat, id);
      return settings.listSlashCatalog(workspaceRoot);
    },
    readReferenceFile: request => readReferenceFile(chat, request, lastClick.takePath(request.sessionId)),
    writeReferenceFile: change(request => writeReferenceFile(chat, request)),
    readMcpImagePreview: async ({ sessionId, relativePath }) => {
      if (typeof sessionId !== 'string' || typeof relativePath !== 'string') {
        throw new Error('Invalid image preview request.');
      }
      const store = await chat.sessions.storeForSession(sessionId);
      // Without its messages, which can be many.
      const workspaceRoot = (await store?.readPersistedSession(sessionId))?.workspaceRoot;
      // Reached as well when no store has the session, since the optional chaining above turns
      // that into undefined.
      if (typeof workspaceRoot !== 'string') throw new Error('Conversation not found.');
      return readMcpImagePreview(workspaceRoot, relativePath, platform.decode);
    },
    rebindSkillReferences: input => rebindSkillReferences(chat, input),
    openReferenceSource: async input => {
      const conversationId = trimmedText(input.sessionId);
      if (!conversationId) return { ok: false, error: 'Invalid request.' };
      const { workspaceRoot } = await requireSession(chat, conversationId);
      // Undefined both for a source that has been removed and for a kind that isn't known.
      const path = await findSource(chat.libraries, workspaceRoot, input);
      if (!path) {
        return {
          ok: false,
          error: `This ${input.kind === 'skill' ? 'skill' : 'command'} is no longer available.`,
        };
      }
      // The page gets one of two forms: a relative path for a source within the workspace,
      // otherwise the full path as externalPath.
      const relativePath = toWorkspaceRelativePath(workspaceRoot, path);
      return relativePath ? { ok: true, relativePath } : { ok: true, externalPath: path };
    },
  };
}

/**
 * Looks in what the workspace offers now, so a reference kept from earlier may find nothing.
 */
async function findSource(
  libraries: Services['chat']['libraries'],
  workspaceRoot: string,
  source: OpenReferenceSourceInput,
): Promise<string | undefined> {
  if (source.kind === 'command') {
    return (await libraries.listScopedCommands(workspaceRoot)).find(command => command.slug === source.slug)
      ?.path;
  }
  if (source.kind === 'skill') {
    const skills = await libraries.listManualSkills(workspaceRoot);
    // Which present ID answers to the requested one is decided by findSkillId, so the two may
    // differ. The path must therefore be looked up by its result, not by source.id.
    const present = findSkillId(
      skills.map(skill => skill.id),
      String(source.id),
    );
    return skills.find(skill => skill.id === present)?.path;
  }
  // The input comes from the page, whose kind may be neither of the two whatever the type says.
  return undefined;
}
