import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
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

// npm start refuses the others with a sentence, instead of installing half of the build's packages.
test('the versions of Node.js that package.json names are those that the build works with', () => {
  const enginesIn = folder => JSON.parse(readFileSync(`${folder}package.json`, 'utf8')).engines.node;
  expect(enginesIn('')).toBe(enginesIn('node_modules/vite/'));
});
