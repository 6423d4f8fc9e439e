/*
 * Builds sample data for the transcript, grouped by section, from a few helpers that each fill in
 * a whole row of one type and let the caller replace parts of it. Longer texts, the diff lines,
 * the questions and the plan are constants that several rows can share. Ids are mostly made from
 * the status, so a second row with the same status needs an id of its own. Apart from the times,
 * which are counted back from the moment of loading, the data is fixed.
 */
import type { DiffLine, FileEditProgressRow, McpToolRow, TranscriptRow } from '../../src/page/rows/types.ts';
import type { Question } from '../../src/protocol/conversation/prompts.ts';

// Every row of the transcript in every state that looks different.

const sessionId = 'gallery';
/**
 * Read once when the module loads. The finished reply is dated two hours before it, and the
 * running thought starts 3000 ms before it, so a counter that runs from there already stands at
 * three seconds or more when the row is drawn.
 */
const now = Date.now();
/**
 * Makes a picture without a file. Only the width varies, the height is always 80. The circle stays
 * at x = 60 with a radius of 24, so it sits in the middle at a width of 120, in the left half at
 * 240, and at 80 it reaches to 84 and is cut off at the right edge. The encoding is needed for the
 * "#" in the colours.
 */
const picture = (colour: string, size = 120) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} 80"><rect width="${size}" height="80" fill="${colour}"/><circle cx="60" cy="40" r="24" fill="#fff8"/></svg>`,
  )}`;

/**
 * Also used below, where each path becomes a read_file step of the exploration that is still going
 * on. Adding a path here makes that row longer.
 */
export const files = ['src/upload.ts', 'src/upload/retry.ts', 'src/upload/chunks.ts', 'README.md'];

/**
 * Goes through the kinds of Markdown that a reply may hold: inline code, a fenced block with a
 * language, a heading, a nested list, a ticked task, numbered steps, a table with character
 * references, a quote and a link. The backticks are escaped because the whole text is a template
 * literal. The first reply uses it twice, as its text and in its footer, so both stay the same.
 */
const reply = `The upload starts from zero after each failure because \`sendChunk\` forgets the offset. I keep it in \`src/upload.ts\`, and try again with growing pauses:

\`\`\`ts
for (const chunk of chunks.from(offset)) {
  await retry(() => sendChunk(chunk), { tries: 5 }); // waits longer each time
  offset = chunk.end;
}
\`\`\`

## What changes for users

- Uploads **resume** where they stopped, also after a restart
- The progress bar no longer jumps back
  - unless the file itself has changed
- [x] tested with a slow connection

1. Open *Settings*, then “Uploads”.
2. Choose how often to try again.

| Connection | Before | After |
| --- | --- | --- |
| stable | 12 s | 12 s |
| cable &amp; Wi&#8209;Fi | 36 s | 14 s |

> A chunk is at most 5 MB, so little is sent twice.

The rules stand in \`docs/uploads.md\`, see [the notes](https://docs.test/uploads).`;

/**
 * Has one block with a language and one without. The Python is made from 16 numbers: those that
 * divide by 4 give a def line and the others a line of its body, so there are four functions with
 * three body lines each. Number 5, for example, gives the line that adds prices[5], with "5" in
 * quotes in its comment.
 */
const longCode = `Here is the whole file:

\`\`\`python
${Array.from({ length: 16 }, (_, line) => (line % 4 ? `    total += prices[${line}]  # "${line}"` : `def part_${line}(prices: list[int]) -> int:`)).join('\n')}
\`\`\`

\`\`\`
plain text, without a language
\`\`\``;

/**
 * Number 12 appears twice, since a removed line is counted in the old file and an added one in the
 * new. The gap stands for lines left out between 15 and 40 and has no number. Other diffs below
 * are cut from this list by position, so inserting a line shifts what they show: slice(2, 4) takes
 * the first two added lines, and slice(0, 4) the context, the removed line and those same two.
 */
const diffLines: DiffLine[] = [
  { type: 'context', content: '  const chunks = split(file, CHUNK_SIZE);', lineNumber: 11 },
  { type: 'del', content: '  for (const chunk of chunks) await sendChunk(chunk);', lineNumber: 12 },
  { type: 'add', content: '  for (const chunk of chunks.from(offset)) {', lineNumber: 12 },
  { type: 'add', content: '    await retry(() => sendChunk(chunk), { tries: 5 });', lineNumber: 13 },
  { type: 'add', content: '    offset = chunk.end;', lineNumber: 14 },
  { type: 'add', content: '  }', lineNumber: 15 },
  { type: 'gap', content: '' },
  { type: 'context', content: '}', lineNumber: 40 },
];

