import { expect, test } from 'vitest';
import { marketplaceRepo } from './marketplaceRepo.ts';

test.each([
  [' Owner/repo.git/ ', 'Owner/repo'],
  ['HTTPS://www.GitHub.com/owner/re.po', 'owner/re.po'],
  ['http://github.com/owner/repo', undefined],
  ['github.com/owner/repo', undefined],
  ['https://github.com.example/owner/repo', undefined],
  ['owner/repo/extra', undefined],
  ['owner/..', undefined],
  ['-owner/repo', undefined],
  ['owner/--upload-pack=x;y', undefined],
  [`owner/${'r'.repeat(101)}`, undefined],
  ['owner/repo.git.git', undefined],
  [undefined, undefined],
])('%s names the repository %s', (input, repo) => {
  expect(marketplaceRepo(input)).toBe(repo);
});
