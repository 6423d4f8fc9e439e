/** Tells the user in its own words why a community marketplace or plugin can't be used. */
export class CommunityPluginError extends Error {
  override name = 'CommunityPluginError';
  /** It may work later, or once the user has installed or updated git. */
  readonly retry: boolean;

  constructor(message: string, retry = false) {
    super(message);
    this.retry = retry;
  }
}

export const COULD_NOT_REACH = 'GitHub could not be reached. Check your connection, then try again.';
export const NO_LONGER_THERE = 'The version this plugin points to is no longer on GitHub.';
