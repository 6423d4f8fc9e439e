import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { useOwnTemporaryFolder } from './testing/temporaryFolder.ts';

// Before Vitest itself, and the processes of the tests, put anything there.
useOwnTemporaryFolder();

export default defineConfig({
  test: {
    projects: [
      // A few at a time, because the unit tests run meanwhile.
      {
        test: {
          name: 'checks',
          include: ['tools/check.test.mjs'],
          setupFiles: 'testing/endWithVitest.ts',
          maxConcurrency: 3,
        },
      },
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'testing/service/**/*.test.ts'],
          globalSetup: 'testing/httpsAuthority.ts',
          setupFiles: ['testing/endWithVitest.ts', 'testing/patientWaits.ts', 'testing/separateSteps.ts'],
          // They only end what hangs; no test may fail because the computer is slow.
          testTimeout: 900_000,
          hookTimeout: 900_000,
          expect: { poll: { timeout: 60_000 } },
        },
      },
      {
        // Tests of the running application: each starts a browser, so only a few run side by side, and only
        // once the others have left the processor to them.
        test: {
          name: 'app',
          include: ['testing/app/**/*.test.ts'],
          globalSetup: ['tools/buildForTests.mjs', 'testing/httpsAuthority.ts'],
          setupFiles: ['testing/endWithVitest.ts', 'testing/patientWaits.ts'],
          testTimeout: 900_000,
          hookTimeout: 900_000,
          expect: { poll: { timeout: 60_000 } },
          maxWorkers: Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2))),
          // The driver is quicker than any hand: now and then, a key of it comes while the browser still moves the keyboard.
          retry: 1,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
