import { expect, test } from 'vitest';
import { readKeptOutput } from '../../../protocol/workspace/terminals.ts';
import { KeptOutput } from './keptOutput.ts';
import { TerminalState } from './terminalState.ts';

const size = { columns: 60, rows: 12 };

/** What a terminal shows and has been told once it has read this. */
async function stateAfter(...output: string[]) {
  const state = await TerminalState.start();
  for (const text of [String(new KeptOutput(size)), ...output]) await state.read(text);
  return String(state);
}

const redrawn = (count: number) =>
  Array.from(
    { length: count },
    (_, index) => `\x1b[${(index % 9) + 2};5H\x1b[3${index % 8}mload ${index}\x1b[m`,
  );

const progress = (save: string, restore: string) => [
  `${save}\x1b[1;11r${restore}`,
  ...Array.from(
    { length: 20_000 },
    (_, index) =>
      `Unpacking ${index}\r\n${save}\x1b[12;1f\x1b[42mProgress: ${index}\x1b[m${'#'.repeat(44)}${restore}`,
  ),
];

test.each([
  [
    'fills the screen',
    ['$ monitor\r\n', '\x1b[?1049h\x1b[?25l\x1b[?1000;1006h\x1b[2;11r\x1b[HMonitor', ...redrawn(70_000)],
    ['\x1b[?1049l', '\x1b[2J', '\x1b[11;1H\n\n'],
  ],
  [
    'prints lines',
    Array.from({ length: 50_000 }, (_, index) => `line ${index} with 日本 and 😀 words\r\n`),
    ['\x1b[H'],
  ],
  ['keeps its progress below its lines', progress('\x1b7', '\x1b8'), ['\r\n']],
  [
    'returns to a place again and again',
    [
      'building\r\n\x1b7',
      ...Array.from({ length: 80_000 }, (_, index) => `\x1b8\x1b[Kstep ${index} of many\n`),
    ],
    ['\x1b8', '\x1b8done'],
  ],
  ['does so in the other way to put the cursor aside', progress('\x1b[s', '\x1b[u'), ['\r\n']],
])('a view that opens late finds a program that %s as it is', async (_, printed, next) => {
  const kept = new KeptOutput(size);
  // In pieces that tear control sequences.
  const output = printed.join('').match(/[^]{1,7001}/g)!;
  for (const piece of output) await kept.append(piece);
  expect(output.join('').length).toBeGreaterThan(1_500_000);
  expect(String(kept).length).toBeLessThan(1_200_000);
  // What the program prints next, such as on its end, has the same effect, too.
  for (const more of ['', ...next]) {
    expect(await stateAfter(String(kept), more)).toBe(await stateAfter(...output, more));
  }
});

test.each(['\x1b[5D', ''])(
  'a cursor that has moved by %j in a line that is full to the edge is there in the next view, too',
  async move => {
    const output = '='.repeat(size.columns) + move;
    expect(await stateAfter(await stateAfter(output), '!')).toBe(await stateAfter(output, '!'));
  },
);

test('a line that was drawn again and again is there once, though the terminal has become narrower since', async () => {
  const kept = new KeptOutput({ columns: 100, rows: 12 });
  // A program can't set a size.
  void kept.append('started\0' + '20;5\0\r\n');
  for (const step of Array(20).keys()) void kept.append(`\r${step} ${'='.repeat(90)}`);
  for (const step of Array(20).keys()) {
    kept.resize({ columns: 99 - step, rows: 12 });
    void kept.append('\r\n');
  }
  kept.resize(size);
  void kept.append('\r\ndone');
  const state = await stateAfter(String(kept));
  expect(state.match(/started|\d+ =|done/g)).toEqual(['started', '19 =', 'done']);
});

test('a few words stay as they are when the terminal gets the same size again', async () => {
  const kept = new KeptOutput(size);
  void kept.append('$ ');
  kept.resize({ columns: 100, rows: 12 });
  void kept.append(`\r1 ${'='.repeat(90)}\r2 `);
  const before = await stateAfter(String(kept));
  kept.resize({ columns: 100, rows: 12 });
  expect(await stateAfter(String(kept))).toBe(before);
});

