/*
 * Compares the workspace's text search with a bare ripgrep process that gets the same arguments,
 * for a query with few matches and for one that reaches the limit. Our side also checks the exact
 * number of matches.
 */
import { inspectRipgrepBinary, startRipgrep } from '../../src/core/ripgrep.ts';
import { searchWorkspaceText, textSearchArgs } from '../../src/core/workspace/search/workspaceTextSearch.ts';
import { compare } from '../bench.ts';
import { createdProject } from './grep.ts';

for (const [what, query, matchCount, aim] of [
  ['a rare name', 'rareName', 74, 1.15],
  // Of too many matches the same ones are shown each time, which takes a second search, in order.
  ['a common word', 'return', 500, 3.5],
] as const) {
  compare({
    name: `search the text of 22,000 files for ${what}`,
    yardstickName: 'ripgrep alone to as many matches',
    aim,
    rounds: 21,
    ours: async () => {
      const result = await searchWorkspaceText(await createdProject(), query);
      if (result.matchCount !== matchCount) throw new Error(`${result.matchCount} matches were found.`);
    },
    yardstick: async () => {
      const { path } = (await inspectRipgrepBinary())!;
      const root = await createdProject();
      const ripgrep = startRipgrep(path, await textSearchArgs(root, query), root);
      let found = 0;
      await new Promise<void>(resolve => {
        ripgrep.once('close', () => resolve());
        ripgrep.stdout.on('data', (chunk: Buffer) => {
          // Splitting at a marker that occurs three times gives four parts, hence the 1 taken off.
          found += chunk.toString('latin1').split('{"type":"match"').length - 1;
          // With 500 wanted, the 501st match ends ripgrep early. The rare name never exceeds its
          // 74, so there the whole run counts, up to `close`.
          if (found <= matchCount) return;
          ripgrep.kill();
          resolve();
        });
      });
    },
  });
}
