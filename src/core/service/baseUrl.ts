import { SITE_URL } from '../../protocol/settings/publisherAddresses.ts';

/** Two spellings of a base URL that differ in slashes at the end name the same service. */
export function normalizeBaseUrl(url: string): string {
  return url.trim().replace(/\/+$/, '');
}

/** The address of the service's web dashboard, unless it is one that must not be opened in a browser. */
export function dashboardUrlOf(bootstrap: { auth?: { dashboardUrl?: unknown } } | null): string | undefined {
  const dashboardUrl = bootstrap?.auth?.dashboardUrl;
  if (typeof dashboardUrl !== 'string' || !URL.canParse(dashboardUrl)) return undefined;
  if (!['http:', 'https:'].includes(new URL(dashboardUrl).protocol)) return undefined;
  return normalizeBaseUrl(dashboardUrl);
}

/** The service's web site, if it has one. */
export function siteUrl(): string | undefined {
  return normalizeBaseUrl(process.env.ORVANTEEL_SITE_URL || SITE_URL) || undefined;
}
