import { test } from 'vitest';
import { checks, run } from './check.mjs';

// As tests, so that one command and one summary speak for everything.
for (const check of checks) {
  test.concurrent(check.name, { timeout: 3_600_000 }, async () => {
    const complaints = await run(check);
    if (!complaints) return;
    const failure = new Error(complaints);
    failure.stack = '';
    throw failure;
  });
}
