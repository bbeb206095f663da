/*
 * Drives persistPermissionOutcome with one mock for the settings and one for the permission
 * manager, then compares all their calls in order.
 */
import { expect, test, vi } from 'vitest';
import type { ToolCallConfirmationDetails } from '../tools/base/toolTypes.ts';
import { persistPermissionOutcome } from './persistApproval.ts';

const details: ToolCallConfirmationDetails = {
  type: 'exec',
  title: '',
  rootCommand: 'git',
  command: 'git log',
  permissionRules: ['Bash(git log)'],
  onConfirm: async () => {},
};

test('an "always" answer is kept in the settings and counts at once; others keep nothing', async () => {
  const persist = vi.fn(async () => {});
  const addPersistentRule = vi.fn();
  // Without `rules` the payload exists but its `permissionRules` is undefined, so `Bash(git log)`
  // from the details is kept; a given list replaces it.
  const keep = (
    outcome: 'proceed_always' | 'proceed_always_user' | 'proceed_once',
    rules?: string[],
  ) =>
    persistPermissionOutcome(
      outcome,
      details,
      persist,
      { addPersistentRule },
      { permissionRules: rules },
    );
  // Has no scope, so it must leave no entry in either list below.
  await keep('proceed_once');
  await keep('proceed_always');
  await keep('proceed_always_user', ['Bash(git *)']);
  expect(persist.mock.calls).toEqual([
    ['project', 'allow', 'Bash(git log)'],
    ['user', 'allow', 'Bash(git *)'],
  ]);
  expect(addPersistentRule.mock.calls).toEqual([
    ['Bash(git log)', 'allow'],
    ['Bash(git *)', 'allow'],
  ]);
});
