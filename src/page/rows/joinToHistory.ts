import {
  getMessageTime,
  isLossMessage,
  isSummaryMessage,
  type CanonicalMessage,
} from '../../protocol/conversation/messages.ts';
import { isSummaryNotice } from '../../protocol/conversation/summaryNotice.ts';
import { lastAskIndex } from './askRows.ts';
import { askText, historyToRows, messageTurnId } from './historyRows.ts';
import { endsWithReply } from './replyTexts.ts';
import { historyRowId, nextRowKey } from './rowIds.ts';
import { changeRows, removeRows, withFields } from './rowList.ts';
import { callsOf, hasCall } from './toolCalls.ts';
import type { ActivityItem, AskRow, NoticeRow, TranscriptRow } from './types.ts';

/** A turn as it was shown: its question and all up to the next one. */
type ShownTurn = [AskRow, ...TranscriptRow[]];

/** The same in the history. */
interface ToldTurn {
  /** The position of the question. */
  start: number;
  messages: [CanonicalMessage, ...CanonicalMessage[]];
}

const RESTORED_NOTICE: NoticeRow = {
  id: 'summary:restored',
  type: 'notice',
  text: 'Chat context summarized.',
};

/** Whether it stands for a notice that was never shown. */
export const isRestoredNotice = ({ id }: TranscriptRow) => id === RESTORED_NOTICE.id;

/**
 * The transcript of a conversation. The history decides which turns there are, and what was asked. The rows only say how
 * a turn has looked: with its thoughts, and as far as a stopped reply had come. Of the turns that a summary has removed
 * they are all that is left.
 */
export function joinToHistory(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
): TranscriptRow[] {
  const hasSummary = messages.some(isSummaryMessage);
  const loss = messages.find(isLossMessage);
  // The notice that was shown stands in a better place than one that was made up.
  const isShown = rows.some(row => isSummaryNotice(row) && !isRestoredNotice(row));
  const isOutdated = (row: TranscriptRow) =>
    hasSummary ? isShown && isRestoredNotice(row) : isSummaryNotice(row);
  const known = removeRows(rows, row => row.type === 'summary' || isOutdated(row));
  const { head, shown } = cutRows(known);
  const { ending, told } = cutMessages(messages);
  const places = findPlaces(shown, told);
  const firstPlace = places[0]?.next ?? shown.length;
  const changedPlace = places.find(({ isChanged }) => isChanged)?.next ?? shown.length;

  const joined = [...head];
  // A summary whose notice is missing came after all that was shown.
  let noticePlace = 0;
  let next = 0;
  /** What the history has lost to a summary or to damage, but not what a changed message has taken the place of. */
  const keepUpTo = (place: number) => {
    for (; next < place; next++) {
      if (!(next < firstPlace ? hasSummary : loss && next < changedPlace)) continue;
      joined.push(...withoutPlaces(shown[next]!, conversationId));
      noticePlace = joined.length;
    }
  };
  keepUpTo(firstPlace);
  if (joined.length === 0 || told.length === 0) {
    // The question is gone, but its turn may have gone on while no page was there.
    const built = historyToRows(ending, conversationId, workspaceName);
    const unseen = built.slice(compareTurn(shown.at(-1) ?? head, built, true).shownCount);
    noticePlace = joined.length;
    joined.push(...withoutPlaces(unseen, conversationId));
  }
  for (const [index, turn] of told.entries()) {
    const { isKnown, isChanged, next: place } = places[index]!;
    keepUpTo(place);
    const mayHaveGoneOn = index === told.length - 1 || place === shown.length - 1;
    const before = isKnown && !isChanged ? shown[place] : undefined;
    const { rows: rowsNow, unseenCount } = rowsOfTurn(
      turn,
      before,
      { mayHaveGoneOn, hasSummary },
      conversationId,
      workspaceName,
    );
    joined.push(...rowsNow);
    if (isKnown) next = place + 1;
    if (isKnown && loss) noticePlace = joined.length;
    else if (before) noticePlace = joined.length - unseenCount;
  }
  keepUpTo(shown.length);

  const notice = loss ? lossNotice(loss) : RESTORED_NOTICE;
  const isNoted = joined.some(row => (loss ? row.id === notice.id : isSummaryNotice(row)));
  if (hasSummary && !isNoted) joined.splice(noticePlace, 0, notice);
  const isSame = joined.length === rows.length && joined.every((row, index) => row === rows[index]);
  return isSame ? rows : joined;
}

