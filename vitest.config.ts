import { basename } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { listPackages } from './scripts/packages.mjs';

const SETUP = 'packages/testkit/src/vitestSetup.ts';
// A machine that runs all tests at once is slow; these limits only say when to give up.
const PATIENCE = { poll: { timeout: 20_000 } };
// Real programs under full load now and then miss a moment. The report names what needed it.
const RETRIES = 1;

/** Begun late, one of these would still run when all others have ended. */
const LONGEST = [
  'review-posts',
  'sessions',
  'review',
  'compression',
  'extensions',
  'goals',
  'shell',
  'standalone',
  'git',
  'reviewers',
  'auto-update',
  'memory',
  'page',
  'serve-chats',
  'editor-agent',
  'agents',
  'suggestions',
  'review-runs',
  'about-itself',
  'updates',
  'serve-steering',
  'recording',
  'housekeeping',
].map(name => `${name}.test.ts`);

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project, moduleId }: TestSpecification) =>
      project.name === 'e2e' ? LONGEST.indexOf(basename(moduleId)) : -1;
    const first = files.filter(file => place(file) >= 0).sort((a, b) => place(a) - place(b));
    return [...first, ...(await super.sort(files.filter(file => place(file) < 0)))];
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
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
          retry: RETRIES,
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
      {
        test: {
          name: 'e2e',
          setupFiles: SETUP,
          expect: { poll: { timeout: 45_000 } },
          include: ['e2e/**/*.test.ts'],
          globalSetup: 'e2e/support/buildProgram.ts',
          retry: RETRIES,
          testTimeout: 150_000,
          hookTimeout: 150_000,
        },
      },
    ],
  },
});
