/*
 * Runs the options of one command through the policy found for different sessions, to see which
 * "always" answers remain. The project's answer depends on the folder and on
 * `managedConversation`, the user's on whether the session works for a chat.
 */
import { join } from 'node:path';
import { ToolConfirmationOutcome } from '@tarn-code/core/tools/base/toolTypes';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { buildPermissionOptions } from './permissionOptions.ts';
import { filterPermissionPersistenceOptions, findPersistencePolicy } from './persistencePolicy.ts';

const files = useTestHome();
const details = {
  ...({ type: 'exec', title: 'Run', command: 'ls', rootCommand: 'ls' } as const),
  onConfirm: async () => {},
};

test.each([
  ['a project', () => files.project, undefined, true],
  // A member of a chat must not reach into the owner's other projects.
  ['a chat', () => files.project, undefined, true, 'channel'],
  ['the home folder, whose settings are those of the user', () => files.home, undefined, false],
  ['a folder made for one conversation', () => files.project, {}, false],
])('a rule for %s', (_name, getFolder, managedConversation, isOffered, source?: string) => {
  // `none.json` doesn't exist, and `isWritable` takes a missing file for one that can still be
  // made. So only the source `channel` removes the user's answer here.
  const policy = findPersistencePolicy({
    config: { getTargetDir: getFolder, getSessionSourceType: () => source },
    settings: { user: { path: join(files.home, 'none.json'), settings: {}, originalSettings: {} } },
    managedConversation,
  });
  const offered = filterPermissionPersistenceOptions(buildPermissionOptions(details, true), policy);
  const { ProceedOnce, ProceedAlwaysProject, ProceedAlwaysUser, Cancel } = ToolConfirmationOutcome;
  // The filter keeps the order, and one yes and the refusal remain under every policy.
  expect(offered.map(({ optionId }) => optionId)).toEqual([
    ProceedOnce,
    ...(isOffered ? [ProceedAlwaysProject] : []),
    ...(source === 'channel' ? [] : [ProceedAlwaysUser]),
    Cancel,
  ]);
});
