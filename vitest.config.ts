import { defineConfig } from 'vitest/config';

const SETUP = 'packages/testkit/src/vitestSetup.ts';
const PATIENCE = { poll: { timeout: 10_000 } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          setupFiles: SETUP,
          expect: PATIENCE,
          include: ['packages/*/src/**/*.test.{ts,tsx}', 'scripts/**/*.test.ts'],
          // The interface toolkit draws nothing where CI is set; the bundle leaves that check out.
          env: { CI: 'false', CONTINUOUS_INTEGRATION: 'false' },
          testTimeout: 15_000,
        },
      },
      {
        test: {
          name: 'e2e',
          setupFiles: SETUP,
          expect: PATIENCE,
          include: ['e2e/**/*.test.ts'],
          globalSetup: 'e2e/support/buildProgram.ts',
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
