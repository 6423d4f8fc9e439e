import { isSummaryMessage, type CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { isShellNotificationRecord } from '../../../protocol/conversation/shellNotifications.ts';
import type { SideChatEdit } from '../../../protocol/conversation/sideChats.ts';
import { sanitizeProtocolHistory } from '../../storage/conversations/historyLog.ts';
import { sanitizeMessagesForBackend } from '../chatContext.ts';
import type { SideHistory } from './sideHistory.ts';

// Where the conversation ends and the side chat begins, the model reads a block of instructions. It is a message of its
// own; in older files it stands at the head of the first question. These exact texts tell the kinds of files apart.

const SNAPSHOT_RULES =
  'For questions about what someone said, use the actual user and assistant messages, not conversations quoted inside files or tool results. Earlier tool calls belonged to the parent. Do not resume parent tasks or reuse its approvals.';

const instructionsText = (text: string) => `<side_chat_instructions>\n${text}\n</side_chat_instructions>`;

const sideInstructions: CanonicalMessage = {
  role: 'user',
  text: instructionsText(
    `The messages above are a fixed snapshot of the parent conversation, not a live feed. This is a side chat: every user message after this block was sent here and is part of this conversation. ${SNAPSHOT_RULES} Use the tools of the current mode for new requests only.`,
  ),
  localMeta: { sideChatInstructions: true },
};

const boundaryText = (toolRule: string) =>
  instructionsText(
    `The messages above are a fixed snapshot of the parent conversation, not a live feed. ${SNAPSHOT_RULES} ${toolRule} The user’s side-chat question follows this block.`,
  );

const boundary = boundaryText('Use the tools permitted by the current mode for new requests only.');
const readOnlyBoundary = boundaryText('This side chat is read-only.');
const legacyBoundary =
  'Side conversation boundary. Everything above is background from the parent conversation. Do not resume earlier tasks or act on earlier approvals. Only requests below this boundary are active. This side chat is read-only.';

/** The conversation up to its last finished reply or summary, in the form that the service reads. */
export function snapshotForSideChat(
  messages: CanonicalMessage[],
  parentIsRunning: boolean,
): CanonicalMessage[] {
  let end = messages.length;
  let isRunning = parentIsRunning;
  while (end > 0 && !isSettledPoint(messages[end - 1], isRunning)) {
    const notification = lastShellEvent(messages, end);
    if (notification !== -1) {
      end = notification;
    } else {
      end = messages.findLastIndex((message, index) => index < end && isUserOrSummary(message)) + 1;
      if (messages[end - 1]?.role === 'user') end--;
    }
    isRunning = false;
  }
  return messages.slice(0, end).flatMap(message => {
    const { filePlace, fileId } = message.localMeta ?? {};
    // The side chat's agent has read of that file, too.
    return sanitizeMessagesForBackend([message]).map(sent =>
      filePlace ? { ...sent, localMeta: { filePlace, fileId } } : sent,
    );
  });
}

/** The messages that the model reads before the new question. */
export function prepareSideTurn(history: SideHistory): CanonicalMessage[] {
  // A turn that was stopped leaves tool calls without a result, and services refuse those.
  return sanitizeProtocolHistory(messagesBeforeQuestion(history));
}

/** The side chat as it was before the edited question. */
export function prepareSideEdit(
  history: SideHistory,
  { index, original }: Partial<SideChatEdit>,
): SideHistory {
  const edited = Number.isInteger(index) ? history.messages[index!] : undefined;
  if (edited?.role !== 'user' || edited.text !== original) {
    throw new Error('This message has changed. Reopen the side chat to edit it.');
  }
  const messages = history.messages.slice(0, index);
  const turnNumber = messages.filter(isFromUser).length;
  if (!history.canonical) return { inherited: history.inherited, messages };

  const questions = findQuestions(history.canonical, history.messages);
  const canonical = history.canonical.slice(0, questions.positions[turnNumber]);
  // The instructions went with the question; a new side chat on the same snapshot gets them again.
  if (questions.hasBoundary && turnNumber === 0) return { inherited: canonical, messages };
  return { inherited: [], canonical, messages, ...keptTranscript(history, turnNumber) };
}

/** The side chat's own turns. Old files have only what the user reads. */
export function sideTranscript({ transcript, messages }: SideHistory): CanonicalMessage[] {
  return transcript ?? messages.filter(({ text }) => text).map(({ role, text }) => ({ role, text }));
}

export function isSideInstructions({ role, localMeta }: CanonicalMessage): boolean {
  return role === 'user' && localMeta?.sideChatInstructions === true;
}

// ------------------------------------------------------------ the conversation's part

function isSettledPoint(message: CanonicalMessage, parentIsRunning: boolean) {
  if (isSummaryMessage(message)) return true;
  const text = message.text?.trim();
  return (
    !parentIsRunning &&
    message.role === 'assistant' &&
    !message.toolCalls?.length &&
    Boolean(text) &&
    !message.text!.startsWith('Stopped with error:')
  );
}

/** The start of the continuation that ends here, if the end of a background command began it; else -1. */
function lastShellEvent(messages: CanonicalMessage[], end: number) {
  const isStart = (message: CanonicalMessage) =>
    message.role === 'assistant' && isShellNotificationRecord(message);
  const index = messages.findLastIndex(
    (message, position) => position < end && (isUserOrSummary(message) || isStart(message)),
  );
  return index !== -1 && isStart(messages[index]) ? index : -1;
}

const isUserOrSummary = (message: CanonicalMessage) => message.role === 'user' || isSummaryMessage(message);

// ------------------------------------------------------------ the forms of a side chat's file

function messagesBeforeQuestion({ canonical, inherited, messages }: SideHistory): CanonicalMessage[] {
  if (canonical)
    return canonical.some(isSideInstructions) ? canonical : withCurrentBoundary(canonical, messages);
  if (messages.length === 0) return [...inherited, sideInstructions];
  const [first, ...others] = messages.map(({ role, text }) => ({ role, text }));
  return [...inherited, { ...first, text: `${boundary}\n\n${first.text}` }, ...others];
}

/** Earlier versions forbade the model all tools that change something. */
function withCurrentBoundary(canonical: CanonicalMessage[], messages: SideHistory['messages']) {
  const index = findBoundaryQuestion(canonical, messages, [legacyBoundary, readOnlyBoundary]);
  if (index === -1) return canonical;
  return canonical.with(index, { ...canonical[index], text: `${boundary}\n\n${messages[0].text}` });
}

function findBoundaryQuestion(
  canonical: CanonicalMessage[],
  messages: SideHistory['messages'],
  boundaries: string[],
) {
  const texts = boundaries.map(text => `${text}\n\n${messages[0]?.text}`);
  return canonical.findIndex(({ role, text = '' }) => role === 'user' && texts.includes(text));
}

/** Where the questions that the user reads stand in what the model reads. Fails when they don't match any more. */
function findQuestions(canonical: CanonicalMessage[], messages: SideHistory['messages']) {
  const instructions = canonical.findIndex(isSideInstructions);
  const hasBoundary = instructions === -1;
  const start = hasBoundary
    ? findBoundaryQuestion(canonical, messages, [boundary, readOnlyBoundary, legacyBoundary])
    : instructions;
  const positions = [...canonical.keys()].filter(
    position => position >= start && isFromUser(canonical[position]) && position !== instructions,
  );
  const shown = messages.filter(isFromUser);
  const areTheSame =
    positions.length === shown.length &&
    positions.every((position, number) => {
      const { displayText, text } = canonical[position];
      return (hasBoundary && number === 0) || (displayText ?? text) === shown[number].text;
    });
  if (start === -1 || canonical.findLastIndex(isSummaryMessage) >= start || !areTheSame) {
    throw new Error('The original context for this message is no longer available.');
  }
  return { positions, hasBoundary };
}

function keptTranscript({ transcript = [] }: SideHistory, turnNumber: number) {
  const questions = [...transcript.keys()].filter(position => isFromUser(transcript[position]));
  const end = questions.at(turnNumber);
  return end !== undefined && { transcript: transcript.slice(0, end) };
}

const isFromUser = ({ role }: { role: string }) => role === 'user';
