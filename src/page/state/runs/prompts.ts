import { PLAN_APPROVED_MESSAGE } from '../../../protocol/conversation/plans.ts';
import type {
  ApprovalPrompt,
  QuestionAnswers,
  QuestionPrompt,
} from '../../../protocol/conversation/prompts.ts';
import { sideRunId, type SideChatUpdate } from '../../../protocol/conversation/sideChats.ts';
import { applyPlanDecision, applyPlanText, approvedPlanOf, findPlan } from '../../rows/liveTranscript.ts';
import {
  applyApprovalDecision,
  applyApprovalRequest,
  applyQuestionRequest,
  recordQuestionAnswers,
} from '../../rows/promptRows.ts';
import type { PlanDecision, PlanRow, TranscriptRow } from '../../rows/types.ts';
import { withEntry } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { Preferences } from '../messages/preferences.ts';
import type { Runs } from './runs.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { isCurrentRunning, obstacleToPlan, workspaceRoot } from '../data/selectors.ts';

interface ApprovalAnswer {
  /** That of the prompt: a conversation's, or a side chat's run. */
  sessionId: string;
  approvalId: string;
  approved: boolean;
  /** The same may be done for the rest of the conversation without asking. */
  approvedForSession?: boolean;
}

interface Page extends PageState {
  readonly preferences: Preferences;
  readonly runs: Runs;
}

