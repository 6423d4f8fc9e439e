/*
 * Checks how the commands and skills a message refers to are resolved against the libraries, or
 * refused with a text that says what to remove. The command table goes through a helper that
 * reduces each resolution to one string. The skill test writes real SKILL.md files to a scratch
 * folder, lists them as a catalogue and attaches them by name, so file sizes and encodings are
 * those of actual reads.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { listManualSkills } from '../../library/manualSkills.ts';
import type { ScopedCommand } from '../../library/scopedItems.ts';
import { resolveMessageReferences } from './messageReferences.ts';

const range = (count: number) => Array.from({ length: count }, (_, index) => index);
const command = (slug: string, label = slug) => ({ kind: 'command', slug, label });
const commands = (count: number) => range(count).map(index => command(`c${index}`));
const scoped = (slug: string, content = `Do ${slug}.`): ScopedCommand => ({
  id: slug,
  slug,
  name: slug.toUpperCase(),
  enabled: true,
  kind: 'commands',
  scope: 'user',
  path: '',
  content,
});

/**
 * Flattens a resolution to its slugs in order or to the refusal text, so one expected string per
 * row covers both outcomes.
 */
async function resolveCommands(text: string, references: unknown) {
  const resolution = await resolveMessageReferences(
    {
      // The library holds c0 to c16, so the row with 17 placed commands is refused for their
      // number and not because one is missing.
      listScopedCommands: async () => [
        ...range(17).map(index => scoped(`c${index}`)),
        scoped('review'),
        scoped('quote'),
        scoped('blank', ''),
      ],
      // Rejecting here makes a row fail if skills are listed for a message that refers to none.
      listManualSkills: () => Promise.reject(new Error('Nobody asked for skills')),
    },
    '',
    references,
    text,
  );
  return resolution.ok ? resolution.commands.map(({ slug }) => slug).join(' ') : resolution.message;
}

// A typed command counts only at the start of the text, is matched regardless of case, comes first
// and is not part of the limit of 16, so /Review plus 16 placed ones gives 17. A typed name that
// matches nothing, as in /usr/bin, is passed over, while a placed command that is gone refuses the
// message. Repeats collapse into one: C1 and c1 give a single c1.
test.each([
  ['a command placed twice', 'a /c1 b /c1', [command('c1'), { ...command('C1'), occurrence: 1 }], 'c1'],
  [
    'a typed one before the limit of 16',
    '/Review it',
    commands(16),
    `review ${commands(16)
      .map(c => c.slug)
      .join(' ')}`,
  ],
  ['17 placed ones', '', commands(17), 'Use up to 16 commands in one message.'],
  ['a placed one at the start', '/c1 it', [command('c1')], 'c1'],
  [
    'one typed, and placed further on',
    '/review a /review',
    [{ ...command('review'), occurrence: 1 }, command('c1')],
    'review c1',
  ],
  ['a quote at the start', '/quote a /c1', [command('c1'), { kind: 'quote', slug: 'quote', id: 'q' }], 'c1'],
  ['a typed one without content', '/blank /c1', [command('c1')], 'c1'],
  ['a typed one that nobody has', '/usr/bin /c1', [command('c1')], 'c1'],
  ['a typed one alone', '/review it', [{ kind: 'quote', slug: 'quote', id: 'q' }], ''],
  ['a deleted one', '/gone', [command('gone')], '/gone is no longer available. Remove it and send again.'],
  [
    'two deleted ones',
    '',
    [command('gone'), command('c1'), command('lost')],
    '/gone, /lost are no longer available. Remove them and send again.',
  ],
])('commands in a message: %s', async (_name, text, references, expected) => {
  expect(await resolveCommands(text, references)).toBe(expected);
});

test('attached skills are read when they are sent, and refused with what to remove', async () => {
  const folder = await scratchHome();
  // The sizes meet at the limit: 150,000 + 50,000 is exactly 200,000 bytes, and the one in "byte"
  // goes over it. In "latin", the é is the single byte E9, which is not valid UTF-8 at the end of
  // a text.
  const files: Record<string, string | Buffer> = {
    small: '\uFEFFDo this.',
    large: 'a'.repeat(150_000),
    rest: 'b'.repeat(50_000),
    byte: 'c',
    latin: Buffer.from('caf\xe9', 'latin1'),
  };
  for (const [name, content] of Object.entries(files)) {
    await mkdir(join(folder, name));
    await writeFile(join(folder, name, 'SKILL.md'), content);
  }
  const own = Object.keys(files).map(name => ({
    name,
    scope: 'user' as const,
    path: join(folder, name, 'SKILL.md'),
  }));
  const catalogue = await listManualSkills(
    { listOwnSkills: async () => own, discoverExternalSkills: async () => [] },
    folder,
    { enabled: false } as Parameters<typeof listManualSkills>[2],
  );
  // This entry is in the catalogue but has no file behind it, so it fails when read, unlike
  // "unknown", which fails when looked up.
  catalogue.push({ ...catalogue[0], id: 'deleted', name: 'deleted', path: join(folder, 'deleted') });
  // A name the catalogue lacks is sent as its own id, so the reference still reaches the resolver
  // and is refused there.
  const attach = (...names: string[]) => {
    const references = names.map(name => ({
      kind: 'skill',
      id: catalogue.find(skill => skill.name === name)?.id ?? name,
      slug: name,
      label: `My ${name}`,
    }));
    const libraries = { listScopedCommands: async () => [], listManualSkills: async () => catalogue };
    return resolveMessageReferences(libraries, folder, references, '');
  };

  // Attaching the same skill twice yields one entry, and the byte order mark at the start of the
  // file is dropped from its content.
  expect(await attach('small', 'small')).toEqual({
    ok: true,
    commands: [],
    skills: [
      {
        kind: 'skill',
        id: `orvanteel:user:${join(folder, 'small', 'SKILL.md')}`,
        slug: 'small',
        label: 'My small',
        name: 'small',
        source: 'orvanteel',
        scope: 'user',
        path: join(folder, 'small', 'SKILL.md'),
        directory: join(folder, 'small'),
        content: 'Do this.',
      },
    ],
  });
  // Exactly 200,000 bytes together are still accepted.
  expect(await attach('large', 'rest')).toMatchObject({ ok: true });
  // A skill found in the catalogue is named by its catalogue name, one that is not found by the
  // label of its reference. The nine numbered skills do not exist either, yet the refusal is about
  // their count, so the limit takes precedence over the lookup.
  const refusals: [string[], string][] = [
    [
      ['large', 'rest', 'byte'],
      'Attached skills are too large to send together (limit 200 KB). Remove a skill and send again.',
    ],
    [['latin'], `"latin" isn't valid UTF-8 text. Remove it and send again.`],
    [['deleted'], `"deleted" couldn't be read. Remove it and send again.`],
    [['unknown'], '"My unknown" is no longer available. Remove it and send again.'],
    [range(9).map(String), 'Attach up to 8 skills in one message.'],
  ];
  for (const [names, message] of refusals) expect(await attach(...names)).toEqual({ ok: false, message });
});
