/*
 * Checks which settings file inboundPolicyScope names as the source of the policy for messages
 * from other sessions. Each case writes user and project settings into a test home and loads them
 * together.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { inboundPolicyScope } from './inboundPolicyScope.ts';

const files = useTestHome();

// An untrusted project's value is ignored. In the last row a trusted project's "accept" doesn't
// loosen the user's "hold".
test.each([
  [undefined, undefined, true, undefined],
  ['accept', undefined, true, 'user'],
  ['accept', 'refuse', true, 'workspace'],
  ['accept', 'refuse', false, 'user'],
  [undefined, 'hold', false, undefined],
  ['hold', 'accept', true, 'user'],
])('user %s, project %s, trusted %s: %s', (user, workspace, isTrusted, expected) => {
  const write = (file: string, crossSessionInbound: string | undefined) =>
    files.write(file, { agents: { crossSessionInbound } });
  write(files.userFile, user);
  write(files.workspaceFile, workspace);
  files.write(files.userFile, {
    agents: { crossSessionInbound: user },
    security: { folderTrust: { enabled: true } },
  });
  if (isTrusted) files.trustProject();
  expect(inboundPolicyScope(loadSettings(files.project))).toBe(expected);
});