/**
 * Makes the row of a finished edit. The last argument is spread into diffContent only, so it can't
 * change the row around it, such as its kind or status.
 */
function diff(id: string, filename: string, lines: DiffLine[], content: object = {}): TranscriptRow {
  // The filename is used three times, as path, as language and inside the content. An empty one
  // therefore empties all three, as in the row without changes. The counts stay null unless the
  // caller gives them, which the first diff leaves so, while the one for a new file sets 48 and 0.
  return {
    type: 'diff',
    id,
    status: 'completed',
    kind: 'search_replace',
    filePath: filename,
    language: filename,
    code: '',
    applyDisabled: true,
    diffContent: {
      filename,
      isNewFile: false,
      diffLines: lines,
      added: null,
      removed: null,
      truncated: false,
      diffUnavailable: false,
      noChanges: false,
      ...content,
    },
  };
}

/**
 * Makes a command in the given state. The fields are typed as a plain object, so TypeScript
 * doesn't notice a misspelt name in a call. They are spread last and can replace the command
 * itself, as the skipped row does with its deletion.
 */
function command(status: 'running' | 'pending' | 'approved' | 'failed' | 'skipped', fields: object = {}) {
  // There is no declared return type here, so the type needs "as const". As a mere string it would
  // not fit the rows of the list.
  return {
    type: 'terminal_command' as const,
    id: `command-${status}`,
    sessionId,
    command: 'npm test -- upload',
    explanation: '',
    status,
    ...fields,
  };
}

/**
 * Makes a call of an MCP tool, by default a search in the tracker. Unlike the fields of command,
 * these are checked against the row's type.
 */
function mcp(status: McpToolRow['status'], fields: Partial<McpToolRow> = {}): TranscriptRow {
  // The id comes from the status. Two rows below are completed, so the second passes "mcp-files"
  // to keep them apart. Fields replace whole values and aren't merged, so args: {} leaves a call
  // without any arguments.
  return {
    type: 'tool_card',
    tool: 'mcp_tool',
    id: `mcp-${status}`,
    sessionId,
    server: 'tracker',
    toolName: 'search_issues',
    args: { query: 'upload', state: 'open' },
    status,
    ...fields,
  };
}

/**
 * Makes a file edit that is still being received or has just ended. The row in progress passes 20
 * lines, of which 3, 8, 13 and 18 are removals, since those leave 3 when divided by 5. The
 * completed one passes an empty path and no lines, to show a row that has little to say.
 */
function writing(status: FileEditProgressRow['status'], fields: Partial<FileEditProgressRow>): TranscriptRow {
  return {
    type: 'file_edit_progress',
    id: `writing-${status}`,
    kind: 'write_file',
    status,
    provisional: false,
    receptionStarted: true,
    filePath: 'src/upload/retry.ts',
    label: '',
    lines: [],
    ...fields,
  };
}

/**
 * One entry of a tool_activity row. The label is empty unless given, so most steps are described
 * by kind and target alone. The group is explore by default. The web search sets it to null, as
 * does the row that holds it, so a step moved between rows may need its group changed too.
 */
const step = (kind: string, target: string, fields: object = {}) => ({
  kind,
  target,
  label: '',
  group: 'explore' as const,
  streaming: false,
  ...fields,
});

/**
 * The open and the answered row share these. Option ids are unique only within their question, as
 * both have an "a" and a "b", so answers are kept under the id of the question. The answered row
 * picks "a" for pause and "b" for where, and there it also holds the label "and films", which no
 * option has.
 */
const questions: Question[] = [
  {
    id: 'pause',
    prompt: 'How long should it wait before it tries again?',
    options: [
      { id: 'a', label: 'One second, then longer each time' },
      { id: 'b', label: 'Always five seconds' },
    ],
  },
  {
    id: 'where',
    prompt: 'Which uploads should resume?',
    options: [
      { id: 'a', label: 'Pictures' },
      { id: 'b', label: 'Documents' },
    ],
    allow_multiple: true,
  },
];

/**
 * Becomes the markdown of the pending plan. The two decided plans have a short overview instead,
 * so both forms of a plan are shown.
 */
const plan = `# Resume uploads

Uploads keep their place and go on after a lost connection.

## Steps

1. Keep the offset in \`src/upload.ts\`
2. Try again with growing pauses
3. Show in the progress bar what is left

## Risks

- A file may change while it is being sent
- The service may have dropped the first parts

## Tests

- Cut the connection in the middle of a chunk
- Restart the application during an upload`;

/**
 * The "as never" makes the object fit whatever type the row asks for, which also means that
 * TypeScript won't point here when that type changes.
 */
