import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE, type ApprovedPlan } from '../../../protocol/conversation/plans.ts';
import { parseJsonObject, trimmedText } from '../../../protocol/values/values.ts';
import type { WorkspaceServices } from '../chatHost.ts';

interface Approval {
  /** The one that the user has clicked; missing when the message was typed. */
  plan?: ApprovedPlan;
  /** What the model will read before it. */
  messages: CanonicalMessage[];
}

/**
 * The user approves what the plan's file says now, and may have edited it since the model wrote it. The model takes the
 * sentence for the last plan that it can see: it gets the text of any other. Every other message stays as it is.
 */
export async function withApprovedPlan(
  workspace: Pick<WorkspaceServices, 'resolveWorkspacePath' | 'readFilePreview'>,
  workspaceRoot: string,
  text: string,
  { plan, messages }: Approval,
): Promise<string> {
  if (text !== PLAN_APPROVED_MESSAGE) return text;
  const known = lastPlan(messages);
  const path = trimmedText(plan?.path) || known?.path;
  if (!path) return text;
  const file = await readPlan(workspace, workspaceRoot, path);
  const isKnown = path === known?.path;
  // Without its file only the text is left that the user has seen.
  const markdown = file?.content ?? trimmedText(plan?.markdown);
  if (isKnown && ['', known.markdown].includes(markdown.trim())) return text;
  const remark = isKnown ? 'I have changed the plan since you wrote it' : `I mean the plan ${path}`;
  if (file?.truncated) return `${text}\n\n${remark}: read ${path} first.`;
  return `${text}\n\n${remark}. This is what ${path} says now:\n\n${markdown}`;
}

async function readPlan(
  workspace: Pick<WorkspaceServices, 'resolveWorkspacePath' | 'readFilePreview'>,
  workspaceRoot: string,
  path: string,
) {
  try {
    return await workspace.readFilePreview(await workspace.resolveWorkspacePath(workspaceRoot, path), path);
  } catch (error) {
    // Deleted, for one.
    console.warn('[Desktop] Could not read the approved plan:', error);
    return null;
  }
}

function lastPlan(messages: CanonicalMessage[]): ApprovedPlan | undefined {
  const isPlan = ({ role, toolName }: CanonicalMessage) => role === 'tool' && toolName === 'CreatePlan';
  const plans = messages.filter(isPlan).map(({ text }) => parseJsonObject(text ?? ''));
  const plan = plans.findLast(plan => trimmedText(plan?.path));
  return plan && { path: trimmedText(plan.path), markdown: trimmedText(plan.markdown) };
}
