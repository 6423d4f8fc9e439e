/*
 * Replays short lists of chat events through play and compares the outline of the rows, to show
 * that an edit stays one row from its announcement to its end. The last two tests go past the
 * replay: one settles rows that got no result, the other gives hand-made previews straight to
 * fileEditDiffRow.
 */
import { expect, test } from 'vitest';
import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { FileEditPreview } from '../../protocol/conversation/toolCalls.ts';
import { fileEditDiffRow } from './fileEditRows.ts';
import { event, outline, play, request, result, status, type Step } from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';

const write = (id: string, path: string): Step => ({ id, tool: 'write_file', args: { file_path: path } });
const previewOf = (filePath: string, more: Partial<FileEditPreview> = {}): FileEditPreview => ({
  filePath,
  action: 'edited',
  title: 'Edited file',
  added: 1,
  removed: 0,
  rows: [{ kind: 'add', text: '+new', line: 1 }],
  truncated: false,
  appliedAt: 0,
  ...more,
});
const edited = ({ id, tool, args }: Step) => {
  const preview = previewOf(args.file_path as string);
  const lines = [{ sign: '+', text: 'new' }] as const;
  return event({ type: 'file_edit', callKey: id, toolId: id, tool, preview, lines: [...lines] });
};
const received = (filePath: string, text: string) =>
  event({
    type: 'file_edit_progress',
    progress: { tool: 'write_file', filePath, lines: [{ sign: '+', text }] },
  });

const a = write('1', 'src/a.ts');
const b = write('2', 'src/b.ts');

// In the third case the two late events are refused on different grounds: edited(a) carries the
// call id of a row that is a diff by now, while the received text has no call id but meets a diff
// of the same kind.
test.each<[string, ChatEvent[], string[]]>([
  [
    'from its announcement to its diff, an edit is one row',
    [status('Receiving file write'), received('src/a', 'n'), request(a), edited(a), result(a)],
    ['diff src/a.ts'],
  ],
  [
    'two edits at once keep apart',
    [request(a), request(b), edited(b), edited(a), result(b), result(a)],
    ['diff src/a.ts', 'diff src/b.ts'],
  ],
  [
    'late news of a finished edit changes nothing',
    [request(a), edited(a), result(a), edited(a), received('src/a.ts', 'late')],
    ['diff src/a.ts'],
  ],
  [
    'an announcement that came to nothing goes with the next tool',
    [status('Receiving edit'), request({ id: '3', tool: 'grep', args: { pattern: 'x' } })],
    ['step [Grep x*]'],
  ],
  [
    'an error takes the place of the edit',
    [request(a), result({ ...a, result: { success: false, result: { error: 'Denied' } } })],
    ['failed step [Writing a.ts (Denied)]'],
  ],
])('%s', (_name, events, expected) => {
  expect(outline(play(events).rows)).toEqual(expected);
});

test('an edit whose result never came says so, or keeps what was received', () => {
  expect(outline(settleLiveRows(play([request(a)]).rows))).toEqual([
    'notice Edit result unavailable: src/a.ts',
  ]);
  // The received text has the path of the requested edit and joins its row. As that row now has
  // text, settling completes it instead of making a notice.
  expect(outline(settleLiveRows(play([request(a), received('src/a.ts', 'half')]).rows))).toEqual([
    'edit src/a.ts completed',
  ]);
});

test('a diff shows the lines, or that there are none to show', () => {
  const diff = (preview?: FileEditPreview) => fileEditDiffRow({}, 'search_replace', preview).diffContent;
  const rows = [
    { kind: 'context', text: ' same', line: 1 },
    { kind: 'hunk', text: '@@ -9,1 +9,1 @@' },
    { kind: 'remove', text: '--x;', line: 9 },
  ];
  // One leading sign is cut from a line, so '--x;' becomes '-x;' and keeps the dash of the code
  // itself.
  expect(diff(previewOf('a.ts', { rows })).diffLines).toEqual([
    { type: 'context', content: 'same', lineNumber: 1 },
    { type: 'gap', content: '… code omitted …', lineNumber: undefined },
    { type: 'del', content: '-x;', lineNumber: 9 },
  ]);
  const names = [
    { kind: 'remove', text: '--- a.ts' },
    { kind: 'add', text: '+++ a.ts' },
  ];
  // Neither row has a line number and both contain the path, so they count as file headers and not
  // as changed lines.
  expect(diff(previewOf('a.ts', { rows: names }))).toMatchObject({
    diffUnavailable: true,
    added: null,
    diffLines: [],
  });
  // An edited preview that is complete but has no rows means no changes, which is not the same as
  // having no preview.
  expect(diff(previewOf('a.ts', { rows: [] }))).toMatchObject({ diffUnavailable: false, noChanges: true });
  expect(diff()).toMatchObject({ diffUnavailable: true, truncated: true });
});
