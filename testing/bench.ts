/** One way to do the work. Answers its own figure, or nothing, and then its duration in milliseconds counts. */
type Measured = () => Promise<number | void> | number | void;

interface Comparison {
  name: string;
  ours: Measured;
  /** What it is measured against, side by side in the same run; `yardstickName` says what that is. */
  yardstick: Measured;
  yardstickName?: string;
  /** The ratio of ours to the yardstick that we want to stay within. */
  aim: number;
  unit?: string;
  /** Measurements of each; odd, so that the median is one of them. */
  rounds?: number;
}

export interface Limit {
  name: string;
  ours: Measured;
  /** The most that we want it to be. */
  aim: number;
  unit?: string;
  rounds?: number;
}

const cases: (Comparison | Limit)[] = [];

/** Adds a case that is judged by its ratio to a yardstick, which holds on any computer. */
export function compare(comparison: Comparison) {
  cases.push(comparison);
}

/** Adds a case that is judged by its own figure, such as a size. */
export function limit(limit: Limit) {
  cases.push(limit);
}

/** Runs the cases whose names contain one of the texts, or all, and answers the names of those that missed. */
export async function runBench(texts: string[]): Promise<string[]> {
  const chosen = cases.filter(({ name }) => !texts.length || texts.some(text => name.includes(text)));
  if (!chosen.length)
    throw new Error(`No case is called that. There are: ${cases.map(c => c.name).join(', ')}`);
  const missed: string[] = [];
  for (const each of chosen) {
    const { line, reached } = await run(each);
    console.log(line);
    if (!reached) missed.push(each.name);
  }
  return missed;
}

async function run(each: Comparison | Limit) {
  const { name, ours, aim, unit = 'ms', rounds = 9 } = each;
  const figure = (value: number) => `${value < 10 ? value.toFixed(2) : value.toFixed(0)} ${unit}`;
  const ourFigures: number[] = [];
  const yardstickFigures: number[] = [];
  // The first round warms both up. Both take turns, so that whatever else the computer does hits them alike.
  for (let round = 0; round <= rounds; round++) {
    const ourFigure = await measure(ours);
    const yardstickFigure = 'yardstick' in each ? await measure(each.yardstick) : 0;
    if (round === 0) continue;
    ourFigures.push(ourFigure);
    yardstickFigures.push(yardstickFigure);
  }
  const our = median(ourFigures);
  if (!('yardstick' in each)) {
    return { line: `${name}  ours ${figure(our)} (aim ${figure(aim)})`, reached: our <= aim };
  }
  const yardstick = median(yardstickFigures);
  const ratio = median(ourFigures.map((value, round) => value / yardstickFigures[round]!));
  const against = each.yardstickName ?? 'yardstick';
  return {
    line: `${name}  ours ${figure(our)}  ${against} ${figure(yardstick)}  ratio ${ratio.toFixed(2)} (aim ${aim.toFixed(2)})`,
    reached: ratio <= aim,
  };
}

async function measure(work: Measured) {
  const start = performance.now();
  const own = await work();
  return own ?? performance.now() - start;
}

/** The one in the middle. */
export function median(values: number[]) {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
