// Addresses that whoever publishes the application fills in. While one is empty, what would need it is off.

/** Shown in the About panel. */
export const WEBSITE_URL: string = '';
export const DOCS_URL: string = '';
export const CHANGELOG_URL: string = '';
/** By HTTPS. Providers show it where the user agrees to a sign-in; its page "/mcp/oauth/callback" passes sign-ins on to this
 *  computer for those that redirect to HTTPS only. */
export const SITE_URL: string = '';
/** The application's registration with Google, as a desktop app. */
export const GOOGLE_CLIENT = { id: '', secret: '' };
/** By HTTPS. Below it lies a folder of updates for each system. */
export const UPDATE_FEED_URL: string = '';
/** Answers the query keys `domain` and `sz` with a site's icon. */
export const FAVICON_SERVICE_URL: string = '';
/** By HTTPS, without a slash at the end. The manifests of reviewed plugins name their schemas below it. */
export const PLUGIN_SCHEMA_ORIGIN: string = '';
/** "OWNER/REPO" on GitHub: the reviewed plugins. */
export const PLUGIN_CATALOG_REPOSITORY: string = '';
/** OpenAI's own article about using Codex with a ChatGPT plan. */
export const CODEX_HELP_URL =
  'https://help.openai.com/en/articles/11369540-using-codex-with-your-chatgpt-plan';
/** Where a Google app of one's own is made. */
export const GOOGLE_APP_SETUP_URL =
  'https://console.cloud.google.com/auth/overview/personal?apis=ws,wsmcp,tasksmcp&clientType=desktop&isAgent=true';
