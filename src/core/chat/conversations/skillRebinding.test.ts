/*
 * Checks two steps on real files: listManualSkills merges two sources into one catalogue, and
 * rebindProjectSkillReferences uses such a catalogue to point a draft's references at another
 * folder. The second test builds its catalogue with the function that the first one checks, so the
 * ids it expects have the form that is really produced.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { MessageReference } from '../../../protocol/conversation/messages.ts';
import type { ThirdPartyDiscovery } from '../../../protocol/settings/settings.ts';
import { listManualSkills, type SkillSources } from '../../library/manualSkills.ts';
import { rebindProjectSkillReferences } from './skillRebinding.ts';

const discovery = { enabled: true } as ThirdPartyDiscovery;

/**
 * Each file holds its own name, so "c" is one byte long. The returned function only describes a
 * skill and never looks at the disk, so it can also name a file that isn't there.
 */
async function folderWithSkills(folder: string, ...names: string[]) {
  await mkdir(folder);
  for (const name of names) await writeFile(join(folder, name), name);
  return (name: string) => ({ name, scope: 'project' as const, path: join(folder, name) });
}

test('the catalogue has each skill file once, and does without a source that fails', async () => {
  const home = await scratchHome();
  const skill = await folderWithSkills(join(home, 'project'), 'b', 'c');
  await symlink(join(home, 'project', 'b'), join(home, 'project', 'link'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const external = { ...skill('c'), summary: 'Sum', source: 'codex' };
  const sources: SkillSources = {
    // The second entry has no file, and the third, with an empty name, has the folder itself as
    // its path. Neither may get into the catalogue.
    listOwnSkills: async () => [skill('b'), skill('gone'), { ...skill(''), name: 'A folder' }],
    discoverExternalSkills: async () => [
      { ...skill('link'), source: 'claude' },
      { ...external, name: 'A b' },
    ],
  };
  const path = join(home, 'project', 'c');
  // Five entries become two: "link" leads to the same file as "b", for which the own skill is
  // kept, and two have no file.
  expect(await listManualSkills(sources, home, discovery)).toEqual([
    {
      id: `codex:project:${path}`,
      slug: 'a-b',
      name: 'A b',
      description: 'Sum',
      source: 'codex',
      scope: 'project',
      path,
      bytes: 1,
    },
    expect.objectContaining({ name: 'b', source: 'orvanteel' }),
  ]);
  sources.listOwnSkills = () => Promise.reject(new Error('No access'));
  // Without the own skills, "link" is no longer a duplicate, so it stands beside "c".
  expect(await listManualSkills(sources, home, discovery)).toHaveLength(2);
  expect(warn).toHaveBeenCalledOnce();
  expect(await listManualSkills(sources, home, { ...discovery, enabled: false })).toEqual([]);
});

test("a draft's project skills follow it into another worktree, where they exist there", async () => {
  const home = await scratchHome();
  const [from, to, link] = ['from', 'to', 'link'].map(name => join(home, name));
  await folderWithSkills(from, 'shared', 'lost');
  const skill = await folderWithSkills(to, 'shared');
  // The destination is given as a link, while the new id must have the real path, as the catalogue
  // does.
  await symlink(to, link);
  const loadCatalogue = () =>
    listManualSkills(
      { listOwnSkills: async () => [skill('shared')], discoverExternalSkills: async () => [] },
      to,
      discovery,
    );
  const reference = (id: string): MessageReference => ({ kind: 'skill', id, slug: 's', occurrence: 1 });
  // Only the first has a counterpart. The others have no file there, another source, user scope, a
  // path outside the old folder, or are no skill.
  const references = [
    reference(`orvanteel:project:${from}/shared`),
    reference(`orvanteel:project:${from}/lost`),
    reference(`codex:project:${from}/shared`),
    reference(`orvanteel:user:${from}/shared`),
    reference(`orvanteel:project:${home}/shared`),
    { kind: 'command', slug: 'c' } as const,
  ];
  const moved = await rebindProjectSkillReferences(references, from, link, loadCatalogue);
  expect(moved).toEqual([reference(`orvanteel:project:${to}/shared`), ...references.slice(1)]);
  const failing = () => Promise.reject(new Error('Not needed'));
  // Both pairs end before the catalogue is loaded: the first is one folder under two names, and in
  // the second the old folder has no real path.
  for (const [source, destination] of [
    [to, link],
    [join(home, 'gone'), to],
  ]) {
    // The very same array comes back, not an equal copy.
    expect(await rebindProjectSkillReferences(references, source, destination, failing)).toBe(references);
  }
});
