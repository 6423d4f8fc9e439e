/*
 * Runs the builders of tool results against real files in a scratch home, and checks both the
 * answer for the model and what lies on the disk. Inputs are sized around the limits, 10,000
 * characters for MCP and 15,000 for a terminal, so that small changes of a length decide between
 * passing a result on and saving it. Tests that save call `scratchHome` first, because the
 * builders derive the folder themselves. Saved files are found through `full_output_path`, except
 * where the first test spells out the whole path.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { buildMcpToolResult, buildTerminalToolResult, countToolOutputLines } from './toolOutputs.ts';

/**
 * The slashes matter: the saved file's path has "srv-gone" for the workspace and "call-1" for the
 * tool id.
 */
const owner = { workspaceRoot: '/srv/gone', sessionId: 'conversation', toolId: 'call/1' };
const mcp = { ...owner, server: 'files', toolName: 'read' };

test('a long MCP result is saved whole and answered with a preview', async () => {
  const home = await scratchHome();
  // One character over the limit; 10,000 would still be passed on.
  const text = 'x'.repeat(10_001);
  const result = await buildMcpToolResult({
    ...mcp,
    result: { content: [{ type: 'text', text }], isError: true },
  });
  const path = join(home, '.orvanteel/workspaces/srv-gone/sessions/conversation/agent-tools/call-1.txt');
  // Compared as text, because `toEqual` would ignore the order of the keys. The preview is 1,997
  // characters and three dots, 2,000 in all.
  expect(JSON.stringify(result)).toBe(
    JSON.stringify({
      server: 'files',
      tool_name: 'read',
      output_truncated: true,
      preview: 'x'.repeat(1997) + '...',
      success: false,
      full_output_path: path,
      note: 'Full MCP output was too large (10,001 chars, 1 line) for chat context and was saved to full_output_path. The preview is incomplete. Use read_file on full_output_path with offset/limit if you need to inspect more of the full output.',
    }),
  );
  expect(await readFile(path, 'utf8')).toBe(text);
});