/**
 * What stands when the last turn is to be answered once more: all steps so far, without the words that the history
 * doesn't have, as these come again.
 */
export function rowsBeforeRetry(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
): TranscriptRow[] {
  const start = lastAskIndex(rows) + 1;
  const turn = rows.slice(start);
  const question = messages.findLastIndex(({ role }) => role === 'user');
  const built = historyToRows(messages.slice(question + 1), conversationId, '');
  const end = Math.max(compareTurn(turn, built).replyEnd, turn.findLastIndex(isStep) + 1);
  const left = turn.slice(end).filter(isSummaryNotice);
  return end + left.length === turn.length ? rows : [...rows.slice(0, start + end), ...left];
}

/** Tells behind which rows the history was damaged. Its id has it treated like the notice of a summary. */
function lossNotice({ localMeta }: CanonicalMessage): NoticeRow {
  const kept = localMeta?.damagedFile && ` The damaged file was kept as ${localMeta.damagedFile}.`;
  const text = `The stored history of this conversation was damaged. You can go on, but the agent no longer knows all that was said up to here.${kept || ''}`;
  return { id: 'summary:damaged', type: 'notice', text };
}

// ------------------------------------------------------------ finding the turns

function cutRows(rows: TranscriptRow[]): { head: TranscriptRow[]; shown: ShownTurn[] } {
  const starts = rows.flatMap(({ type }, index) => (type === 'ask' ? [index] : []));
  const shown = starts.map((start, index) => rows.slice(start, starts[index + 1]) as ShownTurn);
  return { head: rows.slice(0, starts[0]), shown };
}

/** `ending` is what stands before the first question. */
function cutMessages(messages: CanonicalMessage[]): { ending: CanonicalMessage[]; told: ToldTurn[] } {
  const starts = messages.flatMap(({ role }, index) => (role === 'user' ? [index] : []));
  const told = starts.map((start, index) => {
    return { start, messages: messages.slice(start, starts[index + 1]) as ToldTurn['messages'] };
  });
  return { ending: messages.slice(0, starts[0]), told };
}

interface Place {
  isKnown: boolean;
  /** Something else is asked now than what was shown. */
  isChanged: boolean;
  /** Its place among the shown turns; otherwise that of the next known one, or their end. */
  next: number;
}

/** Of questions without an id that say the same, the earlier ones are those that a summary has removed. */
function findPlaces(shown: ShownTurn[], told: ToldTurn[]): Place[] {
  let next = shown.length;
  return told
    .toReversed()
    .map(({ messages: [question] }): Place => {
      const turnId = messageTurnId(question);
      const findLast = (isOf: (ask: AskRow) => boolean) =>
        shown.findLastIndex(([ask], index) => index < next && isOf(ask));
      let place = findLast(ask =>
        ask.turnId || turnId ? ask.turnId === turnId : isSameQuestion(ask, question),
      );
      // When a message without an id was tried again or changed, only its row may have got one.
      if (place === -1 && !turnId) place = findLast(ask => isSameQuestion(ask, question));
      if (place === -1) return { isKnown: false, isChanged: false, next };
      next = place;
      return { isKnown: true, isChanged: !isSameQuestion(shown[place]![0], question), next };
    })
    .reverse();
}

/** A changed message keeps the id of its turn. Rows of long ago don't know when theirs was sent. */
function isSameQuestion({ text, sentAt }: AskRow, question: CanonicalMessage) {
  const at = getMessageTime(question);
  return text === askText(question) && (!sentAt || !at || sentAt === at);
}

// ------------------------------------------------------------ the rows of a turn

