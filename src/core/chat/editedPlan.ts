import type { CanonicalMessage } from '../../protocol/messages.ts';
import { PLAN_APPROVED_MESSAGE, type PlanArtifact } from '../../protocol/plans.ts';
import { parseJsonObject, trimmedText } from '../../protocol/values.ts';
import type { WorkspaceServices } from './chatHost.ts';

/**
 * The user approves what the plan's file says now, and may have edited it since the model wrote it. Every other text stays
 * as it is.
 */
export async function withEditedPlan(
  workspace: Pick<WorkspaceServices, 'resolveWorkspacePath' | 'readFilePreview'>,
  workspaceRoot: string,
  text: string,
  messages: CanonicalMessage[],
): Promise<string> {
  if (text !== PLAN_APPROVED_MESSAGE) return text;
  const plan = lastPlan(messages);
  if (!plan?.path || !plan.markdown) return text;
  try {
    const path = await workspace.resolveWorkspacePath(workspaceRoot, plan.path);
    const { content, truncated } = await workspace.readFilePreview(path, plan.path);
    if (content.trim() === plan.markdown.trim()) return text;
    if (truncated) return `${text}\n\nI have changed the plan since you wrote it: read ${plan.path} first.`;
    return `${text}\n\nI have changed the plan since you wrote it. This is what ${plan.path} says now:\n\n${content}`;
  } catch (error) {
    // Deleted, for one. Then only the text is left that the model has.
    console.warn('[Desktop] Could not read the approved plan:', error);
    return text;
  }
}

function lastPlan(messages: CanonicalMessage[]): Partial<PlanArtifact> | undefined {
  const isPlan = ({ role, toolName }: CanonicalMessage) => role === 'tool' && toolName === 'CreatePlan';
  const plans = messages.filter(isPlan).map(({ text }) => parseJsonObject(text ?? ''));
  const { path, markdown } = plans.findLast(plan => trimmedText(plan?.path)) ?? {};
  return { path: trimmedText(path), markdown: trimmedText(markdown) };
}