// Two texts of 6,000 are each below the limit, but joined by a blank line they make 12,002. One
// item that isn't a text turns the whole result into indented JSON.
test.each([
  ['texts', { contents: [{ text: 'a'.repeat(6000) }, { text: 'b'.repeat(6000) }] }, 'txt', /^a+\n\nb+$/],
  [
    'a picture among texts',
    { content: [{ text: 'a'.repeat(11_000) }, { type: 'image' }] },
    'json',
    /^\{\n {2}"content"/,
  ],
])('a long MCP result of %s is saved in a form that can be read', async (_, result, extension, content) => {
  await scratchHome();
  const answer = (await buildMcpToolResult({ ...mcp, result })) as { full_output_path: string };
  expect(answer.full_output_path).toMatch(new RegExp(`call-1\\.${extension}$`));
  expect(await readFile(answer.full_output_path, 'utf8')).toMatch(content);
});

/**
 * Inside JSON the line ends are escaped, so all of this becomes one line. The backslash before
 * "new" must not be taken for such an escape when the text is laid out.
 */
const LINES = Array.from({ length: 1500 }, (_, index) => `line ${index} "of" C:\\new`).join('\n');

// The long id is beyond what a JavaScript number holds exactly, so parsing and printing it again
// would change its digits. In the last case the structured content takes 12,001 characters against
// 9 of text, more than twice as much, so the text can't stand for it.
test.each([
  [
    'JSON on one line',
    { content: [{ text: `{"id":12345678901234567890,"none":[],"page":{"text":${JSON.stringify(LINES)}}}` }] },
    'txt',
    `{
  "id": 12345678901234567890,
  "none": [],
  "page": {
    "text": "(text 1 below)"
  }
}

--- text 1 ---
${LINES}`,
  ],
  [
    'JSON beside a picture',
    { content: [{ text: JSON.stringify({ text: LINES }) }, { type: 'image' }] },
    'txt',
    `{
  "content": [
    {
      "text": "(text 1 below)"
    },
    {
      "type": "image"
    }
  ]
}

--- text 1 ---
{
  "text": "(text 2 below)"
}

--- text 2 ---
${LINES}`,
  ],
  [
    'structured content with a summary',
    { content: [{ text: '2000 rows' }], structuredContent: Array(2000).fill(12345) },
    'json',
    JSON.stringify({ content: [{ text: '2000 rows' }], structuredContent: Array(2000).fill(12345) }, null, 2),
  ],
])('what a server answers as %s is saved in lines', async (_, result, extension, content) => {
  await scratchHome();
  const { full_output_path, note } = (await buildMcpToolResult({ ...mcp, result })) as Record<string, string>;
  expect(full_output_path).toMatch(new RegExp(`call-1\\.${extension}$`));
  expect(await readFile(full_output_path!, 'utf8')).toBe(content);
  // Anchored at the end: no advice on overlong lines may follow.
  expect(note).toMatch(/offset\/limit if you need to inspect more of the full output\.$/);
});

test('a line that read_file could not show is kept whole, and the note names another way', async () => {
  const home = await scratchHome();
  const text = `one\n${'x'.repeat(70_000)}`;
  const stdout = join(home, 'stdout');
  await writeFile(stdout, text);
  const command = { ...owner, command: 'ls', stderr: '', exitCode: 0 };
  // Both calls have the same tool id and write the same path in turn. `text.length` serves as a
  // byte offset only because the text is ASCII.
  const answers = [
    await buildMcpToolResult({ ...mcp, result: text }),
    await buildTerminalToolResult({ ...command, stdout: { path: stdout, start: 0, end: text.length } }),
  ] as Record<string, string>[];
  for (const { full_output_path, note } of answers) {
    expect(await readFile(full_output_path!, 'utf8')).toBe(text);
    expect(note).toContain('"cut -c 1-10000"');
  }
});

test('a result that fits is passed on as it is', async () => {
  const result = { content: [{ type: 'text', text: 'x'.repeat(10_000) }] };
  // `toBe` asks for the very same object, not a copy.
  expect(await buildMcpToolResult({ ...mcp, result })).toBe(result);
  // 14,990 and 10 make exactly 15,000, which still fits. The exit code is 0, so only the timeout
  // makes `success` false.
  const output = { command: 'ls', stdout: 'x'.repeat(14_990), stderr: 'y'.repeat(10), exitCode: 0 };
  expect(await buildTerminalToolResult({ ...owner, ...output, timedOut: true })).toEqual({
    ...output,
    success: false,
    timed_out: true,
  });
});

test('a long command output that cannot be saved still reaches the model in part', async () => {
  const home = await scratchHome();
  const output = { command: 'ls', stdout: 'a\r\n'.repeat(5000), stderr: 'b', exitCode: 0 };
  const unnamed = await buildTerminalToolResult({ ...owner, ...output, sessionId: undefined });
  // There is no `full_output_path`, and the note comes last.
  expect(Object.keys(unnamed)).toEqual([
    'success',
    'command',
    'exitCode',
    'output_truncated',
    'preview',
    'preview_end',
    'note',
  ]);
  // The end starts at a whole line, with its line ends normalized, while the note counts the raw
  // 15,001 characters.
  expect(unnamed.preview_end).toMatch(/^(a\n)+b$/);
  expect(unnamed.preview).toMatch(/^(a\n)+a?\.\.\.$/);
  expect(unnamed.note).toBe(
    'Full terminal output was too large (15,001 chars, 5,001 lines) for chat context. The preview is incomplete. Full output could not be saved: Full output path is unavailable because the session or tool id is missing.',
  );

  // A file where the folder should be makes creating the subfolders fail.
  await writeFile(join(home, '.orvanteel'), '');
  const failed = await buildTerminalToolResult({ ...owner, ...output });
  expect(failed.note).toMatch(/incomplete\. Full output could not be saved: ENOTDIR/);
});

// A lone "\r" ends a line too, so the last text has the lines "a", "b", an empty one and "c".
test.each([
  ['', 0],
  ['\n', 1],
  ['a\r\nb\r\n', 2],
  ['a\rb\n\nc', 4],
])('%j has %i lines', (text, lines) => {
  expect(countToolOutputLines(text)).toBe(lines);
});

test('an output in a file is measured like a text, wherever the reads cut it', async () => {
  const path = join(await scratchHome(), 'output');
  // A read takes 64 KiB: the first one ends between "\r" and "\n", the second inside of "é".
  const text = `${'x'.repeat(65_535)}\r\n${'y'.repeat(65_534)}é\n\rlast`;
  await writeFile(path, `header${text}footer`);
  // The length of "header", which must stay out of the result just as "footer" must.
  const start = 6;
  const output = { command: 'ls', stderr: '', exitCode: 0 };
  // In bytes, since "é" takes two.
  const stdout = { path, start, end: start + Buffer.byteLength(text) };
  const result = await buildTerminalToolResult({ ...owner, ...output, stdout });
  // Read before the next call, which saves to the same path again.
  expect(await readFile(result.full_output_path as string, 'utf8')).toBe(text);
  expect(result).toEqual(await buildTerminalToolResult({ ...owner, ...output, stdout: text }));
  // The last four bytes are short enough to be answered inline.
  const short = { ...stdout, start: stdout.end - 4 };
  expect(await buildTerminalToolResult({ ...owner, ...output, stdout: short })).toMatchObject({
    stdout: 'last',
  });
});
