interface Comparison {
  name: string;
  ours: () => Promise<unknown>;
  yardstick: () => Promise<unknown>;
  /** Ours should take at most this many times as long as the yardstick. */
  aim: number;
}

const MEASURED_MS = 3000;
const MIN_ROUNDS = 5;

/** Prints how long ours takes, in times of the yardstick. Taking turns, both meet the same load of the machine. */
export async function compare({ name, ours, yardstick, aim }: Comparison): Promise<void> {
  const times = { ours: [] as number[], yardstick: [] as number[] };
  await ours();
  await yardstick();
  const end = performance.now() + MEASURED_MS;
  while (performance.now() < end || times.ours.length < MIN_ROUNDS) {
    times.ours.push(await timeOf(ours));
    times.yardstick.push(await timeOf(yardstick));
  }
  const ratio = median(times.ours) / median(times.yardstick);
  console.log(`${ratio.toFixed(2)} (aim: ${aim}${ratio > aim ? ', missed' : ''})  ${name}`);
}

async function timeOf(work: () => Promise<unknown>) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function median(numbers: number[]) {
  return numbers.toSorted((left, right) => left - right)[Math.floor(numbers.length / 2)];
}
