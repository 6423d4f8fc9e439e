import { cutText } from '../../protocol/values/values.ts';

/** The most of a page that one answer may put before the agent, in characters. */
export const LONGEST_ANSWER = 20_000;

/** The result itself, or only its beginning as text when it is too long. */
export function bound(result: Record<string, unknown>): Record<string, unknown> {
  const text = JSON.stringify(result);
  if (text.length <= LONGEST_ANSWER) return { truncated: false, ...result };
  const own = typeof result.notice === 'string' ? `${result.notice} ` : '';
  return {
    truncated: true,
    omittedByLimit: true,
    preview: cutText(text, LONGEST_ANSWER),
    notice: `${own}Hard inspection limit omitted content from this result. An MCP artifact, if saved, contains only this bounded payload, not the omitted fields.`,
  };
}
