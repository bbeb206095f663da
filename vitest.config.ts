import { basename } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { listPackages } from './scripts/packages.mjs';

// Gives each file modules of its own, so that files can share a process: no project is isolated.
const SETUP = 'packages/testkit/src/vitestSetup.ts';
// A machine that runs all tests at once is slow; these limits only say when to give up.
const PATIENCE = { poll: { timeout: 20_000 } };
// Real programs under full load now and then miss a moment. The report names what needed it.
const RETRIES = 1;

/** Begun late, one of these would still run when all others have ended. */
const LONGEST = [
  'serve-chats',
  'sessions',
  'standalone',
  'page',
  'shell',
  'extensions',
  'compression',
  'review-posts',
  'suggestions',
  'stream-json',
  'goals',
  'review-runs',
  'auto-update',
  'agents',
  'review',
  'editor-agent',
  'git',
  'updates',
  'about-itself',
  'interface',
  'memory',
  'reviewers',
  'workflows',
  'serve-steering',
  'schedules',
  'serve-restore',
  'hooks',
  'housekeeping',
  'ground-files',
  'collector-settings',
  'session-lock',
  'every-dialog',
  'hostile-files',
  'hostile-servers',
  'conversation',
  'config',
  'package',
  'shell-grammar',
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
          isolate: false,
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
