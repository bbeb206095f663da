/*
 * Checks that answers to `refresh` may arrive in the wrong order, by holding each one back until
 * the test releases it.
 */
import { expect, test, vi } from 'vitest';
import type { DaemonLink } from './daemonLink.ts';
import { Workspaces } from './workspaces.ts';

test('an answer that comes late takes no project away that was just added', async () => {
  // `Workspaces` reads the stored choice as soon as it is constructed.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  const answers: Array<(cwds: string[]) => void> = [];
  const client = {
    addWorkspace: async (cwd: string) => ({ cwd }),
    listWorkspaces: () =>
      new Promise(resolve =>
        answers.push(cwds => resolve({ workspaces: cwds.map(cwd => ({ cwd })) })),
      ),
  };
  const workspaces = new Workspaces({ client, has: () => true } as unknown as DaemonLink);
  const first = workspaces.refresh();
  const added = workspaces.add('/b', '');
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.(['/a', '/b']);
  await added;
  // Question 1 is older than the answered question 2, so this list is dropped. Otherwise `chosen`
  // would fall back to "/a".
  answers[0]?.(['/a']);
  await first;
  expect(workspaces.chosen?.cwd).toBe('/b');
  vi.unstubAllGlobals();
});
