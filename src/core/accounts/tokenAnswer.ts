import { isObject, parseJsonObject } from '../../protocol/values/values.ts';
import { looksLikeHtml } from '../service/backendErrors.ts';
import { readFailure, readJson, type Answer } from '../service/requests.ts';

/** The server of the tokens has answered, and gives none for what it was sent; asking again would change nothing. */
export class TokenRefusalError extends Error {}

/** What is wrong is the request or the server; the tokens may be as good as before. */
const ABOUT_OTHERS = new Set([
  'invalid_client',
  'unauthorized_client',
  'invalid_request',
  'unsupported_grant_type',
  'temporarily_unavailable',
  'server_error',
]);

/** The answer of a token endpoint, which must have an access token under this name. With `furtherRefusals` only the
 *  endpoint itself refuses, in JSON: what lies on the way answers with the same statuses. */
export async function readTokenAnswer<Tokens>(
  response: Answer & { ok: boolean; status: number },
  purpose: string,
  accessToken: keyof Tokens & string,
  furtherRefusals: readonly number[] = [],
): Promise<Tokens> {
  const { ok, status } = response;
  if (!ok) {
    const text = await readFailure(response).catch(() => '');
    const failure = parseJsonObject(text);
    const reason = reasonOf(failure?.error);
    const message = `${purpose} failed (HTTP ${status}${reason && `, ${reason}`}). Please try again.`;
    const isRefusal =
      ([400, 401].includes(status) && !looksLikeHtml(text)) ||
      (furtherRefusals.includes(status) && failure !== undefined);
    throw isRefusal && !ABOUT_OTHERS.has(reason) ? new TokenRefusalError(message) : new Error(message);
  }
  const answer = (await readJson(response).catch(error => {
    if (error instanceof SyntaxError) return null;
    throw error;
  })) as Tokens | null;
  if (typeof answer?.[accessToken] === 'string' && answer[accessToken]) return answer;
  const message = `${purpose} response is missing an access token.`;
  // Text that is no JSON comes from something on the way, such as the sign-in page of a network.
  throw answer ? new TokenRefusalError(message) : new Error(message);
}

/** Nothing else of the answer is for the user's eyes: some servers repeat what they were sent, with its secrets. */
function reasonOf(error: unknown): string {
  const code: unknown = isObject(error) ? error.code : error;
  return typeof code === 'string' && /^[a-z_]{1,40}$/.test(code) ? code : '';
}
