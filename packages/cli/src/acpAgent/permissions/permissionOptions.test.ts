/*
 * Checks the names and the order of the answers that `buildPermissionOptions` offers for a command
 * in a trusted folder. `offer` lays what differs over one base call and keeps only the names, so a
 * row of a table states just its own change.
 */
import type { ExecConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { expect, test } from 'vitest';
import { buildPermissionOptions } from './permissionOptions.ts';

const offer = (details: Partial<ExecConfirmationDetails>) =>
  buildPermissionOptions(
    {
      type: 'exec',
      title: 'Run',
      command: 'ls',
      rootCommand: 'ls',
      onConfirm: async () => {},
      ...details,
    },
    true,
  ).map(({ name }) => name);

test.each([
  [['Bash(git status)', 'Bash(ls -la)'], "run 'git status' commands, run 'ls -la' commands"],
  [['Bash(echo (a))'], "run 'echo (a)' commands"],
  // The command may be harmless, and what it stands for is not.
  [['Read(//home/me/.ssh/**)'], 'read files in /home/me/.ssh'],
  [['Bash(ls)'], 'exactly this command'],
  [undefined, 'ls'],
])('the rules %j are offered as "%s"', (permissionRules, scope) => {
  expect(offer({ ...(permissionRules && { permissionRules }) })).toEqual([
    'Allow',
    `Always Allow in project: ${scope}`,
    `Always Allow for user: ${scope}`,
    'Reject',
  ]);
});

test.each([
  [
    'consecutive_unavailable',
    ['Allow', 'Switch to Default Mode and allow once (recommended)', 'Reject'],
  ],
  ['total_denial', ['Allow', 'Reject']],
] as const)('when the judge of mode auto gives up (%s)', (reason, names) => {
  // Either reason leaves out the "always" answers. The switch, where it is offered, stands right
  // before `Reject`, because a client may take the first option for the plain yes.
  expect(offer({ autoModeFallback: { reason, message: 'You decide.' } })).toEqual(names);
});
