import { normalizeBaseUrl } from '../service/baseUrl.ts';

/** Where Codex accounts sign in, and as which client. The environment can name a stand-in. */
export const openAiSettings = {
  get issuer() {
    return normalizeBaseUrl(setting('ORVANTEEL_OPENAI_AUTH_ISSUER', 'https://auth.openai.com'));
  },
  get clientId() {
    return setting('ORVANTEEL_OPENAI_AUTH_CLIENT_ID', 'app_EMoamEEZ73f0CkXaXp7hrann');
  },
  /** The name that the authorization server expects together with the client id. */
  get originator() {
    return setting('ORVANTEEL_OPENAI_AUTH_ORIGINATOR', 'codex_cli_rs');
  },
  get chatGptOrigin() {
    return normalizeBaseUrl(setting('ORVANTEEL_CHATGPT_ORIGIN', 'https://chatgpt.com'));
  },
};

function setting(variable: string, standard: string) {
  return process.env[variable]?.trim() || standard;
}
