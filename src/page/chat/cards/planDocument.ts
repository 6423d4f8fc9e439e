import type { PlanArtifact } from '../../../protocol/conversation/plans.ts';

const TALL_LINES = 14;
const TALL_LENGTH = 900;

/** The plan's text; made of its name and overview when it has none. */
export function planDocument({ name, overview, markdown }: Partial<PlanArtifact>): string {
  if (markdown?.trim()) return markdown.trim();
  const title = `# ${name?.trim() || 'Implementation Plan'}`;
  return overview?.trim() ? `${title}\n\n${overview.trim()}` : title;
}

/** Whether it takes so much room that only its beginning is shown at first. */
export function isTall(document: string): boolean {
  return document.length > TALL_LENGTH || document.split(/\r?\n/).length > TALL_LINES;
}
