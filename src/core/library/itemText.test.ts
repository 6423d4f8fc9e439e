/*
 * Pins down how an item's markdown is read, rebuilt and switched on or off. Reading yields fields
 * and body, rebuilding sets name and state while keeping what the author wrote, and switching
 * touches one line. Many cases feed a result back in, since a text that is saved repeatedly must
 * not drift.
 */
import { expect, test } from 'vitest';
import { buildItemMarkdown, parseItem, switchItemText } from './itemText.ts';

// Only the listed fields are compared. Of two equal keys the last wins, and nested ones don't
// count. In double quotes, known escapes are resolved and others stay: in "C:\data\new" the `\d`
// is kept, but `\n` becomes a line break.
test.each([
  ['name: Ship it\nenabled: false', { name: 'Ship it', enabled: false }],
  ['name: 42\nenabled: "false"', { name: 42, enabled: 'false' }],
  ['# name: a\n: b\nnot a field\nname: c\nname: d', { name: 'd' }],
  [String.raw`name: "a\\b\t\u00e9"`, { name: 'a\\b\té' }],
  [String.raw`name: "C:\data\new"`, { name: 'C:\\data\new' }],
  ["name: 'it''s'", { name: "it's" }],
  ['description: >\n  Two\n\n  "lines"', { description: 'Two "lines"' }],
  ['description: |-\n  - first\n  - second', { description: '- first - second' }],
  ['description: begins here\n  and ends: here', { description: 'begins here and ends: here' }],
  ['name: own\nmetadata:\n  name: other\n  enabled: false\ntags:\n- a', { name: 'own', tags: '' }],
  ['enabled: false # for now', { enabled: false }],
  ['enabled: true #for now\nname: "a # b" # c', { enabled: true, name: 'a # b' }],
  ["name: 'it''s # one\ndescription: Mends #12 # soon", { description: 'Mends #12' }],
])('reads the fields of %j', (block, fields) => {
  // The fences end in CRLF and the block's inner lines in LF, so both must be understood within
  // one text.
  const { meta, body } = parseItem(`---\r\n${block}\r\n---\r\n\r\nBody\n`);
  expect(Object.fromEntries(meta)).toMatchObject(fields);
  expect(body).toBe('Body');
});

// Dashes alone don't make front matter: an empty block, prose, a block further down and one
// without an end all stay in the body. "Before each commit: run the tests." has a colon and is
// still no field.
test.each([
  '---\n---\nBody',
  '---\n# Tests\nRun them all.\n- a: b\n---\nBody',
  '---\nBefore each commit: run the tests.\nSee https://example.com.\n---\nBody',
  'Body\n---\nname: a\n---',
  '---\nname: a',
])('%j is all body', text => {
  expect(parseItem(text)).toEqual({ meta: new Map(), body: text });
});

const skill = (frontMatter: string, body = 'Read the file.') =>
  buildItemMarkdown({
    kind: 'skills',
    name: 'pdf',
    enabled: false,
    content: `---\n${frontMatter}\n---\n${body}`,
  });

test('a skill keeps what its author wrote when it is switched off', () => {
  const kept = [
    'version: 1.10',
    'limit: 1e3',
    'allowed-tools: [Read, Grep]',
    'tags:',
    '- pdf',
    '',
    '- forms',
    'metadata:',
    '  author: "me"',
    '  notes: |',
    '    One',
    "quoted: 'it''s'",
    'license: MIT # see LICENSE',
    '# by hand',
    'note: >',
    '  folded',
  ].join('\n');
  // The old name is replaced in its place, model and description gain quotes, and the missing
  // state goes to the end. The kept lines must come through letter by letter, so that 1.10 doesn't
  // turn into 1.1.
  const once = skill(`name: old\n${kept}\nmodel: some one\nstrict: true\ndescription: Reads PDFs`);
  expect(once).toBe(
    `---\nname: "pdf"\n${kept}\nmodel: "some one"\nstrict: true\ndescription: "Reads PDFs"\nenabled: false\n---\n\nRead the file.\n`,
  );
  // Building from its own output changes nothing.
  expect(buildItemMarkdown({ kind: 'skills', name: 'pdf', enabled: false, content: once })).toBe(once);
});

