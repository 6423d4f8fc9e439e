/** The credential of every server that is signed in, by its session key: a plain access token or a grant string.
 *  All managers of the process share it, so a sign-in made through one of them serves the others. */
export const desktopMcpSessionTokens = new Map<string, string>();

/** Session keys of the servers that wait for a sign-in. */
export const desktopMcpAuthChallenges = new Set<string>();
