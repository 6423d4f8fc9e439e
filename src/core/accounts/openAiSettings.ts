import { normalizeBaseUrl } from '../service/baseUrl.ts';

/** Where Codex accounts sign in, and as which client. The environment can name a stand-in. */
export const openAiSettings = {
  get issuer() {
    return normalizeBaseUrl(setting('ORVANTEEL_OPENAI_AUTH_ISSUER', 'https://auth.openai.com'));
  },
  /** OpenAI gives each application an id of its own; without one nobody can sign in. */
  get clientId() {
    const id = process.env.ORVANTEEL_OPENAI_AUTH_CLIENT_ID?.trim();
    if (!id) {
      throw new Error(
        'Codex sign-in is not set up. Set ORVANTEEL_OPENAI_AUTH_CLIENT_ID to the client id that OpenAI gave this application.',
      );
    }
    return id;
  },
  /** The name that the authorization server expects together with the client id. */
  get originator() {
    return setting('ORVANTEEL_OPENAI_AUTH_ORIGINATOR', 'orvanteel');
  },
  get chatGptOrigin() {
    return normalizeBaseUrl(setting('ORVANTEEL_CHATGPT_ORIGIN', 'https://chatgpt.com'));
  },
};

function setting(variable: string, standard: string) {
  return process.env[variable]?.trim() || standard;
}
