import { looksLikeHtml } from '../service/backendErrors.ts';
import { readFailure, readJson } from '../service/requests.ts';

/** The server of the tokens has answered, and gives none for what it was sent; asking again would change nothing. */
export class TokenRefusalError extends Error {}

/** The answer of a token endpoint, which must have an access token under this name. */
export async function readTokenAnswer<Tokens>(
  response: Response,
  purpose: string,
  accessToken: keyof Tokens & string,
): Promise<Tokens> {
  if (!response.ok) {
    const text = await readFailure(response).catch(() => '');
    const message = `${purpose} failed (${response.status}): ${text}`;
    throw isPassing(response.status, text) ? new Error(message) : new TokenRefusalError(message);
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

/** The server is in trouble or overrun, or something on the way has answered; that says nothing about the tokens. */
function isPassing(status: number, text: string) {
  return status < 400 || status >= 500 || [407, 408, 429].includes(status) || looksLikeHtml(text);
}