/** What the agent asks the user while it works: for consent, for answers, and what they think of its plan. */
export class Prompts {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [state.currentConversation?.id, state.workspaceVersion],
      () => void this.#readOpenPlans(),
    );
  }

  // ------------------------------------------------------------ consent

  readonly showApprovalRequest = (prompt: ApprovalPrompt) => {
    this.#app.set({ openApprovals: withEntry(this.#app.get().openApprovals, prompt.approvalId, prompt) });
    this.#app.changeLiveRows(prompt.sessionId, rows => applyApprovalRequest(rows, prompt));
  };

  applyApprovalAnswer({ sessionId, approvalId, approved, approvedForSession = false }: ApprovalAnswer) {
    const status = !approved ? 'rejected' : approvedForSession ? 'session_allowed' : 'approved';
    this.#app.set({ openApprovals: withEntry(this.#app.get().openApprovals, approvalId, undefined) });
    this.#app.changeLiveRows(sessionId, rows =>
      applyApprovalDecision(rows, approvalId, { status, approvedForSession }),
    );
  }

  readonly handleApprovalDecision = async (answer: ApprovalAnswer) => {
    const { sessionId, approvalId, approved, approvedForSession = false } = answer;
    this.applyApprovalAnswer(answer);
    try {
      await this.#app.desktop.answerApproval({ approvalId, approved, approvedForSession });
    } catch (failure) {
      const error = invokeErrorMessage(failure, String(failure));
      this.#app.changeRecord(sessionId, { errorText: error });
      this.#app.changeLiveRows(sessionId, rows =>
        applyApprovalDecision(rows, approvalId, { status: 'rejected', error }),
      );
    }
  };

  /** For cards that know only the prompt's id. One that is no longer open has been answered elsewhere. */
  readonly answerApprovalById = async (answer: Omit<ApprovalAnswer, 'sessionId'>) => {
    const prompt = this.#app.get().openApprovals.get(answer.approvalId);
    if (prompt) await this.handleApprovalDecision({ ...answer, sessionId: prompt.sessionId });
  };

  // ------------------------------------------------------------ questions

  readonly showQuestionRequest = (prompt: QuestionPrompt) => {
    this.#app.changeLiveRows(prompt.sessionId, rows => applyQuestionRequest(rows, prompt));
  };

  readonly answerPlanQuestion = async (rowId: string, answers: QuestionAnswers['answers']) => {
    const open = this.#findOpenQuestion(rowId);
    if (!open) return;
    const { sessionId, approvalId } = open;
    try {
      if (answers.mcp_auth?.selected_option_ids[0] === 'cancel') {
        // Whoever carries out the sign-in will tell how it has ended.
        await this.#app.desktop.cancelChatMcpAuth(approvalId);
        return;
      }
      this.#app.changeLiveRows(sessionId, rows => recordQuestionAnswers(rows, rowId, answers));
      await this.#app.desktop.answerQuestion({ approvalId, answers });
    } catch (error) {
      this.#app.showError(error, String(error), sessionId);
    }
  };

  #findOpenQuestion(rowId: string) {
    for (const [sessionId, { liveRows }] of this.#app.get().conversations) {
      for (const row of liveRows) {
        if (row.type === 'plan_question' && row.id === rowId && row.approvalId) {
          return { sessionId, approvalId: row.approvalId };
        }
      }
    }
    return null;
  }

  // ------------------------------------------------------------ side chats

  /** When the run of a side chat is over, nobody waits for its prompts any more. */
  readonly onSideUpdate = ({ id, child, live, begun }: SideChatUpdate) => {
    const runId = sideRunId(id, child);
    const isRunning = Boolean(begun || live);
    const { sideRuns } = this.#app.get();
    if (sideRuns.has(runId) !== isRunning)
      this.#app.set({ sideRuns: withEntry(sideRuns, runId, isRunning ? id : undefined) });
    if (isRunning) return;
    const { openApprovals } = this.#app.get();
    const left = [...openApprovals].filter(([, prompt]) => prompt.sessionId !== runId);
    if (left.length < openApprovals.size) this.#app.set({ openApprovals: new Map(left) });
    this.#app.forgetRecord(runId);
  };

  // ------------------------------------------------------------ plans

  readonly handlePlanDecision = (planId: string, decision: PlanDecision) => {
    const state = this.#app.get();
    const id = state.currentConversation?.id;
    if (!id || isCurrentRunning(state)) return;
    const { liveRows, committedRows = [] } = this.#app.recordOf(id);
    const plan = findPlan([...committedRows, ...liveRows], planId);
    if (decision === 'implement') {
      const errorText = obstacleToPlan(state, plan?.artifact.path);
      if (errorText) return this.#app.changeRecord(id, { errorText });
      // Where it can't be sent now, the plan stays open.
      if (!this.#app.runs.sendBesideDraft(PLAN_APPROVED_MESSAGE, 'agent', plan && approvedPlanOf(plan)))
        return;
      this.#app.preferences.mergeModelMode(id, { mode: 'agent' });
      this.#app.changeConversation(id, () => ({ mode: 'agent' }));
      // What was saved a moment ago is approved, too.
      void this.#readOpenPlans();
      this.markPlanDecision(id, planId, decision);
      return;
    }
    this.markPlanDecision(id, planId, decision);
    // A dashboard that shows the plan too stops asking. It may well be that there is none.
    this.#app.desktop.remoteControl(id, 'plan-revised', plan?.callKey).catch(() => {});
  };

  markPlanDecision(id: string, planId: string, decision: PlanDecision) {
    this.#changeRows(id, rows => applyPlanDecision(rows, planId, decision));
  }

  /** The user may have edited their files, and decides on what those say. */
  async #readOpenPlans() {
    const state = this.#app.get();
    const id = state.currentConversation?.id;
    if (!id) return;
    const { liveRows, committedRows = [] } = this.#app.recordOf(id);
    const isOpen = (row: TranscriptRow): row is PlanRow =>
      row.type === 'plan_created' && row.approvalStatus === 'pending' && Boolean(row.artifact.path);
    for (const plan of [...committedRows, ...liveRows].filter(isOpen)) {
      const file = await this.#app.desktop
        .readWorkspaceFile({ workspaceRoot: workspaceRoot(state), relativePath: plan.artifact.path! })
        // It may have been deleted; the card still has its text.
        .catch(() => null);
      const planId = plan.id ?? plan.callKey ?? '';
      if (file && !file.truncated) this.#changeRows(id, rows => applyPlanText(rows, planId, file.content));
    }
  }

  #changeRows(id: string, change: (rows: TranscriptRow[]) => TranscriptRow[]) {
    const { committedRows } = this.#app.recordOf(id);
    if (committedRows) this.#app.setCommittedRows(id, change(committedRows));
    this.#app.changeLiveRows(id, change);
  }
}
