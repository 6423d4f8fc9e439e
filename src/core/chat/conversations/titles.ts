import { cutText, onOneLine } from '../../../protocol/values/values.ts';
import type { BackendClient } from '../../service/backendClient.ts';
import type { TitleRequest } from '../../service/chatRequest.ts';

const MAX_TITLE_LENGTH = 60;
/** Of each message. */
const SENT_LENGTH = 280;
const MAX_GENERATED_TITLE_WORDS = 5;

/** The title of a conversation from its first message. Never empty. */
export function truncateTitle(text: string): string {
  return cutText(onOneLine(text), MAX_TITLE_LENGTH) || 'New Session';
}

/** Has the service make up a title. Empty when it gives none. */
export async function generateTitle(
  client: Pick<BackendClient, 'generateTitle'>,
  messages: { role: string; text: string }[],
  conversation: Pick<TitleRequest['context'], 'workspaceRoot' | 'clientSessionId'>,
): Promise<string> {
  const answer = await client.generateTitle({
    messages: messages.map(({ role, text }) => ({ role, text: cutText(text, SENT_LENGTH) })),
    context: { ...conversation, source: 'desktop', usageNote: 'background_title_generation' },
  });
  return sanitizeGeneratedTitle(answer?.title ?? '');
}

/** What is usable of a title that a model made up. Empty when nothing is. */
export function sanitizeGeneratedTitle(text: string): string {
  const firstLine = text.split(/\r?\n/).find(line => line.trim()) ?? '';
  let title = onOneLine(firstLine.replace(/^title\s*:\s*/i, ''));
  while (/^["'`]/.test(title) && /["'`]$/.test(title)) title = title.slice(1, -1).trim();
  title = title
    .replace(/[.!?:;]+$/, '')
    .trim()
    .split(' ')
    .slice(0, MAX_GENERATED_TITLE_WORDS)
    .join(' ');
  return title.length > MAX_TITLE_LENGTH ? `${cutText(title, MAX_TITLE_LENGTH - 3).trimEnd()}...` : title;
}
