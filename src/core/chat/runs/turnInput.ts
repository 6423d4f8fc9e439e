import type { BackendBootstrap } from '../../../protocol/settings/backend.ts';
import {
  normalizeMode,
  type ChatMode,
  type DesktopSession,
} from '../../../protocol/conversation/conversation.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import { referencesOf } from '../../../protocol/conversation/messageReferences.ts';
import type {
  CanonicalMessage,
  InlineImage,
  MessageReference,
  TabMention,
} from '../../../protocol/conversation/messages.ts';
import {
  describeQuoteLimit,
  describeUnreadableQuote,
  MAX_BROWSER_ELEMENTS_PER_MESSAGE,
} from '../../../protocol/conversation/quotesAndElements.ts';
import { beginsWithReference } from '../../../protocol/conversation/referenceMarkers.ts';
import { isPlaceholderTitle } from '../../../protocol/conversation/sidebarEntries.ts';
import { trimmedText } from '../../../protocol/values/values.ts';
import { getBootstrapInTime } from '../../service/backendCache.ts';
import type { BackendClient } from '../../service/backendClient.ts';
import type { GatewayAuth } from '../../service/chatRequest.ts';
import { untilAborted } from '../../service/requests.ts';
import type { CliConfig } from '../../storage/settings/config.ts';
import { isImageBlobReference } from '../../storage/conversations/imageBlobs.ts';
import { normalizeOptionalTimestamp } from '../../../protocol/conversation/conversationFields.ts';
import type { ChatHost, PromptLibraries } from '../chatHost.ts';
import { withApprovedPlan } from './approvedPlan.ts';
import { keepGoogleContentOut, resolveGatewayAuth } from '../gatewayAuth.ts';
import { requireWorkspaceFolder } from '../conversations/managedWorktrees.ts';
import { resolveMessageReferences } from './messageReferences.ts';
import { buildReferenceBlocks, describeSentReferences, type AttachedReferences } from './referencePrompt.ts';
import { truncateMessagesForEditedUserTurn } from './runHistory.ts';
import { expandTabMentions } from './tabMentions.ts';
import { truncateTitle } from '../conversations/titles.ts';

const BOOTSTRAP_TIMEOUT_MS = 15_000;

/** Everything about a turn that is settled before anything of it is written. */
export interface PreparedTurn {
  model: string;
  mode: ChatMode;
  /** ISO 8601; never before an earlier submission. */
  submittedAt: string;
  /** What the user typed. */
  typedText: string;
  bootstrap: BackendBootstrap | null;
  gatewayAuth?: GatewayAuth;
  codexConnection?: string;
  /** Given to a new conversation until the service has made up a better one. */
  fallbackTitle?: string;
  /** The history that the turn builds on. */
  base: CanonicalMessage[];
  /** None when the last turn goes on. */
  userMessage?: CanonicalMessage;
  /** The user message that this one takes the place of. */
  replaceFromMessageIndex?: number;
}

interface TurnSources {
  host: Pick<ChatHost, 'gatewayAccounts' | 'libraries' | 'workspace' | 'push'>;
  config: CliConfig;
  client: BackendClient;
  session: DesktopSession;
  stopSignal: AbortSignal;
}

/** Checks and completes what a run is asked for. Fails with a text for the user, and writes nothing. */
export async function prepareTurn(
  { host, config, client, session, stopSignal }: TurnSources,
  input: StartChatInput,
  retry: boolean,
): Promise<PreparedTurn> {
  await requireWorkspaceFolder(host, session);
  const message = retry ? undefined : await readMessage(host, session, input);
  if (retry && session.messages.length === 0) throw new Error('There is no conversation history to retry.');

  const model = trimmedText(input.model) || session.model || config.defaultModel;
  const askServices = async () => {
    const bootstrap = await getBootstrapInTime(client, config.backendUrl, BOOTSTRAP_TIMEOUT_MS);
    const gateway = await resolveGatewayAuth(host.gatewayAccounts, model, bootstrap, session);
    keepGoogleContentOut(session, gateway.gatewayAuth);
    return { ...gateway, bootstrap };
  };
  // Of a turn that is stopped before it has begun, only the message counts.
  const answers = (await untilStopped(askServices(), stopSignal)) ?? {
    bootstrap: null,
    codexConnection: session.codexConnection,
  };

  const submittedAt = latestSubmissionTimestamp(
    session.lastSubmittedAt,
    normalizeSubmissionTimestamp(input.submittedAt),
  );
  const turn: PreparedTurn = {
    ...answers,
    model,
    mode: normalizeMode(input.mode || session.mode || config.defaultMode),
    submittedAt,
    typedText: message?.text ?? '',
    base: session.messages,
  };
  if (!message) return turn;

  if (session.messages.length === 0 && isPlaceholderTitle(session.title)) {
    turn.fallbackTitle = truncateTitle(message.text || message.images.at(0)?.name || 'Image request');
  }
  if (Number.isInteger(input.replaceFromMessageIndex)) {
    turn.replaceFromMessageIndex = findEditedMessage(session.messages, input);
    turn.base = truncateMessagesForEditedUserTurn(session.messages, turn.replaceFromMessageIndex);
  }
  const expanded = await expandText(host, session, message, stopSignal);
  const text = await withApprovedPlan(host.workspace, session.workspaceRoot, expanded, {
    plan: input.approvedPlan,
    messages: turn.base,
  });
  const { references } = message;
  const approvedPlan = trimmedText(input.approvedPlan?.path);
  const turnId = trimmedText(input.turnId);
  turn.userMessage = {
    role: 'user',
    text,
    ...(text !== message.text && { displayText: message.text }),
    ...(message.images.length > 0 && { images: message.images }),
    localMeta: {
      ...(turnId && { turnId }),
      at: submittedAt,
      ...(references.length > 0 && { references }),
      ...(approvedPlan && { approvedPlan }),
    },
  };
  return turn;
}

