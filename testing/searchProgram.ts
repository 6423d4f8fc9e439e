import { join } from 'node:path';

/** Lets the built search program take part, with a home folder of its own for the index. */
export async function withSearchProgram<T>(home: string, work: () => Promise<T>): Promise<T> {
  const { HOME, OVSEARCH_PATH } = process.env;
  process.env.HOME = home;
  process.env.OVSEARCH_PATH = join(import.meta.dirname, '../resources/ovsearch');
  try {
    return await work();
  } finally {
    process.env.HOME = HOME;
    if (OVSEARCH_PATH === undefined) delete process.env.OVSEARCH_PATH;
    else process.env.OVSEARCH_PATH = OVSEARCH_PATH;
  }
}
