import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE } from '../../../protocol/conversation/plans.ts';
import type { SideMessage } from '../../../protocol/conversation/sideChats.ts';
import { historyToRows } from '../../rows/historyRows.ts';
import { applyPlanDecision } from '../../rows/liveTranscript.ts';
import type { AskRow, TranscriptRow } from '../../rows/types.ts';

/**
 * The rows of a side chat's turns. `transcript` has all that was done in them, `messages` what became of each and the
 * questions that no turn of the transcript has yet.
 */
export function sideChatRows(
  transcript: CanonicalMessage[],
  messages: SideMessage[],
  sideKey: string,
  workspaceName: string,
  running: boolean,
  /** That of the question which is on its way. */
  approvedPlan?: string,
): TranscriptRow[] {
  const groups = groupByAsk(historyToRows(transcript, sideKey, workspaceName));
  const questions = [...messages.keys()].filter(index => messages[index]!.role === 'user');
  for (const index of questions.slice(groups.filter(startsWithAsk).length)) {
    groups.push([pendingAsk(pendingAskId(sideKey, index), messages[index]!.text)]);
  }

  const approvals = transcript
    .filter(({ role }) => role === 'user')
    .map(({ localMeta }) => localMeta?.approvedPlan);
  if (approvedPlan) approvals.push(approvedPlan);
  let askCount = 0;
  return groups.flatMap((group, place) => {
    if (!startsWithAsk(group)) return group;
    const index = questions.shift();
    if (index === undefined) return group;
    const reply = messages[index + 1];
    let rows: TranscriptRow[] = [{ ...group[0], sideIndex: index }, ...group.slice(1)];
    if (!running || place < groups.length - 1) {
      const rest = unsavedEnd(rows, reply);
      if (rest)
        rows.push({ id: `${sideKey}:rest:${index}`, type: 'llm_message', text: rest, streaming: false });
      rows = withFooter(rows, reply);
    }
    askCount++;
    // Messages from before don't tell which plan they approve: it was the last one.
    const isNextApproved = isApproval(groups[place + 1]) && !approvals[askCount];
    rows = withApprovedPlans(
      rows,
      path => isNextApproved || (path !== undefined && approvals.includes(path)),
    );
    if (reply?.role === 'assistant' && reply.stopped) {
      rows.push({ id: `${sideKey}:stopped:${index}`, type: 'status', text: 'Stopped', streaming: false });
    }
    return rows;
  });
}

/** The id of a question whose turn is not yet in the transcript. */
export const pendingAskId = (sideKey: string, index: number) => `${sideKey}:pending:${index}`;

type AskGroup = [AskRow, ...TranscriptRow[]];

function groupByAsk(rows: TranscriptRow[]): TranscriptRow[][] {
  const groups: TranscriptRow[][] = [];
  for (const row of rows) {
    if (row.type === 'ask' || groups.length === 0) groups.push([row]);
    else groups.at(-1)!.push(row);
  }
  return groups;
}

const startsWithAsk = (group: TranscriptRow[]): group is AskGroup => group[0]?.type === 'ask';

const isApproval = (group: TranscriptRow[] | undefined) =>
  group !== undefined && startsWithAsk(group) && group[0].text === PLAN_APPROVED_MESSAGE;

const pendingAsk = (id: string, text: string): AskRow => ({
  id,
  type: 'ask',
  text,
  mentions: [],
  images: [],
});

/** What a turn that failed had begun to say. The transcript has only whole messages. */
function unsavedEnd(rows: TranscriptRow[], reply: SideMessage | undefined): string {
  if (reply?.role !== 'assistant' || reply.completedAt) return '';
  let end = 0;
  for (const row of rows) {
    if (row.type !== 'llm_message') continue;
    const start = reply.text.indexOf(row.text, end);
    if (start === -1) return '';
    end = start + row.text.length;
  }
  return reply.text.slice(end).trim();
}

function withFooter(rows: TranscriptRow[], reply: SideMessage | undefined): TranscriptRow[] {
  const index = rows.findLastIndex(row => row.type === 'llm_message' && row.text.trim() !== '');
  const row = rows[index];
  if (row?.type !== 'llm_message') return rows;
  return rows.with(index, { ...row, sideFooter: { at: reply?.completedAt ?? row.messageAt ?? '' } });
}

function withApprovedPlans(rows: TranscriptRow[], isApproved: (path?: string) => boolean): TranscriptRow[] {
  const plans = rows.filter(row => row.type === 'plan_created' && isApproved(row.artifact.path));
  return plans.reduce((marked, { id }) => applyPlanDecision(marked, id!, 'implement'), rows);
}
