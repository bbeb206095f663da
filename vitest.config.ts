import { defineConfig } from 'vitest/config';
import { listPackages } from './scripts/packages.mjs';

const SETUP = 'packages/testkit/src/vitestSetup.ts';
// A machine that runs all tests at once is slow; these limits only say when to give up.
const PATIENCE = { poll: { timeout: 20_000 } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          setupFiles: SETUP,
          // The setup gives each file modules of its own.
          isolate: false,
          expect: PATIENCE,
          include: [
            ...listPackages().map(({ folder }) => `${folder}/src/**/*.test.{ts,tsx}`),
            'scripts/**/*.test.ts',
          ],
          // The interface toolkit draws nothing where CI is set; the bundle leaves that check out.
          env: { CI: 'false', CONTINUOUS_INTEGRATION: 'false' },
          testTimeout: 30_000,
          hookTimeout: 30_000,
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
