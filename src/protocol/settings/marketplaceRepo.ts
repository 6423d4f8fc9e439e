const ADDRESS = /^https:\/\/(www\.)?github\.com\//i;

/** "owner/repo" from that text or from the repository's address; nothing when it names none. */
export function marketplaceRepo(input: unknown): string | undefined {
  if (typeof input !== 'string') return undefined;
  const repo = input
    .trim()
    .replace(ADDRESS, '')
    .replace(/\/$/, '')
    .replace(/\.git$/i, '');
  // GitHub has no names that end in ".git"; one that did would lose that end when it is read again.
  const isName = /^[a-z\d][a-z\d-]{0,38}\/(?!\.{1,2}$)(?!.*\.git$)[\w.-]{1,100}$/i.test(repo);
  return isName ? repo : undefined;
}
