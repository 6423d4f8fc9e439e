import { access } from 'node:fs/promises';
import { release } from 'node:os';
import { join } from 'node:path';
import type { ChatMode } from '../../protocol/conversation/conversation.ts';
import {
  READ_IMAGE_TYPES,
  type CanonicalMessage,
  type InlineImage,
} from '../../protocol/conversation/messages.ts';
import type { ChatContext, UserInfo } from '../service/chatRequest.ts';
import { parseJsonObject, textOf } from '../../protocol/values/values.ts';
import { runGit } from '../workspace/runGit.ts';
import { repositoryId, threadId } from '../storage/conversations/repositories.ts';

const BACKEND_FIELDS = new Set([
  'role',
  'text',
  'displayText',
  'toolCallId',
  'toolName',
  'toolCalls',
  'reasoningItems',
  'images',
  'meta',
]);

interface ChatContextInput extends Pick<ChatContext, 'mcp' | 'rules' | 'skills' | 'promptCacheKey'> {
  workspaceRoot: string;
  projectRoot: string;
  mode: ChatMode;
  sessionId: string;
  /** With the options chosen for it. */
  model: string;
  userInfo: UserInfo;
  /** The names of the tools that this machine runs. */
  clientSupportedTools: readonly string[];
}

/** Tells the service where and how a turn runs. */
export function buildChatContext({
  workspaceRoot,
  projectRoot,
  mode,
  sessionId,
  model,
  userInfo,
  clientSupportedTools,
  mcp,
  rules,
  skills,
  promptCacheKey,
}: ChatContextInput): ChatContext {
  const projectId = repositoryId(projectRoot || workspaceRoot);
  return {
    workspaceRoot,
    mode,
    clientSessionId: sessionId,
    projectId,
    requestedModel: model,
    source: 'desktop',
    clientSupportedTools: [...clientSupportedTools],
    userInfo,
    ...(mcp && { mcp }),
    ...(rules && { rules }),
    ...(skills && { skills }),
    ...(promptCacheKey && { promptCacheKey }),
    threadId: threadId(projectId, sessionId),
  };
}

/** Never fails. */
export async function collectUserInfo(workspaceRoot: string): Promise<UserInfo> {
  const shell = process.env.SHELL || process.env.ComSpec;
  // In a worktree ".git" is a file. Only Git knows about the folders around.
  const isGitRepo = await access(join(workspaceRoot, '.git')).then(
    () => true,
    async () => (await runGit(workspaceRoot, ['rev-parse', '--git-dir'])).code === 0,
  );
  return {
    osVersion: `${process.platform} ${release()}`,
    ...(shell && { shell }),
    workspacePath: workspaceRoot,
    isGitRepo,
  };
}

/** The history as the service may see it: without messages and fields that belong to this machine alone. */
export function sanitizeMessagesForBackend(messages: CanonicalMessage[]): CanonicalMessage[] {
  const sent: CanonicalMessage[] = [];
  // Every turn begins with this for the whole history.
  for (const message of messages) {
    if (!isClientOnlyMessage(message)) sent.push(withBackendFields(withoutUnreadImages(message)));
  }
  return sent;
}

function withBackendFields(message: CanonicalMessage): CanonicalMessage {
  const sent: Record<string, unknown> = {};
  for (const field in message) {
    const value = message[field as keyof CanonicalMessage];
    if (value !== undefined && BACKEND_FIELDS.has(field)) sent[field] = value;
  }
  return sent as unknown as CanonicalMessage;
}

/** The service takes only pictures that can be read, and the model has to know that it doesn't see all that the user did. */
export function withoutUnreadImages(message: CanonicalMessage): CanonicalMessage {
  const { role, text = '', images } = message;
  if (!Array.isArray(images)) return message;
  const kept = images.filter(image => !whyUnread(image));
  if (kept.length === images.length) return message;
  const note = images
    .filter(image => whyUnread(image))
    .map(image => `[A picture${image?.name ? ` (${image.name})` : ''} is missing here: ${whyUnread(image)}.]`)
    .join('\n');
  const result = role === 'tool' ? parseJsonObject(text) : undefined;
  return {
    ...message,
    // The results of tools are read as JSON.
    text: result ? JSON.stringify({ ...result, note }) : [text, note].filter(Boolean).join('\n\n'),
    images: kept.length > 0 ? kept : undefined,
  };
}

/** Empty for a picture that can be sent. */
function whyUnread(image: InlineImage | null): string {
  if (!image?.data) return 'its file was lost';
  const type = textOf(image.mimeType).toLowerCase().replace('image/jpg', 'image/jpeg');
  return !type || type in READ_IMAGE_TYPES ? '' : `models don't read ${type}`;
}

function isClientOnlyMessage({ role, localMeta }: CanonicalMessage): boolean {
  return Boolean(localMeta?.excludeFromBackend) || (role === 'tool' && localMeta?.renderStyle === 'terminal');
}
