import { defineConfig } from 'vitest/config';

export default defineConfig({
  cacheDir: '.cache/vitest',
  test: {
    silent: 'passed-only',
    // A line logged while its test file closes finds nobody to take it; that is no fault of the code.
    onUnhandledError: ({ name, message }) =>
      !(name === 'EnvironmentTeardownError' && message.includes('"onUserConsoleLog"')),
    experimental: { fsModuleCache: true },
    setupFiles: 'tests/support/set-patience.ts',
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{src,cloud,desktop,scripts}/**/*.test.{ts,tsx}'],
        },
      },
      {
        extends: true,
        test: { name: 'simulation', include: ['tests/simulation/*.test.ts'] },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: ['tests/**/*.test.ts'],
          exclude: ['tests/simulation/**'],
          globalSetup: 'tests/support/build-pages.ts',
          // Each file drives a Chromium of several processes.
          maxWorkers: '75%',
          sequence: { groupOrder: 1 },
          // A busy machine makes journeys miss their waits. The report names each test that needed another try.
          retry: process.env.CI ? 2 : 0,
        },
      },
    ],
  },
});