test('text between two lines of dashes is kept when its rule is saved, however often', () => {
  const content = '---\nAlways run the tests.\n---\nThen commit.';
  const item = { kind: 'rules', name: 'a', enabled: true } as const;
  // The content opens with dashes itself, so it needs real front matter above it to be read back
  // as body.
  const saved = buildItemMarkdown({ ...item, content }, content);
  expect(parseItem(saved)).toMatchObject({ body: content });
  expect(buildItemMarkdown({ ...item, content: `${content} Push.` }, saved)).toContain(`${content} Push.`);
});

test('an indented front matter stays one', () => {
  expect(skill('  name: old\n  tags: [a]\n  description: Reads')).toBe(
    '---\nname: "pdf"\ntags: [a]\ndescription: "Reads"\nenabled: false\n---\n\nRead the file.\n',
  );
});

test('a text built anew keeps the indentation of its first line', () => {
  const text = '---\nname: "a"\nenabled: false\ndescription: "b"\n---\n\n    code\n\ntext\n';
  // Replaces the first "false", which is the state.
  const on = text.replace('false', 'true');
  const { body } = parseItem(text);
  const item = { name: 'a', enabled: true };
  // A command is given as its body, a skill as the whole text. Both must lead to the same file,
  // with the four blanks before "code" and the final line break that `trim` took away.
  expect(buildItemMarkdown({ ...item, kind: 'commands', content: body }, text)).toBe(on);
  expect(buildItemMarkdown({ ...item, kind: 'skills', content: text.trim() }, text)).toBe(on);
});

// A new line takes over the line ends and indentation of its block. An `enabled` that is nested or
// holds a block value is left alone, and the added line below decides.
test.each([
  ['Body', '---\nenabled: false\n---\n\nBody'],
  ['Body\r\nmore\r\n', '---\r\nenabled: false\r\n---\r\n\r\nBody\r\nmore\r\n'],
  ['---\nenabled: "false"\nb: 1.10\n---\nBody', '---\nenabled: false\nb: 1.10\n---\nBody'],
  ['---\r\nenabled : true\r\nb: c\r\n---', '---\r\nenabled: false\r\nb: c\r\n---'],
  ['---\n  a:\n    enabled: true\n---', '---\n  a:\n    enabled: true\n  enabled: false\n---'],
  ['---\nenabled: >\n  true\n---', '---\nenabled: >\n  true\nenabled: false\n---'],
  ['---\n\n---\nBody', '---\n\nenabled: false\n---\nBody'],
])('%j is switched off and on in one line', (text, off) => {
  // All these texts count as on already, even the one with "false" in quotes, which is a string.
  expect(switchItemText(text, true)).toBe(text);
  expect(switchItemText(text, false)).toBe(off);
  expect(parseItem(off).meta.get('enabled')).toBe(false);
  // Body and state are compared rather than the whole text, as the added line may remain.
  expect(parseItem(switchItemText(off, true))).toMatchObject({ body: parseItem(text).body });
  expect(parseItem(switchItemText(off, true)).meta.get('enabled')).toBe(true);
});

test('front matter below blank lines gets no second one above it', () => {
  expect(
    buildItemMarkdown({
      kind: 'skills',
      name: 'pdf',
      enabled: true,
      content: '\n\n---\ndescription: Reads\n---\nBody',
    }),
  ).toBe('---\ndescription: "Reads"\nname: "pdf"\nenabled: true\n---\n\nBody\n');
});

// Headings and list items are skipped, and an empty body falls back to the name. The emoji takes
// two UTF-16 units, 181 in all; it is dropped whole, since a cut after 180 would leave half of it.
test.each([
  ['# Title\n- point\n\nReads files.\nMore.', 'Reads files.'],
  ['', 'Skill instructions for pdf.'],
  [`${'a'.repeat(179)}😀`, `${'a'.repeat(179)}…`],
])('a skill without a description gets one from %j', (body, description) => {
  expect(parseItem(skill('a: b', body)).meta.get('description')).toBe(description);
});
