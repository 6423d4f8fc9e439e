/** A plan that the agent has written for the user to decide on; the result of the tool "CreatePlan". */
export interface PlanArtifact {
  name: string;
  overview?: string;
  markdown: string;
  /** Relative to the workspace, with "/" between the names. */
  path: string;
  absolutePath: string;
  uri: string;
  /** ISO 8601. */
  createdAt: string;
}

/** Goes with the message that approves it: the conversation may hold other plans, or none any more. */
export type ApprovedPlan = Pick<PlanArtifact, 'path' | 'markdown'>;

/** The user's message that has a plan carried out. Window and dashboard know an approval by this text. */
export const PLAN_APPROVED_MESSAGE = 'The plan is approved. Implement it now.';
