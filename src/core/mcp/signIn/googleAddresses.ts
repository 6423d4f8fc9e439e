import { GOOGLE_CLIENT } from '../../../protocol/settings/publisherAddresses.ts';

// Where Google signs users in and keeps its MCP servers, and as which application we come. The environment can name a
// stand-in.

/** Google gives each application an id and a secret of its own; a build without them has no Google app. */
export const googleDesktopClient = {
  clientId: setting('ORVANTEEL_GOOGLE_CLIENT_ID', GOOGLE_CLIENT.id),
  clientSecret: setting('ORVANTEEL_GOOGLE_CLIENT_SECRET', GOOGLE_CLIENT.secret),
};
export const clientIdSuffix = '.apps.googleusercontent.com';

export const authorizationUrl = setting(
  'ORVANTEEL_GOOGLE_AUTHORIZATION_URL',
  'https://accounts.google.com/o/oauth2/v2/auth',
);
export const tokenUrl = setting('ORVANTEEL_GOOGLE_TOKEN_URL', 'https://oauth2.googleapis.com/token');
export const scopePrefix = 'https://www.googleapis.com/auth/';

export const apiDomain = setting('ORVANTEEL_GOOGLE_API_DOMAIN', 'googleapis.com');
export const sheetsUrl = serverUrl('SHEETS');
export const docsUrl = serverUrl('DOCS');
export const slidesUrl = serverUrl('SLIDES');
export const calendarUrl = serverUrl('CALENDAR');
export const driveUrl = serverUrl('DRIVE');
export const gmailUrl = serverUrl('GMAIL');

function serverUrl(product: string) {
  return setting(
    `ORVANTEEL_GOOGLE_${product}_URL`,
    `https://${product.toLowerCase()}mcp.${apiDomain}/mcp/v1`,
  );
}

function setting(variable: string, standard: string) {
  return process.env[variable]?.trim() || standard;
}