function rowsOfTurn(
  { start, messages }: ToldTurn,
  known: ShownTurn | undefined,
  { mayHaveGoneOn, hasSummary }: { mayHaveGoneOn: boolean; hasSummary: boolean },
  conversationId: string,
  workspaceName: string,
): { rows: TranscriptRow[]; unseenCount: number } {
  if (!known || mayHaveGoneOn) {
    const built = historyToRows(messages, conversationId, workspaceName, start);
    if (!known) return { rows: built, unseenCount: built.length };
    const { shownCount, replyEnd } = compareTurn(known, built, hasSummary);
    const unseenCount = built.length - shownCount;
    if (unseenCount > 0) {
      const seen = built.slice(0, shownCount);
      // What the history tells behind the first new row is new, also where it says the same as an earlier step.
      const unseen = built.slice(shownCount);
      if (!hasSummary || !hasOtherSteps(known, seen)) {
        return { rows: [...seen, ...known.filter(isSummaryNotice), ...unseen], unseenCount };
      }
      // The summary was made in the middle of the turn. Its first steps are told by the rows alone.
      const end = Math.max(replyEnd, known.findLastIndex(isStep) + 1);
      const first = withoutPlaces(known.slice(1, end), conversationId);
      const notices = known.slice(end).filter(isSummaryNotice);
      return { rows: [built[0]!, ...first, ...notices, ...unseen], unseenCount };
    }
  }
  // Editing and forking find the message by the id of its row.
  const id = historyRowId(conversationId, start, 'user');
  const [ask, ...rest] = known;
  const rows = ask.id === id ? known : [withFields(ask, { id }), ...withoutPlaces(rest, conversationId)];
  return { rows, unseenCount: 0 };
}

/** Such ids tell the positions of messages. What has lost its message, or whose message has moved, gets a key instead. */
function withoutPlaces(rows: TranscriptRow[], conversationId: string): TranscriptRow[] {
  const prefix = historyRowId(conversationId, 0, 'user').slice(0, -'0:user'.length);
  return changeRows(rows, row =>
    row.id?.startsWith(prefix) ? { ...row, id: undefined, key: row.key ?? nextRowKey() } : row,
  );
}

/**
 * How many of the rows that were built of the history the shown ones have, and where the last known reply ends there.
 * Replies without a step in between were shown as one, which only counts as the same where the shown rows have to stay.
 */
function compareTurn(shown: TranscriptRow[], built: TranscriptRow[], mayBeJoined = false) {
  const isKnownCall = callsOf(shown);
  // A step that was only announced doesn't know all that its call says.
  const steps = new Set(itemsOf(shown).map(item => (item.key ? stepName(item) : item.kind)));
  let replyEnd = 0;
  let joinedEnd = 0;
  const isShown = (row: TranscriptRow, index: number) => {
    if (row.type === 'tool_activity')
      return row.items.every(item => steps.has(stepName(item)) || steps.has(item.kind));
    if (row.type !== 'llm_message') return !hasCall(row) || isKnownCall(row);
    if (index < joinedEnd) return true;
    let reply = '';
    for (let next = index; next < built.length; next++) {
      const more = built[next]!;
      if (more.type !== 'llm_message') break;
      reply += more.text;
      let end = replyEnd + 1;
      while (end <= shown.length && !endsWithReply(shown, replyEnd, end, reply)) end++;
      if (end <= shown.length) {
        replyEnd = end;
        joinedEnd = next + 1;
        return true;
      }
      if (!mayBeJoined) break;
    }
    return false;
  };
  const missing = built.findIndex((row, index) => !isShown(row, index));
  return { shownCount: missing === -1 ? built.length : missing, replyEnd };
}

/** Whether the shown rows have steps that those built of the history lack. */
function hasOtherSteps(shown: TranscriptRow[], built: TranscriptRow[]) {
  const isBuiltCall = callsOf(built);
  const steps = new Set(itemsOf(built).map(stepName));
  return shown.some(row => {
    if (row.type !== 'tool_activity') return hasCall(row) && !isBuiltCall(row);
    return row.items.some(item => item.key && item.kind !== 'reasoning' && !steps.has(stepName(item)));
  });
}

const itemsOf = (rows: TranscriptRow[]) =>
  rows.flatMap(row => (row.type === 'tool_activity' ? row.items : []));

const stepName = ({ kind, target, pattern }: ActivityItem) => JSON.stringify([kind, target, pattern]);

const isStep = (row: TranscriptRow) =>
  hasCall(row) || (row.type === 'tool_activity' && row.items.some(({ kind }) => kind !== 'reasoning'));
