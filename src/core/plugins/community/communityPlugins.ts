import type { PluginInspection } from '../../../protocol/settings/plugins.ts';
import { marketplaceRepo } from '../../../protocol/settings/marketplaceRepo.ts';
import { pluginCatalog } from '../catalog/catalogState.ts';
import { CommunityPluginError } from '../download/communityPluginError.ts';
import { inspectCommunityPlugin } from './communityReview.ts';
import { readMarketplaces, removeMarketplace, saveMarketplace } from '../marketplaces/marketplaces.ts';
import { listingRow } from '../pluginRows.ts';
import { forgetReviewed, reviewedPlugins, timesForgotten } from './reviewedPlugins.ts';

/** GitHub has no part in these, and the page knows what helps. */
const DISK_FAILURES = ['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES'];

/** Looks into a plugin's package, unless that was done already. Fails when another try may help. */
export async function inspectPlugin(id: string): Promise<PluginInspection> {
  const forgotten = timesForgotten(id);
  const marketplaces = await readMarketplaces();
  const marketplace = marketplaces.find(({ plugins }) => plugins.some(plugin => plugin.id === id));
  const listing = marketplace?.plugins.find(plugin => plugin.id === id);
  if (!marketplace || !listing) throw new Error('This plugin is no longer in its marketplace.');
  const { commit } = marketplace;
  try {
    const earlier = reviewedPlugins.get(id);
    const review =
      earlier?.commit === commit
        ? earlier
        : { commit, ...(await inspectCommunityPlugin(marketplace, listing)) };
    // Its marketplace may have been removed or read again meanwhile.
    if (timesForgotten(id) === forgotten) reviewedPlugins.set(id, review);
    const row = await listingRow(review.entry, { installed: false, enabled: false });
    return { plugin: { ...row, ...(review.iconUrl && { iconUrl: review.iconUrl }) } };
  } catch (error) {
    const failure = communityFailure(error);
    if (failure.retry) throw failure;
    return { blocked: failure.message };
  }
}

export async function addMarketplace(
  input: unknown,
): Promise<{ repo: string; name: string; added: boolean }> {
  try {
    const { marketplace, added } = await saveMarketplace(input);
    return { repo: marketplace.repo, name: marketplace.name, added };
  } catch (error) {
    throw communityFailure(error);
  }
}

export async function dropMarketplace(input: unknown): Promise<void> {
  const repo = marketplaceRepo(input)?.toLowerCase();
  const dropped = (await readMarketplaces()).find(marketplace => marketplace.repo.toLowerCase() === repo);
  await removeMarketplace(input);
  // Those of others are still being looked at, and can be installed only as long as their reviews are known.
  for (const { id } of dropped?.plugins ?? []) forgetReviewed(id);
}

/** Looks for newer plugins: in the default catalogue, and with `force` in the marketplaces, too. */
export async function checkForPlugins(force: boolean): Promise<void> {
  const checks = await Promise.allSettled([pluginCatalog.check(force), force && refreshMarketplaces()]);
  const failed = checks.find(({ status }) => status === 'rejected');
  if (failed) throw (failed as PromiseRejectedResult).reason;
}

/** A failure that tells the user what to do; the details of any other are in the log. */
export function communityFailure(error: unknown): CommunityPluginError {
  if (error instanceof CommunityPluginError) return error;
  const { code = '', message } = error as NodeJS.ErrnoException;
  if (DISK_FAILURES.includes(code)) return new CommunityPluginError(message, true);
  console.warn('[Desktop] Community plugin failed:', error);
  return new CommunityPluginError('Something went wrong while reading from GitHub. Try again.', true);
}

async function refreshMarketplaces() {
  forgetReviewed();
  const marketplaces = await readMarketplaces();
  await Promise.all(
    marketplaces.map(({ repo }) =>
      saveMarketplace(repo, true).catch((error: Error) =>
        console.warn(`[Desktop] Could not refresh the marketplace ${repo}:`, error.message),
      ),
    ),
  );
}