test.each([
  // Its cursor returns from the right edge.
  ['wipes the old one first', '\r\x1b[K', '\r\x1b[A\x1b[K', (columns: number) => `\x1b[${columns}D`],
  ['wipes what is left of it', '\x1b]0;harbour\x07\x1b[30m\x1b(B\x1b[m\r\r', '\x1b[A', () => '\x1b[J'],
])(
  'a prompt takes away no line before it when a shell draws it anew for each size and %s',
  async (_, back, up, end) => {
    const kept = new KeptOutput({ columns: 100, rows: 12 });
    const prompt = `${'~'.repeat(54)}$ `;
    for (const columns of [97, 98, 99, 100]) {
      kept.resize({ columns, rows: 12 });
      void kept.append('\r\x1b[Kpassed\r\n');
    }
    void kept.append(prompt);
    let height = 1;
    // A splitter is dragged there and back, and the prompt takes up to three rows.
    for (const step of Array(160).keys()) {
      const columns = 20 + Math.abs(80 - step);
      kept.resize({ columns, rows: 12 });
      void kept.append(`${back}${up.repeat(height - 1)}${prompt}${end(columns)}`);
      height = Math.ceil(prompt.length / columns);
    }
    expect((await stateAfter(String(kept))).match(/passed|~\$/g)).toEqual([...Array(4).fill('passed'), '~$']);
  },
);

test('words that go on in their row are all there, though the terminal had another size for each', async () => {
  const kept = new KeptOutput({ columns: 40, rows: 12 });
  for (const step of Array(60).keys()) {
    kept.resize({ columns: 41 + step, rows: 12 });
    void kept.append('word '.repeat((step % 3) + 1));
  }
  expect((await stateAfter(String(kept))).match(/word/g)).toHaveLength(120);
});

const status = 'running '.repeat(14);

test.each([
  ['lines above a progress', 'running\r\n', '\x1b[A\r\x1b[K', 'passed\r\nrunning\r\n'],
  ['lines above a progress of two rows', status, '\x1b[A\r\x1b[J', `passed\r\n${status}`],
  ...[
    ['', '~'.repeat(110)],
    [', in wide letters', '海'.repeat(55)],
    [', up to the edge', '~\x1b[99C~~~~~~~~'],
  ].map(([how, prompt]) => [
    `commands behind a prompt of two rows${how}`,
    prompt!,
    '\r\x1b[K\x1b[A\x1b[K',
    `${prompt}passed\r\n${prompt}`,
  ]),
  ['lines that begin with a break', 'passed', '\r\x1b[K', 'passed\r\npassed'],
])('equal %s are all there, though the terminal had another size for each', async (_, begin, back, next) => {
  const kept = new KeptOutput({ columns: 100, rows: 12 });
  void kept.append(begin);
  for (const columns of [97, 98, 99, 100]) {
    kept.resize({ columns, rows: 12 });
    void kept.append(back + next);
  }
  const first = begin === 'passed' ? 1 : 0;
  expect((await stateAfter(String(kept))).match(/passed/g)).toHaveLength(4 + first);
});

test.each([
  ['a shell has drawn its prompt anew', '\r\x1b[K\x1b[32mharbour\x1b[m$ '],
  ['a program has filled the screen anew', '\x1b[H\x1b[2Jharbour\r\n'],
])('a view that opens late passes through few of the sizes for which %s', (_, output) => {
  const kept = new KeptOutput({ columns: 100, rows: 12 });
  void kept.append('one\r\n'.repeat(5000));
  for (const columns of Array(60).keys()) {
    kept.resize({ columns: 99 - columns, rows: 12 });
    void kept.append(output);
  }
  const sizes: number[] = [];
  readKeptOutput(
    { write: (_, done) => done?.(), resize: columns => columns !== sizes.at(-1) && sizes.push(columns) },
    String(kept),
    () => {},
  );
  expect(sizes).toEqual([100, 40]);
});

test('a program that fills the screen keeps its lines when the terminal has become narrower', async () => {
  const kept = new KeptOutput({ columns: 20, rows: 4 });
  void kept.append('\x1b[?1049h\x1b[Habcdefghijklmnopqrst\x1b[2;1Hsecond');
  kept.resize({ columns: 12, rows: 4 });
  const state = await stateAfter(String(kept));
  expect(await stateAfter(state)).toBe(state);
  expect(state).toContain('abcdefghijkl\r\nsecond');
});
