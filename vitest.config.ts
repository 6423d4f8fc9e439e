import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'testing/service/**/*.test.ts', 'tools/**/*.test.ts'],
        },
      },
      {
        // Tests of the running application: each starts a browser, so only a few run side by side.
        test: {
          name: 'app',
          include: ['testing/app/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 3,
        },
      },
    ],
  },
});