/** Undefined as soon as the run is stopped; the work goes on unobserved. */
export function untilStopped<T>(work: Promise<T>, stopSignal: AbortSignal): Promise<T | undefined> {
  return untilAborted(work, stopSignal).catch(error => {
    if (stopSignal.aborted) return undefined;
    throw error;
  });
}

/** Puts the text of a command in the place of a typed "/name"; any other text stays as it is. */
async function expandSlashCommand(
  libraries: Pick<PromptLibraries, 'findScopedCommandBySlug'>,
  text: string,
  workspaceRoot: string,
): Promise<string> {
  const [, slug, rest = ''] = /^\/(\S+)(?:\s+([\s\S]*))?$/.exec(text.trim()) ?? [];
  if (!slug) return text;
  try {
    const command = await libraries.findScopedCommandBySlug(workspaceRoot, slug);
    if (!command?.content) return text;
    const input = rest.trim() ? `\n\nUser input: ${rest.trim()}` : '';
    return `--- Command: ${command.name} ---\n${command.content}${input}\n--- End Command ---`;
  } catch (error) {
    console.warn('[Desktop] Failed to expand slash command:', error);
    return text;
  }
}

function normalizeSubmissionTimestamp(value: unknown): string {
  return normalizeOptionalTimestamp(value) ?? new Date().toISOString();
}

function latestSubmissionTimestamp(stored: string | undefined, value: string): string {
  return stored && Date.parse(stored) > Date.parse(value) ? stored : value;
}

/** The turn's id decides: the page may have counted other messages than are stored. */
function findEditedMessage(messages: CanonicalMessage[], input: StartChatInput): number {
  const index = input.replaceFromMessageIndex!;
  const turnId = trimmedText(input.turnId);
  const known = turnId
    ? messages.findIndex(({ role, localMeta }) => role === 'user' && localMeta?.turnId === turnId)
    : -1;
  // Messages of old conversations have none.
  return known === -1 && !messages[index]?.localMeta?.turnId ? index : known;
}

/** The user's message in its parts. */
interface TypedMessage {
  text: string;
  images: InlineImage[];
  tabs: TabMention[];
  /** Kept with the message, so that the page can show its chips again. */
  references: MessageReference[];
  attached: AttachedReferences;
}

async function readMessage(
  { libraries }: Pick<ChatHost, 'libraries'>,
  session: DesktopSession,
  input: StartChatInput,
): Promise<TypedMessage> {
  const text = trimmedText(input.text);
  // One that was lost on the disk keeps its place, so that the model hears of it.
  const images = listOf<InlineImage>(input.images).filter(
    image => isInlineImage(image) || isImageBlobReference(image),
  );
  if (!text && images.length === 0) throw new Error('Message is required.');

  const resolution = await resolveMessageReferences(libraries, session.workspaceRoot, input.references, text);
  if (!resolution.ok) throw new Error(resolution.message);
  const { commands, skills } = resolution;
  const elements = referencesOf(input.references, 'element');
  if (elements.length > MAX_BROWSER_ELEMENTS_PER_MESSAGE) {
    throw new Error('Add up to 10 browser elements to one message.');
  }
  const quotes = referencesOf(input.references, 'quote');
  const refusal = describeUnreadableQuote(input.references) || describeQuoteLimit(quotes);
  if (refusal) throw new Error(refusal);

  const tabs = Array.isArray(input.tabs) ? input.tabs : (session.tabs ?? []);
  const references = describeSentReferences(input.references, resolution);
  return { text, images, tabs, references, attached: { commands, skills, elements, quotes } };
}

/** What the model reads: the typed text with everything that is attached to it. */
async function expandText(
  { libraries, workspace }: Pick<ChatHost, 'libraries' | 'workspace'>,
  { id, workspaceRoot }: DesktopSession,
  { text, tabs, references, attached }: TypedMessage,
  stopSignal: AbortSignal,
): Promise<string> {
  const mentionedText =
    tabs.length > 0 ? await expandTabMentions(workspace, text, tabs, workspaceRoot, stopSignal) : text;
  const blocks = buildReferenceBlocks(attached, text, id);
  const hasCommand = attached.commands.length + attached.skills.length > 0;
  // A message may begin with the marker of a quote, which looks like a command.
  const input =
    hasCommand || beginsWithReference(text, references)
      ? mentionedText
      : await expandSlashCommand(libraries, mentionedText, workspaceRoot);
  if (blocks.length === 0) return input;
  if (input !== mentionedText) blocks.push(input);
  else if (input.trim()) blocks.push(`User input: ${input}`);
  return blocks.join('\n\n');
}

function isInlineImage(image: Partial<InlineImage> | null): image is InlineImage {
  return (
    typeof image?.data === 'string' &&
    image.data.startsWith('data:image/') &&
    typeof image.mimeType === 'string' &&
    image.mimeType.startsWith('image/')
  );
}

function listOf<Item>(value: unknown): Item[] {
  return Array.isArray(value) ? value : [];
}
