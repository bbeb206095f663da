import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { GH_HANGS, GH_LOGGED_OUT } from '@tarn-code/testkit/programs/fakeGh';
import { expect, onTestFinished, test } from 'vitest';
import { describeChildFailure } from '../../utils/process/childFailure.ts';
import { execPlatformTool } from './platformTool.ts';

test.each([
  [GH_HANGS, 'gh did not answer in time'],
  [GH_LOGGED_OUT, 'To get started with GitHub CLI, please run:  gh auth login'],
  [{ stderr: 'hint: x\nfatal: no network\n', exitCode: 128 }, 'fatal: no network'],
])('a tool that fails by %j: %s', (behaviour, reason) => {
  const programs = createFakePrograms();
  onTestFinished(programs.remove);
  programs.add('gh', behaviour);
  const env = { ...process.env, PATH: programs.path };
  let failure: unknown;
  try {
    execPlatformTool('gh', ['x'], { env, timeoutMs: 2_000, retriesTransientErrors: true });
  } catch (error) {
    failure = error;
  }
  expect(describeChildFailure(failure)).toBe(reason);
  expect(programs.calls('gh').length).toBeLessThanOrEqual(1);
});
