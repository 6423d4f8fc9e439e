import type { CommunityEntry } from './communityEntry.ts';

interface Review {
  /** Of the marketplace that lists the plugin. */
  commit: string;
  entry: CommunityEntry;
  iconUrl?: string;
}

/** What was found out about community plugins since the application started, by their ids. */
export const reviewedPlugins = new Map<string, Review>();

let timesAllForgotten = 0;
const timesForgottenById = new Map<string, number>();

/** Grows whenever the plugin's review is forgotten: one that was begun before must not be kept any more. */
export function timesForgotten(id: string): number {
  return timesAllForgotten + (timesForgottenById.get(id) ?? 0);
}

/** Every review, unless one is named. */
export function forgetReviewed(id?: string): void {
  if (id === undefined) {
    timesAllForgotten += 1;
    reviewedPlugins.clear();
  } else {
    timesForgottenById.set(id, (timesForgottenById.get(id) ?? 0) + 1);
    reviewedPlugins.delete(id);
  }
}