const artifact = { name: 'Resume uploads', markdown: plan, path: 'plans/resume-uploads.md' } as never;
/**
 * Shared by the first connect row and by the five that go through the phases of signing in. It has
 * no icon, while the community plugin further down brings its own, together with a host.
 */
const plugin = {
  name: 'Harbour Tracker',
  publisher: 'Harbour',
  description: 'Issues and milestones of your projects',
};

export const rowsBySection: Record<string, TranscriptRow[]> = {
  replies: [
    {
      type: 'ask',
      id: 'ask-1',
      text: 'Uploads in @upload.ts give up when the connection drops. Make them resume.',
      mentions: [{ fileName: 'upload.ts', fullPath: 'src/upload.ts' }],
      images: [],
    },
    {
      type: 'reasoning',
      id: 'thought-1',
      text: '**Planning the change**\n\nThe offset is lost.',
      streaming: false,
      durationMs: 4000,
    },
    {
      type: 'tool_activity',
      id: 'explored-1',
      status: 'completed',
      group: 'explore',
      items: [
        step('read_file', 'src/upload.ts'),
        step('read_file', 'src/upload/chunks.ts'),
        step('grep', 'src', { label: 'Grep sendChunk · src' }),
      ],
    },
    {
      type: 'llm_message',
      id: 'reply-1',
      text: reply,
      streaming: false,
      turnFooter: {
        forkFromId: 'ask-1',
        fork: 'ready',
        at: new Date(now - 7_200_000).toISOString(),
        text: reply,
      },
    },
    { type: 'ask', id: 'ask-2', text: 'Show me the code.', mentions: [], images: [] },
    { type: 'llm_message', id: 'reply-2', text: longCode, streaming: false },
    { type: 'notice', id: 'summary:1', text: 'Chat context summarized.' },
    {
      type: 'summary',
      id: 'summary-2',
      text: 'Uploads now resume.\n  The settings page is next.',
      streaming: false,
      reason: 'auto',
    },
    { type: 'status', id: 'status-1', text: 'Max iterations reached', loading: false },
  ],
  steps: [
    {
      type: 'reasoning',
      id: 'thinking',
      text: 'The offset is lost when the request fails, since `sendChunk` reads it only once. '.repeat(5),
      streaming: true,
      startedAt: now - 3000,
    },
    {
      type: 'tool_activity',
      id: 'exploring',
      status: 'in_progress',
      group: 'explore',
      items: [
        ...files.map(file => step('read_file', file)),
        step('list_dir', 'src/upload'),
        step('glob_file_search', 'test', { pattern: '**/*.test.ts' }),
        step('web_fetch', 'https://docs.test/uploads'),
        step('grep', '', {
          label: 'Grep offset|position|a very long pattern that does not fit into one line · src/upload',
        }),
        step('reasoning', '', { text: 'The tests cut the connection.', durationMs: 2000 }),
      ],
    },
    {
      type: 'tool_activity',
      id: 'explored-two',
      status: 'completed',
      group: 'explore',
      items: [step('read_file', 'README.md'), step('list_dir', 'src')],
    },
    {
      type: 'tool_activity',
      id: 'searched',
      status: 'completed',
      group: null,
      items: [step('web_search', '', { label: 'Web search: resumable uploads', group: null })],
    },
    writing('in_progress', {
      lines: Array.from({ length: 20 }, (_, line) => ({
        sign: line % 5 === 3 ? '-' : '+',
        text: `  const pause_${line} = base * 2 ** ${line};`,
      })),
    }),
    writing('completed', { kind: 'search_replace', filePath: '', lines: [] }),
    { type: 'llm_message', id: 'empty', text: '', streaming: true },
    { type: 'status', id: 'retrying', text: 'Retrying', loading: true },
    { type: 'plan_stream', id: 'draft', text: '', streaming: true },
    { type: 'plan_stream', id: 'draft-2', text: '# Resume uploads\n\nKeep the offset.', streaming: true },
  ],
  edits: [
    diff('diff-long', 'src/upload.ts', diffLines),
    diff('diff-new', 'src/upload/retry.py', diffLines.slice(2, 4), {
      isNewFile: true,
      added: 48,
      removed: 0,
    }),
    diff('diff-cut', 'assets/table.csv', diffLines.slice(0, 4), {
      truncated: true,
      added: 1200,
      removed: 300,
    }),
    diff('diff-none', 'logo.png', [], { diffUnavailable: true }),
    diff('diff-same', '', [], { noChanges: true }),
  ],
  commands: [
    command('pending', { explanation: 'Run the tests of the upload' }),
    command('running'),
    command('approved', { explanation: 'Run the tests of the upload', output: '12 passed' }),
    command('failed', { output: '11 passed\n1 failed', error: 'Command timed out.' }),
    command('skipped', {
      command: 'Delete: src/old.ts',
      explanation: 'File deletion requested by the assistant.',
    }),
    {
      type: 'tool_card',
      id: 'todos',
      tool: 'todo_write',
      status: 'completed',
      todos: [
        { id: '1', content: 'Keep the offset', status: 'completed' },
        { id: '2', content: 'Try again with growing pauses', status: 'in_progress' },
        { id: '3', content: 'Show what is left', status: 'pending' },
        { id: '4', content: 'Ask before each attempt', status: 'cancelled' },
        { id: '5', content: 'Something else', status: 'later' },
      ],
    },
    {
      type: 'tool_card',
      id: 'todos-bad',
      tool: 'todo_write',
      status: 'rejected',
      todos: [],
      error: 'Not a list.',
    },
  ],
  tools: [
    mcp('pending'),
    mcp('session_allowed', { args: {} }),
    mcp('running'),
    mcp('rejected', { error: 'The tracker refused the request.' }),
    mcp('completed', {
      toolName: 'screenshot',
      result: {
        content: [
          { type: 'image', filePath: '.orvanteel/mcp-outputs/before.png', previewUri: picture('#3b82f6') },
          {
            type: 'image',
            filePath: '.orvanteel/mcp-outputs/after.png',
            previewUri: picture('#5ecb8b', 240),
          },
        ],
      },
    }),
    mcp('completed', {
      id: 'mcp-files',
      toolName: 'export',
      result: { savedFiles: [{ path: '.orvanteel/mcp-outputs/issues.csv', mimeType: 'text/csv' }] },
    }),
  ],
  questions: [
    { type: 'plan_question', id: 'open', questions, submittedAnswers: null },
    {
      type: 'plan_question',
      id: 'answered',
      questions,
      submittedAnswers: {
        pause: { selected_option_ids: ['a'], selected_labels: ['One second, then longer each time'] },
        where: { selected_option_ids: ['b'], selected_labels: ['Documents', 'and films'] },
      },
    },
    {
      type: 'plan_question',
      id: 'fixed',
      fixedChoices: true,
      title: 'Mail · Send message',
      questions: [
        {
          id: 'approval_choice',
          prompt: 'Send this message?\n\nTo: team@example.test\nUploads resume now.',
          options: [
            { id: '0', label: 'Send' },
            { id: '1', label: 'Save as draft' },
          ],
        },
      ],
      submittedAnswers: null,
    },
  ],
  decisions: [
    { type: 'plan_created', id: 'plan', artifact, approvalStatus: 'pending' },
    {
      type: 'plan_created',
      id: 'plan-approved',
      artifact: { name: 'Smaller chunks', overview: 'Send 1 MB at a time.' } as never,
      approvalStatus: 'approved',
    },
    {
      type: 'plan_created',
      id: 'plan-rejected',
      artifact: { name: 'Smaller chunks', overview: 'Send 1 MB at a time.' } as never,
      approvalStatus: 'rejected',
    },
  ],
  accounts: [
    {
      type: 'plan_question',
      id: 'connect',
      mcpAuthentication: true,
      title: 'Authenticate tracker',
      plugin,
      questions: [],
      submittedAnswers: null,
    },
    {
      type: 'plan_question',
      id: 'connect-community',
      mcpAuthentication: true,
      plugin: { name: 'Field Notes', community: true, host: 'notes.test', iconUrl: picture('#e6b450', 80) },
      questions: [],
      submittedAnswers: null,
    },
    ...(['waiting', 'connected', 'failed', 'canceled', 'archived'] as const).map(
      (authPhase): TranscriptRow => ({
        type: 'plan_question',
        id: `connect-${authPhase}`,
        mcpAuthentication: true,
        plugin,
        authPhase,
        questions: [],
        submittedAnswers: null,
      }),
    ),
    {
      type: 'limit_card',
      id: 'limit',
      kind: 'paid_limit',
      title: 'You have used this month’s messages',
      text: 'They start again on the first of March.',
      note: '',
      plans: [
        { id: 'plus', name: 'Plus', priceUsd: 20 },
        { id: 'pro', name: 'Pro', priceUsd: 59.5 },
        { id: 'team', name: 'Team' },
      ],
    },
    { type: 'limit_card', id: 'limit-bare', text: '', note: '' },
    {
      type: 'auth_card',
      id: 'auth',
      title: 'Session expired',
      text: 'Sign in again to continue using Orvanteel.',
      note: '',
    },
  ],
};
