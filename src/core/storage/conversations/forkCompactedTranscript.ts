import type { DesktopSession, StoredTranscriptRow } from '../../../protocol/conversation/conversation.ts';
import {
  findLastSummaryMessageIndex,
  type CanonicalMessage,
} from '../../../protocol/conversation/messages.ts';
import { cutTranscript } from '../../../protocol/conversation/summaryNotice.ts';

/**
 * The transcript rows that a fork of a summarized conversation starts with: all up to the end of the
 * forked turn. The page can't rebuild rows from before a summary, so they are copied.
 */
export function forkCompactedTranscript(
  source: DesktopSession,
  userMessageIndex: number,
  isLastTurn: boolean,
): StoredTranscriptRow[] {
  const { chat: rows, messages } = source;
  const left = new Set(messages.slice(findLastSummaryMessageIndex(messages) + 1).map(turnIdOf));
  const end = isLastTurn || !rows.length ? rows.length : endOfTurn();
  return cutTranscript(rows, end, ({ turnId }) => Boolean(turnId) && left.has(turnId)).map(row => {
    if (row.type !== 'ask') return row;
    // The fork's page finds its own places for the questions in its own history.
    const { id, canonicalMessageIndex, ...copied } = row;
    return { ...copied, key: row.key || id };
  });

  function endOfTurn() {
    const turnId = turnIdOf(messages[userMessageIndex]);
    const questions = rows.flatMap((row, index) => (row.type === 'ask' ? [index] : []));
    const matches = questions.filter(index => turnId && rows[index].turnId === turnId);
    if (matches.length !== 1) {
      throw new Error('The selected turn could not be matched to the saved transcript.');
    }
    return questions.find(index => index > matches[0]) ?? rows.length;
  }
}

const turnIdOf = (message: CanonicalMessage | undefined): unknown => message?.localMeta?.turnId;
