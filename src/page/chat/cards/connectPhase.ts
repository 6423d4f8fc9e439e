/*
 * Works out how far a sign-in has come and puts that into words. A phase on the row wins over the
 * user's choice, and a submitted answer wins over the choice just made.
 */
import type { QuestionRow } from '../../rows/types.ts';

export type ConnectChoice = 'authenticate' | 'skip' | 'cancel';
export type ConnectPhase = NonNullable<QuestionRow['authPhase']>;

/** How far a sign-in has come; undefined while the user hasn't chosen. */
export function connectPhase(
  { authPhase, submittedAnswers }: Pick<QuestionRow, 'authPhase' | 'submittedAnswers'>,
  choiceJustMade: ConnectChoice | undefined,
): ConnectPhase | undefined {
  if (authPhase) return authPhase;
  const choice = submittedAnswers?.mcp_auth?.selected_option_ids?.[0] ?? choiceJustMade;
  if (!choice) return undefined;
  return choice === 'skip' ? 'skipped' : 'opening';
}

export function connectPhaseLabel(phase: ConnectPhase, name: string): string {
  switch (phase) {
    case 'connected':
      return `${name} connected`;
    case 'failed':
      return `Couldn’t connect ${name}`;
    case 'skipped':
    case 'canceled':
      return `${name} not connected`;
    // Phases without a case of their own end here, 'opening' among them.
    default:
      return `Connecting ${name} wasn’t finished`;
  }
}
