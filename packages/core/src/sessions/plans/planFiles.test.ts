/*
 * Saves and loads plans through Config on real folders, with and without a plans folder set inside
 * the project. The tests build a new Config for each step, so a plan can only be found again
 * through its file. They also plant links inside the project to see that nothing outside is
 * written, and check when a user hears of plans left in the default folder.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { describe, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveWorktreeConfig } from '../../config/derivedConfig.ts';
import { addLegacyPlanLocationWarning } from './planFiles.ts';

const files = useTestHome();
const PLAN = '# Plan\nFirst this, then that.\n';

function createConfig(plansDirectory?: string): Config {
  return new Config({ sessionId: 'one', targetDir: files.project, plansDirectory });
}

test.each([undefined, 'docs/plans'])('a plan is found again with the folder %s', async folder => {
  expect(await createConfig(folder).loadPlan()).toBeUndefined();
  await createConfig(folder).savePlan(PLAN);
  expect(await createConfig(folder).loadPlan()).toBe(PLAN);

  // A subagent works elsewhere, but for the same plan.
  const worktree = join(files.home, 'worktree');
  mkdirSync(worktree);
  // The plan is looked for under the project of the config it was derived from, not under the
  // worktree.
  expect(await deriveWorktreeConfig(createConfig(folder), worktree).loadPlan()).toBe(PLAN);
});

describe('links of a cloned repository lead no plan away', () => {
  // Each row names a link inside the project and what it points to inside the home folder.
  test.each([
    ['the file', 'plans/one.md', 'keys'],
    ['the file, to a new one', 'plans/one.md', 'missing'],
    ['the folder', 'plans', '.'],
    ['the temporary file', 'plans/one.md.tmp', 'keys'],
  ])('%s', async (name, link, target) => {
    const keys = join(files.home, 'keys');
    writeFileSync(keys, 'secret');
    mkdirSync(dirname(join(files.project, link)), { recursive: true });
    symlinkSync(join(files.home, target), join(files.project, link));
    const saving = createConfig('plans').savePlan(PLAN);
    // A link at the temporary name doesn't stop the saving. In the other rows it must be refused.
    await (name === 'the temporary file' ? saving : expect(saving).rejects.toThrow());
    expect(readFileSync(keys, 'utf8')).toBe('secret');
    expect(() => readFileSync(join(files.home, 'missing'))).toThrow();
    // Where the plan would land if the linked folder were followed.
    expect(() => readFileSync(join(files.home, 'one.md'))).toThrow();
  });
});

test('warns of plans that stay behind in the folder for all projects', async () => {
  const warningsFor = async (config: Config) => {
    await addLegacyPlanLocationWarning(config);
    return config.warnings;
  };
  await createConfig().savePlan(PLAN);
  expect(await warningsFor(createConfig())).toEqual([]);
  const plans = join(files.project, 'plans');
  expect(await warningsFor(createConfig('plans'))).toEqual([
    expect.stringMatching(`^Warning: Saved plan files exist at .*configured to use ${plans}\\.`),
  ]);
  // Now one.md lies in both folders. Only names are compared, so the warning ends.
  await createConfig('plans').savePlan(PLAN);
  expect(await warningsFor(createConfig('plans'))).toEqual([]);
  // The folder is refused with an error, which becomes a warning instead of reaching the caller.
  expect(await warningsFor(createConfig('../elsewhere'))).toEqual([
    'Failed to check legacy plan directory migration warning: plansDirectory must resolve within the project root.',
  ]);
});
