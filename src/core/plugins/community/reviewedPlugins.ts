import type { CommunityEntry } from './communityEntry.ts';

interface Review {
  /** Of the marketplace that lists the plugin. */
  commit: string;
  entry: CommunityEntry;
  iconUrl?: string;
}

/** What was found out about community plugins since the application started, by their ids. */
export const reviewedPlugins = new Map<string, Review>();

let forgotten = 0;

/** Grows whenever a review is forgotten: one that was begun before must not be kept any more. */
export function timesForgotten(): number {
  return forgotten;
}

/** Every review, unless one is named. */
export function forgetReviewed(id?: string): void {
  forgotten += 1;
  if (id === undefined) reviewedPlugins.clear();
  else reviewedPlugins.delete(id);
}
